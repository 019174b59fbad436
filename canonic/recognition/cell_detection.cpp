/*
 * Tells which canonic form a single cell of a body has and keeps its parameters for later
 * questions. Both Run methods work out tolerances and pass the cell to RunOn, which sends it to
 * the face or the edge branch. There a stored support is decoded if the cell has one; otherwise
 * the mesh is fitted. Either way the outcome lands in the same members, with _Kind saying which of
 * them count, so a Run has to come before the questions. IsAPoint alone reads the body instead.
 */
#include "VRKPolyCanonicDetectionOnPolyCellOper.h"
#include "VRKPolyCanonicFastRecognizeOper.h"
#include "kernels/form_judge.h"
#include "kernels/form_record.h"
#include "kernels/scale_limit.h"
#include "mesh/facet_geometry.h"
#include "part_surface/exactness.h"
#include "recognition/face_alone.h"

using CellOper = VRKPolyCanonicDetectionOnPolyCellOper;
using Form = VRKPolyGeometricForm;

namespace {

double GetDiagonal(const VRKPolyCell& cell) {
  if (const auto* face = std::get_if<VRKPolyFace>(&cell))
    return face->surface ? FaceAlone(*face->surface).Get().GetBoundingBox().GetDiagonal() : 0;
  return std::get<VRKPolyEdge>(cell).curve.GetBoundingBox().GetDiagonal();
}

double GetSagTolerance(const VRKPolyBody& body, const VRKPolyCell& cell) {
  // A tenth of slack: a body sag of 0.2 allows 0.22.
  if (body.sag > 0) return 1.1 * body.sag;
  // Unknown. On an edge it is the only bound, also of the vertices; those of a face must be exact.
  constexpr double kOfEdge = 1, kOfFace = 0.03;  // a length; a share of the diagonal
  const double diagonal = GetDiagonal(cell);
  return std::holds_alternative<VRKPolyEdge>(cell) ? ScaleLimit(diagonal, kOfEdge) : kOfFace * diagonal;
}

// Of everything but tori.
VRKPolyCanonicFastRecognizeOper MakeRecogniser(const VRKPolyFastRecognizeTolerances& tolerances) {
  VRKPolyCanonicFastRecognizeOper recogniser;
  recogniser.SetPlaneRecognition(true);
  recogniser.SetCylinderRecognition(true);
  recogniser.SetSphereRecognition(true);
  recogniser.SetConeRecognition(true);
  recogniser.SetLineRecognition(true);
  recogniser.SetCircleRecognition(true);
  recogniser.SetToleranceSag(tolerances.Sag);
  recogniser.SetToleranceAlign(tolerances.Align);
  recogniser.SetToleranceExact(tolerances.Exact);
  return recogniser;
}

// Two rings of corners lie on a ball as well as on a cone, and where they are rounded perhaps on the ball
// alone. The triangles between them tell.
Form PreferOtherThanBall(const VRKIPolySurface& surface, VRKPolyFastRecognizeTolerances tolerances,
                         const Form& ball) {
  constexpr double kNearlyRounded = 3 * kRounded;
  // Tightens its own copy of the tolerances: the rival has to keep within three times kRounded of
  // the diagonal, however much the caller allows.
  tolerances.Exact = std::min(tolerances.Exact, kNearlyRounded * surface.GetBoundingBox().GetDiagonal());
  VRKPolyCanonicFastRecognizeOper recogniser = MakeRecogniser(tolerances);
  recogniser.SetSphereRecognition(false);
  Form other;
  recogniser.Run(surface, other);
  if (other.GetType() == Form::Untyped) return ball;
  std::vector<VRKMathPoint> middles;
  for (const int t : surface.GetTriangleIterator())
    middles.push_back(VRKFacetCentroid(surface.GetTrianglePositions(t)));
  // Corners that lie on both forms cannot decide, but the centroids of the triangles can: the form
  // with the smaller mean square distance from them wins, and a tie keeps the ball.
  return GetMeanSquare(ReadRecord(other), middles) < GetMeanSquare(ReadRecord(ball), middles) ? other : ball;
}

// Many chamfers are cylinders within the tolerance. So the first form that fits almost exactly counts, and
// only without one the first that is good enough.
Form RecognizeFace(const VRKIPolySurface& surface, const VRKPolyFastRecognizeTolerances& tolerances) {
  const double diagonal = surface.GetBoundingBox().GetDiagonal();
  Form form;
  // Each pass caps Exact alone; Sag and Align stay as given. The last cap is the whole diagonal,
  // so there the caller's own tolerance rules unless it is larger still.
  for (const double share : {kRounded, kNearlyExact, 1.0}) {
    VRKPolyFastRecognizeTolerances strict = tolerances;
    strict.Exact = std::min(strict.Exact, share * diagonal);
    MakeRecogniser(strict).Run(surface, form);
    if (form.GetType() != Form::Untyped) break;
  }
  // The ball is compared under the caller's tolerances, not under the tightened ones of the pass
  // that found it.
  return form.IsSphere() ? PreferOtherThanBall(surface, tolerances, form) : form;
}

}  // namespace

HRESULT CellOper::Run(const VRKPolyBody& body) {
  constexpr double kTolerance = 0.1;
  const auto runOn = [&](const VRKPolyCell& cell) {
    return RunOn(cell, {GetSagTolerance(body, cell), kTolerance, ScaleLimit(GetDiagonal(cell), kTolerance)});
  };
  // A lone face decides for the body even if edges are listed with it; a lone edge is taken where
  // there are no faces.
  if (body.faces.size() == 1) return runOn(body.faces[0]);
  if (body.faces.empty() && body.edges.size() == 1) return runOn(body.edges[0]);
  // A lone point succeeds without a run, since IsAPoint reads it from the body.
  return IsSetOfPoints(body) && body.vertices.size() == 1 ? S_OK : E_FAIL;
}

HRESULT CellOper::Run(const VRKPolyBody& body, const VRKPolyCell& cell, double tolerance) {
  return RunOn(cell, {GetSagTolerance(body, cell), tolerance, tolerance});
}

// S_OK does not mean that a form was found: a face gives it in every case, an edge also when
// nothing fits. The kind has to be asked for afterwards.
HRESULT CellOper::RunOn(const VRKPolyCell& cell, const VRKPolyFastRecognizeTolerances& tolerances) {
  _IsDecorationRead = false;
  if (const auto* edge = std::get_if<VRKPolyEdge>(&cell)) return RunOnEdge(*edge, tolerances);
  RunOnFace(std::get<VRKPolyFace>(cell), tolerances);
  return S_OK;
}

void CellOper::RunOnFace(const VRKPolyFace& face, const VRKPolyFastRecognizeTolerances& tolerances) {
  // A stored support settles the matter: the triangles are not fitted, even if DecodeSupport
  // refuses its kind.
  if (face.support) {
    DecodeSupport(&*face.support);
    return;
  }
  if (!face.surface || face.surface->GetNbVertices() == 0) return;
  const Form form = RecognizeFace(FaceAlone(*face.surface).Get(), tolerances);
  _Kind = form.GetType();
  VRKMathPoint origin;
  VRKMathVector normal;
  if (form.GetPlaneParameters(origin, normal)) _Plane = VRKMathPlane(origin, normal);
  // This call and the next are made whatever the form, so they must leave _Point and _Radius alone
  // when it is of another type; otherwise the sphere call would spoil a cylinder.
  form.GetCylinderParameters(_Point, _Axis, _Radius);
  form.GetSphereParameters(_Point, _Radius);
  if (form.IsCone()) SetCone(form);
}

// From two circles: the tip lies where the radius reaches 0.
void CellOper::SetCone(const Form& form) {
  VRKMathPoint small, large;
  VRKMathVector axis;
  double smallRadius = 0, largeRadius = 0;
  form.GetConeParameters(small, large, axis, smallRadius, largeRadius);
  if (smallRadius > largeRadius) {
    std::swap(small, large);
    std::swap(smallRadius, largeRadius);
  }
  _Point = large;
  // With radii 1 and 3 and centres 4 apart the factor is 3 / 2, so the tip lies 6 from the large
  // centre. _Axis then has length 6, not 1, and the half angle is atan2(3, 6), about 0.46 rad.
  _ConeTip = large + largeRadius / (largeRadius - smallRadius) * (small - large);
  _Axis = large - _ConeTip;
  _ConeAngle = std::atan2(largeRadius, _Axis.Norm());
}

HRESULT CellOper::RunOnEdge(const VRKPolyEdge& edge, const VRKPolyFastRecognizeTolerances& tolerances) {
  const VRKIPolyCurve& curve = edge.curve;
  if (edge.support) {
    DecodeSupport(curve, *edge.support);
    return S_OK;
  }
  if (curve.GetNbVertices() <= 2) {
    if (curve.GetNbVertices() > 0) _Kind = Form::Line;
    return S_OK;
  }
  Form form;
  if (const HRESULT status = MakeRecogniser(tolerances).Run(curve, form); status < 0) return status;
  _Kind = form.GetType();
  // GetArcAngle measures round _Point and _Axis, so it has to follow the call that sets them.
  if (form.GetCircleParameters(_Point, _Axis, _Radius)) _ArcAngle = GetArcAngle(curve);
  if (_Kind != Form::Untyped) return S_OK;
  // A last try for what the recogniser left untyped: the chord from the first to the last vertex
  // is tested as a line by angle, not by distance.
  const VRKMathPoint start = curve.GetVertexPosition(curve.GetFirstVertex());
  return DetectLine(&curve, start, (curve.GetVertexPosition(curve.GetLastVertex()) - start).Normalized());
}

HRESULT CellOper::DetectLine(const VRKIPolyCurve* curve, const VRKMathPoint& point,
                             const VRKMathVector& direction) {
  constexpr double kLargestSine = 0.01;
  if (!curve) return E_FAIL;
  if (direction == VRKMathVector{}) return S_OK;  // both ends at one place: no line
  // The sine 0.01 is about 0.57 degrees: a vertex 100 from the start may stand 1 off the chord,
  // one at 10 just 0.1. The norm ignores the sense, so vertices that run back along the chord pass
  // too.
  for (const int vertex : curve->GetVertexIterator())
    if (Cross((curve->GetVertexPosition(vertex) - point).Normalized(), direction).Norm() > kLargestSine)
      return S_OK;
  _Kind = Form::Line;
  return S_OK;
}

int CellOper::DecodeSupport(const VRKPolyMathSurface* support) {
  // Leans on the numeric order of the kinds, with Circle taken out by name. A refusal changes no
  // member.
  if (!support || support->kind < Form::Plane || support->kind > Form::Torus || support->kind == Form::Circle)
    return 1;
  _Kind = support->kind;
  _IsDecorationRead = true;
  if (_Kind == Form::Plane) {
    _Plane = VRKMathPlane(support->point, support->direction1, support->direction2);
    return 0;
  }
  // A decoded cone has a single point, so IsACone and IsAConeBis give the same place; after a fit
  // they give the centre of the larger circle and the tip.
  _Point = _ConeTip = support->point;
  _Axis = support->axis;
  _Radius = support->radius;
  _ConeAngle = support->angle;
  return 0;
}

int CellOper::DecodeSupport(const VRKIPolyCurve& curve, const VRKPolyMathCurve& support) {
  if (support.kind != VRKPolyMathCurve::Line && support.kind != VRKPolyMathCurve::Circle) return 1;
  _Kind = support.kind == VRKPolyMathCurve::Line ? Form::Line : Form::Circle;
  _IsDecorationRead = true;
  if (_Kind == Form::Circle) {
    _Point = support.centre;
    _Axis = support.axis;
    _Radius = support.radius;
    _ArcAngle = GetArcAngle(curve);
  }
  return 0;
}

// From vertex to vertex as seen along the axis, in the sense in which they go round an area. Errors of close
// vertices lead back a little; what seems to lead far back is more than half a turn.
double CellOper::GetArcAngle(const VRKIPolyCurve& curve) const {
  if (curve.IsClosed()) return 2 * VRKPI;
  std::vector<VRKMathVector> spokes;
  for (const int vertex : curve.GetVertexIterator())
    spokes.push_back(curve.GetVertexPosition(vertex) - _Point);
  VRKMathVector area;
  for (std::size_t i = 1; i < spokes.size(); ++i) area += Cross(spokes[i - 1], spokes[i]);
  // With two spokes the closing term would cancel the first one and leave no area to give the
  // sense.
  if (spokes.size() > 2) area += Cross(spokes.back(), spokes.front());  // two go the shorter way
  const VRKMathVector axis = (Dot(area, _Axis) < 0 ? -_Axis : _Axis).Normalized();
  double sum = 0;
  for (std::size_t i = 1; i < spokes.size(); ++i) {
    const double step = std::atan2(Dot(Cross(spokes[i - 1], spokes[i]), axis), Dot(spokes[i - 1], spokes[i]));
    // Vertices at 0, 100 and 300 degrees: the second step reads as -160 and becomes 200, which
    // makes 300 in total. A step of -5 stays and is taken off the sum.
    sum += step < -VRKPI / 2 ? step + 2 * VRKPI : step;
  }
  return std::abs(sum);
}

HRESULT CellOper::IsAPlane(VRKMathPlane& plane) const {
  if (_Kind == Form::Plane) plane = _Plane;
  return Answer(Form::Plane);
}

HRESULT CellOper::IsACircle(VRKMathPoint& centre, VRKMathVector& axis, double& radius, double& arcAngle,
                            double& arcLength) const {
  if (_Kind != Form::Circle) return E_FAIL;
  centre = _Point;
  axis = _Axis;
  radius = _Radius;
  arcAngle = _ArcAngle;
  // The angle is in radians: radius 2 and a quarter turn give 3.14.
  arcLength = _Radius * _ArcAngle;
  return S_OK;
}

HRESULT CellOper::IsACylinder(VRKMathPoint& point, VRKMathVector& axis, double& radius) const {
  if (_Kind != Form::Cylinder) return E_FAIL;
  point = _Point;
  axis = _Axis;
  radius = _Radius;
  return S_OK;
}

HRESULT CellOper::IsACone(VRKMathPoint& point, VRKMathVector& axis, double& angle) const {
  if (_Kind != Form::Cone) return E_FAIL;
  point = _Point;
  axis = _Axis;
  angle = _ConeAngle;
  return S_OK;
}

HRESULT CellOper::IsAConeBis(VRKMathPoint& tip, VRKMathVector& axis, double& angle) const {
  VRKMathPoint point;
  const HRESULT status = IsACone(point, axis, angle);
  if (status == S_OK) tip = _ConeTip;
  return status;
}

HRESULT CellOper::IsASphere(VRKMathPoint& centre, double& radius) const {
  if (_Kind != Form::Sphere) return E_FAIL;
  centre = _Point;
  radius = _Radius;
  return S_OK;
}

bool CellOper::IsAPoint(const VRKPolyBody& body, VRKMathPoint& position) const {
  if (!IsSetOfPoints(body) || body.vertices.size() != 1) return false;
  // A vertex with no position still counts as a point and leaves the output as it was; of several
  // positions the last one is taken.
  if (!body.vertices[0].empty()) position = body.vertices[0].back();
  return true;
}
