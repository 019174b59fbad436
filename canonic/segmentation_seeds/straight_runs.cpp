/*
 * Follows nearly straight chains of mesh edges to their last vertex. GetEnd first looks for a
 * stored line that holds both vertices, else walks from the start and stores the line if the walk
 * was long. GetEndsAround does this for the neighbours of a vertex and keeps the answers. Number 0
 * stands for no vertex, so vertex numbers must begin at 1.
 */
#include "segmentation_seeds/straight_runs.h"

#include <algorithm>

#include "kernels/folded_angle.h"

bool IsStraight(const VRKMathPoint& from, const VRKMathPoint& through, const VRKMathPoint& to,
                double tolerance) {
  const VRKMathVector back = from - through, onwards = to - through;
  // Most edges turn by so much that no angle is needed to tell: cos t ≥ 1 − t² / 2.
  constexpr double kRounding = 1e-9;
  // Slightly below the true cosine, so that only clear turns are rejected here and close cases go
  // on to the angle. A tolerance of 1° gives about 0.99985.
  const double turn = tolerance / VRKRadianToDegree, cosine = 1 - turn * turn / 2 - kRounding;
  const double along = Dot(back, onwards);
  if (cosine > 0 &&
      (along >= 0 || along * along < cosine * cosine * back.SquareNorm() * onwards.SquareNorm()))
    return false;
  return back.AngleTo(onwards) > 180 - tolerance;
}

int StraightRuns::GetEnd(int start, int through) {
  constexpr std::size_t kLong = 8;  // vertices
  const std::optional<int> known = FindKnownEnd(start, through);
  if (known && *known != 0) return *known;
  const std::vector<int> run = Walk(start, through);
  if (run.empty()) return through;
  // A line known as 0 is not stored again. KeepLine walks back from the far end and so also takes
  // in vertices before this start.
  if (run.size() >= kLong && !known) KeepLine(run.back(), run[run.size() - 2]);
  return run.back();
}

const VRKRawCollint& StraightRuns::GetEndsAround(int vertex) {
  // Vertices 5 and 1029 share a slot: the returned reference holds its answer only until another
  // vertex of that slot is asked for.
  EndsAround& known = m_EndsAround[vertex % std::ssize(m_EndsAround)];
  if (known.vertex != vertex) {
    known.vertex = vertex;
    m_Surface.GetVertexNeighborsOfVertex(vertex, known.ends);
    for (int& end : known.ends) end = GetEnd(vertex, end);
  }
  return known.ends;
}

// Measuring from the start keeps small turns from adding up to a curve. With a tolerance below 90°
// each vertex also lies farther from the start than the one before, which ends the walk.
std::vector<int> StraightRuns::Walk(int start, int through) const {
  std::vector<int> run;
  const VRKMathPoint from = m_Surface.GetVertexPosition(start);
  for (int end = through;; run.push_back(end)) {
    const VRKMathPoint position = m_Surface.GetVertexPosition(end);
    int next = 0;  // the highest number, should there be several
    for (const int facet : m_Surface.GetFacetNeighborsOfVertex(end))
      for (const int vertex : m_Surface.GetTriangle(facet))
        if (vertex > next && vertex != start && vertex != end &&
            IsStraight(from, position, m_Surface.GetVertexPosition(vertex), m_Tolerance))
          next = vertex;
    if (next == 0) return run;
    end = next;
  }
}

std::optional<int> StraightRuns::FindKnownEnd(int start, int through) const {
  if (m_Places.empty() || start == through) return std::nullopt;
  // The order of positions gives the direction: from 2 to 5 the run ends at the last vertex, from
  // 5 to 2 at the first.
  for (const Place& from : m_Places[start])
    for (const Place& to : m_Places[through])
      if (from.line == to.line)
        return from.position < to.position ? m_Lines[from.line].last : m_Lines[from.line].first;
  return std::nullopt;
}

void StraightRuns::KeepLine(int end, int beforeEnd) {
  std::vector<int> line = Walk(end, beforeEnd);
  line.insert(line.begin(), {end, beforeEnd});
  if (m_Places.empty()) m_Places.resize(static_cast<std::size_t>(m_Surface.GetMaxVertexIndex()) + 1);
  // The places name the index that the line is about to get, so they are entered before it is
  // appended.
  for (int i = 0; i < std::ssize(line); ++i)
    m_Places[line[i]].push_back({static_cast<int>(std::ssize(m_Lines)), i});
  m_Lines.push_back(HasSameEndsFromAll(line) ? Line{line.front(), line.back()} : Line{0, 0});
}

// Seen from another vertex of the line, the direction at a vertex differs from that of the whole line by no
// more than `lean`. Where each edge is within the tolerance or beyond it by more than that, all agree.
bool StraightRuns::HasSameEndsFromAll(const std::vector<int>& line) const {
  const auto getPosition = [&](int i) { return m_Surface.GetVertexPosition(line[i]); };
  const int last = static_cast<int>(std::ssize(line)) - 1;
  const VRKMathPoint start = getPosition(0);
  const VRKMathVector direction = (getPosition(last) - start).Normalized();
  double offset = 0, shortest = VRKMathInfinite;
  for (int i = 1; i <= last; ++i) {
    offset = std::max(offset, Cross(getPosition(i) - start, direction).Norm());
    shortest = std::min(shortest, Dot(getPosition(i) - getPosition(i - 1), direction));
  }
  // Keeps the argument of asin below 1. Two vertices off to opposite sides tilt most when close
  // together: 0.001 off and 1 apart give about 0.11°.
  if (!(shortest > 2 * offset)) return false;
  const double lean = std::asin(2 * offset / shortest) * VRKRadianToDegree;
  for (int i = 0; i <= last; ++i)
    for (const int facet : m_Surface.GetFacetNeighborsOfVertex(line[i]))
      for (const int vertex : m_Surface.GetTriangle(facet)) {
        if (vertex == line[i]) continue;
        const double angle = FoldedAngle(m_Surface.GetVertexPosition(vertex) - getPosition(i), direction);
        const bool isOnLine = (i > 0 && vertex == line[i - 1]) || (i < last && vertex == line[i + 1]);
        if (isOnLine ? angle + lean >= m_Tolerance : angle - lean <= m_Tolerance) return false;
      }
  return true;
}
