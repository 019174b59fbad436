/*
 * Lays a polyline on the terrain by taking heights straight above or below its points, and thins
 * each run of points in one triangle to its first and last.
 */
#include "VRKPolyPolylineCleaningOperator.h"

#include <algorithm>
#include <map>

#include "mesh_tools/triangle_tree.h"

namespace {

class VRKPolyPolylineCleaningOperatorImpl final : public VRKPolyPolylineCleaningOperator {
 public:
  VRKPolyPolylineCleaningOperatorImpl(const VRKIPolyMesh& terrain, const std::vector<VRKMathPoint>& points)
      : m_Terrain(terrain), m_Points(points) {}

  void EnableResultCheck() override { m_ChecksResult = true; }

  HRESULT Run(std::vector<VRKMathPoint>& draped) override {
    using Hit = VRKPolyTriangleTree::Hit;
    const VRKPolyTriangleTree tree(m_Terrain);
    std::vector<Hit> kept;
    int runLength = 0;  // of the last points, all in one triangle
    for (const VRKMathPoint& p : m_Points) {
      const std::vector<Hit> hits = tree.GetVerticalHits(p.x, p.y);
      // Points off the terrain are dropped without ending a run.
      if (hits.empty()) continue;
      const Hit hit{hits.front().triangle, {p.x, p.y, hits.front().point.z}};
      runLength = !kept.empty() && kept.back().triangle == hit.triangle ? runLength + 1 : 1;
      // Five points in one triangle: the second is kept, then replaced by the third, fourth and
      // fifth, so the first and fifth remain.
      if (runLength > 2)
        kept.back() = hit;
      else
        kept.push_back(hit);
    }
    // Failure leaves draped untouched.
    if (kept.empty() || (m_ChecksResult && !IsThin(kept))) return E_FAIL;
    draped.clear();
    for (const Hit& hit : kept) draped.push_back(hit.point);
    return S_OK;
  }

 private:
  static bool IsThin(const std::vector<VRKPolyTriangleTree::Hit>& kept) {
    // Counts over the whole line, not by run: two points in a triangle and one more after a return
    // make three, and the check fails.
    std::map<int, int> counts;  // by triangle
    return std::none_of(kept.begin(), kept.end(),
                        [&](const auto& hit) { return ++counts[hit.triangle] > 2; });
  }

  const VRKIPolyMesh& m_Terrain;
  const std::vector<VRKMathPoint>& m_Points;
  bool m_ChecksResult = false;
};

}  // namespace

// Terrain and points are held by reference and must outlive the operator.
std::unique_ptr<VRKPolyPolylineCleaningOperator> VRKPolyPolylineCleaningOperator::CreateInstance(
    const VRKIPolyMesh& terrain, const std::vector<VRKMathPoint>& points, const VRKTolerance& /*tolerance*/) {
  return std::make_unique<VRKPolyPolylineCleaningOperatorImpl>(terrain, points);
}
