/*
 * Turns paths traced down from a saddle into pieces of a way, where a climb keeps its downhill
 * elements and is reversed only when points are made or the piece is appended.
 */
#include "flows_paths/path_pieces.h"

#include <algorithm>
#include <utility>

PathPiece MakeClimb(VRKPolyWatershedSegmentationData_t::PathFromSaddle path) {
  // The ends follow the walk: saddle 40 and bottom 5 become m_Saddle 5 and m_Minimum 40.
  std::swap(path.m_Saddle, path.m_Minimum);
  return {std::move(path), 0};
}

PathPiece MakeDescent(VRKPolyWatershedSegmentationData_t::PathFromSaddle path) {
  return {std::move(path), 1};
}

std::vector<PathPoint> GetPoints(const std::vector<PathElem>& path) {
  std::vector<PathPoint> points;
  if (path.empty()) return points;
  points.reserve(path.size() + 1);
  points.push_back(path.front().m_Start);
  for (const PathElem& element : path) points.push_back(element.m_End);
  return points;
}

void FillPoints(PathPiece& piece) {
  piece.m_Points = GetPoints(piece.m_Elements);
  if (piece.m_Descending == 0) std::reverse(piece.m_Points.begin(), piece.m_Points.end());
}

void AppendPiece(const PathPiece& piece, std::vector<PathElem>& path) {
  // An index, since the insertion may move the elements and invalidate iterators.
  const auto first = static_cast<std::ptrdiff_t>(path.size());
  path.insert(path.end(), piece.m_Elements.begin(), piece.m_Elements.end());
  if (piece.m_Descending != 0) return;
  // Order and direction both turn: 40→7, 7→5 becomes 5→7, 7→40.
  std::reverse(path.begin() + first, path.end());
  std::for_each(path.begin() + first, path.end(),
                [](PathElem& element) { std::swap(element.m_Start, element.m_End); });
}

double GetLength(const std::vector<PathElem>& path) {
  double length = 0;
  for (const PathElem& element : path) length += element.m_Start.m_Point.DistanceTo(element.m_End.m_Point);
  return length;
}
