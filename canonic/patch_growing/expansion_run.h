#pragma once

#include <deque>
#include <functional>

#include "kernels/exactness.h"
#include "kernels/form_fits.h"
#include "mesh_tools/geo_util.h"
#include "patch_growing/expansion.h"
#include "patch_growing/number_set.h"
#include "patch_growing/revolution_axes.h"
#include "system/environment.h"
#include "system/output.h"

// The size of a triangle is its longest median.
struct TriangleShape {
  double area = 0, size = 0;
  double smallestAngle = 0;  // degrees
  VRKMathVector normal;      // zero for a triangle without area
};

// Connected triangles that lie in one plane.
struct FlatRegion {
  VRKRawCollint triangles;
  int nbBorders = 1;
  double area = 0;
};

// What a triangle of a scan sees of its face.
struct FaceView {
  VRKMathVector normal;
  double meanSize = 0;
  VRKRawCollint triangles;
};

// Normals of a scan are smoothed over their surroundings.
enum class NormalRule { OfVertices, OfTriangles };

// Triangles that grow, and the form on which they lie; nothing while none is known.
struct FormRegion {
  NumberSet triangles;
  CanonicForm form;
};

// What all steps of one growth ask for. Every step is a free function that takes this record and the region
// so far, and gives the next one.
struct ExpansionRun {
  ExpansionRun(const VRKIPolySurface& surface, int type, int seed, const ExpansionSettings& settings);
  ExpansionRun(const ExpansionRun& run, int type);  // on the same part from the same seed, nothing imposed
  ExpansionRun(const ExpansionRun&) = delete;
  ExpansionRun& operator=(const ExpansionRun&) = delete;

  bool IsOfScan() const { return _Settings.scan.has_value(); }
  bool IsNoisy() const { return _Settings.noise > 0; }  // a part
  bool IsDeactivated(int triangle) const {
    return _Settings.deactivatedTriangles && _Settings.deactivatedTriangles->Find(triangle);
  }

  const VRKIPolyMesh& _Mesh;
  const VRKPolyGeoUtil _GeoUtil;
  const ExpansionSettings _Settings;
  const double _ModelDiagonal;  // diagonal of the mesh's box
  const double _PlaneError;     // by how much corners that stand in one plane may be off it
  const double _Deviation;      // of a part's corners from its forms, by rounding or noise; standard
  double _CornerError;          // three times that
  const int _SeedTriangle;
  const int _Type;  // of VRKPolyGeometricForm

  // Imposed values, zero where free. Patches on parts grow without them.
  void Impose();
  VRKMathVector _FixedAxis;
  double _FixedRadius1 = 0, _FixedRadius2 = 0;
  bool HasConstraint() const {
    return _FixedAxis != VRKMathVector{} || _FixedRadius1 > 0 || _FixedRadius2 > 0;
  }
  // The radii imposed on a cone are those of a band on it.
  bool HasBand() const {
    return _Type == VRKPolyGeometricForm::Cone && (_FixedRadius1 > 0 || _FixedRadius2 > 0);
  }

  double _DigitTol = 0.1;  // of the vertices of a scan; the start of a constrained cone halves it for a while

  // Made at the first question by GetShape and GetFlatRegion. Tables by triangle number, 0 = not yet made.
  std::vector<int> _PlaceOfShape, _FlatRegionOf, _PlaceOfFaceView;
  std::vector<TriangleShape> _Shapes;
  std::deque<FaceView> _FaceViews;
  std::deque<FlatRegion> _FlatRegions;
  VRKHTable_K_D<int, VRKMathVector> _VertexNormals, _SmoothedVertexNormals;  // of a scan
  NormalRule _NormalRule = NormalRule::OfVertices;
};

// triangle_shape.cpp
TriangleShape GetShape(ExpansionRun& run, int triangle);
// The mean over the vertices around this one, so that noise cancels out.
VRKMathVector GetSmoothedVertexNormal(ExpansionRun& run, int vertex);
// By how much, in degrees, the normal of a triangle of that size leans on a scan whose vertices lie within
// the tolerance.
inline double GetNormalNoise(double tolerance, double size) {
  return std::sqrt(2.0) * (tolerance / 3) / size * VRKRadianToDegree;
}
// Of a scan: the triangles around that look the way most of them do, so that faces beyond an edge do not
// count.
const FaceView& GetFaceView(ExpansionRun& run, int triangle);
// Of the face that the triangle lies in. The smoothed normals of a scan's shapes lean over its sharp edges.
inline VRKMathVector GetNormalOfFace(ExpansionRun& run, int triangle) {
  return run.IsOfScan() ? GetFaceView(run, triangle).normal : GetShape(run, triangle).normal;
}
void ForgetShapes(ExpansionRun& run);  // after another rule for the normals
// 20 for equal values, 20 / r when one is r times the other: the measure by which triangles are compared.
double GetSimilarity(double a, double b);
inline bool HasSimilarSize(double a, double b) {
  return GetSimilarity(a, b) >= 5;
}
inline bool HasEqualArea(double a, double b) {  // as facets of one form have
  return GetSimilarity(a, b) >= 18;
}
// How well the second triangle goes on from the first, from 0 to 20; the reference angle, in degrees, is by
// how much neighbours turn here.
double CompareTriangles(ExpansionRun& run, int triangle1, int triangle2, double referenceAngle);
double GetCircumFactor(const ExpansionRun& run,
                       int triangle);  // four times the circumscribed circle's radius

struct SizeSums {
  double area = 0, size = 0;  // over all triangles
};
SizeSums AddUp(ExpansionRun& run, const VRKRawCollint& triangles);
VRKMathVector GetMeanNormal(ExpansionRun& run, const VRKRawCollint& triangles);

// flat_regions.cpp: the triangles round this one that lie in its plane to a tenth of a degree.
const FlatRegion& GetFlatRegion(ExpansionRun& run, int triangle);
// What of a flat region lies beyond a growing one.
struct FlatRest {
  int count = 0;
  double area = 0;
};
// There a flat face begins that is no facet of the growing region: it has a hole, or is more than a fifth as
// large as all that was taken. One as large as that may be the second facet of a coarse form.
bool OpensWidely(const FlatRegion& flat, const FlatRest& beyond, double areaTaken);

// region_tools.cpp
bool IsOnBorder(const ExpansionRun& run, const NumberSet& region, int triangle);  // has a neighbour outside
VRKRawCollint GetBorderTriangles(const ExpansionRun& run, const NumberSet& region);
// The region, or when it falls into pieces, the one that holds the seed; empty when none does.
VRKRawCollint KeepPieceOfSeed(const ExpansionRun& run, const VRKRawCollint& triangles, int seed);
// The borders of a set of triangles as closed lists of the mesh's vertices, as VRKPolyGetHolesOper gives
// them.
struct BorderLoop {
  VRKRawCollint vertices;
  double length = 0;
};
std::vector<BorderLoop> GetBorderLoops(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles);
// The largest connected piece, the first of equal ones; with `ofFirst`, that of the first triangle.
VRKRawCollint ChoosePiece(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles, bool ofFirst = false);
VRKRawCollint Without(const VRKRawCollint& triangles, const NumberSet& unwanted);
double GetBoxDiagonalOfTriangles(const ExpansionRun& run, const VRKRawCollint& triangles);
// To the triangles and their mesh: a limit that is meant for a face of common size.
double ScaleLimit(const ExpansionRun& run, const VRKRawCollint& triangles, double limit);

// So many triangles show a form; more would only cost time, and the expansion finds them anyway.
inline constexpr int kLargestStart = 3000;
// After so many triangles grown in vain no other start is tried: whole faces lie near forms that they are
// not.
inline constexpr int kEnoughWork = 50000;

// imposed_band.cpp: leaves out what does not lie between the radii imposed on a cone; all when the seed does
// not.
FormRegion KeepBand(const ExpansionRun& run, const FormRegion& region, double tolerance);

// imposed_point.cpp: does nothing without such a point. No triangle is left where the form does not suit it.
void MoveToImposedPoint(const VRKIPolyMesh& mesh, const ExpansionSettings& settings, Expansion& patch);

// expansion.cpp: the first region by the growths below, the widest rule last.
VRKRawCollint FindStart(ExpansionRun& run);

// seed_growths.cpp: first sets of triangles round a seed, alike in size and turning evenly. A count of 0 sets
// no bound. All begin with the seed.
//
// Stops at sharp edges, large flat faces and where the mesh changes character. The stricter comparison
// refuses flat regions that are larger than what was taken so far.
enum class FlatRule { ByArea, ByMeanArea };
VRKRawCollint GrowFromSeed(ExpansionRun& run, int seed, FlatRule rule, int maxCount = 0,
                           double maxExtent = 0);
enum class LikeSeed { InArea, InSize };
VRKRawCollint GrowBySimilarity(ExpansionRun& run, int seed, LikeSeed measure, double minScore,
                               int maxCount = 0);
// By normals near the seed's.
VRKRawCollint RestartFromSeed(ExpansionRun& run, int seed);

// By how much the normals turn from one triangle to the next near the seed, degrees, at least 1.
double EstimateReferenceAngle(ExpansionRun& run, int seed);

// The nearest triangles that are reached over edges that turn by less, in degrees, whatever their
// size.
VRKRawCollint GrowRound(ExpansionRun& run, int seed, int count, double largestTurn = 30);
// The same over edges between triangles for which that holds.
VRKRawCollint GrowRound(const ExpansionRun& run, int seed, int count,
                        const std::function<bool(int from, int to)>& goesOn);

// form_checks.cpp
std::vector<VRKMathPoint> GetVertexPositions(const ExpansionRun& run, const VRKRawCollint& triangles);
// Centres and normals of triangles, weighted by area.
std::vector<SurfacePoint> GetSurface(ExpansionRun& run, const VRKRawCollint& triangles);
// With the triangles' own normals also on a scan: smoothed ones lean over the sharp edges at which a blend
// ends.
std::vector<SurfacePoint> GetPlainSurface(const ExpansionRun& run, const VRKRawCollint& triangles);
double GetLargestVertexDistance(const ExpansionRun& run, const FormRegion& region);
double GetLargestCentreDistance(const ExpansionRun& run, const FormRegion& region);
// A little beyond a tolerance still counts: a tenth of it, or what rounding may add.
inline bool IsWithin(double distance, double tolerance, double rounding) {
  return distance <= std::max(1.1 * tolerance, tolerance + rounding);
}
inline double GetRounding(const ExpansionRun& run, const VRKRawCollint& triangles) {
  return ScaleLimit(run, triangles, 0.001);
}
// The triangles whose corners are not all near the form, save those whose centres lie as near as the others'.
// On a scan all of the former.
NumberSet GetTrianglesFarFromForm(const ExpansionRun& run, const FormRegion& region, double vertexTolerance);
// The triangles whose corners lie no farther from the form than so many times the median one's, or than the
// least limit.
VRKRawCollint GetTrianglesNearForm(const ExpansionRun& run, const FormRegion& region, double timesMedian,
                                   double leastLimit);
// Those whose corners all lie within the limit.
VRKRawCollint GetTrianglesWithin(const ExpansionRun& run, const FormRegion& region, double limit);
VRKRawCollint GetExactTriangles(const ExpansionRun& run, const FormRegion& region,
                                double noise = 0);  // or off by that distance
// Degrees by which the distance of its farthest corner turns a triangle off the form.
double GetTurnOff(const ExpansionRun& run, const CanonicForm& form, int triangle);
// Most of the region lies exactly on the form; the rest belongs to tangent neighbours.
bool IsExact(ExpansionRun& run, const FormRegion& region);
NumberSet CleanResult(const ExpansionRun& run, const FormRegion& region);  // without what lies off the form
// Of the whole cone; none for equal radii.
std::optional<ConeValues> FindApex(const TruncatedCone& cone);
// Fits a form to points again, starting from itself and keeping imposed values.
std::optional<CanonicForm> Refit(const ExpansionRun& run, const CanonicForm& form,
                                 std::span<const VRKMathPoint> points);

// form_of_surface.cpp: the form of the requested type on which triangles lie, from how their normals run.
std::optional<CanonicForm> FitFormOfSurface(ExpansionRun& run, const VRKRawCollint& triangles);
VRKRawCollint GetSample(const VRKRawCollint& triangles, int count);  // about so many, evenly chosen

// answer_check.cpp: whether a patch on a part is what was asked for: it holds the seed and bends like its
// form.
bool IsAnswer(ExpansionRun& run, const FormRegion& region);
// On an exact part every face lies exactly on its own form. A patch that does not is a strip across a face of
// another form, or a plane with what is tangent to it.
bool MayBeOfAnotherForm(ExpansionRun& run, const FormRegion& region);

// cut_facets.cpp: the patch of a part with those facets of its form that were cut after faceting, whose
// corners need not lie on the form.
FormRegion TakeCutFacets(ExpansionRun& run, FormRegion region);
// Where the seed itself was cut: the nearest triangle of the same face that was not. Else 0.
int FindWholeFacet(ExpansionRun& run);

// surrounded_faces.cpp: the patch without these. Growths fill the small holes of a region, as if all that it
// surrounds were dirt. But the flat end of a cone and a pocket in a pipe are faces of their own. The corners
// of a flat end may all stand on the rim, so that their distance does not tell. Without the seed, too, when
// that stands across the form.
VRKRawCollint LeaveOutSurroundedFaces(ExpansionRun& run, const FormRegion& region);

// region_closing.cpp: fills notches in the border of a fillet's triangles, whatever their form, save with
// those set aside and those unlike their neighbours.
NumberSet CloseFilletRegion(ExpansionRun& run, const NumberSet& triangles, const NumberSet& setAside);

// Points along the tube of a torus, near which its sections are cut, and its radius; 0 = not known.
struct TubePoints {
  std::vector<VRKMathPoint> points;
  double radius = 0;
};

// recognition_loop.cpp: corrects a first region until it shows the requested form, and grows others round the
// seed when it does not. The sphere that has gathered it, if one has, tells where the apex of a constrained
// cone may be.
struct RecognitionStart {
  FormRegion region;
  TubePoints tube = {};
};
std::optional<FormRegion> RecognizeRegion(ExpansionRun& run, const RecognitionStart& start,
                                          bool triesOthers = true);

// The best form of the kind for some triangles, however poor; none when the recognition fails.
struct ForcedRecognition {
  int type;
  bool keepsConstraints = false;          // those of the run, whose type it must be
  bool usesBorders = true;                // whose circles show some cones
  std::optional<VRKMathPoint> apex = {};  // about where that of a constrained cone may be
};
std::optional<CanonicForm> RecognizeForced(const ExpansionRun& run, const VRKRawCollint& triangles,
                                           const ForcedRecognition& options);

// part_expansion.cpp and scan_expansion.cpp: the whole growth on an exact part and on a mesh made from a
// scan.
std::optional<FormRegion> ExpandOnPart(ExpansionRun& run);
std::optional<FormRegion> ExpandOnScan(ExpansionRun& run);

inline void ReportCPU(const char* label, const VRKechTimer& timer) {
  VRKHVMOutput::GetOut() << label << timer.GetCPU() / 1000.0 << "\n\n";
}
