#pragma once

#include <memory>
#include <vector>

#include "VRKPolyVertexCurvatureAttributeOpe.h"

// What a triangle must fulfil to carry a piece of a feature line.
struct FeatureLineFilter {
  double DominanceRatio = 1.0;        // summed |curvature| of the line's own family against that of the other
  double MinSegmentLength = 0.0;      // shorter segments, and those of just this length, are dropped
  bool SkipSingularTriangles = true;  // those whose principal directions cannot be oriented alike
  // Bounds on 1 / (3 Σ |k|), k being the family's curvature at the three corners: a ninth of the radius that
  // their mean gives. 0 = no bound.
  double MaxRadius = 0.0;
  double MinRadius = 0.0;
};

// Ridge and valley lines: where the larger (smaller) principal curvature has a maximum (minimum) along its
// own direction (Hildebrandt, Polthier and Wardetzky 2005). They end a triangle before a place that is bent
// alike in all directions, as the corner of a box, which has no principal ones. A feature needs several
// triangles across it: a modeller's own coarse mesh, with a triangle or two to a face, does not show its
// edges.
//
//   VRKPolyFeatureLinesDetector detector(mesh, nullptr);
//   detector.Run();
//   auto ridges = detector.GetRidge();   // points 2s and 2s + 1 are the ends of segment s
class VRK_EXPORT VRKPolyFeatureLinesDetector {
 public:
  VRKPolyFeatureLinesDetector(const VRKIPolyMesh& mesh, FeatureLineFilter* filter);  // borrowed, may be null
  VRKPolyFeatureLinesDetector(const VRKPolyFeatureLinesDetector& other);  // without the curvature operator
  VRKPolyFeatureLinesDetector& operator=(const VRKPolyFeatureLinesDetector&) = delete;
  virtual ~VRKPolyFeatureLinesDetector();

  void SetFilter(FeatureLineFilter* filter) { _Filter = filter; }  // read by the next Run
  HRESULT Run();
  std::vector<VRKMathPoint> GetRidge() const { return _Ridge; }
  std::vector<VRKMathPoint> GetValley() const { return _Valley; }
  VRKPolyVertexCurvatureAttributeOpe* Getcurvature_op() const {
    return _CurvatureOpe.get();
  }  // null before Run

 private:
  const VRKIPolyMesh* _Mesh;
  std::unique_ptr<VRKPolyVertexCurvatureAttributeOpe> _CurvatureOpe;
  std::vector<VRKMathPoint> _Ridge, _Valley;
  FeatureLineFilter* _Filter;
};
