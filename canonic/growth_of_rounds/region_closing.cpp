/*
 * Grows a set of triangles over the notches in its border, first across shared sides, then round
 * single vertices. Both passes work on one region and one list of triangles set aside: what the
 * first sets aside, the second leaves out, so their order matters. Flat faces that open widely
 * beyond the region, and triangles of unlike size, stay outside.
 */
#include "growth_of_rounds/region_closing.h"

#include "growth/flat_regions.h"
#include "growth/region_tools.h"
#include "growth/triangle_shape.h"
#include "mesh_tools/triangle_walk.h"

namespace {

// Smooths the border of the region without asking for a form.
class RegionClosing {
 public:
  RegionClosing(ExpansionRun& run, const OrderedNumbers& region, const OrderedNumbers& setAside)
      : m_Run(run), m_Region(region), m_SetAside(setAside) {
    // Measured once, before anything is added, so the limits for area and size do not drift as the
    // region grows.
    const SizeSums sums = AddUp(run, m_Region.GetNumbers());
    m_Area = sums.area;
    m_MeanSize = sums.size / m_Region.GetSize();
  }

  const OrderedNumbers& GetRegion() const { return m_Region; }

  void CloseByEdges() {
    OrderedNumbers front;
    for (const int t : m_Region) AddNeighbours(t, front);
    // The front grows while it is walked, hence an index, which counts from 1, and a size asked
    // for anew at each step.
    for (int i = 1; i <= front.GetSize(); ++i) {
      const int t = front.GetNumbers()[i];
      if (m_Region.Contains(t) || m_SetAside.Contains(t) || !HasFittingSize(t, 5)) continue;
      if (OpensIntoFlatFace(t)) {
        // The whole flat face is set aside, so its other triangles are skipped without asking
        // again.
        m_SetAside.Add(GetFlatRegion(m_Run, t).triangles);
        continue;
      }
      // With two sides in the region, a triangle trades both for its third, which is shorter than
      // their sum.
      if (CountNeighboursInside(t) < 2) continue;
      m_Region.Add(t);
      AddNeighbours(t, front);
    }
  }

  void CloseByFans() {
    // Vertices are gathered before any fan is added, so new triangles bring no further ones; but
    // each fan is judged against the region as earlier fans left it.
    OrderedNumbers vertices, refused;
    for (const int t : m_Region)
      for (const int v : m_Run._Mesh.GetTriangle(t)) vertices.Add(v);
    constexpr int kLargestFan = 6;
    for (const int v : vertices) {
      OrderedNumbers fan;
      int nbTouching = 0;
      for (const int t : m_Run._Mesh.GetFacetNeighborsOfVertex(v)) {
        if (m_Region.Contains(t) || refused.Contains(t)) continue;
        if (!IsClosingCandidate(t, refused)) continue;
        fan.Add(t);
        if (CountNeighboursInside(t) > 0) ++nbTouching;
      }
      if (fan.GetSize() >= 1 && fan.GetSize() <= kLargestFan && nbTouching == 2 &&
          ShortensBorderAroundVertex(v, fan))
        m_Region.Add(fan.GetNumbers());
    }
  }

 private:
  bool OpensIntoFlatFace(int triangle) {
    const FlatRegion& flat = GetFlatRegion(m_Run, triangle);
    // A quick way out: with a region of area 50, a flat face with fewer than two borders and an
    // area up to 10 does not count as opening.
    if (flat.nbBorders < 2 && flat.area <= m_Area / 5) return false;
    const VRKRawCollint beyond = Without(flat.triangles, m_Region);
    return OpensWidely(flat, {beyond.Size(), AddUp(m_Run, beyond).area}, m_Area);
  }
  void AddNeighbours(int triangle, OrderedNumbers& front) const {
    for (const int t : VRKTrianglesBeside(m_Run._Mesh, triangle))
      if (!m_Region.Contains(t)) front.Add(t);
  }
  int CountNeighboursInside(int triangle) const {
    int count = 0;
    for (const int t : VRKTrianglesBeside(m_Run._Mesh, triangle)) count += m_Region.Contains(t);
    return count;
  }

  // Beside the region's mean triangle and a neighbour in the region.
  bool HasFittingSize(int triangle, double smallestScore) {
    const double size = GetShape(m_Run, triangle).size;
    if (GetSimilarity(size, m_MeanSize) < smallestScore) return false;
    // The middle triangles of a fan may meet the region only at the vertex, so the mean size alone
    // decides.
    if (CountNeighboursInside(triangle) == 0) return true;
    for (const int t : VRKTrianglesBeside(m_Run._Mesh, triangle))
      if (m_Region.Contains(t) && GetSimilarity(size, GetShape(m_Run, t).size) >= smallestScore) return true;
    return false;
  }

  bool IsClosingCandidate(int triangle, OrderedNumbers& refused) {
    constexpr double kSmallestScore = 2.5;
    if (!OpensIntoFlatFace(triangle) && !m_SetAside.Contains(triangle) &&
        HasFittingSize(triangle, kSmallestScore))
      return true;
    refused.Add(triangle);
    refused.Add(GetFlatRegion(m_Run, triangle).triangles);
    return false;
  }

  // Compares the two sides at the vertex with the outer sides of the fan.
  bool ShortensBorderAroundVertex(int vertex, const OrderedNumbers& fan) const {
    const VRKIPolyMesh& mesh = m_Run._Mesh;
    const auto getLength = [&](const std::array<int, 2>& edge) {
      return mesh.GetVertexPosition(edge[0]).DistanceTo(mesh.GetVertexPosition(edge[1]));
    };
    double before = 0, after = 0;
    // Sides between two triangles of the fan count in neither sum.
    for (const int t : fan) {
      int inside = 0, outside = 0;
      for (const int neighbour : VRKTrianglesBeside(mesh, t)) {
        if (m_Region.Contains(neighbour))
          inside = inside != 0 ? inside : neighbour;
        else if (!fan.Contains(neighbour))
          outside = neighbour;
      }
      if (outside == 0) return false;
      after += getLength(mesh.GetBar(t, outside));
      if (inside == 0) continue;
      const std::array<int, 2> anchor = mesh.GetBar(t, inside);
      // A side in the region that does not end at the vertex belongs to another stretch of border,
      // so the fan is turned down.
      if (anchor[0] != vertex && anchor[1] != vertex) return false;
      before += getLength(anchor);
    }
    constexpr double kEqual = 0.001;  // of the length
    // Inner sides of 1 and 1 against outer ones of 0.6, 0.6 and 0.6 give 1.8 < 1.998, so that fan
    // is taken; one of equal length is not.
    return after < (1 - kEqual) * before;
  }

  ExpansionRun& m_Run;
  OrderedNumbers m_Region, m_SetAside;
  double m_Area, m_MeanSize;
};

}  // namespace

OrderedNumbers CloseFilletRegion(ExpansionRun& run, const OrderedNumbers& triangles,
                                 const OrderedNumbers& setAside) {
  // An empty region has no mean size: the constructor would divide by zero.
  if (triangles.IsEmpty()) return triangles;
  RegionClosing closing(run, triangles, setAside);
  closing.CloseByEdges();
  closing.CloseByFans();
  return closing.GetRegion();
}
