/*
 * Grows zones from patch to neighbouring patch, in two stages that work alike. BuildPlanarPatch
 * gathers seed planes as long as one plane stays within Exact of the corners taken so far;
 * BuildFreeSurface gathers planar patches that suit the one it starts from. Both walk
 * breadth-first over a list that grows while it is read, with a mark by patch number, and only
 * afterwards add the new patch and let it absorb the list.
 */
#include "segmentation_seeds/planar_zones.h"

#include "kernels/folded_angle.h"
#include "mesh/facet_geometry.h"
#include "segments/patch_geometry.h"

namespace {

// The plane of a growing zone, and the corners of its seeds.
class VRKPolyPlanarZone {
 public:
  VRKPolyPlanarZone(const VRKIPolySurface& surface, const CanonicForm& plane, const VRKRawCollint& vertices)
      : m_Surface(surface), m_Plane(plane), m_Vertices(vertices) {}

  VRKMathVector GetNormal() const { return GetAxis(m_Plane); }
  // The vertices lie on the plane, or on a new one through three far apart that takes in the whole zone.
  bool TryAddVertices(const VRKRawCollint& vertices, double tolerance) {
    if (!AreOn(m_Plane, vertices, tolerance) && !Refit(vertices, tolerance)) return false;
    m_Vertices.Append(vertices);
    return true;
  }

 private:
  bool AreOn(const CanonicForm& plane, const VRKRawCollint& vertices, double tolerance) const {
    return std::all_of(vertices.begin(), vertices.end(), [&](int vertex) {
      return GetDistance(plane, m_Surface.GetVertexPosition(vertex)) <= tolerance;
    });
  }
  template <class Distance>
  VRKMathPoint GetFarthest(const VRKRawCollint& vertices, Distance&& distance) const {
    VRKMathPoint farthest;
    // Starts below zero so that a point at distance 0 is taken too. On a tie the earlier point
    // stays, and the new vertices come before those of the zone.
    double largest = -1;
    for (const VRKRawCollint* list : {&vertices, &m_Vertices})
      for (const int vertex : *list) {
        const VRKMathPoint p = m_Surface.GetVertexPosition(vertex);
        if (const double d = distance(p); d > largest) {
          largest = d;
          farthest = p;
        }
      }
    return farthest;
  }
  bool Refit(const VRKRawCollint& vertices, double tolerance) {
    // Needs at least one vertex; BuildPlanarPatch passes over empty outlines. For a zone (0,0),
    // (10,0), (10,10), (0,10) and a new seed (20,0), (20,10), (10,10), (10,0), p0 is (20,0), p1 is
    // (0,10) at squared distance 500, and p2 is (20,10), about 8.9 from the line between them.
    const VRKMathPoint p0 = m_Surface.GetVertexPosition(vertices[1]);
    const VRKMathPoint p1 =
        GetFarthest(vertices, [&](const VRKMathPoint& p) { return p.SquareDistanceTo(p0); });
    const VRKMathVector along = (p1 - p0).Normalized();
    const VRKMathPoint p2 =
        GetFarthest(vertices, [&](const VRKMathPoint& p) { return Cross(p - p0, along).SquareNorm(); });
    VRKMathPlane frame;
    if (!frame.Set(p0, p1, p2)) return false;
    // The order of the three points decides which way the frame faces; the sign keeps the zone
    // facing as before.
    const double side = Dot(frame.GetNormal(), GetNormal()) < 0 ? -1 : 1;
    const PlaneValues plane{p0, side * frame.GetNormal()};
    if (!AreOn(plane, vertices, tolerance) || !AreOn(plane, m_Vertices, tolerance)) return false;
    m_Plane = plane;
    return true;
  }

  const VRKIPolySurface& m_Surface;
  CanonicForm m_Plane;
  VRKRawCollint m_Vertices;  // some more than once
};

}  // namespace

void VRKPolyPlanarZoneFinder::BuildPlanarPatch(int seedId) {
  const auto* seed = m_Segments.GetPatchAs<VRKPolyPlanePatch>(seedId);
  if (!seed || !m_Segments.IsPatchRegistred(seedId)) return;
  const VRKIPolySurface& surface = *m_Data.GetSurface();
  m_FoundFrom.resize(static_cast<std::size_t>(m_Segments.GetNbPatchs()) + 1);

  VRKPolyPlanarZone zone(surface, seed->_Form, seed->_BoundaryVertices);
  VRKRawCollint found{seedId};
  m_FoundFrom[seedId] = seedId;
  for (int i = 1; i <= found.Size(); ++i)
    for (const int neighbour : m_Segments.GetPatchNeighbors(found[i])) {
      const auto* plane = m_Segments.GetPatchAs<VRKPolyPlanePatch>(neighbour);
      // A seed that is refused below gets no mark: met again from another member, it may fit a
      // plane refitted meanwhile.
      if (!plane || m_FoundFrom[neighbour] == seedId || plane->_BoundaryVertices.Size() == 0) continue;
      if (!(FoldedAngle(GetAxis(plane->_Form), zone.GetNormal()) < m_Tolerances._Align)) continue;
      if (!zone.TryAddVertices(plane->_BoundaryVertices, m_Tolerances._Exact)) continue;
      m_FoundFrom[neighbour] = seedId;
      found.Append(neighbour);
    }

  VRKPolyPlanarPatch& planar = m_Segments.AddPlanarPatch();
  planar._SeedId = seedId;
  planar._Area = 0;
  for (const int id : found) planar._Area += m_Segments.GetPatchAs<VRKPolyPlanePatch>(id)->_Area;
  planar._Form = seed->_Form;
  for (const int id : found) m_Segments.AbsorbPatch(planar.GetId(), id);
  if (planar.GetNbElements() > 1) SetMeanPlane(surface, planar);
}

void VRKPolyFreeSurfFinder::BuildFreeSurface(int id) {
  const auto* start = m_Segments.GetPatchAs<VRKPolyPlanarPatch>(id);
  if (!start || !m_Segments.IsPatchRegistred(id)) return;
  m_MetFrom.resize(static_cast<std::size_t>(m_Segments.GetNbPatchs()) + 1);
  VRKRawCollint found{id};
  m_MetFrom[id] = id;
  for (int i = 1; i <= found.Size(); ++i)
    for (const int neighbour : m_Segments.GetPatchNeighbors(found[i])) {
      const auto* planar = m_Segments.GetPatchAs<VRKPolyPlanarPatch>(neighbour);
      if (!planar || m_MetFrom[neighbour] == id) continue;
      // Marked before the test, because the comparison is with the start and comes out the same
      // from whichever side the patch is met. If patches turn by 40 degrees each in one direction,
      // the second step is 80 from the start and is refused.
      m_MetFrom[neighbour] = id;
      if (ArePlanarPatchesCompatible(*start, *planar)) found.Append(neighbour);
    }
  if (found.Size() == 1) return;
  const int surface = m_Segments.AddFreeSurfPatch().GetId();
  for (const int planar : found) m_Segments.AbsorbPatch(surface, planar);
}

double VRKPolyFreeSurfFinder::GetFacetSize(const VRKPolyPlanarPatch& patch) {
  const auto place = static_cast<std::size_t>(patch.GetId());
  if (place >= m_FacetSizes.size())
    m_FacetSizes.resize(static_cast<std::size_t>(m_Segments.GetNbPatchs()) + 1);
  double& size = m_FacetSizes[place];
  if (size == 0)
    for (const int facet : patch.GetElements())
      size = std::max(size, VRKFacetSquaredMedian(m_Data.GetSurface()->GetTrianglePositions(facet)));
  return size;
}

bool VRKPolyFreeSurfFinder::ArePlanarPatchesCompatible(const VRKPolyPlanarPatch& a,
                                                       const VRKPolyPlanarPatch& b) {
  const auto getRatio = [](double x, double y) { return std::max(x, y) / std::min(x, y); };
  // The sizes are squared lengths: medians of 2 and 4 give 16 / 4 = 4 and pass, 2 and 5 give 25 /
  // 4 = 6.25 and do not.
  if (getRatio(GetFacetSize(a), GetFacetSize(b)) > 5) return false;
  const VRKMathVector normalA = GetAxis(a._Form), normalB = GetAxis(b._Form);
  const double fold = normalA.AngleTo(normalB);
  // For unit normals this is the sine of the fold times both areas: 10 and 4 at 30 degrees give
  // 0.5 * 40 = 20. The sine is small again near 180 degrees, which the limit on the fold shuts
  // out.
  const double bend = Cross(normalA, normalB).Norm() * a._Area * b._Area;
  if (!(bend < m_Tolerances._SNT) || !(fold < 60)) return false;
  return getRatio(a._Area, b._Area) <= 100 || fold < m_Tolerances._Align;
}
