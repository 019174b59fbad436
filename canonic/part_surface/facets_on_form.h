#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "kernels/canonic_form.h"
#include "mesh/mesh.h"

// How flat triangles stand on a curved form whose surface their corners touch.

// A cone has no normal at its tip, and errors of the corners turn that beside it.
bool IsAtTip(const CanonicForm& form, const VRKMathPoint& p);

// Degrees between a triangle's normal and that of the form, at the corner where they differ most.
double GetLargestLean(const CanonicForm& form, const std::array<VRKMathPoint, 3>& corners,
                      const VRKMathVector& normal);

// Whether points that stand in rows, each at an angle round a circle, show it: there are more steps from row
// to row than so many, or so many equal ones. Four rows lie on a circle also where a land stands between
// equal chamfers.
bool ShowRound(std::vector<double> turns, std::size_t fewestSteps);

// Angles of points round the tube of a torus, radians, within half a turn from the first.
std::vector<double> GetTurnsRoundTube(const TorusValues& torus, std::span<const VRKMathPoint> points);

// Whether points on a torus show its tube. They stand on circles round its axis: three of them lie on a torus
// always, and four where a land stands between equal chamfers. There only equal steps tell that it is round.
bool ShowRoundTube(const TorusValues& torus, std::span<const VRKMathPoint> points);

// Whether points on a ball show it: a ball passes through any two rings round one axis, and through a ring
// and a tip, so that they must not all stand in two parallel planes.
bool ShowBall(std::span<const VRKMathPoint> points, double tolerance);

// Whether strips of a round, by how deep their middles lie inside it, are about as wide, but for narrow ones,
// as where a cut ends, and a few others. Only then a wider one between them is a flat: where strips are
// uneven, as in a reduced mesh, or there is only one, it tells little. Two always are: one may be narrow,
// and the other is the measure. `getDepth(rank)` gives them in order, from 0.
template <class GetDepth>
bool AreEven(std::size_t nbStrips, GetDepth&& getDepth) {
  constexpr std::size_t kFewest = 2;
  constexpr double kAsDeep = 2;  // times; 1.4 times as wide
  return nbStrips >= kFewest && getDepth(nbStrips * 3 / 4) <= kAsDeep * getDepth(nbStrips / 2);
}

// How far a curved form turns between the corners of a triangle that stand on it, in radians. Infinite for
// one that is no chord of it: its middle lies deeper than so small a turn explains, as in a flat face in
// which a torus ends.
double GetTurnOfChord(const CanonicForm& form, const std::array<VRKMathPoint, 3>& corners);

// How far the middle of a strip may lie inside a form, given the same of its neighbours. What lies deeper is
// a flat beside them: all its corners stand on the form, too. A strip twice as wide is four times as deep.
inline double GetDeepestStrip(double ofOthers, double exact = 0) {
  return std::max(exact, 4 * ofOthers);
}

// Whether points make a triangle that is no sliver, as `isClear(corners)` tells: those of a flat spot that
// stand on a form then show a facet of it.
template <class IsClear>
bool MakeTriangle(std::span<const VRKMathPoint> points, IsClear&& isClear) {
  if (points.size() < 3) return false;
  const VRKMathPoint first = points.front();
  const VRKMathPoint last =
      *std::ranges::max_element(points, {}, [&](const VRKMathPoint& p) { return p.DistanceTo(first); });
  return std::ranges::any_of(points, [&](const VRKMathPoint& p) {
    return isClear(std::array{first, last, p});
  });
}

// Whether a strip between others on a round is a flat, by how deep their middles lie inside it. A single
// other one may be narrow itself: there it has to be more than four times as wide. Sorts the others.
bool IsFlatBetween(double depth, std::span<double> others, double exact);

// More than two flat faces do; what noise and slivers turn does not count.
bool FaceThreeDirections(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles);

// Whether points that lie on a cylinder or cone show it: through any three parallel lines goes a cylinder,
// and a cone through any that meet. True for other forms.
bool StandOnFourLines(const CanonicForm& form, std::span<const VRKMathPoint> points);

// Degrees from one point to the next round the axis of a form, at the widest place but for the end of an arc.
double GetWidestStep(const CanonicForm& form, std::span<const VRKMathPoint> points);

// Whether triangles on a cylinder or cone are round, and no fold between two flat faces: the three parallel
// edges of a roof lie on a cylinder always, those of a pointed one on a cone. Round ones face three
// directions and have corners on more than four lines of the form, or on four evenly spaced ones, or the
// surface goes on round it beyond them and turns no more there than inside, as beside a fillet of two rows.
// Of balls and tori, on which the few corners of two faces may lie as well, three directions are asked alone.
bool IsMoreThanFold(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles, const CanonicForm& form);

// Whether the triangles lean with the surface of a form, most of their area at least: each by as much as the
// facet of a round of eight does, or by what corners that are off the form turn it. Anything small has its
// corners and middles near some form, but only a round one faces where the form does. Triangles of balls turn
// both ways, and those of coarse bores that were meshed anew run across them: they lean by more, which is
// allowed where the corners tell the form.
inline constexpr double kMostLean = 26;  // degrees; 22.5 on an octagon
// Where a block is rounded by three strips a side 28, on a bore of seven sides 30, on an icosahedron 37.
inline constexpr double kMostLeanOfCoarse = 32;
bool LeansWithForm(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles, const CanonicForm& form,
                   double most = kMostLean);

// Both: what the segmentation asks of triangles besides being near. The coarse triangles of tori turn by more
// and need not lean. True where there is no form.
inline bool FollowForm(const VRKIPolyMesh& mesh, const VRKRawCollint& triangles, const CanonicForm& form) {
  return IsNothing(form) || (IsMoreThanFold(mesh, triangles, form) &&
                             (Is<TorusValues>(form) || LeansWithForm(mesh, triangles, form)));
}
