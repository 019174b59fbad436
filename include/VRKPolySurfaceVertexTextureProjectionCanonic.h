#pragma once

#include "../host/patches/texture_projection.h"

// Texture coordinates from the plane or the cylinder that fits a surface better: components along two
// directions of the plane, or arc length round the cylinder and height along its axis.
//
//   VRKPolySurfaceVertexTextureChart chart(surface);
//   VRKPolySurfaceVertexTextureProjectionCanonic projection;
//   projection.SetChart(&chart);
//   projection.ProjectSurface();
class VRK_EXPORT VRKPolySurfaceVertexTextureProjectionCanonic : public VRKPolySurfaceVertexTextureProjection {
 protected:
  HRESULT ProjectSurfaceVertex(int vertex, double* s, double* t, VRKMathVector* ds,
                               VRKMathVector* dt) const override;
  HRESULT Initialize() override;

 private:
  // An orthonormal frame in which w is the plane's normal or the cylinder's axis.
  struct Frame {
    VRKMathPoint origin;
    VRKMathVector u, v, w;
  };
  // How far the triangles' normals are from those of the form: 1 − cosine.
  struct Fit {
    Frame frame;
    double radius = 0;  // 0 = plane
    double meanError = 0, maxError = 0;
  };
  static Frame CompleteBasis(const VRKMathPoint& origin, const VRKMathVector& w);
  static Fit ComputePlaneFitting(const VRKIPolySurface& surface);
  static Fit ComputeCylinderFitting(const VRKIPolySurface& surface);
  double GetAngle(const VRKMathPoint& p) const;  // round the axis, radians
  double FindMiddleAngle(const VRKIPolySurface& surface) const;

  Frame _Frame;
  double _Radius = 0;         // 0 = plane
  double _AngularOffset = 0;  // middle of the surface; all vertices lie within half a turn of it
};
