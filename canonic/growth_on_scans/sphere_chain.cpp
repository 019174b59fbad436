#include "growth_on_scans/sphere_chain.h"

#include <numeric>

#include "VRKPolySegm_Utilities.h"
#include "fillet_sections/point_chain.h"
#include "growth/region_tools.h"
#include "growth/tube_points.h"
#include "growth_on_scans/rings.h"
#include "growth_on_scans/sphere_start.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"
#include "system/output.h"

namespace {

VRKMathPoint GetCentroid(const ExpansionRun& run, int triangle) {
  return VRKFacetCentroid(run._Mesh.GetTrianglePositions(triangle));
}

std::optional<VRKMathPoint> FindCircleCentre(std::span<const VRKMathPoint> points) {
  double radius = 0, error = 0;
  VRKMathPoint centre;
  VRKMathVector normal;
  if (!VRKPolySegm_Utilities::DetectBestCircle(points, radius, centre, normal, error)) return std::nullopt;
  return centre;
}

// Points on the tube in their order along it.
class TubeChain {
 public:
  explicit TubeChain(std::vector<VRKMathPoint> points) : m_Points(std::move(points)) {
    if (m_Points.size() > 1) SortSectionsByProximity(m_Points);
    if (m_Points.size() > 2) m_Centre = FindCircleCentre(m_Points);
  }

  struct End {
    VRKMathPoint point, before;
    VRKMathVector GetDirection() const { return (point - before).Normalized(); }
  };
  bool HasEnds() const { return m_Points.size() > 1; }
  End GetFirst() const { return {m_Points[0], m_Points[1]}; }
  End GetLast() const { return {m_Points.back(), m_Points[m_Points.size() - 2]}; }
  End GetNearestEnd(const VRKMathPoint& p) const {
    return p.DistanceTo(m_Points.front()) < p.DistanceTo(m_Points.back()) ? GetFirst() : GetLast();
  }

  // The point lies beyond an end, not beside the chain.
  bool GoesOnStraight(const VRKMathPoint& p) const {
    constexpr double kLargestTurn = 30;  // degrees
    const End end = GetNearestEnd(p);
    const double distance = p.DistanceTo(end.point);
    return std::all_of(m_Points.begin(), m_Points.end(),
                       [&](const VRKMathPoint& q) { return p.DistanceTo(q) >= distance; }) &&
           end.GetDirection().AngleTo(p - end.point) <= kLargestTurn;
  }
  // The chain would bend to its other side there.
  bool BendsBack(const VRKMathPoint& p) const {
    if (!m_Centre) return false;
    const End end = GetNearestEnd(p);
    const auto centre = FindCircleCentre(std::array{end.before, end.point, p});
    return centre && (*m_Centre - end.point).AngleTo(*centre - end.point) > 90;
  }
  bool IsCurved() const { return m_Centre.has_value(); }

 private:
  std::vector<VRKMathPoint> m_Points;
  std::optional<VRKMathPoint> m_Centre;  // of the circle through more than two
};

// The triangles in the order in which they lie off a direction; one for each whole degree.
VRKRawCollint SortTrianglesByAngle(const ExpansionRun& run, const VRKRawCollint& triangles,
                                   const TubeChain::End& end) {
  std::array<int, 181> byDegree{};
  for (const int t : triangles) {
    const double angle = end.GetDirection().AngleTo(GetCentroid(run, t) - end.point);
    int& first = byDegree[static_cast<std::size_t>(std::lround(angle))];
    if (first == 0) first = t;
  }
  VRKRawCollint sorted;
  for (const int t : byDegree)
    if (t != 0) sorted.Append(t);
  return sorted;
}

// The next spheres along a tube begin with as many rings as the first one covers from its middle.
int EstimateRingsOfTube(const ExpansionRun& run, const OrderedNumbers& region) {
  constexpr int kFewest = 5;
  const OrderedNumbers border(GetBorderTriangles(run, region));
  const int middle = ProjectCentroidOnTriangles(run._Mesh, region.GetNumbers()).triangle;
  const int nbRings = EstimateNRings(run._Mesh, middle, border);
  if (nbRings >= kFewest) return nbRings;
  VRKHVMOutput::GetOut() << " Error In EstimateNRings ============ \n";
  return std::max(kFewest, EstimateNRings(run._Mesh, run._SeedTriangle, border));
}

// Follows the tube of a torus from a sphere that fits it: beside what was found so far it looks for further
// spheres of that radius which continue the tube.
class SphereChain {
 public:
  SphereChain(ExpansionRun& run, const SphereStart& first)
      : m_Run(run),
        m_Region(first.region.triangles),
        m_Radius(first.GetSphere()->radius),
        m_Tolerance(std::min(first.largestDistance, run._DigitTol)),
        m_MeanSize(GetMeanSize(run, m_Region.GetNumbers())),
        m_Inside(FitSphereToVertices(run, GetVerticesOfFacets(run._Mesh, m_Region.GetNumbers()))),
        m_NbRings(EstimateRingsOfTube(run, m_Region)) {
    const VRKRawCollint covered = m_Region.GetNumbers();
    Accept(covered, m_Radius, GetMiddle(covered), GetDirection(*first.GetSphere(), run._SeedTriangle));
  }

  void Follow() {
    while (Extend()) {
    }
  }

  const OrderedNumbers& GetRegion() const { return m_Region; }
  const std::vector<VRKMathPoint>& GetPoints() const { return m_Points; }
  double GetMeanRadius() const {
    return std::accumulate(m_Radii.begin(), m_Radii.end(), 0.0) / static_cast<double>(m_Radii.size());
  }

 private:
  // Takes a sphere at one end of the chain, at both in turn.
  bool Extend() {
    const TubeChain chain(m_Points);
    VRKRawCollint front = GetFront(m_Run, m_Region);
    if (chain.HasEnds())
      front =
          SortTrianglesByAngle(m_Run, front, m_Points.size() % 2 == 0 ? chain.GetLast() : chain.GetFirst());
    return std::any_of(front.begin(), front.end(), [&](int t) {
      if (m_Work >= kMostWork || m_Refused.Contains(t)) return false;
      const bool isTaken = Take(t, chain);
      if (!isTaken) m_Refused.Add(t);
      return isTaken;
    });
  }

  bool Take(int seed, const TubeChain& chain) {
    if (Judge(m_Run, m_Region, seed, m_MeanSize) == Beside::HasOtherSize) return false;
    const SphereStart start = RecognizeSphereAroundSeed(m_Run, seed, {.nbRings = m_NbRings});
    const VRKRawCollint& covered = start.region.triangles.GetNumbers();
    const SphereValues* const sphere = start.GetSphere();
    m_Work += covered.Size();
    if (!sphere) {
      m_Refused.Add(covered);
      return false;
    }
    const double radius = sphere->radius;
    const bool isAlike = std::abs(radius - m_Radius) < m_Tolerance;
    if (!isAlike && std::abs(radius - std::floor(m_Radius + 0.5)) >= 1) {
      if (std::abs(radius - GetMeanRadius()) >= 2) m_Refused.Add(covered);
      return false;
    }
    const VRKMathVector direction = GetDirection(*sphere, seed);
    if (isAlike && !ContinuesNeighbour(seed, direction)) return false;
    const VRKMathPoint middle = GetMiddle(covered);
    if (!isAlike &&
        !(chain.HasEnds() ? chain.GoesOnStraight(middle) : std::abs(radius - m_Radius) < 2 * m_Tolerance))
      return false;
    if (chain.IsCurved() && (chain.BendsBack(middle) || LiesOnOtherSide(seed, covered))) return false;
    Accept(covered, isAlike ? radius : m_Radius, middle, direction);
    return true;
  }

  void Accept(const VRKRawCollint& covered, double radius, const VRKMathPoint& middle,
              const VRKMathVector& direction) {
    m_Radii.push_back(radius);
    m_Points.push_back(middle);
    m_Region.Add(covered);
    for (const int t : covered) m_DirectionOf.Insert(t, direction);  // unless it has one
  }

  VRKMathVector GetDirection(const SphereValues& sphere, int triangle) const {
    return (GetCentroid(m_Run, triangle) - sphere.centre).Normalized();
  }
  VRKMathPoint GetMiddle(const VRKRawCollint& covered) const {
    return ProjectCentroidOnTriangles(m_Run._Mesh, covered).point;
  }

  bool ContinuesNeighbour(int triangle, const VRKMathVector& direction) const {
    for (const int t : VRKTrianglesBeside(m_Run._Mesh, triangle))
      if (const VRKMathVector* known = m_Region.Contains(t) ? m_DirectionOf.Find(t) : nullptr)
        return known->AngleTo(direction) <= 90;
    return false;
  }

  // Of the surface, seen from the first sphere.
  bool LiesOnOtherSide(int seed, const VRKRawCollint& covered) const {
    const auto sphere = FitSphereToVertices(m_Run, GetVerticesOfFacets(m_Run._Mesh, covered));
    if (!sphere || !m_Inside) return false;
    const VRKMathPoint p = GetCentroid(m_Run, seed);
    const double angle = (sphere->centre - p).AngleTo(m_Inside->centre - p);
    if (angle <= 90) return false;
    VRKHVMOutput::GetOut() << "       Print debug : " << angle << "\n";
    return true;
  }

  ExpansionRun& m_Run;
  OrderedNumbers m_Region;   // of all spheres
  OrderedNumbers m_Refused;  // begin no sphere any more
  const double m_Radius, m_Tolerance, m_MeanSize;
  const std::optional<SphereValues> m_Inside;  // the first region's
  const int m_NbRings;                         // with which the next spheres begin
  std::vector<double> m_Radii;
  std::vector<VRKMathPoint> m_Points;
  VRKHTable_K_D<int, VRKMathVector> m_DirectionOf;  // by triangle: of the sphere that took it first
  static constexpr int kMostWork = 50000;
  int m_Work = 0;  // triangles covered by all spheres, which bounds the time
};

}  // namespace

std::optional<RecognitionStart> InitTorusFromSpheres(ExpansionRun& run) {
  const SphereStart first = RecognizeSphereAroundSeed(run, run._SeedTriangle);
  if (!first.GetSphere()) return std::nullopt;
  SphereChain chain(run, first);
  chain.Follow();
  RecognitionStart start{{chain.GetRegion(), {}}};
  constexpr std::size_t kFewest = 3;  // on a dense scan the first sphere may not be the tube
  if (chain.GetPoints().size() < kFewest) return start;
  start.tube = {SortTubePoints(chain.GetPoints()), chain.GetMeanRadius()};
  VRKHVMOutput::GetOut() << " Print Bqv : _ImposedNbOfPtsForFillet = " << start.tube.points.size()
                         << "         " << start.region.triangles.GetSize() << "\n";
  return start;
}
