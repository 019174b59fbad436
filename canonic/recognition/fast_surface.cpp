#include "recognition/fast_surface.h"

#include <algorithm>

#include "kernels/form_distances.h"
#include "math/inertial_frame.h"
#include "mesh/facet_geometry.h"

FastSurface::FastSurface(const VRKIPolySurface& surface, const VRKPolyFastRecognizeTolerances& tolerances)
    : m_Surface(surface), m_Tolerances(tolerances) {
  std::vector<VRKMathVector> normals(static_cast<std::size_t>(surface.GetNbVertices()) + 1);
  for (const int t : surface.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = surface.GetTrianglePositions(t);
    const double longest = std::sqrt(
        std::max({p[0].SquareDistanceTo(p[1]), p[1].SquareDistanceTo(p[2]), p[2].SquareDistanceTo(p[0])}));
    const bool isSound = Cross(p[1] - p[0], p[2] - p[0]).Norm() >= tolerances.Exact * longest && longest > 0;
    if (!isSound) continue;
    const VRKMathVector normal = VRKFacetNormal(p);
    for (int k = 0; k < 3; ++k) normals[surface.GetTriangle(t)[k]] += VRKFacetAngle(p, k) * normal;
  }
  const bool hasSound = std::any_of(normals.begin(), normals.end(),
                                    [](const VRKMathVector& n) { return n != VRKMathVector{}; });
  for (const int v : surface.GetVertexIterator()) {
    const bool isGiven = surface.HasGivenNormal(v) && normals[v] != VRKMathVector{};
    normals[v] = isGiven || !hasSound ? surface.GetNormal(v) : normals[v].Normalized();
  }
  m_Vertices.reserve(static_cast<std::size_t>(surface.GetNbVertices()));
  VRKMathBox box;
  VRKMathVector sum;
  for (const int v : surface.GetVertexIterator()) {
    const VRKMathPoint p = surface.GetVertexPosition(v);
    m_Vertices.push_back({p, normals[v]});
    box.AddInside(p);
    sum += p - m_Vertices[0].position;
  }
  if (m_Vertices.empty()) return;
  m_Centroid = m_Vertices[0].position + sum / static_cast<double>(m_Vertices.size());
  m_Diagonal = box.GetDiagonal();
}

bool FastSurface::HasNormals() const {
  return std::any_of(m_Vertices.begin(), m_Vertices.end(),
                     [](const Vertex& v) { return v.normal != VRKMathVector{}; });
}

std::vector<VRKMathPoint> FastSurface::GetPositions() const {
  std::vector<VRKMathPoint> positions;
  positions.reserve(m_Vertices.size());
  for (const Vertex& v : m_Vertices) positions.push_back(v.position);
  return positions;
}

bool RecognizePlane(const FastSurface& surface, VRKPolyGeometricForm& form) {
  const auto frame = InertialFrame_P(surface.GetPositions());
  if (!frame) return false;
  const VRKMathVector normal = frame->axes[2];
  // No test of the triangles: they lie in the plane of their vertices.
  const bool isPlane = surface.AreVerticesAccepted(
      [&](const VRKMathPoint& p) { return DistanceToPlane(p, frame->centroid, normal); },
      [&](const FastSurface::Vertex& v) { return surface.IsParallel(v.normal, normal); });
  if (isPlane) form.SetPlane(frame->centroid, normal);
  return isPlane;
}
