#pragma once

#include <atomic>

#include "VRKIPolyOperatorObserver.h"

// Interrupts once, at one question of an operator; they count from 0.
class Interrupter final : public VRKIPolyOperatorObserver {
 public:
  explicit Interrupter(int question) : m_Left(question) {}
  bool IsInterrupted() override { return m_Left-- == 0; }
  bool HasInterrupted() const { return m_Left < 0; }

 private:
  std::atomic<int> m_Left;
};
