/*
 * Gives command-line programs a common frame. RunProgram collects the words after the program's
 * name, answers a call for help or a surplus of words itself, and otherwise hands an Arguments
 * object to the callback, whose exceptions become exit code 1. Options should be taken out before
 * words are read by place, since each removal moves the later words down by two.
 */
#include "support/program.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <exception>
#include <iostream>
#include <stdexcept>

namespace support {

double Arguments::GetNumber(std::size_t i, const std::string& name, double otherwise) const {
  if (!Has(i)) return otherwise;
  const std::string& word = m_Words[i];
  double value = 0;
  const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), value);
  // from_chars stops at the first character that it cannot use, so "12x" fails by its end; "inf"
  // and "nan" parse but are not finite.
  if (error != std::errc() || end != word.data() + word.size() || !std::isfinite(value))
    throw std::runtime_error(name + ": '" + word + "' is no number");
  return value;
}

double Arguments::TakeNumber(const std::string& option, double otherwise) {
  const auto found = std::find(m_Words.begin(), m_Words.end(), option);
  if (found == m_Words.end()) return otherwise;
  if (found + 1 == m_Words.end()) throw std::runtime_error(option + ": its number is missing");
  // Read before the erase: a bad number throws and leaves the list whole.
  const double value = GetNumber(static_cast<std::size_t>(found + 1 - m_Words.begin()), option, otherwise);
  m_Words.erase(found, found + 2);
  return value;
}

int RunProgram(int argc, char** argv, const std::string& usage, std::size_t most,
               const std::function<void(Arguments&)>& run) {
  std::vector<std::string> words(argv + 1, argv + argc);
  const bool asksForHelp = std::any_of(
      words.begin(), words.end(), [](const std::string& word) { return word == "--help" || word == "-h"; });
  if (asksForHelp || words.size() > most) {
    (asksForHelp ? std::cout : std::cerr) << "usage: " << usage << "\n";
    return asksForHelp ? 0 : 1;
  }
  try {
    Arguments arguments(std::move(words));
    run(arguments);
    return 0;
  } catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
  }
}

}  // namespace support
