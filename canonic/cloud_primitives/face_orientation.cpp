#include "cloud_primitives/face_orientation.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <tuple>
#include <vector>

#include "math/tolerance.h"
#include "system/environment.h"
#include "system/output.h"

namespace {

// Product of the normals of two neighbours from which on they may belong to one face: 18 degrees.
constexpr double kParallel = 0.95;

// Two faces that touch. Positive votes say that their normals look to the same side.
struct FacePair {
  int a = -1, b = -1;  // a < b
  double votes = 0;
};

class FaceOrientation {
 public:
  FaceOrientation(std::span<const VRKMathPoint> points, const VRKPolyNeighborsGraph& graph,
                  std::span<VRKMathVector> normals)
      : m_Points(points), m_Graph(graph), m_Normals(normals), m_Faces(points.size(), -1) {}

  void FindFaces();
  std::vector<FacePair> CountVotes() const;
  // Gives the number of normals that were turned round.
  int TurnFaces(std::vector<FacePair> pairs);

 private:
  bool AreParallel(int p, int q) const { return Dot(m_Normals[p], m_Normals[q]) > kParallel; }
  bool AreOnOneFace(int p, int q) const;
  VRKMathPoint GetMiddleOnFace(int point) const;
  double GetVote(int p, int q) const;

  const std::span<const VRKMathPoint> m_Points;
  const VRKPolyNeighborsGraph& m_Graph;
  const std::span<VRKMathVector> m_Normals;
  std::vector<int> m_Faces;  // of each point, numbered from 0 by their first points
  int m_NbFaces = 0;
};

// The way from one to the other must run along the face, too: a few points on the narrow side of a plate that
// have got the normal of its top would join top and bottom.
bool FaceOrientation::AreOnOneFace(int p, int q) const {
  constexpr double kSteepest = 0.5;  // sine of the angle between way and face
  const VRKMathVector way = m_Points[q] - m_Points[p];
  return AreParallel(p, q) && std::abs(Dot(m_Normals[p], way)) <=
                                  std::max(kSteepest * way.Norm(), VRKGetDefaultTolerance().GetResolution());
}

void FaceOrientation::FindFaces() {
  std::vector<int> pending;
  for (int first = 0; first < std::ssize(m_Points); ++first) {
    if (m_Faces[first] >= 0) continue;
    const int face = m_NbFaces++;
    m_Faces[first] = face;
    pending.push_back(first);
    while (!pending.empty()) {
      const int point = pending.back();
      pending.pop_back();
      for (const int neighbor : m_Graph.GetNeighbors(point)) {
        if (m_Faces[neighbor] >= 0 || !AreOnOneFace(point, neighbor)) continue;
        m_Faces[neighbor] = face;
        pending.push_back(neighbor);
      }
    }
  }
}

// Of the point and its neighbours on the same face. A point on the edge itself lies on both faces and says
// nothing about where its own one runs.
VRKMathPoint FaceOrientation::GetMiddleOnFace(int point) const {
  VRKMathVector sum;
  int count = 0;
  for (const int neighbor : m_Graph.GetNeighbors(point)) {
    if (m_Faces[neighbor] != m_Faces[point]) continue;
    sum += m_Points[neighbor] - m_Points[point];
    ++count;
  }
  return count == 0 ? m_Points[point] : m_Points[point] + sum / count;
}

// One normal, mirrored across the way between the points, looks to the side of the other where both look to
// the same side of the surface (König and Gumhold 2009).
double FaceOrientation::GetVote(int p, int q) const {
  const VRKMathVector way = GetMiddleOnFace(q) - GetMiddleOnFace(p);
  const double squareLength = way.SquareNorm();
  if (squareLength <= VRKGetDefaultTolerance().GetSquareResolution()) return 0;
  return Dot(m_Normals[p], m_Normals[q]) - 2 * Dot(m_Normals[p], way) * Dot(m_Normals[q], way) / squareLength;
}

std::vector<FacePair> FaceOrientation::CountVotes() const {
  std::vector<FacePair> votes;
  for (int p = 0; p < std::ssize(m_Points); ++p) {
    for (const int q : m_Graph.GetNeighbors(p)) {
      if (q <= p || m_Faces[p] == m_Faces[q] || AreParallel(p, q)) continue;
      const auto [a, b] = std::minmax(m_Faces[p], m_Faces[q]);
      votes.push_back({a, b, GetVote(p, q)});
    }
  }
  std::stable_sort(votes.begin(), votes.end(), [](const FacePair& x, const FacePair& y) {
    return std::tie(x.a, x.b) < std::tie(y.a, y.b);
  });
  std::vector<FacePair> pairs;
  for (const FacePair& vote : votes) {
    if (pairs.empty() || pairs.back().a != vote.a || pairs.back().b != vote.b)
      pairs.push_back(vote);
    else
      pairs.back().votes += vote.votes;
  }
  return pairs;
}

// The clearest votes decide first; those that would close a ring of faces are not asked any more.
int FaceOrientation::TurnFaces(std::vector<FacePair> pairs) {
  std::stable_sort(pairs.begin(), pairs.end(), [](const FacePair& x, const FacePair& y) {
    return std::abs(x.votes) > std::abs(y.votes);
  });
  std::vector<int> groups(m_NbFaces);  // of each face
  std::vector<std::vector<int>> members(m_NbFaces);
  std::vector<char> isTurned(m_NbFaces);
  std::iota(groups.begin(), groups.end(), 0);
  for (int face = 0; face < m_NbFaces; ++face) members[face] = {face};
  for (const auto& [a, b, votes] : pairs) {
    int kept = groups[a], joined = groups[b];
    if (kept == joined) continue;
    if (members[kept].size() < members[joined].size()) std::swap(kept, joined);
    const bool turns = (votes < 0) != (isTurned[a] != isTurned[b]);
    for (const int face : members[joined]) {
      groups[face] = kept;
      isTurned[face] ^= turns;
      members[kept].push_back(face);
    }
    members[joined].clear();
  }
  std::vector<char> isFirstTurned(m_NbFaces);  // of each group: its first face keeps its normals
  for (int face = m_NbFaces - 1; face >= 0; --face) isFirstTurned[groups[face]] = isTurned[face];
  int nbTurned = 0;
  for (int point = 0; point < std::ssize(m_Points); ++point) {
    const int face = m_Faces[point];
    if (isTurned[face] == isFirstTurned[groups[face]]) continue;
    m_Normals[point] = -m_Normals[point];
    ++nbTurned;
  }
  return nbTurned;
}

}  // namespace

void TurnFacesToOneSide(std::span<const VRKMathPoint> points, const VRKPolyNeighborsGraph& graph,
                        std::span<VRKMathVector> normals) {
  std::ostream& out = VRKHVMOutput::GetOut();
  const VRKechTimer timer;
  out << "[REORIENTATION OF WHOLE FACES]\n";
  FaceOrientation orientation(points, graph, normals);
  orientation.FindFaces();
  const int nbTurned = orientation.TurnFaces(orientation.CountVotes());
  out << "Number of toggled normals : " << nbTurned << "\n";
  out << "Computation time : " << timer.GetElapsed() << " ms.\n";
}
