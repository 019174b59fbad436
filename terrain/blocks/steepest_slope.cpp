/*
 * Gives each triangle of a mesh its unit vector of steepest descent, or the null vector where it
 * is level, and keeps them by triangle number. RunImpl fills a local table and moves it into
 * m_Directions only when every triangle has an answer, so GetSlopeAtTriangle fails until a run has
 * succeeded.
 */
#include "blocks/steepest_slope.h"

#include <atomic>

#include "mesh/facet_geometry.h"

std::unique_ptr<VRKPolySteepestSlopeOperator> VRKPolySteepestSlopeOperator::CreateInstance(
    const VRKIPolyMesh& mesh, const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolySteepestSlopeOperatorImpl>(mesh, tolerance);
}

namespace {
constexpr VRKMathVector kNone{2, 0, 0};  // no unit vector
}

// For a unit normal n the direction is (nx nz, ny nz, −(nx² + ny²)) / √(nx² + ny²), whichever side n points
// to.
std::optional<VRKMathVector> ComputeSteepestDescent(const std::array<VRKMathPoint, 3>& triangle,
                                                    const VRKTolerance& tolerance) {
  VRKMathVector n = VRKFacetDoubledArea(triangle);
  if (n.x * n.x + n.y * n.y < tolerance.GetSquareResolution()) return VRKMathVector{};
  if (n.x == 0 && n.y == 0) return VRKMathVector{};  // level, with a resolution of 0
  n.Normalize();
  // Normalizing fails when the squares overflow or vanish, and the negated test catches NaN as
  // well.
  if (!(n.SquareNorm() > 0.5)) return std::nullopt;
  const double horizontal = std::sqrt(n.x * n.x + n.y * n.y);
  // The squares of tiny components can vanish although n.x or n.y is not 0, and the division below
  // needs a divisor.
  if (horizontal == 0) return VRKMathVector{};
  // A plane that rises with y at 45 degrees has n = (0, −0.71, 0.71), which gives (0, −0.71,
  // −0.71). Turning n round changes the sign of both factors and leaves the result.
  return VRKMathVector{n.x * n.z / horizontal, n.y * n.z / horizontal, -horizontal};
}

bool HasRoomOnPlan(const std::array<VRKMathPoint, 3>& triangle, const VRKTolerance& tolerance) {
  return std::abs(VRKFacetDoubledArea(triangle).z) >= tolerance.GetSquareResolution();
}

HRESULT VRKPolySteepestSlopeOperatorImpl::Run() {
  m_Run.Announce();
  return RunImpl();
}

HRESULT VRKPolySteepestSlopeOperatorImpl::RunImpl() {
  const VRKPolyWatershedTimer timer("VRKPolySteepestSlopeOperatorImpl::RunImpl");
  if (m_Run.IsSkipped("RunImpl")) return m_Run.GetStatus();
  m_Run.Begin();
  std::vector<VRKMathVector> directions(static_cast<std::size_t>(m_Mesh.GetMaxTriangleIndex()) + 1, kNone);
  std::vector<int> triangles = CollectNumbers(m_Mesh.GetTriangleIterator(), m_Mesh.GetNbTriangles());
  // Each call writes only the entry of its own triangle, so this flag is all that they share for
  // writing.
  std::atomic<bool> areFound{true};
  if (!m_Run.ForEach(triangles, "SlopeOpe", false, [&](int t) {
        const auto direction = ComputeSteepestDescent(m_Mesh.GetTrianglePositions(t), m_Tolerance);
        if (direction)
          directions[t] = *direction;
        else
          areFound = false;
      }))
    return S_OK;
  if (!areFound)
    return m_Run.Finish(
        m_Run.Fail(kBadMesh, "RunImpl", " : the size of the terrain is beyond the range of numbers"));
  m_Directions = std::move(directions);
  timer.Stop();
  return m_Run.Finish();
}

HRESULT VRKPolySteepestSlopeOperatorImpl::GetSlopeAtTriangle(int triangle, VRKMathVector& direction) {
  // The range is tested first, so that an empty table is not read.
  if (triangle < 1 || triangle >= static_cast<int>(m_Directions.size()) || m_Directions[triangle] == kNone) {
    m_Run.ReportError(kNoSlope);
    return E_FAIL;
  }
  direction = m_Directions[triangle];
  return S_OK;
}
