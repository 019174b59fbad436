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
  return seed;
}

void VRKPolyPlaneSeedFinder::SetOutlines(int firstSeed) {
  VRKParallelFor(firstSeed, m_Segments.GetNbPatchs() + 1, [&](int id) {
    if (auto* seed = m_Segments.GetPatchAs<VRKPolyPlanePatch>(id)) SetOutline(*seed);
  });
}

// It faces as most of its area does: the first triangle may be one that is folded over. A loose one without
// area lies in many planes, of which any will do.
void VRKPolyPlaneSeedFinder::Grow(VRKPolyPlanePatch& seed) {
  const int first = seed.GetFirstElement();
  const VRKMathVector ofFirst = m_Normals[first];
  const VRKRawCollint found = VRKWalkTriangles(m_Surface, {first}, [&](int next) {
    return m_Segments.IsElementAvailable(next) &&
           FoldedAngle(m_Normals[next], ofFirst) < m_Tolerances._AlignExact;
  });
  VRKMathVector sum;       // as if all faced like the first
  double facingAlike = 0;  // area, less that which faces the other way
  for (const int facet : found) {
    m_Segments.AddElementToPatch(facet, seed.GetId());
    double area = 0;
    const VRKMathVector normal = VRKFacetNormal(m_Surface.GetTrianglePositions(facet), &area);
    const double side = Dot(normal, ofFirst) < 0 ? -area : area;
    sum += side * normal;
    facingAlike += side;
    seed._Area += area;
  }
  const std::array<VRKMathPoint, 3> p = m_Surface.GetTrianglePositions(first);
  const VRKMathVector normal = sum.SquareNorm() > 0         ? sum.Normalized()
                               : ofFirst == VRKMathVector{} ? VRKMathPlane(p[0], p[1], p[2]).GetNormal()
                                                            : ofFirst;
  seed._Form =
      PlaneValues{VRKFacetCentroid(p), VRKMostFacesAgainst(facingAlike, seed._Area) ? -normal : normal};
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
    const auto& plane = std::get<PlaneValues>(seed._Form);
    const VRKMathPlane frame(plane.origin, plane.normal);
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
