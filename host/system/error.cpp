/*
 * Carries the details of an exception, and ends the process on fatal errors after offering them to
 * a replaceable handler.
 */
#include "system/error.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>

VRKError::VRKError(std::string message, std::string className, std::source_location where)
    : m_Message(std::move(message)), m_ClassName(std::move(className)), m_Where(where) {}

const char* VRKError::what() const noexcept {
  return m_Message.c_str();
}
const std::string& VRKError::GetClassName() const {
  return m_ClassName;
}
const std::source_location& VRKError::GetWhere() const {
  return m_Where;
}

namespace {
std::atomic<VRKFatalHandler> fatalHandler{nullptr};
}

void VRKFatalError(const char* text, const char* file, int line) {
  // Loaded once, so that the handler tested is the one called even if another thread replaces it
  // in between.
  if (const VRKFatalHandler handler = fatalHandler.load()) handler(text, file, line);
  std::fprintf(stderr, "%s (%s:%d)\n", text ? text : "", file ? file : "?", line);
  std::abort();
}

VRKFatalHandler VRKSetFatalHandler(VRKFatalHandler handler) {
  return fatalHandler.exchange(handler);
}
