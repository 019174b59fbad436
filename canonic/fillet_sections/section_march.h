#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <vector>

#include "math/plane.h"
#include "mesh/mesh.h"

// Where a section crosses the mesh: on vertex a (b = 0), or at the share t of the way from a to b, a < b.
struct SectionPoint {
  std::pair<int, int> place;
  double t = 0;
};
using SectionSegment = std::array<SectionPoint, 2>;

// Neighbouring triangles of a round lean less against each other, radians: a chamfer of 45 degrees beside it,
// measured on rounded coordinates, leans by a little less than that.
inline constexpr double kSmoothAngle = 0.22 * VRKPI;

// Follows the cut of a plane through a mesh from the triangles round one vertex on. Points stand on curved
// edges that fit the vertex normals, so that a coarse mesh of a round surface gives sections close to the
// true ones. A copy shares the normals: one for each thread.
class SectionMarch {
 public:
  enum class Normals {
    OfAllTriangles,
    OfSmoothTriangles  // leaves out those that are not smooth beside the region's triangle there
  };
  SectionMarch(const VRKIPolyMesh& mesh, Normals normals);

  const VRKIPolyMesh& GetMesh() const { return *m_Mesh; }
  // Only triangles t with isInside[t] != 0 are crossed; null = all. Borrowed.
  void SetRegion(const std::vector<char>* isInside) { m_IsInside = isInside; }
  // With smooth normals: vertices nearer to the plane than this share of their shortest edge lie in it.
  void SetSnapping(double share) { m_Snapping = share; }
  // A section that goes farther from its vertex than this is given up and comes out empty.
  void SetReach(double reach) { m_SquareReach = reach * reach; }
  // After so many triangles crossed all sections come out empty: on a fan of slivers each is as long as the
  // mesh has triangles.
  void SetWorkLimit(std::int64_t nbTriangles) { m_NbTrianglesLeft = nbTriangles; }
  VRKMathVector GetNormal(int vertex) const;
  VRKMathPoint GetPosition(const SectionPoint& point) const;

  // The connected part of the section that touches the vertex's triangles. It runs through vertices and along
  // edges that lie in the plane; a vertex that only touches the plane gives nothing.
  const std::vector<SectionSegment>& Run(const VRKMathPlane& plane, int vertex);

 private:
  struct Facet {
    VRKMathVector normal;
    std::array<double, 3> angles;  // at the corners
  };
  void MeasureShortestEdges();
  bool IsInside(int t) const { return !m_IsInside || (*m_IsInside)[t] != 0; }
  double GetHeight(const VRKMathPlane& plane, int vertex) const;
  void Cross(int t, const VRKMathPlane& plane);
  void Queue(int t);
  void QueueAround(int vertex);

  const VRKIPolyMesh* m_Mesh;
  double m_SmallestHeight;  // below it a vertex lies in the plane
  double m_Snapping = 0.001;
  std::vector<double> m_ShortestEdges;                 // of smooth normals, by vertex
  std::shared_ptr<const std::vector<Facet>> m_Facets;  // of smooth normals, by triangle
  // The last smooth normal of each vertex, and the region's triangle from which it was made.
  mutable std::vector<std::pair<int, VRKMathVector>> m_SmoothNormals;
  std::shared_ptr<const std::vector<VRKMathVector>> m_Normals;  // of all triangles, by vertex
  const std::vector<char>* m_IsInside = nullptr;
  double m_SquareReach = VRKMathInfinite;
  std::int64_t m_NbTrianglesLeft = std::numeric_limits<std::int64_t>::max();
  std::vector<int> m_LastRun;  // by triangle: the last run that queued it
  int m_NbRuns = 0;
  std::vector<int> m_Queue;
  std::vector<SectionSegment> m_Segments;
};
