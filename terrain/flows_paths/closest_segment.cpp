#include "VRKPolyWatershedClosestSegmentOpe.h"

#include <algorithm>
#include <utility>

namespace {

using Closest = VRKPolyWatershedClosestSegmentOpe::ClosestSegment_t;

class VRKPolyWatershedClosestSegmentOpeImpl final : public VRKPolyWatershedClosestSegmentOpe {
 public:
  VRKPolyWatershedClosestSegmentOpeImpl(const VRKIPolyMesh& mesh, std::vector<std::array<int, 2>> segments)
      : m_Mesh(mesh), m_Segments(std::move(segments)) {}

  HRESULT Run(const std::array<VRKMathPoint, 2>& query, Closest& answer) const override {
    const VRKMathVector direction = (query[1] - query[0]).Normalized();  // zero: the query is a point
    double best = VRKMathInfinite;
    for (const std::array<int, 2>& segment : m_Segments) {
      const VRKMathPoint a = m_Mesh.GetVertexPosition(segment[0]), b = m_Mesh.GetVertexPosition(segment[1]);
      // Distances to a line are lengths of what is left without the part along it.
      const auto reject = [&](const VRKMathVector& v) { return v - Dot(v, direction) * direction; };
      const VRKMathVector across = reject(a - b), fromLine = reject(b - query[0]);
      // Parallel segments are everywhere equally far; what rounding leaves of them has no direction.
      const bool isParallel = across.SquareNorm() <= 1e-24 * (a - b).SquareNorm();
      const double t = isParallel ? 0 : -Dot(fromLine, across) / across.SquareNorm();
      const double inside = std::clamp(t, 0.0, 1.0);
      const VRKMathPoint nearest = Lerp(b, a, inside);
      const double distance = reject(nearest - query[0]).Norm();
      // Two segments that meet in the nearest vertex are equally close, but for the rounding of coordinates.
      const double rounding = 1e-15 * (nearest.DistanceTo({}) + query[0].DistanceTo({}));
      if (!(distance < best - rounding)) continue;
      best = distance;
      answer = {nearest, segment, t};
    }
    return S_OK;
  }

 private:
  const VRKIPolyMesh& m_Mesh;
  const std::vector<std::array<int, 2>> m_Segments;
};

}  // namespace

std::unique_ptr<VRKPolyWatershedClosestSegmentOpe> VRKPolyWatershedClosestSegmentOpe::CreateInstance(
    const VRKIPolyMesh& mesh, std::vector<std::array<int, 2>> segments) {
  return std::make_unique<VRKPolyWatershedClosestSegmentOpeImpl>(mesh, std::move(segments));
}
