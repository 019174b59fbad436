#pragma once

#include <optional>

#include "mesh/mesh.h"

// Where a round runs straight into one that bends the other way, as on corrugated sheets, the last strips of
// both may lie in one plane. Only the corners between these tell where each round ends.
class OppositeRounds {
 public:
  // The mesh is borrowed. What is off a line by no more than the limit lies on it.
  OppositeRounds(const VRKIPolyMesh& mesh, double limit) : m_Mesh(mesh), m_Limit(limit) {}

  // Whether a corner in a plane or on a straight edge is one of them: a line through it bends up to one side
  // and down to the other, each time into a strip about as wide.
  bool MeetAt(int corner) const;

 private:
  // Of a line from corner to corner over the surface.
  struct Bend {
    int corner = 0, next = 0;
    VRKMathVector axis;   // unit vector
    double distance = 0;  // from the beginning of the line
  };
  std::optional<Bend> FindBend(int from, int to) const;
  std::optional<VRKMathVector> FindBendIntoStrip(int from, int to) const;
  int FindAhead(int from, int to) const;
  VRKMathVector GetTurn(int before, int corner, int after) const;

  const VRKIPolyMesh& m_Mesh;
  const double m_Limit;
};
