#pragma once

#include "growth/expansion_run.h"
#include "growth_on_scans/scan_step.h"
#include "patch_growing/detect_patch.h"

// Adds triangles of a mesh made from a scan to a patch, breadth first. Normals are smoothed over the vertices
// around, so that noise cancels out.
class ScanGrowth {
 public:
  ScanGrowth(const VRKIPolyMesh& mesh, const PatchSettings& settings);

  // The triangles round the seed that follow its plane, and the mean plane of their normals; the seed alone
  // gives none. With one of the last levels, triangles count by the distance of their corners from the plane
  // through the seed, else by their normals.
  Expansion ExpandPlaneAroundFacet(int seed);
  // The same round a further seed, for a plane that is known.
  VRKRawCollint PropagatePlane(int seed, const PlaneValues& plane);

  // Both compare the distance of a triangle's corners from the form; on curved forms it must also run along
  // them. From the border of the patch:
  void PropagatePrimitiveByDistance(const CanonicForm& form, double tolerance, OrderedNumbers& patch);
  // From a further seed; adds nothing when only the seed fits. Gives the number of triangles added.
  int PropagatePrimitiveByDistance(const CanonicForm& form, double tolerance, int seed,
                                   OrderedNumbers& patch);

  // Those of the patch to which its curved form is to be fitted; see scan_step.h.
  VRKRawCollint FindTrianglesAlong(const CanonicForm& form, const OrderedNumbers& patch) {
    return FindTrianglesAlongForm(m_Run, {patch, form});
  }

  // What lies nearer to a face that goes on smoothly beyond the plane; see smooth_neighbours.h.
  void GiveBackToNeighbours(const PlaneValues& plane, double noise, std::span<const int> seeds,
                            OrderedNumbers& patch);

 private:
  bool FollowsPlane(int triangle, const PlaneValues& plane);
  bool IsNear(int triangle, const CanonicForm& form, double tolerance);
  template <class Accepts>
  OrderedNumbers Grow(int seed, Accepts&& accepts) const;

  const VRKIPolyMesh& m_Mesh;
  const PatchSettings& m_Settings;
  ExpansionRun m_Run;  // keeps the normals
};
