#include "growth_on_scans/strip_start.h"

#include "growth/region_tools.h"
#include "growth/triangle_shape.h"
#include "growth/tube_points.h"
#include "growth_on_scans/rings.h"
#include "system/output.h"

namespace {

constexpr int kNbRings = 100;

// Rings round a triangle up to a deactivated one, and those round the triangles beside them that reach one as
// well. Empty when there is none within the rings.
VRKRawCollint BuildSeedDisk(ExpansionRun& run, int start) {
  const Rings rings = GetRingsAroundTriangle(run, start, kNbRings);
  if (!rings.touchesDeactivated) return {};
  OrderedNumbers disk(rings.triangles);
  const double meanSize = GetMeanSize(run, rings.triangles);
  for (const int t : GetFront(run, disk)) {
    if (run.IsDeactivated(t) || disk.Contains(t) || Judge(run, disk, t, meanSize) != Beside::GoesOn) continue;
    const Rings more = GetRingsAroundTriangle(run, t, rings.count);
    if (more.touchesDeactivated) disk.Add(more.triangles);
  }
  return disk.GetNumbers();
}

VRKRawCollint GetLongest(std::span<const BorderLoop> loops) {
  VRKRawCollint longest;
  for (const BorderLoop& loop : loops)
    if (loop.vertices.Size() > longest.Size()) longest = loop.vertices;
  return longest;
}

// The outer border. A ragged one touches itself and falls into several loops: the disk then takes in what
// lies round the vertices of the longest.
VRKRawCollint CloseBorder(const ExpansionRun& run, OrderedNumbers& disk) {
  const std::vector<BorderLoop> loops = GetBorderLoops(run._Mesh, disk.GetNumbers());
  if (loops.size() < 2) return GetLongest(loops);
  for (const int vertex : GetLongest(loops))
    for (const int t : run._Mesh.GetFacetNeighborsOfVertex(vertex))
      if (!run.IsDeactivated(t)) disk.Add(t);
  return GetLongest(GetBorderLoops(run._Mesh, disk.GetNumbers()));
}

enum Side { AtMeshBorder, Deactivated, Free };
struct BorderPart {
  Side side;
  int nbVertices;
};

// What lies beyond a closed border, in turn.
std::vector<BorderPart> DivideBorder(const ExpansionRun& run, const VRKRawCollint& border) {
  std::vector<BorderPart> parts;
  for (int i = 1; i < border.Size(); ++i) {
    const auto [a, b] = run._Mesh.GetEdgeTrianglePair(border[i], border[i + 1]);
    const Side side = a == 0 || b == 0                               ? AtMeshBorder
                      : run.IsDeactivated(a) || run.IsDeactivated(b) ? Deactivated
                                                                     : Free;
    if (parts.empty() || parts.back().side != side) parts.push_back({side, 1});
    ++parts.back().nbVertices;
  }
  // The first part may be the end of the last one.
  if (parts.size() > 1 && parts.front().side == parts.back().side) {
    parts.front().nbVertices += parts.back().nbVertices - 1;
    parts.pop_back();
  }
  return parts;
}

// Whether the border passes free sides and deactivated ones in turn, twice, and opposite ones are about as
// long. Else says why not.
bool IsInStrip(std::vector<BorderPart> parts) {
  const auto refuse = [](int why) {
    VRKHVMOutput::GetOut() << "  ------------------ Cas " << why
                           << " : On n'a pas trouve de triangles desactives !!!!!!!!!! \n";
    return false;
  };
  if (std::none_of(parts.begin(), parts.end(), [](const auto& part) { return part.side == Deactivated; }))
    return refuse(2);
  // From the last free part on that follows a deactivated one.
  std::size_t start = parts.size();
  for (std::size_t i = 0; i < parts.size(); ++i)
    if (parts[i].side == Free && parts[(i + parts.size() - 1) % parts.size()].side == Deactivated) start = i;
  if (parts.size() < 4 || start == parts.size()) return refuse(3);
  std::rotate(parts.begin(), parts.begin() + static_cast<std::ptrdiff_t>(start), parts.end());
  const auto areAlike = [&](int i, int j) {
    const auto [shorter, longer] = std::minmax(parts[i].nbVertices, parts[j].nbVertices);
    return longer < 3 * shorter;
  };
  const bool alternates =
      parts[1].side == Deactivated && parts[2].side == Free && parts[3].side == Deactivated;
  return (alternates && areAlike(0, 2) && areAlike(1, 3)) || refuse(4);
}

// Goes on along the strip, disk by disk.
class Strip {
 public:
  Strip(ExpansionRun& run, const VRKRawCollint& disk)
      : m_Run(run), m_Region(disk), m_Closed(disk), m_MeanSize(GetMeanSize(run, disk)) {}

  const OrderedNumbers& GetRegion() const { return m_Region; }

  // The two zones beside the first disk, the larger one first; one of them may be empty.
  std::array<VRKRawCollint, 2> FindSides() {
    VRKRawCollint outside = GrowAcross(m_Region.GetNumbers());
    m_Region.Add(outside);
    std::array<VRKRawCollint, 2> sides;
    for (VRKRawCollint& side : sides) {
      if (outside.Size() == 0) break;
      side = ChoosePiece(m_Run._Mesh, outside);
      outside.Remove(side);
    }
    m_Closed.Add(m_Region.GetNumbers());
    return sides;
  }

  // The points in the middle of each piece, from the disk outwards.
  std::vector<VRKMathPoint> Follow(VRKRawCollint piece) {
    constexpr double kLargestTurn = 10;  // degrees from one piece to the next
    std::vector<VRKMathPoint> middles;
    VRKMathVector normal = GetMeanNormal(m_Run, piece);
    while (piece.Size() > 0) {
      middles.push_back(ProjectCentroidOnTriangles(m_Run._Mesh, piece).point);
      piece = Without(GrowAcross(piece), m_Region);
      const VRKMathVector next = GetMeanNormal(m_Run, piece);
      if (piece.Size() == 0 || normal.AngleTo(next) > kLargestTurn) break;
      normal = next;
      m_Region.Add(piece);
      m_Closed.Add(piece);
    }
    return middles;
  }

 private:
  // Disks round the triangles beside a piece.
  VRKRawCollint GrowAcross(const VRKRawCollint& piece) {
    OrderedNumbers found;
    for (const int t : GetFront(m_Run, OrderedNumbers(piece))) {
      if (m_Run.IsDeactivated(t) || m_Region.Contains(t) || m_Closed.Contains(t) || found.Contains(t))
        continue;
      const Beside verdict = Judge(m_Run, m_Region, t, m_MeanSize);
      const VRKRawCollint disk = verdict == Beside::GoesOn ? BuildSeedDisk(m_Run, t) : VRKRawCollint();
      if (disk.Size() == 0 && verdict != Beside::TurnsAway) m_Closed.Add(t);
      for (const int u : disk)
        if (!m_Region.Contains(u)) found.Add(u);
    }
    return found.GetNumbers();
  }

  ExpansionRun& m_Run;
  OrderedNumbers m_Region, m_Closed;  // closed: begin no disk any more
  double m_MeanSize;
};

bool HasLivingDeactivated(const ExpansionRun& run) {
  if (!run._Settings.deactivatedTriangles) return false;
  return std::any_of(run._Settings.deactivatedTriangles->begin(), run._Settings.deactivatedTriangles->end(),
                     [&](const auto& entry) { return run._Mesh.IsValidTriangle(entry.first); });
}

}  // namespace

std::optional<RecognitionStart> PropagateInActiveCase(const ExpansionRun& given) {
  if (!HasLivingDeactivated(given)) return std::nullopt;
  ExpansionRun run(given._Mesh, given._Type, given._SeedTriangle, given._Settings);
  run._NormalRule = NormalRule::OfTriangles;
  OrderedNumbers seedDisk(BuildSeedDisk(run, run._SeedTriangle));
  if (seedDisk.IsEmpty() || !IsInStrip(DivideBorder(run, CloseBorder(run, seedDisk)))) return std::nullopt;
  const VRKRawCollint disk = seedDisk.GetNumbers();
  Strip strip(run, disk);
  const std::array<VRKRawCollint, 2> sides = strip.FindSides();
  if (sides[0].Size() == 0 || sides[1].Size() == 0) return std::nullopt;
  const std::vector<VRKMathPoint> beyond = strip.Follow(sides[1]);
  VRKHVMOutput::GetOut() << "\n";
  std::vector<VRKMathPoint> points = strip.Follow(sides[0]);
  std::reverse(points.begin(), points.end());
  points.push_back(ProjectCentroidOnTriangles(run._Mesh, disk).point);
  points.insert(points.end(), beyond.begin(), beyond.end());
  constexpr int kFewestPoints = 25;
  RecognitionStart start{{strip.GetRegion(), {}}};
  if (run._Type == VRKPolyGeometricForm::Torus)
    start.tube.points = SortTubePoints(std::move(points), kFewestPoints);
  return start;
}
