#include "segmentation_seeds/plane_seeds.h"

#include "kernels/folded_angle.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"
#include "polygon/convex_hull.h"
#include "segmentation_seeds/straight_runs.h"
#include "system/parallel.h"

VRKPolyPlaneSeedFinder::VRKPolyPlaneSeedFinder(const VRKPolyCanonicTolerances& tolerances,
                                               VRKPolySegmentManager& segments)
    : VRKPolyPatchFinder(tolerances, segments),
      m_Surface(*m_Data.GetSurface()),
      m_Normals(std::vector<VRKMathVector>(static_cast<std::size_t>(m_Surface.GetMaxTriangleIndex()))) {
  VRKParallelFor(1, m_Surface.GetMaxTriangleIndex() + 1,
                 [&](int facet) { m_Data.GetFacetNormal(facet, m_Normals[facet]); });
}

VRKPolyPlanePatch& VRKPolyPlaneSeedFinder::FindPlaneFromFacet(int facet) {
  VRKPolyPlanePatch& seed = m_Segments.AddPlanePatch();
  m_Segments.AddElementToPatch(facet, seed.GetId());
  Grow(seed);
  const VRKMathPlane frame = GetFrame(seed);
  seed._Form = PlaneValues{frame.GetOrigin(), frame.GetNormal()};
  return seed;
}

void VRKPolyPlaneSeedFinder::SetOutlines(int firstSeed) {
  VRKParallelFor(firstSeed, m_Segments.GetNbPatchs() + 1, [&](int id) {
    if (auto* seed = m_Segments.GetPatchAs<VRKPolyPlanePatch>(id)) SetOutline(*seed);
  });
}

void VRKPolyPlaneSeedFinder::Grow(VRKPolyPlanePatch& seed) {
  const VRKMathVector normal = m_Normals[seed.GetFirstElement()];
  const VRKRawCollint found = VRKWalkTriangles(m_Surface, {seed.GetFirstElement()}, [&](int next) {
    return m_Segments.IsElementAvailable(next) &&
           FoldedAngle(m_Normals[next], normal) < m_Tolerances._AlignExact;
  });
  for (const int facet : found) {
    m_Segments.AddElementToPatch(facet, seed.GetId());
    double area = 0;
    VRKFacetNormal(m_Surface.GetTrianglePositions(facet), &area);
    seed._Area += area;
  }
}

VRKMathPlane VRKPolyPlaneSeedFinder::GetFrame(const VRKPolyPlanePatch& seed) const {
  const int first = seed.GetFirstElement();
  const std::array<VRKMathPoint, 3> p = m_Surface.GetTrianglePositions(first);
  const VRKMathPoint centre = VRKFacetCentroid(p);
  const bool isSliver = VRKFacetNormal(p) == VRKMathVector{};
  return isSliver ? VRKMathPlane(centre, m_Normals[first]) : VRKMathPlane(centre, p[1] - p[0], p[2] - p[0]);
}

// The border itself when it is a single triangle or quadrangle, else its convex hull.
void VRKPolyPlaneSeedFinder::SetOutline(VRKPolyPlanePatch& seed) const {
  VRKPolyContour contour;
  for (const int facet : seed.GetElements()) {
    const std::array<int, 3> corners = m_Surface.GetTriangle(facet);
    for (int k = 0; k < 3; ++k) contour.AddBar(corners[k], corners[(k + 1) % 3], 0);
  }
  contour.UpdateLoops();
  const std::vector<VRKRawCollint> loops = contour.GetLoops();
  if (loops.size() == 1 && loops[0].Size() <= 4) {
    seed._BoundaryVertices = loops[0];
  } else {
    // Where two bodies touch, a triangle of each lies in one place: the seed has no border of its own.
    VRKRawCollint vertices = contour.GetAllContourVertices();
    if (vertices.Size() == 0) vertices = GetVerticesOfFacets(m_Surface, seed.GetElements());
    const VRKMathPlane frame = GetFrame(seed);
    std::vector<VRKMathPoint2D> positions(static_cast<std::size_t>(vertices.Size()));
    for (std::size_t i = 0; i < positions.size(); ++i)
      frame.Project(m_Surface.GetVertexPosition(vertices[static_cast<int>(i) + 1]), positions[i].x,
                    positions[i].y);
    for (const int corner : VRKPolyConvexHullOper2D::Run(positions))
      seed._BoundaryVertices.Append(vertices[corner + 1]);
  }
  RemoveStraightVertices(seed._BoundaryVertices);
}

void VRKPolyPlaneSeedFinder::RemoveStraightVertices(VRKRawCollint& loop) const {
  const int size = loop.Size();
  const auto positionAt = [&](int i) { return m_Surface.GetVertexPosition(loop[(i + size - 1) % size + 1]); };
  VRKRawCollint straight;
  for (int i = 1; i <= size; ++i)
    if (IsStraight(positionAt(i - 1), positionAt(i), positionAt(i + 1), m_Tolerances._AlignExact))
      straight.Append(loop[i]);
  if (straight.Size() > 0) loop.Remove(straight);
}
