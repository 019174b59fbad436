/*
 * Triangulates the inside of a closed line by its winding numbers; turns in either direction count
 * as inside.
 */
#include "flows_paths/closed_polygon.h"

#include "polygon/winding_builder.h"

std::optional<std::vector<std::array<int, 3>>> TriangulateClosedPolygon(
    std::vector<VRKMathPoint2D>& corners) {
  VRKPolyPolygonWNBuilder2D builder;
  const int count = static_cast<int>(corners.size());
  for (const VRKMathPoint2D& corner : corners) builder.AddVertex(corner);
  // The remainder closes the ring: of 4 corners, the last bar joins 3 to 0.
  for (int i = 0; i < count; ++i) builder.AddBar(i, (i + 1) % count);
  if (builder.Run([](int winding) { return winding != 0; }) < 0) return std::nullopt;
  for (const auto& crossing : builder.GetNewVertices()) corners.push_back(crossing.position);
  return builder.GetTriangles();
}
