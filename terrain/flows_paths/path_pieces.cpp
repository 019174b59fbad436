#include "flows_paths/path_pieces.h"

#include <algorithm>
#include <utility>

PathPiece MakeClimb(VRKPolyWatershedSegmentationData_t::PathFromSaddle path) {
  std::swap(path.m_Saddle, path.m_Minimum);
  return {std::move(path), 0};
}

PathPiece MakeDescent(VRKPolyWatershedSegmentationData_t::PathFromSaddle path) {
  return {std::move(path), 1};
}

void FillPoints(PathPiece& piece) {
  piece.m_Points.clear();
  if (piece.m_Elements.empty()) return;
  piece.m_Points.push_back(piece.m_Elements.front().m_Start);
  for (const PathElem& element : piece.m_Elements) piece.m_Points.push_back(element.m_End);
  if (piece.m_Descending == 0) std::reverse(piece.m_Points.begin(), piece.m_Points.end());
}

void AppendPiece(const PathPiece& piece, std::vector<PathElem>& path) {
  const auto first = static_cast<std::ptrdiff_t>(path.size());
  path.insert(path.end(), piece.m_Elements.begin(), piece.m_Elements.end());
  if (piece.m_Descending != 0) return;
  std::reverse(path.begin() + first, path.end());
  std::for_each(path.begin() + first, path.end(),
                [](PathElem& element) { std::swap(element.m_Start, element.m_End); });
}

double GetLength(const std::vector<PathElem>& path) {
  double length = 0;
  for (const PathElem& element : path) length += element.m_Start.m_Point.DistanceTo(element.m_End.m_Point);
  return length;
}
