/*
 * Takes the start time at construction even when the environment variable is not set; Stop asks
 * for the variable again before it writes the seconds.
 */
#include "blocks/timing.h"

#include "system/output.h"

namespace {
bool IsTimerOn() {
  return VRKGetEnv("WATERSHED_ENABLE_TIMER") != nullptr;
}
}  // namespace

VRKPolyWatershedTimer::VRKPolyWatershedTimer(const VRKUnicodeString& label)
    : m_Label(label), m_Start(std::chrono::steady_clock::now()) {
  if (IsTimerOn()) VRKHVMOutput::GetOut() << m_Label << " -- Start\n";
}

void VRKPolyWatershedTimer::Stop() const {
  // Stop may be called repeatedly; each call measures from construction.
  if (!IsTimerOn()) return;
  const std::chrono::duration<float> elapsed = std::chrono::steady_clock::now() - m_Start;
  VRKHVMOutput::GetOut() << m_Label << " -- End --> " << elapsed.count() << "\n";
}
