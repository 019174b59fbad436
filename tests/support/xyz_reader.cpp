/*
 * Reads a file's points in order through a WordReader, which gets the path as its name so that
 * errors say where they arose.
 */
#include "support/xyz_reader.h"

#include <fstream>
#include <stdexcept>

#include "support/word_reader.h"

namespace support {

std::vector<VRKMathPoint> ReadXyz(const std::string& path) {
  std::ifstream file(path);
  if (!file) throw std::runtime_error(path + ": cannot be opened");
  WordReader words(file, path);
  std::vector<VRKMathPoint> points;
  while (words.NextLine())
    if (!words.IsLineEmpty()) points.push_back(words.ReadPoint());
  return points;
}

}  // namespace support
