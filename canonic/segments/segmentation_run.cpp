/*
 * Sets up the state that the steps of a segmentation share and fills its tables by triangle. The
 * constructor only ties together mesh, options, lengths and patches; InitAlloc has to run before
 * areas, normals or the sums of a patch are asked for. Sums and the triangle tree are made on
 * demand and kept. When only planes are wanted, very thin triangles finally borrow a normal from a
 * neighbour.
 */
#include "segments/segmentation_run.h"

#include "mesh_attributes/smoothed_normals.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/geo_util.h"
#include "mesh_tools/triangle_walk.h"
#include "system/output.h"
#include "system/parallel.h"

// The order of the declarations matters: `tolerances` refers into `lengths`, and `segments`
// borrows `data`, so each must come after what it refers to.
SegmentationRun::SegmentationRun(const VRKIPolySurface& surface, const SegmentationOptions& givenOptions,
                                 SegmentationReport& givenReport, VRKPolyIntegerSetPartition& partition,
                                 VRKPolySegmentLayer* givenLayer)
    : mesh(surface),
      options(givenOptions),
      report(givenReport),
      layer(givenLayer),
      lengths(surface, givenOptions._Tolerances, givenOptions.leastUnit, givenOptions.leastDeviation),
      tolerances(lengths.tolerances),
      data(&surface, givenOptions._UseUVInterpolation),
      segments(data, partition),
      m_CoordinateError(GetCoordinateError(surface)) {}

const VRKPolyTriangleTree& SegmentationRun::GetTriangleTree() {
  // The tree is built without a lock, so the first call must not come from several threads at
  // once.
  if (!m_TriangleTree) m_TriangleTree = std::make_unique<VRKPolyTriangleTree>(mesh);
  return *m_TriangleTree;
}

SegmentationRun::PatchSums SegmentationRun::GetSums(int patch) const {
  // Patch numbers index the table directly: for patch 5 it grows to 6 entries. This may happen
  // although the method is const, which is why it belongs to one thread.
  if (patch >= static_cast<int>(m_Sums.size())) m_Sums.resize(static_cast<std::size_t>(patch) + 1);
  auto& [facets, sums] = m_Sums[patch];
  // Only triangles that the follower reports as new are added to the remembered sums. The callback
  // sets the sums back to zero, so that a fresh count doesn't add to the old one.
  for (const int facet : facets.GetNew(segments.GetPartition(), patch, [&sums = sums] { sums = {}; })) {
    sums.area += _FacetAreas[facet];
    sums.medians += _FacetMedians[facet];
  }
  return sums;
}

double SegmentationRun::GetRounding(const VRKRawCollint& facets, double share) const {
  // With a share of 0.001 and a diagonal of 50 the result is 0.05, unless the error of the
  // coordinates is larger.
  return std::max(m_CoordinateError, share * GetBoxOfFacets(mesh, facets).GetDiagonal());
}

namespace {

bool IsSliver(const std::array<double, 3>& angles) {  // radians
  // Each angle must be within 1 degree of 0 or 180: angles of 0.4, 0.4 and 179.2 make a sliver,
  // while a needle of 0.5, 89.5 and 90 does not.
  return std::all_of(angles.begin(), angles.end(),
                     [](double angle) { return std::min(angle, VRKPI - angle) * VRKRadianToDegree < 1; });
}

double CircumscribedRadius(const std::array<VRKMathPoint, 3>& p) {
  // By the law of sines the radius is the side opposite corner 0 over twice the sine there: a
  // right angle facing a side of 10 gives 5. A sine of zero has no such circle and counts as
  // infinite.
  const double sine = std::sin(VRKFacetAngle(p, 0));
  return sine > 0 ? p[1].DistanceTo(p[2]) / (2 * sine) : VRKMathInfinite;
}

// In a mesh of planes a sliver belongs to the neighbour that it was cut off from: the one with the same
// circumscribed circle.
void BorrowNormalsOfSlivers(SegmentationRun& run) {
  const VRKPolyGeoUtil geometry(run.mesh);
  const VRKRawColl<VRKMathVector> normals = run._FacetNormals;
  int nbSlivers = 0;
  for (const int facet : run.mesh.GetTriangleIterator()) {
    if (!IsSliver(geometry.GetAngles(facet))) continue;
    ++nbSlivers;
    const double radius = CircumscribedRadius(run.mesh.GetTrianglePositions(facet));
    double smallest = VRKMathInfinite;
    for (const int neighbour : VRKTrianglesBeside(run.mesh, facet)) {
      const double difference =
          std::abs(CircumscribedRadius(run.mesh.GetTrianglePositions(neighbour)) - radius);
      // The first of several equally good neighbours wins, and the negated test also passes over a
      // difference that is not a number. A sliver for which no neighbour qualifies keeps its own
      // normal.
      if (!(difference < smallest)) continue;
      smallest = difference;
      run._FacetNormals[facet] = normals[neighbour];
    }
  }
  VRKHVMOutput::GetOut() << "    NbSmallFacets = " << nbSlivers << "       _NbTriangles = " << normals.Size()
                         << "\n";
}

}  // namespace

void InitAlloc(SegmentationRun& run) {
  const auto nbTriangles = static_cast<std::size_t>(run.mesh.GetNbTriangles());
  run._FacetNormals = VRKRawColl(std::vector<VRKMathVector>(nbTriangles));
  run._FacetCenters = VRKRawColl(std::vector<VRKMathPoint>(nbTriangles));
  run._FacetAreas = VRKRawColl(std::vector<double>(nbTriangles));
  run._FacetMedians = VRKRawColl(std::vector<double>(nbTriangles));
  const SmoothedNormals normals(run.mesh);
  // Each pass writes only the entries of its own triangle, so the threads don't meet. The tables
  // must have their full size before.
  VRKParallelFor(1, run.mesh.GetNbTriangles() + 1, [&](int facet) {
    const std::array<VRKMathPoint, 3> positions = run.mesh.GetTrianglePositions(facet);
    // Called for the area alone; the normal in the table is the one from SmoothedNormals.
    VRKFacetNormal(positions, &run._FacetAreas[facet]);
    run._FacetNormals[facet] = normals.GetTriangle(facet);
    run._FacetMedians[facet] = VRKFacetSquaredMedian(positions);
    run.data.GetTriangleCenter(facet, run._FacetCenters[facet]);
  });
  // Must come last, since a sliver may borrow from any neighbour and so needs the normals of all
  // triangles.
  if (run._PlanesOnly) BorrowNormalsOfSlivers(run);
}
