#include "blocks/flat_area_tilter.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <sstream>

#include "blocks/extra_triangles.h"
#include "blocks/laplacian_solver.h"
#include "blocks/sliver_repair.h"
#include "blocks/steepest_slope.h"
#include "blocks/vertex_height.h"
#include "mesh/facet_geometry.h"
#include "mesh/mesh_copy.h"
#include "system/parallel_collect.h"

std::unique_ptr<VRKPolyFlatAreaTilter> VRKPolyFlatAreaTilter::CreateInstance(VRKIPolyMesh& mesh,
                                                                             const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolyFlatAreaTilterImpl>(mesh, tolerance);
}

// After a refusal, an interruption or an error that the observer throws the caller has the terrain back that
// was given.
HRESULT VRKPolyFlatAreaTilterImpl::Run() {
  m_Run.Announce();
  if (m_Run.IsComputed()) return RunImpl();
  const VRKPolyPtr<VRKIPolyMesh> former = VRKPolyMeshCopier::Copy(m_Mesh);
  const AtEndOfRun cleanUp([&] {
    if (!m_Run.IsComputed()) StartAfresh(*former);
  });
  return RunImpl();
}

void VRKPolyFlatAreaTilterImpl::StartAfresh(VRKIPolyMesh& former) {
  VRKPolyMeshCopier::Swap(m_Mesh, former);
  m_Rise = 100 * m_Tolerance.GetResolution();
  m_ExtraTriangles.clear();
  m_SplitTriangles.clear();
  m_FormerHeights.clear();
}

HRESULT VRKPolyFlatAreaTilterImpl::RunImpl() {
  constexpr int kMostPasses = 30;  // the rise grows tenfold each time: more cannot help
  const VRKPolyWatershedTimer timer("VRKPolyFlatAreaTilterImpl::Run");
  if (m_Run.IsComputed()) {
    m_Run.Print("Run_Eigen", " : has already results, skip");
    return S_OK;
  }
  m_Run.Begin();
  if (HidesRelief()) return RefuseResolution();
  m_ExtraTriangles = RemoveExtraTriangles(m_Mesh);
  for (int pass = 0;; ++pass) {
    RepairSlivers(m_Mesh, m_Tolerance.GetSquareResolution());
    std::vector<int> flatTriangles;
    if (!CollectFlatTriangles(flatTriangles)) return RefuseResolution();
    if (flatTriangles.empty()) break;
    if (pass == kMostPasses) return m_Run.Fail(kBadMesh, "Run_Eigen", " : flat parts cannot be tilted");
    if (TiltOnce(std::move(flatTriangles)) < 0) return E_FAIL;
    if (m_Run.IsInterrupted()) return S_OK;
  }
  m_Run.Progress(1.0);
  timer.Stop();
  return m_Run.Finish();
}

namespace {

// The slope times the doubled area on the plan: the length that decides whether a triangle counts as level.
double GetSlopeBySize(const std::array<VRKMathPoint, 3>& p) {
  const VRKMathVector n = VRKFacetDoubledArea(p);
  return std::sqrt(n.x * n.x + n.y * n.y);
}

double GetDoubledPlanArea(const std::array<VRKMathPoint, 3>& p) {
  return std::abs(VRKFacetDoubledArea(p).z);
}

// Seen from above, as a wall is too.
bool IsThinOnPlan(std::array<VRKMathPoint, 3> p) {
  for (VRKMathPoint& corner : p) corner.z = 0;
  return IsThin(p, GetDoubledPlanArea(p));
}

}  // namespace

// Triangles without a slope. Two kinds take no room on the plan and stay out: slivers that the repair has
// left, which would become spikes, and walls too small to have a slope, which no lift can change. False when
// there are others that small: the resolution does not serve this terrain.
bool VRKPolyFlatAreaTilterImpl::CollectFlatTriangles(std::vector<int>& flatTriangles) const {
  std::atomic<bool> hasSlopes{true};
  const std::vector<int> level =
      VRKParallelCollect<int>(1, m_Mesh.GetMaxTriangleIndex() + 1, [&](int t, std::vector<int>& found) {
        if (!m_Mesh.IsValidTriangle(t)) return;
        const auto slope = ComputeSteepestDescent(m_Mesh.GetTrianglePositions(t), m_Tolerance);
        if (!slope) hasSlopes = false;
        if (slope == VRKMathVector{}) found.push_back(t);
      });
  if (!hasSlopes) return false;
  for (const int t : level) {
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(t);
    if (HasRoomOnPlan(p, m_Tolerance))
      flatTriangles.push_back(t);
    else if (!IsThinOnPlan(p))
      return false;
  }
  return true;
}

// Many triangles slope, but too little for the resolution: lifted as level ground they would make another
// terrain. Cells about as long as the resolution leave basins without an end.
bool VRKPolyFlatAreaTilterImpl::HidesRelief() const {
  const double serving = SuggestTolerance(m_Mesh).GetResolution();
  int nbHidden = 0;
  double area = 0;
  for (const int t : m_Mesh.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(t);
    const double slope = GetSlopeBySize(p);
    area += GetDoubledPlanArea(p);
    nbHidden += slope >= serving && slope < m_Tolerance.GetResolution();
  }
  constexpr double kMostHidden = 0.1;
  return nbHidden > kMostHidden * m_Mesh.GetNbTriangles() ||
         (nbHidden > 0 && area < 4 * m_Tolerance.GetSquareResolution() * m_Mesh.GetNbTriangles());
}

HRESULT VRKPolyFlatAreaTilterImpl::RefuseResolution() const {
  std::ostringstream text;
  text << " : the terrain is too small for a resolution of " << m_Tolerance.GetResolution() << ", one of "
       << SuggestTolerance(m_Mesh).GetResolution() << " serves";
  return m_Run.Fail(kBadMesh, "Run_Eigen", text.str());
}

// Slopes count down to a thousandth of the mean, and lengths to a thousandth of the smallest triangle.
VRKTolerance VRKPolyFlatAreaTilter::SuggestTolerance(const VRKIPolyMesh& terrain) {
  double sum = 0, smallest = VRKMathInfinite;
  for (const int t : terrain.GetTriangleIterator()) {
    const std::array<VRKMathPoint, 3> p = terrain.GetTrianglePositions(t);
    sum += GetSlopeBySize(p);
    if (!IsThinOnPlan(p)) smallest = std::min(smallest, GetDoubledPlanArea(p));
  }
  double resolution = std::min(VRKGetDefaultTolerance().GetResolution(), std::sqrt(smallest) / 1000);
  if (sum > 0) resolution = std::min(resolution, sum / terrain.GetNbTriangles() / 1000);
  return VRKTolerance(resolution);
}

HRESULT VRKPolyFlatAreaTilterImpl::TiltOnce(std::vector<int> flatTriangles) {
  const std::vector<bool> isRim = FindRimVertices(flatTriangles);
  SplitRimTriangles(isRim, flatTriangles);
  const Lakes lakes = FindLakes(flatTriangles, isRim);
  RaiseAboveRounding(lakes);
  WriteToStandardOutput("VRKPolyFlatAreaTilterImpl::Run_Eigen : Proceed flat parts with " +
                        std::to_string(lakes.vertices.size()) + " vertex");

  std::vector<double> heights(lakes.vertices.size());
  std::atomic<bool> areSolved{true};
  VRKParallelFor(0, static_cast<int>(lakes.starts.size()) - 1, [&](int lake) {
    if (!SolveHeights(lakes, lake, heights)) areSolved = false;
  });
  if (!areSolved) {  // level triangles that close on themselves: no rim holds them
    WriteToStandardOutput("VRKPolyFlatAreaTilterImpl::Run_Eigen Eigen can not solve !");
    return E_FAIL;
  }
  WriteToStandardOutput(" EIGEN : Factorization OK\n EIGEN : Solving OK");
  for (std::size_t i = 0; i < heights.size(); ++i) {
    const int vertex = lakes.vertices[i];
    m_FormerHeights.emplace_back(vertex, m_Mesh.GetVertexPosition(vertex).z);
    SetHeight(m_Mesh, vertex, static_cast<double>(static_cast<float>(heights[i])));
  }
  m_Rise *= 10;
  return S_OK;
}

// Ends of the edges that belong to an odd number of flat triangles.
std::vector<bool> VRKPolyFlatAreaTilterImpl::FindRimVertices(const std::vector<int>& flatTriangles) const {
  std::vector<bool> isFlat(static_cast<std::size_t>(m_Mesh.GetMaxTriangleIndex()) + 1);
  for (const int t : flatTriangles) isFlat[t] = true;
  std::vector<bool> isRim(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1);
  VRKRawCollint triangles;
  for (const int t : flatTriangles) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    for (int k = 0; k < 3; ++k) {
      const int a = corners[k], b = corners[(k + 1) % 3];
      m_Mesh.GetEdgeTriangles(a, b, triangles);
      if (std::count_if(triangles.begin(), triangles.end(), [&](int u) { return isFlat[u]; }) % 2 == 1)
        isRim[a] = isRim[b] = true;
    }
  }
  return isRim;
}

// A flat triangle between rim vertices has nothing to lift: it gets an inner vertex.
void VRKPolyFlatAreaTilterImpl::SplitRimTriangles(const std::vector<bool>& isRim,
                                                  std::vector<int>& flatTriangles) {
  std::vector<int> rest, split;
  for (const int t : flatTriangles) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    const bool isOnRim = std::all_of(corners.begin(), corners.end(), [&](int v) { return isRim[v]; });
    (isOnRim ? split : rest).push_back(t);
  }
  for (const int t : split) {
    const std::array<int, 3> parts = SplitTriangleAtCentroid(t);
    rest.insert(rest.end(), parts.begin(), parts.end());
  }
  flatTriangles = std::move(rest);
}

std::array<int, 3> VRKPolyFlatAreaTilterImpl::SplitTriangleAtCentroid(int triangle) {
  const std::array<int, 3> u = m_Mesh.GetTriangle(triangle);
  const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
  m_Mesh.RemoveTriangle(triangle);
  const int centre = m_Mesh.AddVertex(VRKFacetCentroid(p));
  const std::array<int, 3> parts{m_Mesh.AddTriangle(u[1], centre, u[0]),
                                 m_Mesh.AddTriangle(u[2], centre, u[1]),
                                 m_Mesh.AddTriangle(u[0], centre, u[2])};
  m_SplitTriangles.push_back({triangle, u, centre, parts});
  return parts;
}

void VRKPolyFlatAreaTilterImpl::RestoreHeights(VRKIPolyMesh& mesh) const {
  for (auto former = m_FormerHeights.rbegin(); former != m_FormerHeights.rend(); ++former)
    SetHeight(mesh, former->first, former->second);
  PlaceAddedVertices(mesh);
}

void VRKPolyFlatAreaTilterImpl::PlaceAddedVertices(VRKIPolyMesh& mesh) const {
  for (const SplitTriangle_t& split : m_SplitTriangles) {
    const auto [a, b, c] = split.m_Vertices;
    const std::array corners{mesh.GetVertexPosition(a), mesh.GetVertexPosition(b), mesh.GetVertexPosition(c)};
    SetHeight(mesh, split.m_NewVertex, VRKFacetCentroid(corners).z);
  }
}

VRKPolyFlatAreaTilterImpl::Lakes VRKPolyFlatAreaTilterImpl::FindLakes(const std::vector<int>& flatTriangles,
                                                                      const std::vector<bool>& isRim) const {
  constexpr int kFixed = -1, kWaiting = -2;
  Lakes lakes;
  lakes.placeOf.assign(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, kFixed);
  const auto isInner = [&](int v) { return v >= static_cast<int>(isRim.size()) || !isRim[v]; };  // or new
  for (const int t : flatTriangles)
    for (const int v : m_Mesh.GetTriangle(t))
      if (isInner(v)) lakes.placeOf[v] = kWaiting;

  const auto add = [&](int v) {
    if (lakes.placeOf[v] != kWaiting) return;
    lakes.placeOf[v] = static_cast<int>(lakes.vertices.size());
    lakes.vertices.push_back(v);
  };
  VRKRawCollint neighbours;
  for (const int t : flatTriangles)
    for (const int v : m_Mesh.GetTriangle(t)) {
      add(v);
      for (std::size_t i = lakes.starts.back(); i < lakes.vertices.size(); ++i) {
        m_Mesh.GetVertexNeighborsOfVertex(lakes.vertices[i], neighbours);
        for (const int w : neighbours) add(w);
      }
      if (lakes.vertices.size() > lakes.starts.back()) lakes.starts.push_back(lakes.vertices.size());
    }
  return lakes;
}

// Heights are kept in single precision. A smaller rise would be lost in their rounding, which leaves some
// parts of a split triangle level and some not: the level ones would be split again in each pass.
void VRKPolyFlatAreaTilterImpl::RaiseAboveRounding(const Lakes& lakes) {
  if (m_Rise == 0) m_Rise = 100 * SuggestTolerance(m_Mesh).GetResolution();  // the caller's resolution is 0
  double highest = 0;
  for (const int v : lakes.vertices) highest = std::max(highest, std::abs(m_Mesh.GetVertexPosition(v).z));
  while (m_Rise < std::numeric_limits<float>::epsilon() * highest) m_Rise *= 10;
}

// The lift h of every vertex v among its d neighbours w: d h(v) − Σ h(w in the lake) = Σ (rise + z(w) −
// z(v)).
bool VRKPolyFlatAreaTilterImpl::SolveHeights(const Lakes& lakes, int lake,
                                             std::vector<double>& heights) const {
  const std::size_t start = lakes.starts[lake];
  const auto n = static_cast<Eigen::Index>(lakes.starts[lake + 1] - start);
  std::vector<Eigen::Triplet<double>> entries;
  Eigen::VectorXd right = Eigen::VectorXd::Zero(n);
  VRKRawCollint neighbours;
  for (Eigen::Index i = 0; i < n; ++i) {
    const int v = lakes.vertices[start + static_cast<std::size_t>(i)];
    m_Mesh.GetVertexNeighborsOfVertex(v, neighbours);
    entries.emplace_back(i, i, neighbours.Size());
    for (const int w : neighbours) {
      right[i] += m_Rise + (m_Mesh.GetVertexPosition(w).z - m_Mesh.GetVertexPosition(v).z);
      if (lakes.placeOf[w] >= 0) entries.emplace_back(i, lakes.placeOf[w] - static_cast<int>(start), -1.0);
    }
  }
  VRKMathSparseMxNMatrix matrix(n, n);
  matrix.setFromTriplets(entries.begin(), entries.end());
  const auto lifts = SolveLaplacian(std::move(matrix), right, 1e-8 * m_Rise);
  if (!lifts) return false;
  for (Eigen::Index i = 0; i < n; ++i) {
    const std::size_t place = start + static_cast<std::size_t>(i);
    heights[place] = m_Mesh.GetVertexPosition(lakes.vertices[place]).z + (*lifts)[i];
  }
  return true;
}
