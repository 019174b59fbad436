#pragma once

#include <optional>
#include <span>

#include "growth/revolution_axes.h"

// A blend and the faces beside it, cut square to its direction: an arc that runs on into its two tangents. It
// shows the radius more surely than a circle through the blend's own points, because the faces beside it tell
// where and in which direction the arc ends.
struct BlendSection {
  VRKMathPoint centre;   // of the rolling ball
  VRKMathVector axis;    // the blend's direction; unit vector
  VRKMathVector middle;  // from the centre to the middle of the arc; unit vector
  VRKMathVector bend;    // of the centre's path: towards the middle of its circle, 1 / that circle's radius
  double radius = 0;
  double halfTurn = 0;    // of the arc, radians, at most a quarter of a turn
  bool isHollow = false;  // the normals of the surface point to the centre

  // Where a point lies, seen along the axis.
  struct Place {
    double angle = 0;   // from the middle of the arc; for points beside it that of its end
    double beyond = 0;  // distance from that end along the tangent, with the angle's sign; 0 on the arc
    double height = 0;  // over arc and tangents, away from the centre
  };
  Place Locate(const VRKMathPoint& q) const;
  VRKMathVector GetNormal(double angle) const;  // away from the centre
  VRKMathPoint GetMiddleOfArc() const { return centre + radius * middle; }

  // An arc that ran on beyond the points that show it would keep away from those of the tangents.
  void EndAtLastPoints(std::span<const VRKMathPoint> points);
  void ChangeRadius(double newRadius);            // the tangents stay
  void ChangeAxis(const VRKMathVector& newAxis);  // the middle of the arc stays
  void Advance(double way);                       // along the path, as long as on the arc's middle
};

// The direction that is most nearly square to all normals; its sign says nothing.
VRKMathVector FindBlendAxis(std::span<const SurfacePoint> surface);
// In which the ball moves, where most of the blend runs straight; else zero.
VRKMathVector FindStraightDirection(std::vector<SurfacePoint> surface);

// A first idea from a piece of surface round the blend, whose normals may point to either side. None when
// they do not turn.
std::optional<BlendSection> GuessBlendSection(std::span<const SurfacePoint> surface);

struct BlendFitOptions {
  bool keepsRadius = false;
  bool keepsPath = false;  // the axis and the bend
};
struct BlendFit {
  double error = 0;  // root mean square of the heights
  // What would suit the points best, also when the radius was kept; and its standard deviation.
  double radius = 0, radiusError = 0;
  // The latter by the error: about 2 where the points show an arc, thousands where any radius suits them.
  double openness = 0;
};
// Moves a section to where it is nearest to some points.
BlendFit FitBlendSection(std::span<const VRKMathPoint> points, const BlendFitOptions& options,
                         BlendSection& section);
