#pragma once

#include <exception>
#include <source_location>
#include <string>

#include "export.h"

// Failure deep inside a terrain computation; the operator's public entry catches it, prints its message and
// returns a failure status. Not a std::runtime_error: standard errors pass that entry and reach the caller.
class VRK_EXPORT VRKError : public std::exception {
 public:
  VRKError(std::string message, std::string className,
           std::source_location where = std::source_location::current());
  const char* what() const noexcept override;  // the message alone
  const std::string& GetClassName() const;
  const std::source_location& GetWhere() const;

 private:
  std::string m_Message;
  std::string m_ClassName;
  std::source_location m_Where;
};
using VRKInternalError = VRKError;

// Called when an internal invariant is broken. A handler may throw; when it returns, the process ends.
using VRKFatalHandler = void (*)(const char* text, const char* file, int line);

// Prints text, file and line to standard error and ends the process, unless a handler throws. Any thread.
[[noreturn]] VRK_EXPORT void VRKFatalError(const char* text, const char* file = nullptr, int line = 0);

// Null restores the default. Gives back the former handler.
VRK_EXPORT VRKFatalHandler VRKSetFatalHandler(VRKFatalHandler handler);
