/*
 * Makes a mesh with fewer triangles that keeps the surface within a tolerance, and translates
 * triangles between both. The constructor first turns the triangles alike, then FlatSpots groups
 * connected ones that share a plane, and CornerRemoval merges corners into neighbours where no
 * crease or border is lost. A triangle keeps its number and its spot while its corners move, so
 * the spot is the link between given and plain triangles. The lookups read tables that are filled
 * only at the end of the constructor; they must not be called when it returned early.
 */
#include "kernels/plain_mesh.h"

#include <algorithm>
#include <numeric>

#include "kernels/exactness.h"
#include "math/matrix.h"
#include "mesh/facet_geometry.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/checks.h"
#include "mesh_tools/triangle_tree.h"
#include "mesh_tools/triangle_walk.h"
#include "system/parallel.h"

namespace {

// A plane and the triangles that belong to it. A zero normal marks a seed without area: such a
// spot does not grow or take in others, but another may take it in.
struct Spot {
  VRKMathPoint origin;
  VRKMathVector normal;
  VRKRawCollint triangles;
};

// The cross product is not normalized, as only its sign counts. A triangle without area passes
// this test and is judged by its distance alone; one that faces the other way fails even when it
// lies in the plane.
bool LiesIn(const Spot& spot, const VRKIPolyMesh& mesh, int triangle, double tolerance) {
  const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(triangle);
  return Dot(Cross(p[1] - p[0], p[2] - p[0]), spot.normal) >= 0 &&
         std::ranges::all_of(p, [&](const VRKMathPoint& q) {
           return std::abs(Dot(q - spot.origin, spot.normal)) <= tolerance;
         });
}

// The plane nearest to triangles, by area: narrow ones at its border hardly turn it.
void FitAnew(Spot& spot, const VRKIPolyMesh& mesh) {
  double sum = 0;
  VRKMathVector shift;
  // Second moments of the corners about the old origin, each weighted by the area of its triangle.
  Eigen::Matrix3d moments = Eigen::Matrix3d::Zero();
  for (const int t : spot.triangles) {
    double area = 0;
    const std::array<VRKMathPoint, 3> p = mesh.GetTrianglePositions(t);
    VRKFacetNormal(p, &area);
    for (const VRKMathPoint& corner : p) {
      const VRKMathVector d = corner - spot.origin;
      const Eigen::Vector3d v(d.x, d.y, d.z);
      moments += area * v * v.transpose();
      shift += area * d;
    }
    // Three corners were added, each with the full area.
    sum += 3 * area;
  }
  // Without area there is nothing to fit, and the spot keeps its plane.
  if (!(sum > 0)) return;
  shift = shift / sum;
  const Eigen::Vector3d v(shift.x, shift.y, shift.z);
  // Subtracting the mean moves the moments to the centroid. The direction in which the corners
  // spread least, that of the smallest eigenvalue, is the normal.
  const auto eigen = VRKMathNxNFullSymMatrix<3>(moments / sum - v * v.transpose()).EvalEigenVal();
  const VRKMathVector normal = ToVector(eigen.vectors.col(0));
  spot.origin = spot.origin + shift;
  // An eigenvector has no fixed sign; the old normal decides, since LiesIn depends on the side.
  spot.normal = Dot(normal, spot.normal) < 0 ? -normal : normal;
}

// Connected triangles in one plane.
class FlatSpots {
 public:
  // Spot 0 is a placeholder, so that 0 in m_OfTriangle can mean "not in a spot yet".
  FlatSpots(const VRKIPolyMesh& mesh, double tolerance)
      : m_Mesh(mesh), m_OfTriangle(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1), m_Spots(1) {
    std::vector<std::pair<double, int>> byArea;
    for (const int t : mesh.GetTriangleIterator()) {
      double area = 0;
      VRKFacetNormal(mesh.GetTrianglePositions(t), &area);
      // The negative area sorts the largest triangle first; equal ones follow by number, which
      // keeps the result repeatable.
      byArea.emplace_back(-area, t);
    }
    std::ranges::sort(byArea);  // the planes of the largest ones are the most exact
    const auto growAll = [&](double limit) {
      for (const auto& [area, t] : byArea)
        if (m_OfTriangle[t] == 0) Grow(t, limit);
    };
    growAll(tolerance);
    // Where two planes differ by about the tolerance, the first one has taken a part of the other.
    constexpr double kAlike = 10;
    // Without a coordinate error, spots may join over ten times the tolerance. With one, all spots
    // are fitted again and a third applies: for 0.003 that is 0.03 or 0.001.
    double alike = kAlike * tolerance;
    if (GetCoordinateError(mesh) > 0) {
      alike = tolerance / 3;
      // Must be finished before growAll, which appends to m_Spots and would invalidate the
      // reference. The triangles let go here have spot 0 again and become seeds or join new spots.
      for (Spot& spot : m_Spots) DropWhatIsOff(spot, alike);
      growAll(alike);
    }
    for (const int t : mesh.GetTriangleIterator())
      for (const int neighbour : VRKTrianglesBeside(mesh, t))
        JoinIfAlike(m_OfTriangle[t], m_OfTriangle[neighbour], alike);
  }

  int Get(int triangle) const { return m_OfTriangle[triangle]; }  // its spot, from 1
  const VRKMathVector& GetNormal(int triangle) const { return m_Spots[m_OfTriangle[triangle]].normal; }
  std::size_t GetSize() const { return m_Spots.size(); }
  const std::vector<int>& GetAll() const { return m_OfTriangle; }

 private:
  // Spreads from the seed over neighbours that have no spot yet. They are compared with the plane
  // of the seed, not of the last triangle, so a spot cannot creep round a gentle curve.
  void Grow(int seed, double tolerance) {
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(seed);
    Spot spot{p[0], VRKFacetNormal(p), {seed}};
    // The number is the place that the push_back below will fill, so nothing may be appended to
    // m_Spots in between.
    const int number = m_OfTriangle[seed] = static_cast<int>(m_Spots.size());
    // No walk with a set of its own: on a curved part there are as many spots as triangles.
    for (int i = 1; i <= spot.triangles.Size() && spot.normal != VRKMathVector{}; ++i)
      for (const int t : VRKTrianglesBeside(m_Mesh, spot.triangles[i]))
        if (m_OfTriangle[t] == 0 && LiesIn(spot, m_Mesh, t, tolerance)) {
          m_OfTriangle[t] = number;
          spot.triangles.Append(t);
        }
    m_Spots.push_back(std::move(spot));
  }

  // The plane of one triangle is so inexact that it reaches into the first strip of a round beside it.
  void DropWhatIsOff(Spot& spot, double tolerance) {
    // A single triangle lies in its own plane; a fit could not improve it.
    if (spot.triangles.Size() < 2) return;
    FitAnew(spot, m_Mesh);
    VRKRawCollint kept;
    for (const int t : spot.triangles)
      if (LiesIn(spot, m_Mesh, t, tolerance))
        kept.Append(t);
      else
        m_OfTriangle[t] = 0;
    spot.triangles = kept;
  }

  // Spot a takes in b when all triangles of b lie in the plane of a, which stays as it is. The
  // test is not symmetric, but the loop over all triangles meets each pair from both sides.
  void JoinIfAlike(int a, int b, double tolerance) {
    if (a == b || m_Spots[a].normal == VRKMathVector{}) return;
    Spot &larger = m_Spots[a], &other = m_Spots[b];
    if (!std::ranges::all_of(other.triangles, [&](int t) { return LiesIn(larger, m_Mesh, t, tolerance); }))
      return;
    for (const int t : other.triangles) m_OfTriangle[t] = a;
    larger.triangles.Append(other.triangles);
    // The emptied spot stays in the list, as removing it would shift the numbers of those behind
    // it.
    other.triangles.RemoveAll();
  }

  const VRKIPolyMesh& m_Mesh;
  std::vector<int> m_OfTriangle;
  std::vector<Spot> m_Spots;
};

// Moves a corner into one of its neighbours where that leaves the surface as it is, and with it all triangles
// round the corner but those between both.
class CornerRemoval {
 public:
  // Works on its own copy of the corner numbers; the mesh only supplies positions. m_IsBeside
  // takes its size from m_Around, which must therefore stay declared before it.
  CornerRemoval(const VRKIPolyMesh& mesh, const FlatSpots& spots, double tolerance)
      : m_Mesh(mesh),
        m_Spots(spots),
        m_Tolerance(tolerance),
        m_Triangles(spots.GetAll().size()),
        m_Around(static_cast<std::size_t>(mesh.GetMaxVertexIndex()) + 1),
        m_IsBeside(m_Around.size()) {
    for (const int t : mesh.GetTriangleIterator()) {
      m_Triangles[t] = mesh.GetTriangle(t);
      for (const int v : m_Triangles[t]) m_Around[v].push_back(t);
    }
  }

  // Some corners can go only after others.
  bool Run() {
    // Ends as soon as a pass removes nothing; −1 as the former count lets the first one run.
    constexpr int kMostPasses = 10;
    int nbRemoved = 0;
    for (int pass = 0, before = -1; pass < kMostPasses && before != nbRemoved; ++pass) {
      before = nbRemoved;
      // A corner without triangles is already gone or was never used.
      for (const int v : m_Mesh.GetVertexIterator()) nbRemoved += !m_Around[v].empty() && Remove(v);
    }
    return nbRemoved > 0;
  }
  // By their former numbers; 0, 0, 0 for those that are gone.
  const std::vector<std::array<int, 3>>& GetTriangles() const { return m_Triangles; }

 private:
  struct Side {  // from the corner to a neighbour
    int neighbour, triangle;
  };

  VRKMathPoint At(int vertex) const { return m_Mesh.GetVertexPosition(vertex); }

  // Where the corner may go; empty when it says something.
  std::vector<int> GetWays(int corner) {
    m_Sides.clear();
    for (const int t : m_Around[corner])
      for (const int v : m_Triangles[t])
        if (v != corner) m_Sides.push_back({v, t});
    // Brings the triangles at one edge next to each other, so that the loop below can count them
    // as a run.
    std::ranges::sort(m_Sides, {}, [](const Side& side) { return std::pair(side.neighbour, side.triangle); });
    // A neighbour at the same place says it all.
    for (const Side& side : m_Sides)
      if (At(corner).DistanceTo(At(side.neighbour)) <= m_Tolerance) return {side.neighbour};
    std::vector<int> all, creases, borders;
    for (std::size_t i = 0, end = 0; i < m_Sides.size(); i = end) {
      while (end < m_Sides.size() && m_Sides[end].neighbour == m_Sides[i].neighbour) ++end;
      all.push_back(m_Sides[i].neighbour);
      // More than two triangles at an edge: the corner stays.
      if (end - i > 2) return {};
      if (end - i == 1)
        borders.push_back(all.back());
      else if (m_Spots.Get(m_Sides[i].triangle) != m_Spots.Get(m_Sides[i + 1].triangle))
        creases.push_back(all.back());
    }
    if (creases.empty() && borders.empty()) return all;
    // In the middle of a cube's edge two creases meet in a straight line and the corner may follow
    // either; at a corner of the cube there are three, and it stays.
    const std::vector<int>& line = borders.empty() ? creases : borders;
    const bool isPassed = line.size() == 2 && (borders.empty() || creases.empty());
    return isPassed && IsBetween(corner, line[0], line[1]) ? line : std::vector<int>();
  }
  bool IsBetween(int corner, int from, int to) const {
    const VRKMathVector a = At(from) - At(corner), b = At(to) - At(corner);
    // The neighbours lie on opposite sides, and the cross product over the distance between them
    // is how far the corner is from their line.
    return Dot(a, b) < 0 && Cross(a, b).Norm() <= m_Tolerance * (b - a).Norm();
  }

  // How far the thinnest new triangle is from a line, 0 when one would turn over.
  double RateWay(int corner, int target) const {
    double worst = 1;
    for (const int t : m_Around[corner]) {
      std::array<int, 3> moved = m_Triangles[t];
      // A triangle that holds both corners vanishes with the move, so its shape does not matter.
      if (VRKFacetCorner(moved, target) >= 0) continue;
      std::ranges::replace(moved, corner, target);
      const VRKMathPoint a = At(moved[0]), b = At(moved[1]), c = At(moved[2]);
      // Twice the area, negative when the triangle would face against its spot. In a spot with a
      // zero normal it is 0, which forbids the move.
      const double area = Dot(Cross(b - a, c - a), m_Spots.GetNormal(t));
      const double longest = std::max({a.SquareDistanceTo(b), b.SquareDistanceTo(c), c.SquareDistanceTo(a)});
      // Twice the area over the longest side is the height: it has to exceed two tolerances.
      if (!(area > 2 * m_Tolerance * std::sqrt(longest))) return 0;
      // Height over longest side: legs of 1 at a right angle give 1 / 2 = 0.5. The start value 1
      // is above what a triangle can reach.
      worst = std::min(worst, area / longest);
    }
    return worst;
  }

  // Both have no common neighbours but the tips of the triangles between them: else the surface would fold.
  bool IsSound(int corner, int target) {
    // Relies on m_Sides as GetWays left it for this same corner.
    for (const Side& side : m_Sides) m_IsBeside[side.neighbour] = 1;
    int nbBetween = 0, nbCommon = 0;
    for (const int t : m_Around[target]) {
      nbBetween += VRKFacetCorner(m_Triangles[t], corner) >= 0;
      for (const int v : m_Triangles[t])
        if (v != target && m_IsBeside[v] == 1) {
          // The mark 2 keeps a neighbour that several triangles share from being counted twice.
          m_IsBeside[v] = 2;
          ++nbCommon;
        }
    }
    // The marks must be 0 again for the next call; clearing only those that were set keeps the
    // cost to the neighbourhood.
    for (const Side& side : m_Sides) m_IsBeside[side.neighbour] = 0;
    // Two triangles between both corners have two tips. A third common neighbour makes 3 against
    // 2, and the move is refused.
    return nbCommon == nbBetween;
  }

  // Tries the ways, takes the one whose thinnest triangle is best, and then updates triangles and
  // lists together.
  bool Remove(int corner) {
    constexpr std::size_t kMostWays = 16;  // the tip of a fan has thousands
    const std::vector<int> ways = GetWays(corner);
    int target = 0;
    double best = 0;
    // The step spreads the trials over all ways: 10 are all tried, while 1000 give a step of 63
    // and 16 trials.
    for (std::size_t i = 0; i < ways.size(); i += ways.size() / kMostWays + 1) {
      const double rating = RateWay(corner, ways[i]);
      // The rating comes first, so IsSound runs only for ways that would win.
      if (!(rating > best) || !IsSound(corner, ways[i])) continue;
      best = rating;
      target = ways[i];
    }
    // Vertices count from 1, so 0 means that no way was good enough.
    if (target == 0) return false;
    // The list is taken out first, because the loop changes the lists of the corners, and an empty
    // one marks this corner as gone.
    for (const int t : std::exchange(m_Around[corner], {})) {
      if (VRKFacetCorner(m_Triangles[t], target) < 0) {
        std::ranges::replace(m_Triangles[t], corner, target);
        m_Around[target].push_back(t);
        continue;
      }
      // The triangle had both corners and collapses; the lists of its other corners must forget it
      // too.
      for (const int v : m_Triangles[t]) std::erase(m_Around[v], t);
      m_Triangles[t] = {};
    }
    return true;
  }

  const VRKIPolyMesh& m_Mesh;
  const FlatSpots& m_Spots;
  const double m_Tolerance;
  std::vector<std::array<int, 3>> m_Triangles;
  std::vector<std::vector<int>> m_Around;  // by vertex: its triangles
  std::vector<Side> m_Sides;               // of the corner that was looked at last, by neighbour
  std::vector<char> m_IsBeside;            // by vertex, for IsSound
};

// Null when all triangles face the same side already, or cannot.
VRKPolyPtr<VRKIPolyMesh> TurnAlike(const VRKIPolyMesh& mesh) {
  using Orientation = VRKPolyMeshConsistentOrientationChecker;
  if (Orientation::Check(mesh) == 0) return {};
  // The given mesh is constant, so a copy is turned.
  VRKPolyPtr<VRKIPolyMesh> turned = VRKPolyMeshCopier::Copy(mesh);
  if (Orientation::MakeConsistent(*turned) < 0) return {};
  return turned;
}

// Entry 0 stays empty, and the triangles in each list ascend.
std::vector<VRKRawCollint> ListBySpot(const std::vector<int>& spotOf, std::size_t nbSpots) {
  std::vector<VRKRawCollint> spots(nbSpots);
  for (std::size_t t = 1; t < spotOf.size(); ++t)
    if (spotOf[t] != 0) spots[static_cast<std::size_t>(spotOf[t])].Append(static_cast<int>(t));
  return spots;
}

int GetClosest(const VRKPolyTriangleTree& tree, const VRKIPolyMesh& mesh, int triangle) {
  return tree.GetClosest(VRKFacetCentroid(mesh.GetTrianglePositions(triangle))).triangle;
}

}  // namespace

// Turning comes first, since triangles that face opposite ways cannot share a spot.
PlainMesh::PlainMesh(const VRKIPolyMesh& given) {
  const VRKPolyPtr<VRKIPolyMesh> turned = TurnAlike(given);
  const VRKIPolyMesh& mesh = turned ? *turned : given;
  const double tolerance = GetRoundingOfCorners(mesh);
  const FlatSpots spots(mesh, tolerance);
  CornerRemoval removal(mesh, spots, tolerance);
  // Nothing was removed or turned: no plain mesh is made and the tables stay unfilled. A turned
  // mesh is rebuilt even when all corners stayed.
  if (!removal.Run() && !turned) return;
  std::vector<int> numbers(static_cast<std::size_t>(mesh.GetMaxVertexIndex()) + 1);
  std::vector<VRKMathPoint> points;
  std::vector<std::array<int, 3>> triangles;
  // The entry for triangle 0, so that the list is indexed from 1 like the triangles.
  m_SpotOfPlain = {0};
  for (std::size_t t = 1; t < removal.GetTriangles().size(); ++t) {
    std::array<int, 3> corners = removal.GetTriangles()[t];
    if (corners[0] == 0) continue;
    for (int& v : corners) {
      // Vertices get new numbers in the order of their first use; those without triangles drop
      // out.
      if (numbers[v] == 0) {
        points.push_back(mesh.GetVertexPosition(v));
        numbers[v] = static_cast<int>(points.size());
      }
      v = numbers[v];
    }
    triangles.push_back(corners);
    // Appended in step with the triangles, so both lists must skip the same ones.
    m_SpotOfPlain.push_back(spots.Get(static_cast<int>(t)));
  }
  m_Plain = VRKIPolyMesh::New(points, triangles);
  m_SpotOf = spots.GetAll();
  m_Spots = ListBySpot(m_SpotOf, spots.GetSize());
  m_PlainSpots = ListBySpot(m_SpotOfPlain, spots.GetSize());
}

// Gives 0 when the spot has no plain triangle left. With several it builds a tree for this one
// question; GetPlainTriangles shares one tree per spot.
int PlainMesh::GetPlainTriangle(const VRKIPolyMesh& mesh, int triangle) const {
  const VRKRawCollint& candidates = m_PlainSpots[static_cast<std::size_t>(m_SpotOf[triangle])];
  if (candidates.Size() < 2) return candidates.Size() == 1 ? candidates[1] : 0;
  return GetClosest(VRKPolyTriangleTree(*m_Plain, candidates), mesh, triangle);
}

std::vector<int> PlainMesh::GetPlainTriangles(const VRKIPolyMesh& mesh) const {
  std::vector<int> plain(m_SpotOf.size());
  const VRKPolyTriangleTree all(*m_Plain);
  // Each triangle is in one spot, so the threads write separate entries. Numbers without a
  // triangle keep 0.
  VRKParallelFor(1, static_cast<int>(m_Spots.size()), [&](int spot) {
    const VRKRawCollint& candidates = m_PlainSpots[spot];
    const auto give = [&](auto&& getPlain) {
      for (const int t : m_Spots[spot]) plain[t] = getPlain(t);
    };
    if (candidates.Size() == 1) return give([&](int) { return candidates[1]; });
    // All plain triangles of a narrow spot may have collapsed; here the closest one of the whole
    // mesh stands in, where GetPlainTriangle gives 0.
    if (candidates.Size() == 0) return give([&](int t) { return GetClosest(all, mesh, t); });
    const VRKPolyTriangleTree ofSpot(*m_Plain, candidates);
    give([&](int t) { return GetClosest(ofSpot, mesh, t); });
  });
  return plain;
}

// Plain triangles do not match single given ones, so spots are taken whole or not at all, when at
// least half of their plain area is in the list.
VRKRawCollint PlainMesh::GetTriangles(const VRKRawCollint& plain) const {
  const auto getArea = [&](int t) {
    double area = 0;
    VRKFacetNormal(m_Plain->GetTrianglePositions(t), &area);
    return area;
  };
  std::vector<double> covered(m_Spots.size());
  for (const int t : plain) covered[static_cast<std::size_t>(m_SpotOfPlain[t])] += getArea(t);
  VRKRawCollint triangles;
  for (const int t : plain) {
    const auto spot = static_cast<std::size_t>(m_SpotOfPlain[t]);
    if (covered[spot] < 0) continue;  // taken
    double area = 0;
    for (const int other : m_PlainSpots[spot]) area += getArea(other);
    // Of plain areas 3 and 1, the first alone gives 6 ≥ 4 and takes the spot; the second gives 2
    // and does not.
    if (2 * covered[spot] >= area) triangles.Append(m_Spots[spot]);
    // A negative sum marks the spot as dealt with, whether taken or refused, so that its other
    // triangles do not append it again.
    covered[spot] = -1;
  }
  return triangles;
}
