#include "joining/steps_from_walls.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double kSameTurn = 1e-6;

double GetTurn(const VRKMathVector2D& v) {
  return std::atan2(v.y, v.x);
}

}  // namespace

StepsFromWalls::StepsFromWalls(const TerrainFaces& faces, const std::vector<TerrainWall>& walls,
                               const CommonPlaces& places, const JoiningLimits& limits)
    : m_Hair(limits.hair) {
  if (walls.empty()) return;
  m_Numbers.assign(static_cast<std::size_t>(places.GetCount()), -1);
  for (const TerrainWall& wall : walls) {
    if (!wall.HasHeight()) continue;
    for (const auto& [place, z] : wall.from)
      if (m_Numbers[place] < 0) {
        m_Numbers[place] = static_cast<int>(m_Surfaces.size());
        m_Surfaces.emplace_back();
      }
  }
  AddSurfaces(faces, places);
}

void StepsFromWalls::AddSurfaces(const TerrainFaces& faces, const CommonPlaces& places) {
  for (const TerrainFaces::Face& face : faces.faces) {
    const std::span<const int> corners = faces.GetCorners(face);
    const auto getPosition = [&](std::size_t corner) {
      return places[faces.points[corners[corner % corners.size()]].place].position;
    };
    for (std::size_t i = 0; i < corners.size(); ++i) {
      const auto& [place, z] = faces.points[corners[i]];
      if (!IsAtWall(place)) continue;
      const VRKMathPoint2D p = getPosition(i);
      double first = GetTurn(getPosition(i + 1) - p), last = GetTurn(getPosition(i + corners.size() - 1) - p);
      if (face.isClockwise) std::swap(first, last);
      AddSurface(m_Surfaces[m_Numbers[place]], z, first, last);
    }
  }
}

void StepsFromWalls::AddSurface(std::vector<Surface>& surfaces, double height, double first, double last) {
  double width = std::remainder(last - first, 2 * VRKPI);
  if (width < -VRKPI / 2) width += 2 * VRKPI;  // where a side was divided it may bend inwards
  Surface whole{height, first + width / 2, std::abs(width) / 2};
  std::erase_if(surfaces, [&](const Surface& part) {
    const double turn = std::remainder(part.turn - whole.turn, 2 * VRKPI);
    if (part.height != height || std::abs(turn) > whole.halfWidth + part.halfWidth + kSameTurn) return false;
    const double from = std::min(-whole.halfWidth, turn - part.halfWidth),
                 to = std::max(whole.halfWidth, turn + part.halfWidth);
    whole = {height, whole.turn + (from + to) / 2, (to - from) / 2};
    return true;
  });
  surfaces.push_back(whole);
}

VRKMathVector2D StepsFromWalls::Get(const TerrainFaces::Point& corner,
                                    const VRKMathVector2D& direction) const {
  const std::vector<Surface>& surfaces = m_Surfaces[m_Numbers[corner.place]];
  const auto isAsHigh = [&](const Surface& surface) { return surface.height == corner.z; };
  const auto found = std::ranges::find_if(surfaces, isAsHigh);
  if (found == surfaces.end()) return {};
  if (std::none_of(std::next(found), surfaces.end(), isAsHigh)) return GetStep(*found);
  const double turn = GetTurn(direction);
  const auto getDistance = [&](const Surface& surface) {  // in radians
    if (!isAsHigh(surface)) return VRKMathInfinite;
    return std::abs(std::remainder(surface.turn - turn, 2 * VRKPI)) - surface.halfWidth;
  };
  return GetStep(*std::ranges::min_element(surfaces, {}, getDistance));
}

// Towards its middle, and a hair away from the walls on both sides: where a piece ends it shows half of the
// ground only, and its walls still stand in line with those of the next piece. Where the ground lies all
// round, as at the end of a wall that runs out, there is no step.
VRKMathVector2D StepsFromWalls::GetStep(const Surface& surface) const {
  if (surface.halfWidth > VRKPI - kSameTurn) return {};
  const double length = m_Hair / std::max(std::sin(surface.halfWidth), 0.1);
  return {length * std::cos(surface.turn), length * std::sin(surface.turn)};
}
