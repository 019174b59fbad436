#pragma once

#include <memory>
#include <span>

#include "SectionOnVertex.h"
#include "mesh/mesh.h"
#include "patches/geometric_form.h"

// Tells whether a band of triangles is a fillet by cutting it with planes laid across it, from one edge of
// the band to the other. The band is a mesh of its own, numbered without gaps; it has one border, or two when
// it runs round a part. Limits are millimetres.
//
//   VRKPolyRecognizeFilletBySections recogniser(&band);
//   if (recogniser.Run() == 0 && recogniser.GetKOTriangles(triangles, radius)) …
//
// One run per object. The mesh and the imposed points are borrowed.
class VRKPolyRecognizeFilletBySections {
 public:
  explicit VRKPolyRecognizeFilletBySections(const VRKIPolyMesh* iMesh);
  ~VRKPolyRecognizeFilletBySections();
  VRKPolyRecognizeFilletBySections(const VRKPolyRecognizeFilletBySections&) = delete;
  VRKPolyRecognizeFilletBySections& operator=(const VRKPolyRecognizeFilletBySections&) = delete;

  // Sections are cut at these points alone, given in order along the fillet; each keeps the one nearest to
  // the expected radius. Always pass that radius: without it a plane that cuts nothing may win.
  void SetImposedPlanes(std::span<const VRKMathPoint> iPoints, double iExpectedRadius,
                        double iVertexTolerance);
  // The first radius rescues sections whose circle is poor. The second one has no effect.
  void SetRadiusReference(double iRadius1, double iRadius2);
  void SetRefTriangle(int iTriangle);  // no effect

  int Run();  // 0 done, whatever was found; 1 failure

  // True when the band is a fillet: its sections are round and open by half a turn at most, or close, and its
  // radius is below 200. Also lists the triangles that no good section reaches; none after imposed planes.
  bool GetKOTriangles(VRKRawCollint& oTriangles, double& oRadius) const;
  void GetMeanRadius(double& oRadius) const;  // the median of the section radii
  std::span<const SectionOnVertex> GetSections() const;
  VRKRawCollint ComputeTrianglesOfSections() const;  // that the sections pass, in the order of their points
  // Per triangle; 0 where no good section was found. Empty after imposed planes.
  void GetInfosPerTriangle(std::vector<double>& oRadii, std::vector<VRKMathVector>& oAxes) const;
  void GetPrecisionFillet(double& oMax, double& oMean) const;  // distance of section points from the circles
  void GetAngleFillet(double& oAngle) const;                   // the median of the section angles, radians
  const VRKPolyGeometricForm& GetForm() const;                 // a fillet, or untyped

 private:
  struct State;
  std::unique_ptr<State> _State;
};
