#pragma once

#include "system/environment.h"
#include "system/output.h"

// Writes at its end how long a step of the detection took: processor time in seconds.
class StepTimer {
 public:
  explicit StepTimer(const char* label) : m_Label(label) {}  // the step's name with its colon and blanks
  StepTimer(const StepTimer&) = delete;
  StepTimer& operator=(const StepTimer&) = delete;
  ~StepTimer() {
    VRKHVMOutput::GetOut() << " Check Perfo for " << m_Label << m_Timer.GetCPU() / 1000.0 << "\n";
  }

 private:
  const char* m_Label;
  VRKechTimer m_Timer;
};
