/*
 * Looks up environment variables and clears the way for a file in the temporary folder.
 */
#include "system/environment.h"

#include <cstdlib>
#include <filesystem>

const char* VRKGetEnv(const char* name) {
  return std::getenv(name);
}

std::string VRKTempFile(std::string_view name) {
  namespace fs = std::filesystem;
  // Drops leading folders: "a/b.txt" becomes "b.txt", while "a/" leaves nothing.
  const fs::path fileName = fs::path(name).filename();
  if (fileName.empty()) return {};  // the folder itself would be removed
  std::error_code error;
  for (const char* variable : {"TMPDIR", "TMP", "TEMP", "TEMPDIR"})  // the first one set names the folder
    if (const char* chosen = VRKGetEnv(variable)) {
      fs::create_directories(chosen, error);
      break;
    }
  const fs::path folder = fs::temp_directory_path(error);
  if (error) return {};
  const fs::path file = folder / fileName;
  // A file that does not exist is no error here, so its path is still returned.
  fs::remove(file, error);
  return error ? std::string() : file.string();
}
