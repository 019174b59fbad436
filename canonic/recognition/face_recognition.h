#pragma once

#include <optional>
#include <random>

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "VRKPolyCanonicTolerances.h"
#include "kernels/canonic_oper_data.h"
#include "kernels/form_fits.h"
#include "kernels/form_measure.h"
#include "mesh_tools/plane_section.h"
#include "recognition/face_alone.h"
#include "recognition/initial_circle.h"

inline constexpr double kToleranceOnVertices = 0.1;  // that nobody has set; smaller for small point sets

// What the steps of one recognition share. A step is a free function below that takes this record; each
// stands in the file named above it.

struct FaceRecognition {
  using Section = VRKPolyCanonicRecognizePolyFace::Section;

  // What the caller set.
  const VRKIPolySurface* _Surface = nullptr;  // null: a point set
  VRKPolyCanonicRecognizePolyFace::Switches _DetectOption{true, true, true, true, true, true};
  bool _ForceDetection = false;
  int _ForcedType = 0;  // 1 plane … 6 fillet
  bool _FiltreAlignPts = false;
  double _TolSag = 0.1;
  bool _SagIsSet = false;
  double _TolAlign = 1.0;
  double _TolAlignExact = 0.05;  // exactness of the plane test
  bool _AlignIsSet = false;
  double _TolOnVertices = kToleranceOnVertices;
  bool _TolOnVerticesIsSet = false;
  double _MaxRadius = 500;
  bool _MaxRadiusIsSet = false;
  int _NbIterations = kIterationLimit;  // of the cylinder fit from initial values
  bool _UseInitSolution = true;
  bool _FilletByImposedSections = false;
  bool _FilletPostProcess = true;
  double _RadiusReference1 = 0, _RadiusReference2 = 0;
  int _RefTriangle = 0;
  std::span<const VRKMathPoint> _ImposedPlanePoints;
  double _ImposedPlaneDistance = 0;  // expected fillet radius; also the imposed radius of the torus fits
  VRKMathPoint _InitPoint;           // initial solution for propagation
  VRKMathVector _InitAxis;
  double _InitValue1 = 0, _InitValue2 = 0;
  int _RansacNbIterations1 = 0, _RansacNbIterations2 = 0;
  bool _AllPointsOK = true;  // of a point set: the plane is fitted to all points

  // The face or the points, made by the preparation. Triangle number t stands at t − 1, vertex v at v − 1.
  bool _IsPointSet = false;
  bool _ConstraintDataReady = false;
  VRKPolyCanonicTolerances _Tolerances;
  std::optional<VRKPolyCanonicOperData> _OperData;
  std::optional<FaceAlone> _Face;
  const VRKIPolyMesh* _Mesh = nullptr;  // of that face
  VRKRawCollint _Triangles;
  std::vector<VRKMathPoint> _Points;
  std::vector<VRKMathVector> _Normals;  // one a point, or none; given with points, of any length
  std::vector<VRKMathVector> _TriangleNormals;
  std::vector<VRKMathPoint> _TriangleCenters;
  std::vector<double>
      _TriangleMedians;  // largest squared distance from a corner to the opposite side's middle
  double _BoxDiagonal = 0;
  double _Area = 0;
  double _Size = 0;                           // that its limits go by, see GetFaceSize
  std::vector<VRKMathPoint> _FilteredPoints;  // "set A": vertices kept by the filter of aligned points
  std::optional<FitPoints> _FitPoints;  // the same, or the point set, prepared for the fits; none before that
  std::vector<VRKMathPoint> _FilteredCenters;  // "set B": centres of the triangles
  int _NbBorders = 1;
  double _Width = VRKMathInfinite;      // from border to border, on average
  std::vector<VRKRawCollint> _Holes;    // all borders, as vertices; the last entry of each repeats the first
  std::vector<VRKRawCollint> _Borders;  // the kept ones: at least a quarter as long as the longest

  // Quadric through the points.
  bool _QuadricIsComputed = false;
  std::array<double, 10> _QuadricCoeff{};  // in the order of ComputeQuadricCoeff
  VRKMathPoint _QuadricCenter;
  VRKMathPoint _SphereCenterInit;
  VRKMathVector _QuadricAxis;  // zero when there is none

  // Starts and tolerances of the detectors.
  std::vector<InitialCircle> _InitCircles;
  double _TolInit = 0;      // of the initialisations
  double _TolCylinder = 0;  // of the cylinder detectors
  double _TolCheck = 0;     // of the result checks
  double _MeshSag = 0;      // how far the surface bulges out of the triangles
  double _Noise = 0;        // standard deviation of the vertices of a nearly flat face, else 0

  // Fillet.
  bool _FilletFound = false;
  double _FilletRadius = 0;
  bool _FilletClosed = false;
  double _MeanTriangleMedian = 0;
  std::vector<Section> _FilletSections;
  VRKRawCollint _KOTriangles;
  std::vector<double> _FilletTriangleRadii;
  std::vector<VRKMathVector> _FilletTriangleAxes;
  double _FilletPrecisionMax = 0, _FilletPrecisionMean = 0;

  // The result.
  std::optional<CanonicForm> _Form;      // nothing until a detector sets a form; none before the first run
  bool _IsFillet = false;                // the sections are the result, and the form is nothing
  std::optional<CanonicForm> _BestForm;  // best candidate of a forced detection
  double _BestFormError = 0;             // largest distance of the points to it
  bool _FixedConstraintForm = false;     // the form needs no further check
  VRKRawCollint _ListOfPointsOK;         // counted from 0
  std::mt19937 _Random;                  // draws of this recogniser alone, from a fixed seed
  // Those that a form was fitted to from given values; none when another run has found it.
  std::vector<VRKMathPoint> _FittedPoints;
};

// All detectors answer true when _Form now holds their form, and leave it alone otherwise.

// face_preparation.cpp: false when the face cannot be read. The first one takes positions, normals and
// triangles over, the second also all that the detectors need.
bool ReadFace(FaceRecognition& state);
bool PrepareFace(FaceRecognition& state);
// The standard deviation of vertices of the face that lie nearly in one plane.
double MeasureNoiseOfFlat(const FaceRecognition& state, std::span<const VRKMathPoint> points,
                          const VRKMathVector& normal);

// face_detection.cpp: all forms in their order, on a prepared face.
void DetectForms(FaceRecognition& state);

// recognize_face.cpp: the points take the place of the face and its normals, and no form is found yet. Points
// of which one is not finite are none.
void TakePoints(FaceRecognition& state, std::span<const VRKMathPoint> points);

// face_verdict.cpp: tests that a found form must pass; a refused one becomes a free surface.
bool DetectIsPlane(FaceRecognition& state);
double GetPlaneTolerance(const FaceRecognition& state, double noise);  // of the vertices
bool CheckCylinderResult(FaceRecognition& state);
bool CheckConeResult(FaceRecognition& state);
bool CheckSphereResult(FaceRecognition& state);
bool CheckTorusResult(FaceRecognition& state);
// Under forced detection _BestForm becomes a candidate of the forced kind when that is nearer to the points.
void Test_wrt_BestForm(FaceRecognition& state, const CanonicForm& candidate);
// _BestForm takes a form over together with its error.
void SetBestForm(FaceRecognition& state, const CanonicForm& form);
void ClearForms(FaceRecognition& state);  // before a run
// Refit a found form once; it changes when the fitted one is nearer to the triangle centres.
void TestAndVerifyCylinder(FaceRecognition& state, const CylinderValues& given);
void TestAndVerifyCone(FaceRecognition& state, const TruncatedCone& given);
// Mean plane through the centroid; none when the points coincide or stand on one line.
std::optional<VRKMathPlane> FindMeanPlane(std::span<const VRKMathPoint> points);

// face_rims.cpp: the plane of a scanned face whose rims round off, as they do where it meets others. The
// middle tells it, and most of the area decides. Curved faces bend in their middle, too.
bool DetectPlaneWithRims(FaceRecognition& state);

// face_circles.cpp: circles of the borders as starts. True when there are some.
bool ComputeInitsOnMesh(FaceRecognition& state);
bool AdvancedInitsOnMesh(FaceRecognition& state);

// face_two_circles.cpp, face_cylinder.cpp, face_cone.cpp, face_sphere.cpp, face_torus.cpp,
// face_torus_borders.cpp: the detectors of a mesh face. Those by sections need InitFillet.
bool DetectCylOrConeByTwoCircles(FaceRecognition& state);
bool DetectIsCylinderWithInit(FaceRecognition& state);
bool DetectIsCylinder(FaceRecognition& state);
bool DetectCylinderBySections(FaceRecognition& state);
bool DetectIsConeWithInit(FaceRecognition& state);
bool DetectIsCone(FaceRecognition& state);
bool DetectIsSphere(FaceRecognition& state);
bool DetectSphereBySections(FaceRecognition& state);
bool DetectIsTorus(FaceRecognition& state);
bool DetectExactTorus(FaceRecognition& state);
bool DetectTorusBySections(FaceRecognition& state);
bool DetectTorusByThreeCircles(FaceRecognition& state);
bool QuickDetectTorus(FaceRecognition& state);

// face_fillet.cpp: false when the fillet recognisers fail; _FilletFound holds the verdict.
bool InitFillet(FaceRecognition& state);
void ModifyFillet(FaceRecognition& state);

// face_quadric.cpp: true when _QuadricCenter and _QuadricAxis are known. The first one needs normals and
// computes only once.
bool ComputeQuadric(FaceRecognition& state);
bool ComputeConic_withoutNormal(FaceRecognition& state);

// face_helpers.cpp
// The circle through three points; its deviation is that of the middles between them. None for points on one
// line.
std::optional<InitialCircle> FoundCirclePar3Points(const VRKMathPoint& p1, const VRKMathPoint& p2,
                                                   const VRKMathPoint& p3);
// Without the points whose neighbours stand in line with them, within 5 degrees.
std::vector<VRKMathPoint> RemoveAlignedPoints(std::span<const VRKMathPoint> points);
// The circle through the first, the middle and the last point of a line without its aligned points.
std::optional<InitialCircle> FoundCircle(std::span<const VRKMathPoint> points);
// The circle in which a plane cuts a mesh.
std::optional<InitialCircle> CallPlaneMeshIntersector(VRKPolyPlaneMeshIntersector& intersector,
                                                      const VRKIPolyMesh& mesh, const VRKMathPlane& plane);
// The cylinder along an axis whose circle fits the points best; none for points on one line, seen along it.
std::optional<CylinderValues> FitCircleAlong(const FitPoints& points, const VRKMathVector& axis);
// A sphere through the points across their normals.
std::optional<SphereValues> FoundSphereForDigit(const FaceRecognition& state);
// At least half of the triangle normals stand across the axis; true on a point set.
bool TestOnNormalsIsOK(const FaceRecognition& state, const VRKMathVector& axis);

// cloud_detection.cpp: recognition on a point set. 0, or 1 when it cannot run.
int RunOnCloud(FaceRecognition& state);
// cloud_plane.cpp: the plane, of a given normal or any, on which most points lie. It is written to the forms
// and its points to _ListOfPointsOK, which stays empty without a plane.
void RansacForPlaneDetection(FaceRecognition& state, const VRKMathVector* imposedNormal);
// cloud_quadric.cpp: true when _QuadricCenter is known; _QuadricAxis only when a cylinder or cone is forced.
bool ComputeQuadricForInit(FaceRecognition& state);
// Centre and, if possible, axis from which the fits of a point set start; false when it lies in one plane.
bool StartFromQuadric(FaceRecognition& state);

// constrained_fits.cpp: prepares the face, once, or the points for the fits with imposed values, and clears
// the forms.
bool InitDataForConstraintes(FaceRecognition& state);
