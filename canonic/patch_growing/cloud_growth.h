#pragma once

#include <optional>

#include "growth/expansion_run.h"
#include "kernels/form_measure.h"
#include "patch_growing/detect_patch.h"

struct GrownPatch {
  OrderedNumbers seeds, points;
  CanonicForm form;
};

// One growth through the leaves of an octree. It starts from the points near the seed, and again from more of
// them: a few are soon led astray by noise, many by what lies beside the form.
class CloudGrowth {
 public:
  // That say anything about a form; a plane may also be a whole smaller cloud.
  static constexpr int kFewestPoints = 7;

  CloudGrowth(const PatchSettings& settings, VRKPolyPointsOctreeOper& octree,
              std::span<const VRKMathPoint> points, std::span<const int> active)
      : m_Settings(settings), m_Octree(octree), m_Points(points), m_Active(active) {}

  std::optional<GrownPatch> ExpandPlaneAroundPoint(int seed);
  std::optional<GrownPatch> ExpandCylinderAroundPoint(int seed);

 private:
  bool IsActive(int point) const {  // one with a coordinate that is not a number belongs to nothing
    return (m_Active.empty() || m_Active[point - 1] != 0) && m_Points[point - 1].IsFinite();
  }
  void AddActive(const VRKRawCollint& points, OrderedNumbers& set) const {
    for (const int point : points)
      if (IsActive(point)) set.Add(point);
  }
  std::vector<VRKMathPoint> GetPositions(const OrderedNumbers& points) const {
    std::vector<VRKMathPoint> positions;
    for (const int point : points) positions.push_back(m_Points[point - 1]);
    return positions;
  }
  std::vector<VRKMathPoint> GetNearerHalf(std::vector<VRKMathPoint> positions, int seed) const;
  OrderedNumbers StartWith(int seed) const {
    OrderedNumbers points;
    AddActive({seed}, points);
    return points;
  }
  OrderedNumbers GetActiveOf(const VRKRawCollint& leaves, OrderedNumbers active = {});  // added to these
  VRKRawCollint SortNearest(int seed);
  std::vector<OrderedNumbers> FindFurtherStarts(int seed);
  OrderedNumbers LeaveOutWall(const OrderedNumbers& points, int seed) const;
  bool IsFlat(int leaf);
  std::optional<GrownPatch> GrowPlane(int seed, const OrderedNumbers& first);
  std::optional<GrownPatch> GrowCylinder(int seed, const OrderedNumbers& first);
  std::optional<GrownPatch> RecognizePlane(const OrderedNumbers& points, bool isClicked) const;
  void ReportPlane(const GrownPatch& patch, int nbAdded) const;
  bool UpdatePlanarPatch(GrownPatch& patch) const;
  std::optional<CylinderValues> SearchCylinder(std::span<const VRKMathPoint> points) const;
  std::optional<CylinderValues> FindCylinder(const OrderedNumbers& points) const;
  CylinderValues FitCylinderTo(const OrderedNumbers& points, const CylinderValues& start) const;
  void GrowByLeaves(int seed, GrownPatch& patch);  // adds to its points

  const PatchSettings& m_Settings;
  VRKPolyPointsOctreeOper& m_Octree;
  std::span<const VRKMathPoint> m_Points;
  std::span<const int> m_Active;
};
