/*
 * Gathers what the recognisers of one surface need, its vertices with normals, centroid and
 * extent, and judges candidate forms against it. Construction picks the triangles whose normals
 * can be relied on, then makes vertex normals from them; the same triangles serve again when a
 * candidate is tested. Accepts goes from vertex distances over normals to triangle centres and
 * stops at the first failure. RecognizePlane makes its own candidate and tests it without Accepts.
 */
#include "recognition/fast_surface.h"

#include <algorithm>

#include "kernels/canonic_oper_data.h"
#include "math/inertial_frame.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/facet_sets.h"

namespace {

// Triangles that are at least as high as the tolerance; on a mesh that has none, all.
std::vector<int> FindSoundTriangles(const VRKIPolySurface& surface, double exact) {
  std::vector<int> all, sound;
  for (const int t : surface.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = surface.GetTrianglePositions(t);
    const double longest = std::sqrt(
        std::max({p[0].SquareDistanceTo(p[1]), p[1].SquareDistanceTo(p[2]), p[2].SquareDistanceTo(p[0])}));
    all.push_back(t);
    // Doubled area over the longest side is the smallest height: 0.05 / 10 = 0.005 fails an Exact
    // of 0.01. Without the test for a positive length a triangle shrunk to a point would pass as 0
    // >= 0.
    if (longest > 0 && VRKFacetDoubledArea(p).Norm() >= exact * longest) sound.push_back(t);
  }
  return sound.empty() ? all : sound;
}

// For each vertex, from 0 on, the mean of its triangles' normals weighted by their angles, with every vertex
// where `place` puts it.
template <class Place>
std::vector<VRKMathVector> MakeNormals(const VRKIPolySurface& surface, std::span<const int> triangles,
                                       Place&& place) {
  std::vector<VRKMathVector> normals(static_cast<std::size_t>(surface.GetNbVertices()));
  for (const int t : triangles) {
    const std::array<int, 3> corners = surface.GetTriangle(t);
    const std::array<VRKMathPoint, 3> p{place(corners[0]), place(corners[1]), place(corners[2])};
    const VRKMathVector normal = VRKFacetNormal(p);
    // Vertex numbers start at 1, places at 0. Weighting by angle makes the cut of a flat corner
    // irrelevant: two triangles of 45 degrees count as much as one of 90.
    for (int k = 0; k < 3; ++k) normals[corners[k] - 1] += VRKFacetAngle(p, k) * normal;
  }
  for (VRKMathVector& n : normals) n = n.Normalized();
  return normals;
}

bool IsParallel(const VRKMathVector& normal, const VRKMathVector& expected, double align) {
  return std::abs(std::abs(Dot(normal, expected)) - 1) <= align;
}

}  // namespace

// Surface and tolerances are kept by reference and must outlive this object.
FastSurface::FastSurface(const VRKIPolySurface& surface, const VRKPolyFastRecognizeTolerances& tolerances)
    : m_Surface(surface),
      m_Tolerances(tolerances),
      m_SoundTriangles(FindSoundTriangles(surface, tolerances.Exact)) {
  const std::vector<VRKMathVector> made =
      MakeNormals(surface, m_SoundTriangles, [&](int v) { return surface.GetVertexPosition(v); });
  m_Vertices.reserve(made.size());
  // The vertices must come in the order 1, 2, 3 and so on, since CheckVertexNormals finds vertex v
  // at place v - 1.
  for (const int v : surface.GetVertexIterator()) {
    const VRKMathPoint p = surface.GetVertexPosition(v);
    VRKMathVector normal = made[v - 1];
    // A given normal needs a made one beside it to tell the side of the triangles: a product of
    // -0.98 turns it round. Without a made one the normal stays zero and is not tested.
    const bool isGiven = surface.HasGivenNormal(v) && normal != VRKMathVector{};
    if (isGiven) normal = std::copysign(1.0, Dot(surface.GetNormal(v), normal)) * surface.GetNormal(v);
    m_Vertices.push_back({p, normal, isGiven});
  }
  const std::vector<VRKMathPoint> positions = GetPositions();
  m_Centroid = GetMeanPoint(positions);
  m_Diagonal = GetBoxOfPoints(positions).GetDiagonal();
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

bool FastSurface::Accepts(const CanonicForm& candidate) const {
  return IsWithin(m_Tolerances.Exact, candidate) && CheckVertexNormals(candidate) &&
         CheckTriangles(candidate);
}

// A distance that is not a number fails the comparison and so rejects the form.
bool FastSurface::IsWithin(double tolerance, const CanonicForm& form) const {
  return std::ranges::all_of(
      m_Vertices, [&](const Vertex& v) { return GetDistance(form, v.position) <= tolerance; });
}

// A normal may point to either side of the form. One that the mesh made is compared with the one that the
// same triangles would make with their corners exactly on the form: both lean alike.
bool FastSurface::CheckVertexNormals(const CanonicForm& form) const {
  const std::vector<VRKMathVector> made = MakeNormals(m_Surface, m_SoundTriangles, [&](int v) {
    const VRKMathPoint& p = m_Vertices[v - 1].position;
    return p - GetHeight(form, p) * GetNormal(form, p);
  });
  // On cylinders and cones only the part of the normal along the axis is compared, with either
  // sign: -0.5 matches an expected 0.5.
  const bool hasSlope = Is<CylinderValues>(form) || Is<TruncatedCone>(form);
  const VRKMathVector axis = GetAxis(form);
  const auto isAligned = [&](const VRKMathVector& normal, const VRKMathVector& expected) {
    if (!hasSlope) return IsParallel(normal, expected, m_Tolerances.Align);
    const double slope = Dot(normal, axis), expectedSlope = Dot(expected, axis);
    return std::min(std::abs(slope - expectedSlope), std::abs(slope + expectedSlope)) <= m_Tolerances.Align;
  };
  for (std::size_t i = 0; i < m_Vertices.size(); ++i) {
    const auto& [position, normal, isGiven] = m_Vertices[i];
    // On meshes with fewer than kEnoughVertices, made normals are compared with the form's own,
    // like given ones. The tip matters only in that comparison, as a remade normal exists there
    // too.
    const bool isMade = !isGiven && m_Vertices.size() >= kEnoughVertices;
    const bool isTested = normal != VRKMathVector{} && (isMade || !IsTip(form, position));
    if (isTested && !isAligned(normal, isMade ? made[i] : GetNormal(form, position))) return false;
  }
  return true;
}

bool FastSurface::CheckTriangles(const CanonicForm& form) const {
  const VRKPolyCanonicOperData flat(&m_Surface, false), curved(&m_Surface, true);
  // Goes through all triangles, also the low ones that were left out of the normals.
  for (const int t : m_Surface.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = m_Surface.GetTrianglePositions(t);
    const bool isFlat =
        !m_Tolerances.UseUVInterpolation ||
        std::any_of(p.begin(), p.end(), [&](const VRKMathPoint& q) { return IsTip(form, q); });
    VRKMathPoint inner;
    (isFlat ? flat : curved).GetTriangleCenter(t, inner);
    // Written as a negation so that a distance that is not a number rejects the form.
    if (!(GetDistance(form, inner) <= m_Tolerances.Sag)) return false;
  }
  return true;
}

// At the tip of a cone a normal has no meaning: it is not tested, and bends no triangle there.
bool FastSurface::IsTip(const CanonicForm& form, const VRKMathPoint& p) const {
  return Is<TruncatedCone>(form) && GetDistanceFromAxis(form, p) <= m_Tolerances.Exact;
}

// Takes the plane through the centroid with the frame's third axis as normal. Made normals are
// compared with it directly, without remaking them, because triangles lying in a plane do not
// lean. Vertices with a zero normal are passed over.
CanonicForm RecognizePlane(const FastSurface& surface) {
  const auto frame = InertialFrame_P(surface.GetPositions());
  if (!frame) return {};
  const PlaneValues plane{frame->centroid, frame->axes[2]};
  const VRKPolyFastRecognizeTolerances& tolerances = surface.GetTolerances();
  // No test of the triangles: they lie in the plane of their vertices.
  for (const auto& v : surface.GetVertices())
    if (!(GetDistance(plane, v.position) <= tolerances.Exact)) return {};
  for (const auto& v : surface.GetVertices())
    if (v.normal != VRKMathVector{} && !IsParallel(v.normal, plane.normal, tolerances.Align)) return {};
  return plane;
}
