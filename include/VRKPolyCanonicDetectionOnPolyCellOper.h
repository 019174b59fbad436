#pragma once

#include "../host/mesh/body.h"
#include "../host/patches/geometric_form.h"

// Tells which form carries one cell of a body: a face's plane, cylinder, cone, sphere or torus, or an edge's
// line or circle. Exact geometry attached to the cell is read as it stands; else the form is recognised on
// the tessellation.
//
//   body.sag = 0.05;  // of its tessellation: while it is 0, most curves pass for circles
//   VRKPolyCanonicDetectionOnPolyCellOper cell;
//   if (cell.Run(body) >= 0 && cell.IsACylinder(point, axis, radius) == S_OK) …
//
// A cell without tessellation, or with attached geometry of another kind, leaves the kind as it was: take one
// operator per cell.
class VRK_EXPORT VRKPolyCanonicDetectionOnPolyCellOper {
 public:
  // With tolerances that suit the size of the cell. E_FAIL unless the body is a single face, edge or vertex.
  HRESULT Run(const VRKPolyBody& body);
  // The tolerance bounds a vertex's distance (Exact) and a normal's misalignment (Align) of the fast
  // recogniser. A form that fits almost exactly goes before one that is only within it.
  HRESULT Run(const VRKPolyBody& body, const VRKPolyCell& cell, double tolerance);

  // Read attached geometry: 0, or 1 for any other kind, which sets nothing.
  int DecodeSupport(const VRKIPolyCurve& curve, const VRKPolyMathCurve& support);
  int DecodeSupport(const VRKPolyMathSurface* support);
  // The kind becomes a line when every vertex lies in the direction from the point. E_FAIL without a curve.
  HRESULT DetectLine(const VRKIPolyCurve* curve, const VRKMathPoint& point, const VRKMathVector& direction);

  // S_OK with the outputs when the kind matches, else E_FAIL and the outputs stay.
  HRESULT IsALine() const { return Answer(VRKPolyGeometricForm::Line); }
  HRESULT IsAPlane(VRKMathPlane& plane) const;
  HRESULT IsACircle(VRKMathPoint& centre, VRKMathVector& axis, double& radius, double& arcAngle,
                    double& arcLength) const;
  HRESULT IsACylinder(VRKMathPoint& point, VRKMathVector& axis, double& radius) const;
  // The point lies somewhere on the axis, with Bis it is the tip. The axis runs from the tip and has any
  // length; the angle is half the opening, radians.
  HRESULT IsACone(VRKMathPoint& point, VRKMathVector& axis, double& angle) const;
  HRESULT IsAConeBis(VRKMathPoint& tip, VRKMathVector& axis, double& angle) const;
  HRESULT IsASphere(VRKMathPoint& centre, double& radius) const;
  HRESULT IsATore() const {  // E_NOTIMPL for a torus: its parameters are not handed out
    return _Kind == VRKPolyGeometricForm::Torus ? E_NOTIMPL : E_FAIL;
  }
  bool IsDecorationRead() const { return _IsDecorationRead; }  // the kind came from attached geometry

  bool IsASurface(const VRKPolyBody& body) const { return !body.faces.empty(); }
  bool IsACurve(const VRKPolyBody& body) const { return body.faces.empty() && !body.edges.empty(); }
  bool IsSetOfPoints(const VRKPolyBody& body) const {
    return body.faces.empty() && body.edges.empty() && !body.vertices.empty();
  }
  bool IsAPoint(const VRKPolyBody& body, VRKMathPoint& position) const;

 private:
  HRESULT Answer(int kind) const { return _Kind == kind ? S_OK : E_FAIL; }
  HRESULT RunOn(const VRKPolyCell& cell, const struct VRKPolyFastRecognizeTolerances& tolerances);
  void RunOnFace(const VRKPolyFace& face, const VRKPolyFastRecognizeTolerances& tolerances);
  HRESULT RunOnEdge(const VRKPolyEdge& edge, const VRKPolyFastRecognizeTolerances& tolerances);
  void SetCone(const VRKPolyGeometricForm& form);
  double GetArcAngle(const VRKIPolyCurve& curve) const;

  int _Kind = VRKPolyGeometricForm::Untyped;
  bool _IsDecorationRead = false;
  VRKMathPlane _Plane;
  VRKMathPoint _Point;  // of an axis, or a centre
  VRKMathPoint _ConeTip;
  VRKMathVector _Axis;
  double _Radius = 0, _ArcAngle = 0, _ConeAngle = 0;
};
