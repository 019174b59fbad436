#include "system/environment.h"

#include <cstdlib>
#include <filesystem>

const char* VRKGetEnv(const char* name) {
  return std::getenv(name);
}

std::string VRKTempFile(std::string_view name) {
  namespace fs = std::filesystem;
  std::error_code error;
  if (const char* chosen = VRKGetEnv("TMPDIR")) fs::create_directories(chosen, error);
  const fs::path folder = fs::temp_directory_path(error);
  if (error) return {};
  const fs::path file = folder / fs::path(name).filename();
  fs::remove(file, error);
  return error || !file.has_filename() ? std::string() : file.string();
}
