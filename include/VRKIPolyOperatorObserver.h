#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>

// What a caller hears from a running terrain operator. Progress, IsInterrupted and SetErrorCode are called
// from worker threads too; the others from the thread that called Run.
class VRKIPolyOperatorObserver {
 public:
  virtual ~VRKIPolyOperatorObserver() = default;

  virtual void BeginStep(const char* /*className*/, const char* /*stepName*/) {}
  virtual void Progress(double /*fraction*/, const char* /*label*/) {}  // of a step, 0 to 1
  // True stops the run: it returns 0 without results, and a later Run starts over. A watershed segmentation
  // needs a new operator.
  virtual bool IsInterrupted() { return false; }
  virtual void ReportCount(std::int64_t /*count*/) {}
  // Every operator that the run may involve, with its number of steps, so that a progress display can be
  // sized.
  virtual void AnnounceSubOperators(const std::string& /*implementationName*/,
                                    const std::unordered_map<std::string, int>& /*closure*/) {}
  virtual void SetErrorCode(int /*code*/) {}  // the reason of the failure that follows
};
