/*
 * Computes curvatures, feature lines, patches and smoothed positions of one noisy torus with the
 * default number of threads, then again with one, and expects equal lists. Since the doubles are
 * compared exactly, a sum whose order depended on the threads could fail the test.
 */
#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include "VRKPolyFeatureLinesDetector.h"
#include "VRKPolyMappingSegmentation.h"
#include "VRKPolyMeshBilateralFiltering.h"
#include "VRKPolyVoronoiWeighting.h"
#include "support/shapes.h"

namespace {

// All values of the operators on a noisy torus, in one list.
std::vector<double> ComputeAll() {
  const auto mesh = support::MakeMesh(support::WithNoise(support::Torus(30, 10, 90, 40), 0.05, 3));
  std::vector<double> values;
  VRKPolyVertexCurvatureAttributeOpe curvature(*mesh, VRKGetDefaultTolerance(), true);
  curvature.Run();
  FeatureLineFilter filter;
  filter.SkipSingularTriangles = false;
  VRKPolyFeatureLinesDetector detector(*mesh, &filter);
  detector.Run();
  for (const auto& lines : {detector.GetRidge(), detector.GetValley()})
    for (const VRKMathPoint& p : lines) values.insert(values.end(), {p.x, p.y, p.z});
  VRKPolyMappingSegmentation segmentation(mesh.get());
  segmentation.SetKMeansParams(8, VRKPolyCriterionForMappingSegmentation::NORMALS);
  segmentation.Run();
  // The filter moves the vertices of the mesh itself, so it comes after the operators that are to
  // see the unsmoothed torus.
  VRKPolyMeshBilateralFiltering(*mesh, VRKGetDefaultTolerance(), 0.05, 1).Run(2);
  for (const int v : mesh->GetVertexIterator()) {
    const VRKMathPoint p = mesh->GetVertexPosition(v);
    values.insert(values.end(),
                  {curvature.Get(v).MinCurvature, curvature.Get(v).MaxCurvature, p.x, p.y, p.z});
  }
  VRKRawCollint triangles;
  for (int patch = 1; patch <= segmentation.GetNbPatchesResult(); ++patch) {
    segmentation.GetPatch(patch, triangles);
    values.insert(values.end(), triangles.begin(), triangles.end());
  }
  return values;
}

TEST(MeshAttributeThreads, DoNotChangeAnyValue) {
  const std::vector<double> all = ComputeAll();
  // The limit holds while this object lives, so the list without a limit must be computed before
  // it.
  const tbb::global_control one(tbb::global_control::max_allowed_parallelism, 1);
  EXPECT_EQ(ComputeAll(), all);
}

}  // namespace
