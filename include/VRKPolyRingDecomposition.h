#pragma once

#include <vector>

#include "../host/system/export.h"

// The neighbourhood of a terrain vertex as fans: each part is a chain vertex, triangle, vertex, … round the
// centre. A closed part (clockwise seen from above) ends with a triangle; an open one (counter-clockwise, at
// the border) begins and ends with a vertex. A wedge is a run of such a chain.
struct VRK_EXPORT VRKPolyRingDecomposition {
  // An element named by its number and type; 0 = none.
  struct Link_t {
    int index = 0, type = 0;
    explicit operator bool() const { return index != 0; }
    bool operator==(const Link_t&) const = default;
  };
  struct AroundElem_t {
    int index = 0;
    int type = 0;           // 1 vertex, 0 triangle
    Link_t previous, next;  // in the whole part, also for an element of a wedge; none at an open end
    Link_t AsLink() const { return {index, type}; }
  };
  using Part_t = std::vector<AroundElem_t>;

  std::vector<Part_t> parts;
  int vertex = 0;  // the centre

  static bool IsBoundaryVertex(const Part_t& part);  // open at one end
  static bool IsFullVertex(const Part_t& part);      // ends with a triangle that leads back to the start
  static bool IsRingPartCyclic(const Part_t& part);  // goes all around
};
