/*
 * Works out how far each vertex of a wall moves aside on the plan, so that its foot and top no
 * longer fall on one line. The constructor passes over the triangles three times: for the places
 * of those not seen from above, for the sectors of ground round these places, and for the steps of
 * the walls' corners. Each pass needs what the one before has gathered. Shared vertices point into
 * m_Grounds, so its lists must not change afterwards.
 */
#include "flows_paths/steps_from_walls.h"

#include <algorithm>
#include <cmath>

#include "blocks/flat_triangle.h"

namespace {

constexpr double kSameTurn = 1e-6;

double GetTurn(const VRKMathVector& v) {
  return std::atan2(v.y, v.x);
}

// A side of a wall may be vertical and have no direction on the plan; the longer one shows how the
// wall runs.
double GetTurnOfLongerSide(const StepsFromWalls::Triangle& triangle, int corner) {
  const VRKMathVector next = triangle[(corner + 1) % 3] - triangle[corner],
                      last = triangle[(corner + 2) % 3] - triangle[corner];
  return GetTurn(std::hypot(next.x, next.y) > std::hypot(last.x, last.y) ? next : last);
}

}  // namespace

template <class Visit>
void StepsFromWalls::ForEachTriangle(Visit&& visit) const {
  for (const auto& mesh : m_Meshes)
    for (const int t : mesh->GetTriangleIterator()) {
      const Triangle triangle = mesh->GetTrianglePositions(t);
      visit(triangle, TriangleView(triangle));
    }
}

StepsFromWalls::StepsFromWalls(const std::vector<VRKPolyPtr<VRKIPolyMesh>>& meshes) : m_Meshes(meshes) {
  VRKMathBox box;
  ForEachTriangle([&](const Triangle& triangle, const TriangleView& view) {
    for (const VRKMathPoint& p : triangle) {
      box.AddInside(p);
      // The lookup alone enters the place, with an empty list; the second pass fills only places
      // entered here.
      if (!view.IsFromAbove()) m_Grounds[{p.x, p.y}];
    }
  });
  if (m_Grounds.empty()) return;
  // The second term of m_Hair grows with the coordinates, as their rounding does. A box 1000 wide
  // that begins at x = 1000000, y = 0 gives about 1e-6 + 1e-6 = 2e-6.
  const VRKMathPoint low = box.GetLowLimit(), high = box.GetHighLimit();
  // Some hundred times what the overlay takes for one place.
  m_Hair = 1e-9 * std::max(high.x - low.x, high.y - low.y) +
           1e-12 * std::max(std::hypot(low.x, low.y), std::hypot(high.x, high.y));
  m_Rise = 1e-6 * (high.z - low.z);
  ForEachTriangle([&](const Triangle& triangle, const TriangleView& view) {
    if (!view.IsFromAbove() || view.GetDoubledArea() == 0) return;
    for (int k = 0; k < 3; ++k)
      if (const auto found = m_Grounds.find({triangle[k].x, triangle[k].y}); found != m_Grounds.end())
        AddGround(found->second, triangle, k);
  });
  ForEachTriangle([&](const Triangle& triangle, const TriangleView& view) {
    if (!view.IsFromAbove() && IsWall(triangle))
      for (const VRKMathPoint& p : triangle) m_Vertices.Insert(GetKey(p), MakeVertex(p));
  });
}

VRKMathVector2D StepsFromWalls::Get(const Triangle& triangle, int corner) const {
  const VRKMathPoint& p = triangle[corner];
  const Vertex vertex = m_Vertices.Locate(GetKey(p));
  if (!vertex.grounds) return vertex.step;
  const double turn = GetTurnOfLongerSide(triangle, corner);
  const auto getDistance = [&](const Ground& ground) {
    // Angle from the triangle's side to the nearer end of the ground. The lower bound makes all
    // grounds that touch the side equally near, and then the height decides.
    const double beside = std::abs(std::remainder(ground.turn - turn, 2 * VRKPI)) - ground.halfWidth;
    return std::pair(std::max(beside, kSameTurn), std::abs(ground.height - p.z));
  };
  const Ground *foot = nullptr, *top = nullptr;
  for (const Ground& ground : *vertex.grounds) {
    if (ground.height <= p.z && (!foot || getDistance(ground) < getDistance(*foot))) foot = &ground;
    if (ground.height >= p.z && (!top || getDistance(ground) < getDistance(*top))) top = &ground;
  }
  if (!foot || !top) return {};
  const VRKMathVector2D step = GetStep(*foot);
  if (foot == top) return step;
  // The heights differ here: two grounds at the height of p would be candidates for both searches,
  // and the same one would win. With the foot at 2, the top at 10 and p at 4, the corner goes a
  // quarter of the way.
  return step + (p.z - foot->height) / (top->height - foot->height) * (GetStep(*top) - step);
}

void StepsFromWalls::AddGround(std::vector<Ground>& grounds, const Triangle& triangle, int corner) {
  const VRKMathPoint& p = triangle[corner];
  const double first = GetTurn(triangle[(corner + 1) % 3] - p),
               last = GetTurn(triangle[(corner + 2) % 3] - p),
               width = std::remainder(last - first, 2 * VRKPI);
  // The signed width puts the middle in the right place whichever way round the corners run.
  Ground whole{p.z, first + width / 2, std::abs(width) / 2};
  // In degrees, a new sector from 90 to 150 and a part from 0 to 90 have their middles at 120 and
  // 45. Seen from 120 they reach from -120 to 30, so the whole gets its middle at 75 and a half
  // width of 75.
  std::erase_if(grounds, [&](const Ground& part) {
    const double turn = std::remainder(part.turn - whole.turn, 2 * VRKPI);
    if (part.height != p.z || std::abs(turn) > whole.halfWidth + part.halfWidth + kSameTurn) return false;
    const double from = std::min(-whole.halfWidth, turn - part.halfWidth),
                 to = std::max(whole.halfWidth, turn + part.halfWidth);
    whole = {p.z, whole.turn + (from + to) / 2, (to - from) / 2};
    return true;
  });
  grounds.push_back(whole);
}

// Towards its middle, and a hair away from the walls on both sides: where a piece ends it shows half of the
// ground only, and its walls still stand in line with those of the next piece. Where the ground lies all
// round, as at the end of a wall that runs out, there is no step.
VRKMathVector2D StepsFromWalls::GetStep(const Ground& ground) const {
  if (ground.halfWidth > VRKPI - kSameTurn) return {};
  // A step of length L along the middle ends L * sin(halfWidth) from either wall. A half width of
  // 45 degrees takes 1.41 hairs; the bound of 0.1 keeps steps in narrow sectors to 10.
  const double length = m_Hair / std::max(std::sin(ground.halfWidth), 0.1);
  return {length * std::cos(ground.turn), length * std::sin(ground.turn)};
}

const StepsFromWalls::Ground* StepsFromWalls::FindGround(const VRKMathPoint& p) const {
  // Throws for an unknown place: p has to be a corner that the first pass entered.
  const std::vector<Ground>& grounds = m_Grounds.at({p.x, p.y});
  const auto found = std::ranges::find(grounds, p.z, &Ground::height);
  return found != grounds.end() ? &*found : nullptr;
}

StepsFromWalls::Vertex StepsFromWalls::MakeVertex(const VRKMathPoint& p) const {
  const std::vector<Ground>& grounds = m_Grounds.at({p.x, p.y});
  const Ground* const ground = FindGround(p);
  // A plain wall has one ground at its foot and one at its top. With more than two, or two at one
  // height, a single step cannot suit all triangles.
  const bool isShared = grounds.size() > 2 || std::ranges::count(grounds, p.z, &Ground::height) > 1;
  return {ground ? GetStep(*ground) : VRKMathVector2D{}, isShared ? &grounds : nullptr};
}

// Triangles without width also lie along a straight border whose points were rounded. There the ground
// ends, or goes on at the same height.
bool StepsFromWalls::IsWall(const Triangle& triangle) {
  std::array<double, 3> lengths;  // of its sides, seen from above
  for (int k = 0; k < 3; ++k) {
    const VRKMathVector side = triangle[(k + 1) % 3] - triangle[k];
    lengths[k] = std::hypot(side.x, side.y);
    // Two corners over one place, or a corner without ground at its height, decide it at once.
    if (lengths[k] == 0 || !FindGround(triangle[k])) return true;
  }
  const auto longest = std::ranges::max_element(lengths) - lengths.begin();
  const VRKMathPoint &a = triangle[longest], &b = triangle[(longest + 1) % 3],
                     &c = triangle[(longest + 2) % 3];
  const double length = lengths[longest], lengthToC = lengths[(longest + 2) % 3];
  const VRKMathPoint middle = Lerp(a, b, 0.5);
  const double x = m_Hair / length * (b.y - a.y), y = m_Hair / length * (a.x - b.x);
  const std::optional<double> right = FindHeight(middle.x + x, middle.y + y),
                              left = FindHeight(middle.x - x, middle.y - y);
  // Above the middle a triangle is at least half as high as at the corner across.
  const double height = std::abs(c.z - Lerp(a, b, lengthToC / length).z) / 2;
  // If c stands 6 above the longest side, the two sides of a wall differ by at least 3 at the
  // middle, those of level ground hardly at all; the limit of 1.5 lies between.
  return left && right && std::abs(*left - *right) > height / 2;
}

std::optional<double> StepsFromWalls::FindHeight(double x, double y) {
  // The trees are built at the first call and kept; the first mesh with a hit gives the height.
  if (m_Trees.empty())
    for (const auto& mesh : m_Meshes) m_Trees.emplace_back(*mesh);
  for (const VRKPolyTriangleTree& tree : m_Trees)
    if (const auto hits = tree.GetVerticalHits(x, y); !hits.empty()) return hits[0].point.z;
  return {};
}
