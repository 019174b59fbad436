#include "growth_of_rounds/blend_tidying.h"

#include "growth/flat_regions.h"
#include "growth/form_checks.h"
#include "growth/form_of_surface.h"
#include "growth_of_rounds/blend_section.h"
#include "growth_of_rounds/rolling_ball.h"
#include "growth_of_rounds/straight_round.h"
#include "kernels/form_measure.h"
#include "kernels/sample.h"
#include "mesh_tools/triangle_walk.h"

namespace {

// Moved inwards by the radius, along the normals at its corners, a triangle of the blend shrinks to a piece
// of the ball's path, which is a line; one of a flat face keeps its shape.
class BlendTidier {
 public:
  BlendTidier(ExpansionRun& run, const FilletRegion& region, int seed)
      : m_Run(run),
        m_Mesh(run._Mesh),
        m_GeoUtil(run._GeoUtil),
        m_IsNoisy(run.IsNoisy()),
        m_Direction(FindStraightDirection(GetPlainSurface(run, region.triangles))),
        m_Shift(FindSignedRadius(run, region, seed)) {
    for (const SectionOnVertex& section : region.sections)
      if (section._Vertex != 0 && IsRadiusOfBall(section._Radius, region.radius) &&
          GetHeight(run, section) * m_Shift < 0)
        m_IsOnOtherSide.Insert(section._Vertex);
  }

  // What bends much more or less than the ball, but not as a flat face does, stays on a noisy part only.
  VRKRawCollint FindRoundSurface(const VRKRawCollint& triangles, int seed) const {
    const OrderedNumbers grown(triangles);
    return VRKWalkTriangles(
        m_Mesh, {seed}, [&](int from, int t) { return Shrinks(t, grown.Contains(t)) && RunsOn(from, t); });
  }

  VRKRawCollint Run(const VRKRawCollint& triangles, int seed) const {
    if (m_IsNoisy) return FindRoundSurface(triangles, seed);
    const OrderedNumbers grown(triangles);
    OrderedNumbers blend(VRKWalkTriangles(m_Mesh, {seed}, [&](int from, int t) {
      return IsBentAsBall(t, grown.Contains(t)) && RunsOn(from, t) && !IsOfOtherRound(t);
    }));
    FillGaps(grown, blend);
    return blend.GetNumbers();
  }

 private:
  enum class Weight { OfAngle, OfAngleAndArea };  // of the triangles in the normal at their corner

  // Narrow strips beside wide ones seem to bend otherwise than the ball. What was grown and runs on smoothly
  // into the blend alone belongs to it, unless it is flat.
  void FillGaps(const OrderedNumbers& grown, OrderedNumbers& blend) const {
    VRKNumberSet isMet;
    for (const int start : grown) {
      if (blend.Contains(start) || isMet.Contains(start)) continue;
      bool meetsBlend = false, leadsOut = false;
      const VRKRawCollint piece = VRKWalkTriangles(m_Mesh, {start}, [&](int from, int t) {
        if (!IsSmooth(m_Run, from, t)) return false;
        if (blend.Contains(t))
          meetsBlend = true;
        else if (!grown.Contains(t))
          leadsOut = true;
        else
          return true;
        return false;
      });
      for (const int t : piece) isMet.Insert(t);
      if (!meetsBlend || leadsOut) continue;
      if (std::ranges::none_of(piece, [&](int t) { return IsOfFlatFace(m_Run, t) || IsOfOtherRound(t); }))
        blend.Add(piece);
    }
  }

  // Along a straight piece a smaller turn is an edge than across it, where the blend turns itself.
  bool RunsOn(int from, int to) const {
    constexpr double kLargestTurn = 0.2;  // of the sine
    const VRKMathVector turn = m_GeoUtil.GetTriangleNormal(to) - m_GeoUtil.GetTriangleNormal(from);
    return IsSmooth(m_Run, from, to) && std::abs(Dot(turn, m_Direction)) <= kLargestTurn;
  }

  // Of another radius, or with the ball on the other side: a rib with a round end has one above its foot.
  bool IsOfOtherRound(int triangle) const {
    const std::optional<CylinderValues>& round = GetStraightRound(m_Run, triangle);
    return (round && !IsRadiusOfBall(round->radius, std::abs(m_Shift))) ||
           std::ranges::count_if(m_Mesh.GetTriangle(triangle),
                                 [&](int corner) { return m_IsOnOtherSide.Contains(corner); }) > 1;
  }

  bool Shrinks(int triangle, bool isGrown) const {
    constexpr double kFlat = 0.7, kRound = 0.5;
    return GetShrinkage(triangle) < (isGrown ? kFlat : kRound);
  }

  double GetShrinkage(int triangle) const {
    std::array<VRKMathPoint, 3> corners = m_Mesh.GetTrianglePositions(triangle);
    const double area = VRKFacetDoubledArea(corners).Norm();
    for (int k = 0; k < 3; ++k)
      corners[k] += m_Shift * GetNormal(triangle, m_Mesh.GetTriangle(triangle)[k], Weight::OfAngle);
    return area > 0 ? VRKFacetDoubledArea(corners).Norm() / area : VRKMathInfinite;
  }

  // Rounds of up to twice the radius shrink as well, and where rounds meet the surface bends as the narrower
  // one. Single triangles tell their curvature badly: those of a narrow round by normals that follow angles,
  // those of an uneven mesh by the others, and those at a sharp rim too small a one.
  bool IsBentAsBall(int triangle, bool isGrown) const {
    const auto [least, most] = isGrown ? std::pair{0.3, 1.25} : std::pair{0.9, 1.1};
    return std::ranges::any_of(std::array{Weight::OfAngleAndArea, Weight::OfAngle}, [&](Weight weight) {
      const double curvature = GetCurvature(triangle, weight);
      return curvature > least && curvature < most;
    });
  }

  // The largest one, as a share of the ball's. Moved inwards along the normals, a triangle's area is a
  // quadratic function of the way, and zero at the centres of curvature.
  double GetCurvature(int triangle, Weight weight) const {
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
    std::array<VRKMathVector, 3> ways;
    for (int k = 0; k < 3; ++k)
      ways[k] = m_Shift * GetNormal(triangle, m_Mesh.GetTriangle(triangle)[k], weight);
    const VRKMathVector a = p[1] - p[0], b = p[2] - p[0], da = ways[1] - ways[0], db = ways[2] - ways[0];
    const VRKMathVector normal = m_GeoUtil.GetTriangleNormal(triangle);
    const double area = Dot(Cross(a, b), normal), linear = Dot(Cross(a, db) + Cross(da, b), normal),
                 squared = Dot(Cross(da, db), normal);
    if (!(area > 0)) return 0;
    return (std::sqrt(std::max(linear * linear - 4 * area * squared, 0.0)) - linear) / (2 * area);
  }

  // Of the smooth surface that the triangle lies in: beyond a sharp edge another one begins.
  VRKMathVector GetNormal(int triangle, int vertex, Weight weight) const {
    constexpr std::size_t kMostTriangles = 50;  // the tip of a fan is a corner of all of its triangles
    VRKMathVector sum;
    for (const int t : TakeAtMost(kMostTriangles, m_Mesh.GetFacetNeighborsOfVertex(vertex))) {
      const int corner = VRKFacetCorner(m_Mesh.GetTriangle(t), vertex);
      if (!RunsOn(triangle, t)) continue;
      const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(t);
      sum += VRKFacetAngle(p, corner) * (weight == Weight::OfAngle ? 1 : VRKFacetDoubledArea(p).Norm()) *
             m_GeoUtil.GetTriangleNormal(t);
    }
    return sum.Normalized();
  }

  ExpansionRun& m_Run;
  const VRKIPolyMesh& m_Mesh;
  const VRKPolyGeoUtil& m_GeoUtil;
  const bool m_IsNoisy;
  const VRKMathVector m_Direction;
  const double m_Shift;          // from the surface to the ball's centre, along the normal
  VRKNumberSet m_IsOnOtherSide;  // vertices with a section of the ball's radius
};

}  // namespace

VRKRawCollint TidyBlend(ExpansionRun& run, const FilletRegion& grown, int seed) {
  return BlendTidier(run, grown, seed).Run(grown.triangles, seed);
}

VRKRawCollint FindRoundSurface(ExpansionRun& run, const FilletRegion& blend) {
  const int seed = run._SeedTriangle;
  return BlendTidier(run, blend, seed).FindRoundSurface(blend.triangles, seed);
}
