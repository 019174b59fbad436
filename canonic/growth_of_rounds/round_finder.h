#pragma once

#include "growth_of_rounds/fillet_region.h"
#include "math/inertial_frame.h"

// Under more noise no corners lie on one round of that radius.
bool ShowsRounds(const ExpansionRun& run, double radius);

// Finds the surfaces on which the ball of a blend rolls: tori, balls where it stands still, and cylinders.
class RoundFinder {
 public:
  RoundFinder(ExpansionRun& run, const FilletRegion& blend);

  struct Round {
    CanonicForm form;
    double deepest = 0;  // centre of a triangle below it
  };
  // That on which a whole blend lies. From then on the ball's radius is that of this round.
  std::optional<Round> FindOfAll(const VRKRawCollint& blend);
  std::optional<Round> FindAt(int triangle);

  // The triangles on a round that are connected with one of them. What showed it may be small: it is fitted
  // anew to all that lies on it until that is no more.
  VRKRawCollint Spread(Round& round, int start);
  bool HasCornersOn(const CanonicForm& form, int triangle) const;

 private:
  // What a triangle has to do with a straight round in long strips.
  enum class Strips { None, Around, OfItsRound };  // around: it does not lie on their cylinder itself

  double GetRadius() const { return std::abs(m_SignedRadius); }  // of the ball
  // The ball's, as exactly as a torus or cylinder through exact corners tells it: better than sections do.
  bool HasExactRadius(const CanonicForm& form) const;

  struct Bend {
    CanonicForm form;
    // That showed it, but for the triangle itself: some torus holds two rims and a corner of the face beside
    // them. That face lies deeper than the rest.
    VRKRawCollint others;
  };
  std::optional<Bend> FindBend(int triangle, Strips strips);
  bool BendsBeyond(const CylinderValues& straight, int triangle);
  std::optional<Round> MakeRound(const CanonicForm& form, int triangle, const VRKRawCollint& shown) const;
  std::optional<CanonicForm> FitRound(const VRKRawCollint& triangles) const;
  std::optional<CanonicForm> FitCylinderAlong(const VRKMathVector& direction, const VRKMathPoint& centre,
                                              std::span<const VRKMathPoint> corners) const;
  std::optional<CanonicForm> FitTorusOrBall(std::span<const VRKMathPoint> path, const InertialFrame& frame,
                                            std::span<const VRKMathPoint> corners) const;
  bool IsShownBy(const CanonicForm& form, std::span<const VRKMathPoint> corners) const;
  bool IsOn(const Round& round, int triangle);

  ExpansionRun& m_Run;
  double m_SignedRadius;     // of the ball; negative where it lies below the surface
  const double m_Tolerance;  // of corners on a round
  VRKNumberSet m_ShowNoTorus;
  int m_NbFitsInVain = 0;  // in a row
};
