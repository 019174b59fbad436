#pragma once

#include "SectionOnVertex.h"
#include "fillet_sections/section_march.h"
#include "system/hash_table.h"

// Looks for the plane through a vertex whose section is nearest to a circle: eight directions over a half
// turn, then twice eight round the best one, down to 1.4 degrees.
struct VertexSections {
  VertexSections(const VRKIPolyMesh& mesh, SectionMarch::Normals normals)
      : march(mesh, normals), stamp(mesh.GetStamp()) {}

  // The vertex exists, and the mesh is still as it was.
  bool CanCutAt(int vertex) const {
    return march.GetMesh().GetStamp() == stamp && march.GetMesh().IsValidVertex(vertex);
  }

  // Radius and error are −1 when the vertex has fewer than three neighbours or no section is near a circle.
  SectionOnVertex FindBest(int vertex);

  void Cut(const VRKMathPlane& plane, int vertex) { segments = march.Run(plane, vertex); }
  // The distinct points of the last section.
  std::vector<VRKMathPoint> GetPoints() const;
  // The same, and their numbers, from 1, along each contour; −1 ends a contour.
  int GetContours(std::vector<VRKMathPoint>& points, VRKRawCollint& contours) const;
  // Angle of the first contour round the axis, and its points in order. False without a contour.
  bool MeasureAngle(const VRKMathPoint& centre, const VRKMathVector& axis, double radius, double& angle,
                    std::vector<VRKMathPoint>& points) const;

  SectionMarch march;
  std::uint64_t stamp;                   // of the mesh
  double tolerance = 0.2;                // largest distance of the points from the circle, model units
  int fewestPoints = 6;                  // of a section
  std::vector<SectionSegment> segments;  // of the last section, or the best one
};
