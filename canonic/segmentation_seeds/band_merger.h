#pragma once

#include <optional>

#include "segments/patch_finder.h"

// Bands that continue each other, and what is made of them. A new form takes the triangles of its bands and
// the seed planes around that lie on it.
class VRKPolyBandMerger : public VRKPolyPatchFinder {
 public:
  using VRKPolyPatchFinder::VRKPolyPatchFinder;

  // A single raw band becomes a cylinder or a cone when its vertices and triangle centres lie within Sag of
  // it, or when its vertices lie there exactly.
  void RecognizeConeCylinder(int band, bool onlyExact);

 protected:
  using Circle = VRKPolyCircleChain;
  enum Side { BeyondFirstCircle, BeyondSecondCircle };

  // A band that goes on where another ends.
  struct Continuation {
    int band;
    Side end;          // where this band ends
    Circle near, far;  // the common circle, and the one at that end
  };

  static Side GetOpposite(Side side) {
    return side == BeyondFirstCircle ? BeyondSecondCircle : BeyondFirstCircle;
  }
  static const Circle& GetEnd(const VRKPolyBandPatch& band, Side side) {
    return side == BeyondFirstCircle ? *band.GetFirstCircle() : *band.GetSecondCircle();
  }
  std::vector<Continuation> FindBandsBeyond(int band, Side side) const;
  // The first band on each side, when all three are raw: beyond the second circle, then beyond the first.
  std::optional<std::array<Continuation, 2>> FindRawNeighbours(int band) const;
  bool AreParallel(const VRKMathVector& a, const VRKMathVector& b) const;  // within Align
  void AbsorbNeighbourSeeds(int form);
  // New patch from bands: its two ends, all circles in their order along it, and the triangles.
  void SetUp(VRKPolyBandPatch& form, const std::vector<Circle>& circles, std::initializer_list<int> bands);

 private:
  bool IsLeaning(const CylinderValues& mean, const Circle& first, const Circle& second) const;
  CanonicForm FitWhole(const VRKPolyBandPatch& band, const CylinderValues& cylinder) const;
  bool ShowsForm(const VRKPolyBandPatch& patch, const CanonicForm& form, double flatness) const;
};

// Three bands or more whose circles have one radius become a fillet.
class VRKPolyFilletBandMerger : public VRKPolyBandMerger {
 public:
  using VRKPolyBandMerger::VRKPolyBandMerger;
  void RecognizeFillet(int band);  // extends it when it is a fillet already

 private:
  VRKPolyFilletPatch* MakeFilletFromThreeBands(int band);
  bool ExtendFillet(VRKPolyFilletPatch& fillet, Side side);
};

// Bands round one axis whose circles stand on a circle in the plane through that axis become a torus. In
// strict mode, for runs whose result is refined later, two bands must also meet smoothly, and the tube's
// radius has a limit.
class VRKPolyTorusBandMerger : public VRKPolyBandMerger {
 public:
  using VRKPolyBandMerger::VRKPolyBandMerger;
  void SetStrictMode(bool on, double largestTube = 1000) {
    m_IsStrict = on;
    m_LargestTube = largestTube;
  }

  void RecognizeTorus(int band);  // of three bands or more; extends it when it is a torus already
  void RecognizeTorusFromTwoBands(int band);

 private:
  struct Section {  // a circle on the torus, or the mean of two that coincide
    double radius;
    VRKMathPoint centre;
  };
  std::optional<TorusValues> FitMeridian(std::span<const Section> sections, std::span<const Circle> circles,
                                         const VRKMathVector& axis) const;
  static double GetStep(const Section& from, const Section& to) {  // along the meridian
    return std::hypot(to.radius - from.radius, to.centre.DistanceTo(from.centre));
  }
  bool HasEqualSteps(std::span<const Section> sections) const;
  static VRKMathVector GetDirection(const Section& from, const Section& to, const VRKMathVector& axis) {
    return {to.radius - from.radius, Dot(to.centre - from.centre, axis), 0};
  }
  bool GoesStraightOn(int band, Side end, const VRKMathVector& axis, double turn) const;
  VRKPolyBandPatch* MakeTorusFromThreeBands(int band);
  bool MakeTorusFromTwoBands(int band, Side side);
  bool ExtendTorus(VRKPolyBandPatch& torus, Side side);
  bool GoesOnEvenly(const VRKPolyBandPatch& torus, const Continuation& next, const TorusValues& fit) const;
  bool AddBand(VRKPolyBandPatch& torus, const Continuation& next, Side side);
  bool IsSmoothJunction(int band, int other) const;

  bool m_IsStrict = false;
  double m_LargestTube = 1000;
};
