#include "system/output.h"

#include <iostream>
#include <mutex>
#include <streambuf>
#include <string>
#include <string_view>
#include <utility>

namespace {

struct Target {
  std::mutex mutex;
  std::ostream* stream = &std::clog;
};

// Never destroyed: threads that end after the static objects still write their last line through it.
Target& TheTarget() {
  static Target* const target = new Target;
  return *target;
}

// Gathers a thread's text and hands on whole lines; std::flush hands on an unfinished one too. It keeps no
// put area, so that single characters pass through overflow and no end of a line is missed.
class LineBuffer final : public std::streambuf {
 public:
  ~LineBuffer() override { Write(m_Text.size()); }

 protected:
  std::streamsize xsputn(const char* text, std::streamsize count) override {
    const std::string_view added(text, static_cast<std::size_t>(count));
    m_Text += added;
    if (added.find('\n') != std::string_view::npos) Write(m_Text.rfind('\n') + 1);
    return count;
  }
  int_type overflow(int_type character) override {
    if (traits_type::eq_int_type(character, traits_type::eof())) return traits_type::not_eof(character);
    const char added = traits_type::to_char_type(character);
    xsputn(&added, 1);
    return character;
  }
  int sync() override {
    Write(m_Text.size());
    return 0;
  }

 private:
  void Write(std::size_t length) {
    if (length == 0) return;
    {
      Target& target = TheTarget();
      const std::lock_guard lock(target.mutex);
      if (target.stream) target.stream->write(m_Text.data(), static_cast<std::streamsize>(length)).flush();
    }
    m_Text.erase(0, length);
  }

  std::string m_Text;
};

struct ThreadStream {
  LineBuffer buffer;
  std::ostream stream{&buffer};
};

}  // namespace

std::ostream& VRKHVMOutput::GetOut() {
  thread_local ThreadStream output;
  return output.stream;
}

std::ostream* VRKHVMOutput::SetTarget(std::ostream* target) {
  const std::lock_guard lock(TheTarget().mutex);
  return std::exchange(TheTarget().stream, target);
}
