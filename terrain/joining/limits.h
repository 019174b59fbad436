#pragma once

#include <algorithm>
#include <vector>

#include "mesh/mesh.h"

// How far points may lie apart that are one. Surfaces of different heights are drawn farther apart than
// `near`; what files with few digits hold may be farther off, up to `farthest`. Of two pieces the coarser
// counts: what two exact ones hold apart stays so beside a coarse one.
struct JoiningLimits {
  explicit JoiningLimits(const std::vector<const VRKIPolyMesh*>& pieces);

  // False where one point lies so far out that most sides are shorter than the last digit of its place.
  bool tellPointsApart;

  double lastDigits;  // on the plan, by the last of the 15 digits that a file may hold
  double hair;        // on the plan, by which walls step aside: some hundred times what the overlay sees
  double near;        // on the plan, whatever their heights
  double inHeight;    // in height, where pieces end; no limit where the plan is in degrees

  // How far the points of a piece may lie off by the digits of its numbers.
  struct Reach {
    double inPlan = 0, inHeight = 0;

    void Add(const Reach& other) {
      inPlan = std::max(inPlan, other.inPlan);
      inHeight = std::max(inHeight, other.inHeight);
    }
  };
  std::vector<Reach> reachByPiece;
  double farthest;  // the longest of these on the plan

 private:
  void AddRounding(const std::vector<const VRKIPolyMesh*>& pieces, double forAll, double forItsOwn);
};
