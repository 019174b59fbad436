#include "part_surface/surface_thinning.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "mesh/facet_foot.h"
#include "mesh/facet_geometry.h"
#include "part_surface/opposite_rounds.h"

namespace {

constexpr double kNever = std::numeric_limits<double>::max();

double SquareDistance(const VRKMathPoint& p, const std::array<VRKMathPoint, 3>& triangle) {
  return p.SquareDistanceTo(VRKFootOnFacet(p, triangle).point);
}

}  // namespace

SurfaceThinning::SurfaceThinning(const VRKIPolyMesh& mesh, bool isNoisy)
    : m_Mesh(mesh),
      m_IsNoisy(isNoisy),
      m_Pieces(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1),
      m_Around(static_cast<std::size_t>(mesh.GetMaxVertexIndex()) + 1),
      m_Needed(m_Around.size()),
      m_ChangedIn(m_Around.size()),
      m_IsBeside(m_Around.size()) {
  for (const int t : mesh.GetTriangleIterator()) {
    m_Pieces[t].corners = mesh.GetTriangle(t);
    for (const int v : m_Pieces[t].corners) m_Around[v].push_back(t);
  }
}

void SurfaceThinning::Run(double limit) {
  m_Limit = limit;
  for (int before = -1; before != m_NbRemoved;) {
    before = m_NbRemoved;
    ++m_Pass;
    // Not two neighbours in one pass: one corner after the other would go along a row, and leave one triangle
    // as long as that.
    for (const int v : m_Mesh.GetVertexIterator())
      if (!m_Around[v].empty() && m_Needed[v] <= limit && m_ChangedIn[v] < m_Pass && !Remove(v))
        m_Needed[v] = m_Depth > limit ? m_Depth : std::nextafter(limit, kNever);
  }
}

std::vector<std::array<int, 3>> SurfaceThinning::GetTriangles() const {
  std::vector<std::array<int, 3>> triangles;
  for (const Piece& piece : m_Pieces)
    triangles.push_back(piece.nbSuccessors == 0 ? piece.corners : std::array<int, 3>{});
  return triangles;
}

// From each triangle on the way to the nearest of its successors (Kirkpatrick 1983).
int SurfaceThinning::Locate(int triangle) const {
  const VRKMathPoint middle = VRKFacetCentroid(m_Mesh.GetTrianglePositions(triangle));
  int place = triangle;
  while (m_Pieces[place].nbSuccessors > 0) {
    const int first = m_Pieces[place].successors, end = first + m_Pieces[place].nbSuccessors;
    double least = kNever;
    place = first;  // also where squares of huge distances overflow
    for (int next = first; next < end; ++next) {
      const double distance = SquareDistance(middle, At(m_Pieces[next].corners));
      if (!(distance < least)) continue;
      least = distance;
      place = next;
    }
  }
  return place;
}

bool SurfaceThinning::Remove(int corner) {
  constexpr std::size_t kMostTriangles = 64;  // the tip of a fan has thousands
  m_Depth = kNever;
  if (m_Around[corner].size() > kMostTriangles) return false;
  int target = 0;
  double best = 0;
  for (const int way : GetWays(corner)) {
    const double rating = RateWay(corner, way);
    if (!(rating > best) || !StaysInPlace(corner) || !IsSound(corner, way)) continue;
    best = rating;
    target = way;
  }
  // Between opposite rounds a corner may go along their common line only.
  const OppositeRounds rounds(m_Mesh, m_Limit);
  if (target == 0 || (!m_IsNoisy && rounds.MeetAt(corner) && !rounds.MeetAt(target))) return false;
  Move(corner, target);
  return true;
}

// The neighbours where the corner may go: of one on a border, those there.
std::vector<int> SurfaceThinning::GetWays(int corner) {
  m_Ring.clear();
  for (const int t : m_Around[corner])
    for (const int v : m_Pieces[t].corners)
      if (v != corner) m_Ring.push_back(v);
  std::ranges::sort(m_Ring);
  std::vector<int> all, borders;
  for (std::size_t i = 0, end = 0; i < m_Ring.size(); i = end) {
    while (end < m_Ring.size() && m_Ring[end] == m_Ring[i]) ++end;
    all.push_back(m_Ring[i]);
    if (end - i > 2) return {};
    if (end - i == 1) borders.push_back(all.back());
  }
  if (borders.empty()) return all;
  if (borders.size() != 2) return {};
  const VRKMathVector a = At(borders[0]) - At(corner), b = At(borders[1]) - At(corner);
  if (Dot(a, b) < 0) m_Depth = Cross(a, b).Norm() / (b - a).Norm();
  return m_Depth <= m_Limit ? borders : std::vector<int>();
}

// How far the thinnest new triangle is from a line, 0 when the corner or its triangles would not stay where
// they are.
double SurfaceThinning::RateWay(int corner, int target) {
  double rating = 1, thinnest = 2 * m_Limit;
  m_New.clear();
  for (const int t : m_Around[corner]) {
    std::array<int, 3> moved = m_Pieces[t].corners;
    const Corners old = At(moved);
    thinnest = std::min(thinnest, VRKFacetSmallestHeight(old));
    if (VRKFacetCorner(moved, target) >= 0) continue;
    std::ranges::replace(moved, corner, target);
    const Corners& now = m_New.emplace_back(At(moved));
    const VRKMathVector across = VRKFacetDoubledArea(now);
    if (!(Dot(across, GetDirection(corner, old, now)) > 0)) return 0;
    const double longest = std::max(
        {now[0].SquareDistanceTo(now[1]), now[1].SquareDistanceTo(now[2]), now[2].SquareDistanceTo(now[0])});
    rating = std::min(rating, across.Norm() / longest);
  }
  const double depth = GetDepth(At(corner));
  m_Depth = std::min(m_Depth, depth);
  const auto isThin = [&](const Corners& triangle) { return VRKFacetSmallestHeight(triangle) < thinnest; };
  return depth > m_Limit || std::ranges::any_of(m_New, isThin) ? 0 : rating;
}

// Which way a new triangle must face: as the old one, or, where that is a mere line, as the surface round the
// corner does nearest to it.
VRKMathVector SurfaceThinning::GetDirection(int corner, const Corners& old, const Corners& now) const {
  if (VRKFacetSmallestHeight(old) > m_Limit) return VRKFacetDoubledArea(old);
  const VRKMathPoint middle = VRKFacetCentroid(now);
  VRKMathVector direction;
  double least = kNever;
  for (const int t : m_Around[corner]) {
    const Corners place = At(m_Pieces[t].corners);
    const double distance = SquareDistance(middle, place);
    if (!(distance < least) || VRKFacetSmallestHeight(place) <= m_Limit) continue;
    least = distance;
    direction = VRKFacetDoubledArea(place);
  }
  return direction;
}

// Off the surface of the way that was rated last.
double SurfaceThinning::GetDepth(const VRKMathPoint& p) const {
  double least = kNever;
  for (const Corners& triangle : m_New) least = std::min(least, SquareDistance(p, triangle));
  return std::sqrt(least);
}

// The corner alone does not tell: an edge that ends there may run on to the other side.
bool SurfaceThinning::StaysInPlace(int corner) const {
  return std::ranges::all_of(m_Around[corner], [&](int t) {
    return GetDepth(VRKFacetCentroid(At(m_Pieces[t].corners))) <= m_Limit;
  });
}

// Both have no common neighbours but the tips of the triangles between them: else the surface would fold.
bool SurfaceThinning::IsSound(int corner, int target) {
  for (const int v : m_Ring) m_IsBeside[v] = 1;
  int nbBetween = 0, nbCommon = 0;
  for (const int t : m_Around[target]) {
    nbBetween += VRKFacetCorner(m_Pieces[t].corners, corner) >= 0;
    for (const int v : m_Pieces[t].corners)
      if (v != target && m_IsBeside[v] == 1) {
        m_IsBeside[v] = 2;
        ++nbCommon;
      }
  }
  for (const int v : m_Ring) m_IsBeside[v] = 0;
  return nbCommon == nbBetween;
}

void SurfaceThinning::Move(int corner, int target) {
  const std::vector<int> old = std::exchange(m_Around[corner], {});
  const int first = static_cast<int>(m_Pieces.size());
  for (const int t : old) {
    std::array<int, 3> corners = m_Pieces[t].corners;
    for (const int v : corners)
      if (v != corner) std::erase(m_Around[v], t);
    if (VRKFacetCorner(corners, target) >= 0) continue;
    std::ranges::replace(corners, corner, target);
    for (const int v : corners) m_Around[v].push_back(static_cast<int>(m_Pieces.size()));
    m_Pieces.push_back({corners});
  }
  for (const int t : old) {
    m_Pieces[t].successors = first;
    m_Pieces[t].nbSuccessors = static_cast<int>(m_Pieces.size()) - first;
  }
  for (const int v : m_Ring) {
    m_Needed[v] = 0;
    m_ChangedIn[v] = m_Pass;
  }
  ++m_NbRemoved;
}
