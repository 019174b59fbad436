#include "VRKPolyMeshBilateralFiltering.h"

#include <algorithm>

#include "math/inertial_frame.h"
#include "system/parallel.h"

VRKPolyMeshBilateralFiltering::VRKPolyMeshBilateralFiltering(VRKIPolyMesh& mesh,
                                                             const VRKTolerance& tolerance,
                                                             double heightSigma, double distanceSigma)
    : _Mesh(&mesh),
      _Tolerance(tolerance),
      _HeightSigma(heightSigma),
      _DistanceSigma(distanceSigma),
      _RingOpe(mesh, 1) {}

HRESULT VRKPolyMeshBilateralFiltering::Run(int nbIterations) {
  _RingOpe = VRKPolyMeshKRingOpe(*_Mesh, static_cast<std::uint64_t>(std::max(_RingSize, 0)));
  if (_RingOpe.Run() < 0) return E_FAIL;

  std::vector<VRKMathPoint> positions(static_cast<std::size_t>(_Mesh->GetNbVertices()) + 1);
  for (int iteration = 0; iteration < nbIterations; ++iteration) {
    VRKPolyVertexNormalAttributeOpe normals(*_Mesh, _Tolerance);
    if (normals.Run() < 0) return E_FAIL;
    VRKParallelFor(1, _Mesh->GetNbVertices() + 1, [&](int vertex) {
      positions[vertex] = GetSmoothedPosition(vertex, GetDirection(vertex, normals));
    });
    for (const int vertex : _Mesh->GetVertexIterator())
      if (_Mesh->SetVertexPosition(vertex, positions[vertex]) < 0) return E_FAIL;
  }
  return S_OK;
}

VRKMathVector VRKPolyMeshBilateralFiltering::GetDirection(
    int vertex, const VRKPolyVertexNormalAttributeOpe& normals) const {
  if (_VecPolicy == VERTEX_NORMAL) return normals.Get(vertex);
  if (_VecPolicy == FITTED_PLANE) return PlaneFromPoint(vertex, normals);
  return {};
}

// Normal of the mean plane of the vertex's ring; its sign does not matter, because the height changes sign
// with it. The vertex normal where the ring is no plane within the noise: at an edge the mean plane leans
// towards the side with more neighbours, and round a spike it stands upright.
VRKMathVector VRKPolyMeshBilateralFiltering::PlaneFromPoint(
    int vertex, const VRKPolyVertexNormalAttributeOpe& normals) const {
  std::vector<VRKMathPoint> ring;
  for (const int v : _RingOpe.GetVertexRing(vertex)) ring.push_back(_Mesh->GetVertexPosition(v));
  const auto frame = InertialFrame_P(ring);
  const VRKMathVector normal = normals.Get(vertex);
  const bool isPlane = frame && frame->variances[1] > 1e-12 * frame->variances[0] &&
                       frame->variances[2] <= _HeightSigma * _HeightSigma &&
                       std::abs(Dot(frame->axes[2], normal)) > 0.7;
  return isPlane ? frame->axes[2] : normal;
}

VRKMathPoint VRKPolyMeshBilateralFiltering::GetSmoothedPosition(int vertex,
                                                                const VRKMathVector& direction) const {
  const VRKMathPoint p = _Mesh->GetVertexPosition(vertex);
  VRKRawCollint neighbours;
  _Mesh->GetVertexNeighborsOfVertex(vertex, neighbours);
  double sum = 0, sumOfWeights = 0;
  for (const int neighbour : neighbours) {
    const VRKMathVector offset = p - _Mesh->GetVertexPosition(neighbour);
    const double height = Dot(offset, direction);
    const double weight = std::exp(-offset.SquareNorm() / (2 * _DistanceSigma * _DistanceSigma)) *
                          std::exp(-height * height / (2 * _HeightSigma * _HeightSigma));
    sum += weight * height;
    sumOfWeights += weight;
  }
  // With very small sigmas every weight underflows to 0, or to 0 / 0: the vertex then stays.
  return sumOfWeights > 0 ? p - sum / sumOfWeights * direction : p;
}
