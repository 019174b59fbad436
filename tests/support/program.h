#pragma once

#include <functional>
#include <string>
#include <vector>

namespace support {

// The words after a program's name, counted from 0.
class Arguments {
 public:
  explicit Arguments(std::vector<std::string> words) : m_Words(std::move(words)) {}

  std::size_t GetCount() const { return m_Words.size(); }
  bool Has(std::size_t i) const { return i < m_Words.size(); }
  std::string Get(std::size_t i, const std::string& otherwise = {}) const {
    return Has(i) ? m_Words[i] : otherwise;
  }
  // Throws std::runtime_error, naming the argument, when the word is no finite number.
  double GetNumber(std::size_t i, const std::string& name, double otherwise) const;
  // Takes an option and the number after it out of the list.
  double TakeNumber(const std::string& option, double otherwise);

 private:
  std::vector<std::string> m_Words;
};

inline constexpr std::size_t kAnyNumber = 1000000;

// The main function of an example. Prints the usage for --help, or for more words than `most`; what `run`
// throws goes to standard error. The exit code: 0, or 1 after an error.
int RunProgram(int argc, char** argv, const std::string& usage, std::size_t most,
               const std::function<void(Arguments&)>& run);

}  // namespace support
