#pragma once

#include <algorithm>

#include "mesh_tools/border_sides.h"
#include "segments/segmentation_run.h"

// A run is a stretch of a patch's border along one neighbour.

// The angles by which a run turns from side to side, in degrees, without its first and last side: there it
// bends towards the next neighbour.
class TurnsOfRun {
 public:
  void Add(double turn) {
    ++m_Count;
    m_Sum += turn;
    m_Smallest = std::min(m_Smallest, turn);
    m_Largest = std::max(m_Largest, turn);
  }
  bool IsEmpty() const { return m_Count == 0; }
  double GetLargest() const { return m_Largest; }
  // All lie within 5 degrees of their mean. Not so for a run without turns.
  bool AreEven() const {
    return m_Count > 0 && std::max(m_Largest - m_Sum / m_Count, m_Sum / m_Count - m_Smallest) <= kEven;
  }
  bool CanBecomeEven() const { return m_Largest - m_Smallest <= 2 * kEven; }

 private:
  static constexpr double kEven = 5;
  int m_Count = 0;
  double m_Sum = 0, m_Smallest = 180, m_Largest = 0;
};

struct BorderRun {
  int neighbour;           // a patch; 0 = the mesh's border, or triangles of no patch
  VRKRawCollint vertices;  // with the patch on the left; a closed run ends where it starts
};

// The loops of a patch's border, cut where the neighbour changes.
std::vector<BorderRun> GetBorderRuns(const SegmentationRun& run, int patch);
TurnsOfRun GetTurns(const SegmentationRun& run, const BorderRun& border);

// Tells where the border of a patch is straight or evenly curved. A run is followed from a triangle on, both
// ways, only as far as it takes to tell; where it is smooth, that is once for all its triangles.
class SmoothBorder {
 public:
  SmoothBorder(const SegmentationRun& run, int patch)
      : m_Run(run), m_Sides(run.mesh, IsInPatch{&run, patch, &m_HaveLeft}) {}

  bool Holds(int triangle);  // one of its sides stands on a smooth run
  // The triangle has left the patch since. The border stays as it was.
  void Release(int triangle) { m_HaveLeft.Insert(triangle, 1); }

 private:
  struct IsInPatch {
    const SegmentationRun* run;
    int patch;
    const VRKMapOfIntToInt* haveLeft;
    bool operator()(int triangle) const {
      return run->segments.GetElementPatch(triangle) == patch || haveLeft->Find(triangle);
    }
  };

  bool IsSmoothAt(VRKTriangleSide start);
  int GetNeighbour(VRKTriangleSide side) const;
  VRKTriangleSide Follow(VRKTriangleSide side, bool isForward) const;
  VRKMathVector GetDirection(VRKTriangleSide side) const;

  const SegmentationRun& m_Run;
  VRKMapOfIntToInt m_HaveLeft;
  const VRKBorderSides<IsInPatch> m_Sides;
  VRKMapOfIntToInt m_IsSmooth;  // by side, once known
};
