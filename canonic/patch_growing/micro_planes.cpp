/*
 * Looks for a cylinder pattern round a seed: flat quadrangles in a row, each turned against the
 * one before by about the same angle. The seed is paired with a neighbour to make the first
 * quadrangle, its neighbours are paired likewise, and rows of three are tested by IsStrip. A row
 * that passes is lengthened by GoOn to four, which also has to pass as a row of three at its new
 * end. The result is either eight triangles or none.
 */
#include "patch_growing/micro_planes.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "kernels/folded_angle.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"
#include "system/output.h"

namespace {

// Two neighbouring triangles in one plane.
struct MicroPlane {
  int triangle1 = 0, triangle2 = 0;
  VRKRawCollint neighbours, vertices;
  VRKMathVector normal;
  double area = 0;
};
using Found = std::optional<MicroPlane>;

VRKRawCollint GetCorners(const VRKIPolySurface& surface, int triangle) {
  const std::array<int, 3> corners = surface.GetTriangle(triangle);
  return {corners[0], corners[1], corners[2]};
}

bool HaveCommon(const VRKRawCollint& a, const VRKRawCollint& b) {
  return VRKRawCollint::Intersection(a, b).Size() > 0;
}

class StripFinder {
 public:
  explicit StripFinder(const VRKPolyCanonicOperData& data) : m_Data(data), m_Surface(*data.GetSurface()) {}

  // With the neighbour over the longest side, the diagonal of a quadrangle, as far as several are flat.
  Found MakeMicroPlane(int triangle) const {
    VRKMathVector normal, beside;
    if (m_Data.GetFacetNormal(triangle, normal) < 0) return std::nullopt;
    Found found;
    double longest = 0;
    // In a flat quadrangle of 3 by 4 the neighbours over the sides of 3, 4 and 5 may all be flat;
    // the one over 5, the diagonal, wins. Neighbours that are not flat don't raise the longest
    // length, so a long crease does not hide a shorter diagonal.
    for (const int neighbour : VRKTrianglesBeside(m_Surface, triangle)) {
      const std::array<int, 2> side = m_Surface.GetBar(triangle, neighbour);
      const double length =
          m_Surface.GetVertexPosition(side[0]).DistanceTo(m_Surface.GetVertexPosition(side[1]));
      if (length <= longest || m_Data.GetFacetNormal(neighbour, beside) < 0 ||
          FoldedAngle(normal, beside) >= kFlatQuadrangle)
        continue;
      longest = length;
      found = MakeMicroPlane(triangle, neighbour, (normal + beside) / 2);
    }
    return found;
  }

  // The four planes of a strip that contains the first one; empty when there is none.
  std::vector<MicroPlane> FindStrip(const MicroPlane& seed) const {
    constexpr int kMostCandidates = 4;
    std::vector<MicroPlane> candidates;
    for (int i = 1; i <= std::min(seed.neighbours.Size(), kMostCandidates); ++i)
      if (const Found candidate = MakeMicroPlane(seed.neighbours[i])) candidates.push_back(*candidate);
    // First the seed is tried between two candidates, and the fourth plane is sought beyond either
    // of them. Failing that, the seed stands at the end of a row through p, which is lengthened on
    // the seed's side or beyond q. The planes come back in the order in which they were found, not
    // in that of the row.
    for (auto p = candidates.begin(); p != candidates.end(); ++p) {
      for (auto q = p + 1; q != candidates.end(); ++q) {
        if (!IsStrip(*p, seed, *q)) continue;
        if (const Found r = GoOn(seed, *p)) return {seed, *p, *q, *r};
        if (const Found r = GoOn(seed, *q)) return {seed, *p, *q, *r};
      }
      const Found q = GoOn(seed, *p);
      if (!q) continue;
      if (const Found r = GoOn(*p, seed)) return {seed, *p, *q, *r};
      if (const Found r = GoOn(*p, *q)) return {seed, *p, *q, *r};
    }
    return {};
  }

 private:
  MicroPlane MakeMicroPlane(int triangle1, int triangle2, const VRKMathVector& normal) const {
    MicroPlane plane{triangle1, triangle2, {}, GetCorners(m_Surface, triangle1), normal, 0};
    for (const int t : {triangle2, triangle1})
      for (const int neighbour : VRKTrianglesBeside(m_Surface, t))
        if (neighbour != triangle1 && neighbour != triangle2) plane.neighbours.Append(neighbour);
    plane.vertices.Append(GetCorners(m_Surface, triangle2));
    // The two triangles share a side, so four of the six corners remain.
    plane.vertices.RemoveDuplicates();
    for (const int t : {triangle1, triangle2}) {
      double area = 0;
      VRKFacetNormal(m_Surface.GetTrianglePositions(t), &area);
      plane.area += area;
    }
    return plane;
  }

  // The next plane beyond b, seen from a, when the three make a strip.
  Found GoOn(const MicroPlane& a, const MicroPlane& b) const {
    // Neighbours that touch a lie beside the row, not ahead. The first of the others that makes a
    // flat quadrangle decides: if it gives no strip, no further one is tried.
    for (const int triangle : b.neighbours) {
      if (HaveCommon(GetCorners(m_Surface, triangle), a.vertices)) continue;
      const Found next = MakeMicroPlane(triangle);
      if (next) return IsStrip(a, b, *next) ? next : std::nullopt;
    }
    return std::nullopt;
  }

  static bool IsStrip(const MicroPlane& a, const MicroPlane& b, const MicroPlane& c) {
    VRKRawCollint triangles{a.triangle1, a.triangle2, b.triangle1, b.triangle2, c.triangle1, c.triangle2};
    triangles.RemoveDuplicates();
    // Six different triangles are needed, and the outer planes may not touch. Then each corner of
    // b has to belong to a or c, so that b fills the whole gap between them.
    if (triangles.Size() < 6 || HaveCommon(a.vertices, c.vertices)) return false;
    if (std::any_of(b.vertices.begin(), b.vertices.end(),
                    [&](int v) { return a.vertices.Locate(v) == 0 && c.vertices.Locate(v) == 0; }))
      return false;
    const double ab = a.normal.AngleTo(b.normal), bc = b.normal.AngleTo(c.normal),
                 ac = a.normal.AngleTo(c.normal);
    const auto isTurn = [](double angle) { return 0.5 < angle && angle < 20; };
    // Turns of 10 and 12 degrees with 22 between the outer planes pass. If the second turned back,
    // the outer ones would be only 2 apart, 20 off the sum, and the row is refused. The mean area
    // of the outer planes must lie between half and one and a half times that of b.
    return isTurn(ab) && isTurn(bc) && std::abs(ab - bc) < 5 && std::abs(ac - ab - bc) < 1 &&
           std::abs((a.area + c.area) / (2 * b.area) - 1) < 0.5;
  }

  const VRKPolyCanonicOperData& m_Data;
  const VRKIPolySurface& m_Surface;
};

}  // namespace

VRKRawCollint FindStripOfMicroPlanes(const VRKPolyCanonicOperData& data, int seed) {
  const StripFinder finder(data);
  const Found first = finder.MakeMicroPlane(seed);
  if (!first) {
    VRKHVMOutput::GetOut() << "@@@@@ERROR : Le triangle point\xE9 n'est pas sur un pattern Cylindre\n";
    return {};
  }
  VRKRawCollint triangles;
  // The seed's plane leads the strip, which puts its two triangles first.
  for (const MicroPlane& plane : finder.FindStrip(*first)) {
    triangles.Append(plane.triangle1);
    triangles.Append(plane.triangle2);
  }
  if (triangles.Size() == 0) VRKHVMOutput::GetOut() << "@@@@@ERROR : pas 3 microplans contigues\n";
  return triangles;
}
