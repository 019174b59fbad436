/*
 * Works out the three tables that lead the octree cursors from a cube to its neighbour, by
 * direction and position in the father: the neighbour's position in its own father, the number of
 * axes on which the step leaves the father, and the direction to follow one level up. All three
 * are derived from kSteps, whose order defines the direction numbers.
 */
#include "VRKPolyPointsOctree.h"

namespace {

using Octree = VRKPolyPointsOctree;
using Step = std::array<int, 3>;  // -1, 0 or +1 cube along x, y and z

// Faces are 0 to 5, edges 6 to 17 and corners 18 to 25. kFaceDirections and kDirectionsToward rely
// on these numbers.
constexpr std::array<Step, Octree::NbDir> kSteps{{
    {-1, 0, 0},  {1, 0, 0},    {0, -1, 0},  {0, 1, 0},   {0, 0, -1},  {0, 0, 1},    // across a face
    {0, 1, 1},   {0, -1, 1},   {0, -1, -1}, {0, 1, -1},  {1, 0, 1},   {-1, 0, 1},   // across an edge
    {-1, 0, -1}, {1, 0, -1},   {1, 1, 0},   {-1, 1, 0},  {-1, -1, 0}, {1, -1, 0},   //
    {1, 1, 1},   {1, 1, -1},   {1, -1, 1},  {1, -1, -1}, {-1, 1, 1},  {-1, 1, -1},  // across a corner
    {-1, -1, 1}, {-1, -1, -1},
}};

constexpr int BitOf(int axis) {
  return 4 >> axis;
}

// The components of a step that leave the father: down from its low side, up from its high side.
constexpr Step GetLeavingStep(Octree::Position position, const Step& step) {
  // Position 4 is high in x and low in y, so direction 14, {1, 1, 0}, leaves only across x. That
  // gives {1, 0, 0}: one axis, and father direction 1.
  Step leaving{};
  for (int axis = 0; axis < 3; ++axis)
    if (step[axis] == (position & BitOf(axis) ? 1 : -1)) leaving[axis] = step[axis];
  return leaving;
}

// Flipping the bit fits both cases: a step within the father ends in its other half, and one that
// leaves enters the next father from the opposite side. Position 4 in direction 14 gives 4 ^ 4 ^ 2
// = 2.
constexpr Octree::Position GetMirroredPosition(Octree::Position position, Octree::Direction direction) {
  for (int axis = 0; axis < 3; ++axis)
    if (kSteps[direction][axis] != 0) position ^= BitOf(axis);
  return position;
}

constexpr Octree::Type CountLeavingAxes(Octree::Position position, Octree::Direction direction) {
  int count = 0;
  for (const int component : GetLeavingStep(position, kSteps[direction])) count += component != 0;
  return count;
}

constexpr Octree::Direction GetFatherDirection(Octree::Position position, Octree::Direction direction) {
  const Step leaving = GetLeavingStep(position, kSteps[direction]);
  for (Octree::Direction other = 0; other < Octree::NbDir; ++other)
    if (kSteps[other] == leaving) return other;
  return direction;  // the neighbour has the same father
}

template <class Rule>
constexpr Octree::Table<int> MakeTable(const Rule& rule) {
  Octree::Table<int> table{};
  for (Octree::Direction direction = 0; direction < Octree::NbDir; ++direction)
    for (Octree::Position position = 0; position < Octree::NbPos; ++position)
      table[direction][position] = rule(position, direction);
  return table;
}

}  // namespace

// With constinit the tables are filled before any code runs, so other static objects can use them
// during start-up.
constinit const Octree::Table<Octree::Position> VRKPolyPointsOctree::TableNeighPos =
    MakeTable(GetMirroredPosition);
constinit const Octree::Table<Octree::Type> VRKPolyPointsOctree::TableNeighType = MakeTable(CountLeavingAxes);
constinit const Octree::Table<Octree::Direction> VRKPolyPointsOctree::TableFatherDir =
    MakeTable(GetFatherDirection);
