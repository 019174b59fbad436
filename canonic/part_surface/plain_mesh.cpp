#include "part_surface/plain_mesh.h"

#include <algorithm>
#include <array>
#include <span>

#include "mesh/mesh_copy.h"
#include "mesh_tools/checks.h"
#include "part_surface/exactness.h"
#include "part_surface/surface_thinning.h"
#include "system/parallel.h"

VRKPolyPtr<VRKIPolyMesh> TurnAlike(const VRKIPolyMesh& mesh) {
  using Orientation = VRKPolyMeshConsistentOrientationChecker;
  if (Orientation::Check(mesh) == 0) return {};
  VRKPolyPtr<VRKIPolyMesh> turned = VRKPolyMeshCopier::Copy(mesh);
  if (Orientation::MakeConsistent(*turned) < 0) return {};
  return turned;
}

namespace {

// Of triangles of another mesh, without 0, 0, 0, and without the corners that none has. Tells their numbers.
VRKPolyPtr<VRKIPolyMesh> MakeCompact(const VRKIPolyMesh& mesh, std::span<const std::array<int, 3>> given,
                                     std::vector<int>& triangleNumbers) {
  std::vector<int> numbers(static_cast<std::size_t>(mesh.GetMaxVertexIndex()) + 1);
  std::vector<VRKMathPoint> points;
  std::vector<std::array<int, 3>> triangles;
  for (std::size_t t = 0; t < given.size(); ++t) {
    std::array<int, 3> corners = given[t];
    if (corners[0] == 0) continue;
    for (int& v : corners) {
      if (numbers[v] == 0) {
        points.push_back(mesh.GetVertexPosition(v));
        numbers[v] = static_cast<int>(points.size());
      }
      v = numbers[v];
    }
    triangles.push_back(corners);
    triangleNumbers[t] = static_cast<int>(triangles.size());
  }
  return VRKIPolyMesh::New(points, triangles);
}

// Corners that say nothing are off the line between two others by noise alone: one in a hundred of them by as
// much as the last limits. Where these take out more, the noise hides how the surface bends from one triangle
// to the next, and all corners are needed.
SurfaceThinning ThinOut(const VRKIPolyMesh& mesh, double noise) {
  constexpr std::array kLimits{1.5, 2.25, 3.4, 5.0, 6.0};  // deviations
  constexpr double kFew = 1.0 / 8;                         // of the corners that stay
  constexpr double kLate = 0.01;                           // of those that went
  // Evenly spread errors have a third of the largest as deviation, but end there: with a little less, small
  // rounds keep their corners. The rounding of few digits is asked as three times the largest error, that of
  // single precision as this error itself.
  constexpr double kOfLargestError = 1.0 / 4;
  const double deviation = std::max({noise, kOfLargestError * GetRoundingOfCorners(mesh) / 3,
                                     kOfLargestError * GetErrorOfSinglePrecision(mesh)});
  SurfaceThinning thinning(mesh, noise > 0);
  for (const double limit : kLimits) {
    const int before = thinning.GetNbRemoved();
    thinning.Run(limit * deviation);
    const int nbGone = thinning.GetNbRemoved(), nbLeft = mesh.GetNbVertices() - nbGone;
    if (limit == kLimits[3] && nbGone - before > kFew * nbLeft + kLate * nbGone) return SurfaceThinning(mesh);
  }
  return thinning;
}

}  // namespace

PlainMesh::PlainMesh(const VRKIPolyMesh& given, double deviation) {
  const VRKPolyPtr<VRKIPolyMesh> turned = TurnAlike(given);
  const VRKIPolyMesh& mesh = turned ? *turned : given;
  const SurfaceThinning thinning = ThinOut(mesh, deviation);
  if (thinning.GetNbRemoved() == 0 && !turned) return;
  const std::vector<std::array<int, 3>> pieces = thinning.GetTriangles();
  std::vector<int> plainOfPiece(pieces.size());
  m_Plain = MakeCompact(mesh, pieces, plainOfPiece);
  m_PlainOf.resize(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1);
  VRKParallelFor(1, static_cast<int>(m_PlainOf.size()), [&](int t) {
    if (mesh.IsValidTriangle(t)) m_PlainOf[t] = plainOfPiece[thinning.Locate(t)];
  });
  m_Covered.resize(static_cast<std::size_t>(m_Plain->GetMaxTriangleIndex()) + 1);
  for (const int t : mesh.GetTriangleIterator()) m_Covered[m_PlainOf[t]].Append(t);
}

VRKRawCollint PlainMesh::GetTriangles(const VRKRawCollint& plain) const {
  VRKRawCollint triangles;
  for (const int t : plain) triangles.Append(m_Covered[t]);
  return triangles;
}
