#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "../host/mesh/mesh.h"
#include "../host/patches/geometric_form.h"
#include "SectionOnVertex.h"

struct FaceRecognition;

// Decides which one form a mesh face or a set of points has: plane, cylinder, cone, sphere, torus, fillet, or
// else a free surface, with its parameters and errors. Limits of length that are not set are meant for a face
// that is 30 long from corner to corner, and suit the size of others.
//
//   const auto face = VRKPolyMeshCopyOper().Run(part, triangles);   // mesh/mesh_copy.h
//   VRKPolyCanonicRecognizePolyFace recogniser(*face);
//   VRKPolyGeometricForm form;
//   if (recogniser.Run() == 0) recogniser.GetType(form);
//
// Of a scan, set SetTolOnVertices to some three times its noise. Flat faces can do without as long as the
// errors are much shorter than the face, also with rims that round off, up to half of the area.
//
// Construct one for each face, set it up, run it once, ask it. The face must be a mesh of its own whose
// triangles are numbered from 1 without gaps, as such a copy is; vertices that none of them uses say nothing.
// The face and the imposed points are borrowed, the points of a set are copied. Recognisers share nothing:
// several may run at once.
class VRK_EXPORT VRKPolyCanonicRecognizePolyFace {
 public:
  // The order of the switches of SetDetectOption; each plus 1 is its number in ForceDetection.
  enum Switch { Plane, Cylinder, Cone, Sphere, Torus, Fillet };
  using Switches = std::array<bool, 6>;

  using Section = SectionOnVertex;  // one section across a fillet, with its points

  // At which a fit ends: relative decrease of its value, length of the gradient, length of the step.
  static constexpr double _epsf = 1e-9, _epsg = 1e-9, _epsx = 1e-9;

  explicit VRKPolyCanonicRecognizePolyFace(const VRKIPolySurface& iSurface);
  // Normals may be missing. With iAllPointsOK a plane is fitted to all points; without, to those that lie on
  // the best of many planes drawn through three points. A cylinder or cone is found only when it is forced or
  // the plane is switched off; a torus or fillet never. Points of which one is not finite count as none.
  explicit VRKPolyCanonicRecognizePolyFace(std::span<const VRKMathPoint> iPoints,
                                           std::span<const VRKMathVector> iNormals = {},
                                           bool iAllPointsOK = false);
  ~VRKPolyCanonicRecognizePolyFace();
  VRKPolyCanonicRecognizePolyFace(const VRKPolyCanonicRecognizePolyFace&) = delete;
  VRKPolyCanonicRecognizePolyFace& operator=(const VRKPolyCanonicRecognizePolyFace&) = delete;

  void SetDetectOption(const Switches& iSwitches);  // all on by default
  // Only this form is looked for, and the best candidate is kept even when it is a poor one: 1 plane,
  // 2 cylinder, 3 cone, 4 sphere, 5 torus, 6 fillet. Also switches the filter of aligned points on.
  void ForceDetection(int iKind);
  void SetFiltreAlignPts(bool iOn);  // leave out border points in line with their neighbours
  // Distances that are set hold: a form from which most vertices are farther away comes out only when it is
  // forced. Planes have one of their own, which that on vertices widens.
  void SetToleranceSag(double iSag);
  void SetToleranceAlign(double iAlign, double iAlignExact);  // degrees; distance for planes
  void SetTolOnVertices(double iTolerance);                   // imposed distance of every vertex
  void SetMaxRadius(double iRadius);  // 500 by default; a nominal one: up to 2 % more will do
  void SetNbIteration(int iNb);       // of the cylinder fit from initial values
  void SetDisableInitSolut();         // no cone from the circles of the borders
  // Of fillets: measure sections across the face instead of those through its vertices (off by default); keep
  // those of one radius alone, in order along the fillet (on).
  void SetFilletVersion(bool iImposedSections, bool iPostProcess);
  void SetRadiusReference(double iRadius1, double);  // expected radius of sections across the face
  void SetRefTriangle(int iTriangle);                // without effect
  // Fillet sections are cut at these points; the distance is the expected radius.
  void ImposedPlaneMeshIntersector(std::span<const VRKMathPoint> iPoints, double iDistance);
  // Start for tori of imposed values: centre (not the origin), axis, minor and major radius. Those that the
  // points suggest are tried only when the fit from it fails.
  void InitSolutionForPropagation(const VRKMathPoint& iPoint, const VRKMathVector& iAxis, double iValue1,
                                  double iValue2);
  // Number of draws of the plane search (0: from the number of points). When iNb2 is not negative, a drawn
  // plane counts only when the first point lies on it: so it is by default. Where the first point may be an
  // outlier, as in a scan, pass -1 for iNb2.
  void FixedRANSACNbiterations(int iNb1, int iNb2);

  // 0 once the detection has run, whatever was found; 1 when it could not.
  int Run();

  // Fits one kind from initial values: 0 plane, 1 cylinder (radius, point, axis), 2 cone (half-angle in
  // radians, apex, axis), 3 sphere (radius, centre), 4 torus (minor and major radius, centre, axis). Gives
  // the largest distance of the points and the percentage within the tolerance. 0, or 1 when the fit fails.
  int Run(int iType, std::span<const VRKMathPoint> iPoints, double iRadius1, double iRadius2,
          const VRKMathPoint& iPoint, double iHalfAngle, const VRKMathVector& iAxis, double iTol,
          double& oMaxDist, double& oPercentIn);
  // The quadric A x² + 2B xy + 2C xz + 2D x + E y² + 2F yz + 2G y + H z² + 2I z + J = 0 nearest to the
  // points, with its centre and axis. 0, or 1 when the points fix none.
  int ComputeQuadricCoeff(std::span<const VRKMathPoint> iPoints, std::span<const VRKMathVector> iNormals,
                          VRKMathPoint& oCenter, VRKMathVector& oAxis, std::array<double, 10>& oCoeff);

  // Fits with some values imposed, which the result then has exactly; 0, or 1 on failure. An axis is imposed
  // when it is longer than 0.001, and comes back as a unit vector; a radius when it is positive. A point of
  // the axis imposes itself on a cylinder of imposed axis, whose radius is then free; for cones and tori it
  // is one more start, for spheres it says nothing, as do the two values of a cone. Of several fits the one
  // nearest to the points comes out, whatever the tolerance. The overloads with points fit these instead of
  // the face, and so does all that is asked later; only a plane of imposed normal always lies on the face.
  int Run_FixedConstraintsForPlane(const VRKMathVector& iNormal);
  int Run_FixedConstraintsForPlane(std::span<const VRKMathPoint> iPoints, const VRKMathVector& iNormal);
  int Run_FixedConstraintsForSphere(double iTol, double iRadius, const VRKMathPoint* iCenter);
  int Run_FixedConstraintsForSphere(std::span<const VRKMathPoint> iPoints, double iTol, double iRadius,
                                    const VRKMathPoint* iCenter);
  int Run_FixedConstraintsForCone(double iTol, VRKMathVector& ioAxis, double iValue1, double iValue2,
                                  const VRKMathPoint* iPoint);
  int Run_FixedConstraintsForCone(std::span<const VRKMathPoint> iPoints, double iTol, VRKMathVector& ioAxis,
                                  double iValue1, double iValue2, const VRKMathPoint* iPoint);
  int Run_FixedConstraintsForTorus(double iTol, VRKMathVector& ioAxis, double iMinorRadius,
                                   double iMajorRadius, const VRKMathPoint* iCenter);
  int Run_FixedConstraintsForTorus(std::span<const VRKMathPoint> iPoints, double iTol, VRKMathVector& ioAxis,
                                   double iMinorRadius, double iMajorRadius, const VRKMathPoint* iCenter);
  int Run_FixedConstraintsForCylinder(double iTol, VRKMathVector& ioAxis, double iRadius,
                                      const VRKMathPoint* iInitCenter);
  int Run_FixedConstraintsForCylinder(std::span<const VRKMathPoint> iPoints, double iTol,
                                      VRKMathVector& ioAxis, double iRadius, const VRKMathPoint* iInitCenter);

  // The verdict; a free surface when nothing fits. Unchanged before a run.
  void GetType(VRKPolyGeometricForm& oForm);
  // Largest distance of the points to the best form, and the percentage within the tolerance; infinite and 0
  // without one.
  void GetMaxError(double iTol, double& oMaxDist, double& oPercentIn) const;
  // Points, counted from 0, that lie on the plane found in a point set.
  const VRKRawCollint& GetListOfPointsOK() const;
  std::span<const VRKMathVector> GetEstimateNormals() const;  // none: the fits here need no normals
  void GetQuadricParameters(VRKMathPoint& oCenter, VRKMathVector& oAxis) const;
  int GetNbActiveBorder() const;

  // Of a fillet: its sections and whether it makes a full turn; triangles that do not belong to it. With
  // sections across the face also radius and axis per triangle, and the precision of the fit.
  void GetParameters(std::vector<Section>& oSections, bool& oClosed) const;
  void GetInfosFillet(std::vector<double>& oRadii, std::vector<VRKMathVector>& oAxes) const;
  void GetKOTriangles(VRKRawCollint& oTriangles, double& oRadius) const;
  void GetPrecisionFillet(double& oMax, double& oMean) const;

 private:
  std::unique_ptr<FaceRecognition> _State;
};
