#pragma once

#include "SectionOnVertex.h"
#include "mesh_tools/plane_section.h"

// Cuts a band of triangles with planes and fits a circle to each cut.
class BandIntersector {
 public:
  struct Cut {
    bool isAccepted = false;  // the points lie on a circle
    // The circle; of a refused cut the last one that was tried, with radius 0 when there was none.
    SectionOnVertex section;
    std::vector<int> vertices;  // of the mesh, nearest to the points
  };

  // With an expected radius a poor section counts when the circle through its ends and middle is within a
  // tenth of it.
  BandIntersector(const VRKIPolyMesh& mesh, double expectedRadius)
      : m_Mesh(mesh),
        m_ShortestCut(1e-6 * mesh.GetBoundingBox().GetDiagonal()),
        m_ExpectedRadius(expectedRadius),
        m_NbPointsLeft(200000 + std::int64_t{8} * mesh.GetNbTriangles()) {
    m_Intersector.Prepare(mesh);
  }

  // Takes the part of the cut that lies nearest to the seed. A closed one ends with its first point.
  Cut ComputeSection(const VRKMathPlane& plane, const VRKMathPoint& seed);

 private:
  std::vector<VRKPolyPlaneMeshIntersector::Point> CutNear(const VRKMathPlane& plane,
                                                          const VRKMathPoint& seed);
  VRKMathPoint GetCurvedPosition(const VRKPolyPlaneMeshIntersector::Point& point) const;

  const VRKIPolyMesh& m_Mesh;
  double m_ShortestCut;  // a plane that touches a corner leaves less
  double m_ExpectedRadius;
  // Then all cuts are refused. Fillets need half of it, but a fan of slivers would take hours.
  std::int64_t m_NbPointsLeft;
  VRKPolyPlaneMeshIntersector m_Intersector;
};

// The circle that fits points in order along a curve; fitted again to those nearer than the mean when these
// cover three quarters of the length. The error counts the middles between points too. False when they fix
// none.
bool FitCircle(std::span<const VRKMathPoint> points, SectionOnVertex& circle);

// Whether the section ends where it begins.
bool GoesAllRound(const SectionOnVertex& section);

// Opening of a section round its centre, radians; 2π when it goes all round.
double ComputeSectionAngle(const SectionOnVertex& section);
