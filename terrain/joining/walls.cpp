#include "joining/walls.h"

#include <algorithm>
#include <cmath>

#include "joining/upright_triangle.h"

using Kind = TerrainPiece::Kind;

TerrainWalls::TerrainWalls(const std::vector<TerrainPiece>& pieces, const CommonPlaces& places,
                           const CommonLines& lines, const JoiningLimits& limits, TerrainFaces& faces)
    : m_IsAtWall(static_cast<std::size_t>(places.GetCount())) {
  for (int number = 0; const auto& [mesh, kinds] : pieces) {
    for (const int t : mesh.GetTriangleIterator()) {
      if (kinds[t] != Kind::Wall) continue;
      std::array<VRKMathPoint, 3> corners = mesh.GetTrianglePositions(t);
      std::array<int, 3> atPlaces = mesh.GetTriangle(t);
      for (int k = 0; k < 3; ++k) {
        atPlaces[k] = places.Get(number, atPlaces[k]);
        corners[k] = {places[atPlaces[k]].x, places[atPlaces[k]].y, corners[k].z};
      }
      AddTriangle(corners, atPlaces, places, lines);
    }
    ++number;
  }
  if (m_Lines.empty()) return;
  FindLevels(faces, limits);
  for (TerrainFaces::Point& point : faces.points)
    if (point.place >= 0 && m_IsAtWall[point.place]) point.z = GetLevel(point.place, point.z);
  AddSurfaces(faces);
  MakeTriangles();
}

// Cut from place to place along its line.
void TerrainWalls::AddTriangle(const std::array<VRKMathPoint, 3>& corners, const std::array<int, 3>& atPlaces,
                               const CommonPlaces& places, const CommonLines& lines) {
  const UprightTriangle triangle(corners);
  const int k = triangle.GetFirstCorner();
  std::vector<int> along{atPlaces[k]};
  for (const int next : {atPlaces[(k + 2) % 3], atPlaces[(k + 1) % 3]}) {
    if (next == along.back()) continue;
    const std::vector<int> between = lines.GetBetween(along.back(), next);
    along.insert(along.end(), between.begin(), between.end());
    along.push_back(next);
  }
  const auto getHeights = [&](int place) {
    return triangle.GetHeights(triangle.GetPlace({places[place].x, places[place].y, 0}));
  };
  for (std::size_t i = 1; i < along.size(); ++i) {
    Line& line = GetLine(along[i - 1], along[i]);
    const bool isBackwards = along[i - 1] > along[i];
    line.wall[isBackwards].Add(getHeights(along[i - 1]));
    line.wall[!isBackwards].Add(getHeights(along[i]));
    m_IsAtWall[along[i - 1]] = m_IsAtWall[along[i]] = 1;
  }
}

TerrainWalls::Line& TerrainWalls::GetLine(int from, int to) {
  const std::array<int, 2> ends{std::min(from, to), std::max(from, to)};
  if (const int number = m_LineNumbers.Locate(ends)) return m_Lines[number - 1];
  m_LineNumbers.Insert(ends, static_cast<int>(m_Lines.size()) + 1);
  return m_Lines.emplace_back();
}

// Like points of the plan: within the step, but at most a tenth of the wall, unless all of it is lower than
// that step.
void TerrainWalls::FindLevels(const TerrainFaces& faces, const JoiningLimits& limits) {
  constexpr double kShareOfWall = 0.1;
  std::vector<char> isUsed(faces.points.size());
  for (const TerrainFaces::Face& face : faces.faces)
    if (!face.isSeam)
      for (const int point : faces.GetCorners(face)) isUsed[point] = 1;
  for (int i = 0; i < static_cast<int>(faces.points.size()); ++i)
    if (const auto& [place, z] = faces.points[i]; isUsed[i] && m_IsAtWall[place])
      m_Levels.push_back({place, z, i});
  std::ranges::sort(m_Levels, {}, [](const Level& l) { return std::tuple(l.place, l.height, l.point); });
  auto last = m_Levels.begin();  // of those that are joined
  for (auto first = m_Levels.begin(); first != m_Levels.end();) {
    const auto end =
        std::find_if(first, m_Levels.end(), [&](const Level& l) { return l.place != first->place; });
    const double height = std::prev(end)->height - first->height;
    const double step = limits.isInDegrees     ? 0
                        : height < limits.step ? limits.step
                                               : std::min(limits.step, kShareOfWall * height);
    for (auto next = first; first != end; first = next) {
      while (next != end && next->height <= first->height + step) ++next;
      const double high = std::prev(next)->height;
      *last =
          *std::min_element(first, next, [](const Level& a, const Level& b) { return a.point < b.point; });
      last++->range = {first->height - step / 2, high + step / 2};  // also for what has no point there
    }
  }
  m_Levels.erase(last, m_Levels.end());
}

double TerrainWalls::GetLevel(int place, double z) const {
  const auto found = std::ranges::partition_point(
      m_Levels, [&](const Level& l) { return std::pair(l.place, l.range.high) < std::pair(place, z); });
  return found != m_Levels.end() && found->place == place && found->range.low <= z ? found->height : z;
}

void TerrainWalls::AddSurfaces(const TerrainFaces& faces) {
  for (const TerrainFaces::Face& face : faces.faces) {
    if (face.isSeam) continue;
    faces.ForEachSide(face, [&](int from, int to) {
      const TerrainFaces::Point &a = faces.points[from], &b = faces.points[to];
      if (!m_IsAtWall[a.place] || !m_IsAtWall[b.place]) return;
      const bool isBackwards = a.place > b.place;
      const int number = m_LineNumbers.Locate({std::min(a.place, b.place), std::max(a.place, b.place)});
      if (number == 0) return;
      Line& line = m_Lines[number - 1];
      line.surfaces[isBackwards].Add(a.z);
      line.surfaces[!isBackwards].Add(b.z);
      (isBackwards ? line.hasRight : line.hasLeft) = true;
    });
  }
}

TerrainWalls::Ends TerrainWalls::GetHeights(const std::array<int, 2>& ends, const Line& line) const {
  if (line.hasLeft && line.hasRight) return line.surfaces;
  Ends heights;
  for (int end = 0; end < 2; ++end)
    heights[end] = {GetLevel(ends[end], line.wall[end].low), GetLevel(ends[end], line.wall[end].high)};
  return heights;
}

// On an upright side, walls beside this one may have corners at heights of their own.
void TerrainWalls::MakeTriangles() {
  using Corner = std::pair<int, double>;  // place, height
  std::vector<std::pair<std::array<int, 2>, Ends>> walls;
  std::vector<Corner> corners;
  for (const Level& level : m_Levels) corners.emplace_back(level.place, level.height);
  for (const auto& [ends, number] : m_LineNumbers) {
    const Ends heights = GetHeights(ends, m_Lines[number - 1]);
    if (!heights[0].IsWall() && !heights[1].IsWall()) continue;
    walls.emplace_back(ends, heights);
    for (int end = 0; end < 2; ++end)
      for (const double z : {heights[end].low, heights[end].high}) corners.emplace_back(ends[end], z);
  }
  std::ranges::sort(corners);
  corners.erase(std::unique(corners.begin(), corners.end()), corners.end());
  for (const auto& [ends, heights] : walls) {
    std::array<std::vector<Corner>::const_iterator, 2> at;
    for (int end = 0; end < 2; ++end)
      at[end] = std::ranges::lower_bound(corners, Corner(ends[end], heights[end].low));
    while (at[0]->second < heights[0].high || at[1]->second < heights[1].high) {
      const int end = at[1]->second >= heights[1].high ||
                              (at[0]->second < heights[0].high && at[0]->second <= at[1]->second)
                          ? 0
                          : 1;
      const auto getPoint = [](const Corner& corner) {
        return TerrainFaces::Point{corner.first, corner.second};
      };
      const Triangle triangle{getPoint(*at[0]), getPoint(*at[1]), getPoint(*std::next(at[end]))};
      m_Triangles.push_back(triangle);
      ++at[end];
    }
  }
}
