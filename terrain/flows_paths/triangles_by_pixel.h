#pragma once

#include <cmath>
#include <optional>
#include <span>
#include <vector>

#include "VRKPolyWatershedRaster.h"
#include "flows_paths/nearest_in_plan.h"
#include "mesh_tools/facet_sets.h"

// The triangles of a terrain by the pixels of a grid that they touch, seen from above. There are about as
// many pixels as triangles, so that a point need be tried in a few triangles only.
class TrianglesByPixel {
 public:
  TrianglesByPixel(const VRKIPolyMesh& terrain, const VRKTolerance& tolerance)
      : TrianglesByPixel(terrain, VRKMathBox2D(GetBoxOfFacets(terrain)), tolerance) {}
  // Of those only that lie near a box, seen from above: enough for points and lines inside it.
  TrianglesByPixel(const VRKIPolyMesh& terrain, const VRKMathBox2D& box, const VRKTolerance& tolerance);

  // So it is on a terrain without extent in x or y, and where none lies near the box.
  bool IsEmpty() const { return m_Triangles.empty(); }
  // Of the triangles, seen from the side.
  double GetLowestHeight() const { return m_Low.z; }
  // How far two places may differ in plan that are one.
  double GetRounding() const { return m_Rounding; }
  // Of the pixel that holds the point, or the nearest one: increasing numbers.
  std::span<const int> GetTrianglesNear(const VRKMathPoint2D& p) const;
  // Beside a small triangle its neighbours accept a point too, moved onto a corner or side of their own:
  // gives the triangle that moves it least, seen from above; of equal ones, as at the foot and the top of a
  // vertical wall, the nearest in height. `place(triangle)` tells where that one sees the point, if at all.
  // 0 = none does.
  template <class Place>
  int FindTriangle(const VRKMathPoint& p, Place&& place) const {
    int found = 0;
    NearestInPlan nearest(GetRounding());
    for (const int t : GetTrianglesNear({p.x, p.y}))
      if (const std::optional<VRKMathPoint> placed = place(t)) {
        const VRKMathVector move = *placed - p;
        if (nearest.Improves(std::hypot(move.x, move.y), std::abs(move.z))) found = t;
      }
    return found;
  }
  // Calls visit(triangle) for all that may touch a segment, some of them several times. For one thread.
  template <class Visit>
  void ForEachTriangleAlong(const VRKMathPoint2D& a, const VRKMathPoint2D& b, Visit&& visit) {
    if (IsEmpty()) return;
    m_Raster->GetPixelsImpactedByTriangle(a, a, b).ForEach([&](int column, int row) {
      for (const int t : GetTrianglesOfPixel(row * m_NbColumns + column)) visit(t);
    });
  }

 private:
  std::span<const int> GetTrianglesOfPixel(int pixel) const {
    return std::span<const int>(m_Triangles).subspan(m_Starts[pixel], m_Starts[pixel + 1] - m_Starts[pixel]);
  }

  VRKMathPoint m_Low;  // the grid's corner, below all triangles
  double m_Size = 0;   // side of a pixel
  double m_Rounding = 0;
  int m_NbColumns = 0, m_NbRows = 0;
  std::optional<VRKPolyWatershedRaster> m_Raster;
  std::vector<int> m_Starts;  // by pixel, row by row: its first place in the list; one more entry ends it
  std::vector<int> m_Triangles;
};
