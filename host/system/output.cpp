#include "system/output.h"

#include <iostream>
#include <mutex>
#include <sstream>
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

// Gathers a thread's text and hands on whole lines; std::flush hands on an unfinished one too.
class LineBuffer final : public std::stringbuf {
 public:
  LineBuffer() : std::stringbuf(std::ios_base::out) {}
  ~LineBuffer() override { Write(view().size()); }

 protected:
  std::streamsize xsputn(const char* text, std::streamsize count) override {
    const std::streamsize written = std::stringbuf::xsputn(text, count);
    if (std::string_view(text, static_cast<std::size_t>(count)).find('\n') != std::string_view::npos)
      WriteLines();
    return written;
  }
  int_type overflow(int_type character) override {
    const int_type result = std::stringbuf::overflow(character);
    if (character == '\n') WriteLines();
    return result;
  }
  int sync() override {
    Write(view().size());
    return 0;
  }

 private:
  void WriteLines() { Write(view().rfind('\n') + 1); }

  void Write(std::size_t length) {
    if (length == 0) return;
    const std::string text(view());
    {
      Target& target = TheTarget();
      const std::lock_guard lock(target.mutex);
      if (target.stream) target.stream->write(text.data(), static_cast<std::streamsize>(length)).flush();
    }
    str({});
    std::stringbuf::xsputn(text.data() + length, static_cast<std::streamsize>(text.size() - length));
  }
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
