#pragma once

#include <atomic>
#include <stdexcept>

#include "VRKIPolyOperatorObserver.h"

// Interrupts once, or throws, at one question of an operator; they count from 0.
class Interrupter final : public VRKIPolyOperatorObserver {
 public:
  explicit Interrupter(int question, bool throws = false) : m_Left(question), m_Throws(throws) {}
  bool IsInterrupted() override {
    const bool isNow = m_Left-- == 0;
    if (isNow && m_Throws) throw std::runtime_error("the display is gone");
    return isNow;
  }
  bool HasInterrupted() const { return m_Left < 0; }

 private:
  std::atomic<int> m_Left;
  const bool m_Throws;
};
