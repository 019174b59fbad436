#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "VRKIPolyOperatorObserver.h"
#include "blocks/timing.h"
#include "system/status.h"

// Reasons of failure that terrain operators report to their observer.
enum TerrainErrorCode {
  kBadRing = 7,         // a vertex's neighbourhood cannot be ordered or split
  kNoSlope = 14,        // no slope stored
  kNoSubOperator = 15,  // an operator that is needed has not been made
  kVertexSlope = 17,    // slopes or kind of a vertex cannot be told
  kInsideOneEdge = 18,  // two points on one edge make no step
  kBadMesh = 21,        // the mesh cannot be walked
  kNoKind = 22,         // a vertex has no kind or no place in its triangle
  kMeshQuery = 23,      // a triangle cannot be read or crossed
  kRingRun = 35,        // runs of sub-operators that failed
  kIndexRun = 36,
  kSlopeRun = 37,
  kRidgeValleyRun = 38,
  kInit = 40,         // the drop path could not be initialised
  kRun = 41,          // a drop path failed
  kBadPosition = 47,  // not a point on an edge where one is needed
  kEndlessPath = 48
};

// The steps that the runs of all terrain operators have in common: announcing, skipping what is done,
// reporting progress and failures, and noticing an interruption. An operator holds one; its Run then reads as
// its own steps only.
class OperatorRun {
 public:
  explicit OperatorRun(std::string implementationName) : m_Name(std::move(implementationName)) {}

  void SetObserver(VRKIPolyOperatorObserver* observer) { m_Observer = observer; }
  VRKIPolyOperatorObserver* GetObserver() const { return m_Observer; }

  void Announce() const;  // the operators that the run may involve; forgets an earlier interruption
  // A run that is done is not repeated: prints so and is true. Its status is GetStatus(): a failure stays
  // one.
  bool IsSkipped(const char* method) const;
  void Begin(const char* step = "Run") const { Begin(step, m_Name + "::" + step); }
  void Begin(const char* step, const std::string& label) const;  // of its progress
  void Progress(double fraction) const;                          // of the step that has begun
  // True from the first time that the observer asks for it until the next Begin, whatever it answers later.
  bool IsInterrupted() const;
  HRESULT Finish(HRESULT status = S_OK);  // the run is complete; gives the status back

  bool IsComputed() const { return m_IsComputed; }
  HRESULT GetStatus() const { return m_Status; }

  void ReportError(int code) const;
  void Print(const char* method, const std::string& text) const;  // "Class::Method" and the text on one line
  HRESULT Fail(int code, const char* method, const std::string& text) const;  // prints, reports, gives E_FAIL

  // Calls body(element) for every element, with progress reports, until the observer interrupts; false then.
  // The loop runs on one thread when `mayBeSequential` and the environment variable WATERSHED_DISABLE_MT is
  // set.
  template <class Element, class Body>
  bool ForEach(std::vector<Element>& elements, const char* loopName, bool mayBeSequential,
               Body&& body) const {
    std::atomic<unsigned> counter{0};
    const double count = static_cast<double>(elements.size());
    const auto step = [&](Element& element) {
      if (IsInterrupted()) return;
      body(element);
      if (m_Observer) Progress(counter++ / count);
    };
    if (mayBeSequential && VRKGetEnv("WATERSHED_DISABLE_MT"))
      for (Element& element : elements) step(element);
    else
      TimedParallelForEach(elements, step, loopName);
    return !IsInterrupted();
  }

 private:
  std::string m_Name;
  VRKIPolyOperatorObserver* m_Observer = nullptr;
  mutable std::string m_StepLabel;
  mutable std::atomic<bool> m_IsInterrupted{false};
  bool m_IsComputed = false;
  HRESULT m_Status = S_OK;
};

// Puts things in order when a run is left, also when the observer throws out of it.
template <class CleanUp>
class AtEndOfRun {
 public:
  explicit AtEndOfRun(CleanUp cleanUp) : m_CleanUp(std::move(cleanUp)) {}
  AtEndOfRun(const AtEndOfRun&) = delete;
  AtEndOfRun& operator=(const AtEndOfRun&) = delete;
  ~AtEndOfRun() { m_CleanUp(); }

 private:
  const CleanUp m_CleanUp;
};

// Passes the caller's interruption on to the operators that a run makes, and remembers it: their results are
// then incomplete, although the caller may say so only once.
class InterruptionWatch final : public VRKIPolyOperatorObserver {
 public:
  explicit InterruptionWatch(const OperatorRun& run) : m_Run(run) {}
  bool IsInterrupted() override { return m_Run.IsInterrupted(); }

 private:
  const OperatorRun& m_Run;
};

// All numbers that an iterator of a mesh gives.
template <class Iterator>
std::vector<int> CollectNumbers(Iterator iterator, int expected) {
  std::vector<int> numbers;
  numbers.reserve(static_cast<std::size_t>(expected));
  for (const int number : iterator) numbers.push_back(number);
  return numbers;
}
