// Follows the water on a terrain: terrain_flows [TERRAIN.obj [OUT.ply [X Y]]]
// With a point it also tells how much ground drains there, or to the valley to which that point's water runs.
#include <VRKPolyBasinMergerOperator.h>
#include <VRKPolyFlatAreaTilter.h>
#include <VRKPolyLongestPathInBasinOper.h>
#include <VRKPolyWatershedBasinVolumeOpe.h>
#include <VRKPolyWatershedContributionsOperator.h>
#include <VRKPolyWatershedContributorExtender.h>
#include <VRKPolyWatershedFlowGraphOpe.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <iomanip>
#include <iostream>
#include <optional>
#include <sstream>
#include <stdexcept>

#include "mesh/mesh_copy.h"
#include "mesh_tools/triangle_tree.h"
#include "support/measures.h"
#include "support/ply_writer.h"
#include "support/program.h"
#include "support/terrains.h"

namespace {

using Data = VRKPolyWatershedSegmentationData_t;

// Turns a failed status into an exception whose text ends with what was sought. Only negative
// values are failures, so S_FALSE passes like S_OK.
void Check(HRESULT status, const char* what) {
  if (status < 0) throw std::runtime_error(std::string("cannot find ") + what);
}

// Starts at the second point, so an empty polyline and a single point both have length 0.
double GetLength(const std::vector<VRKMathPoint>& polyline) {
  double length = 0;
  for (std::size_t i = 1; i < polyline.size(); ++i) length += polyline[i].DistanceTo(polyline[i - 1]);
  return length;
}

// Filled up to its lowest saddle a basin holds water, unless that runs over the border of the terrain first.
bool HoldsWater(const VRKIPolyMesh& mesh, const Data::Cell_t& basin) {
  // Vertex 0 stands for no saddle: there is no level to fill up to.
  if (basin.m_SaddleVertex == 0) return false;
  const double level = mesh.GetVertexPosition(basin.m_SaddleVertex).z;
  // With the saddle at 12, a border vertex of the basin at 11 lets the water out first. One at
  // exactly 12 does not, as only lower ones count.
  return std::none_of(basin.m_Triangles.begin(), basin.m_Triangles.end(), [&](int t) {
    const std::array<int, 3> corners = mesh.GetTriangle(t);
    return std::any_of(corners.begin(), corners.end(), [&](int v) {
      return mesh.IsBoundaryVertex(v) && mesh.GetVertexPosition(v).z < level;
    });
  });
}

// Segments the terrain and writes a line for each of the ten largest basins at most. The longest
// paths are worked out for all basins before the list is cut.
void ReportBasins(std::ostream& report, const VRKIPolyMesh& terrain, const VRKTolerance& tolerance) {
  const auto watershed = VRKPolyWatershedSegmentationOperator::CreateInstance(terrain, tolerance);
  Data basins;
  Check(watershed->Run(basins), "the basins");
  // The vertex numbers in the basins belong to this mesh, so the heights and positions below are
  // taken from it and not from the terrain.
  const VRKPolyPtr<VRKIPolyMesh> mesh = watershed->GetMesh();
  std::vector<int> bottoms;
  for (const auto& [bottom, basin] : basins.m_Cells) bottoms.push_back(bottom);

  VRKPolyPtr<VRKIPolyMesh> tilted;
  const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*mesh, tolerance, basins, tilted);
  Check(drop->Init(), "the way of the water");
  // Given the basins to write to; m_LongestPath, reported below, is read only after this step.
  Check(VRKPolyLongestPathInBasinOper::CreateInstance(*mesh, tolerance, bottoms, *watershed, *drop, nullptr)
            ->Init(&basins),
        "the longest paths");

  const auto isLarger = [&](int a, int b) { return basins.m_Cells[a].m_Area2D > basins.m_Cells[b].m_Area2D; };
  // Largest plan area first; basins of equal area keep their order.
  std::stable_sort(bottoms.begin(), bottoms.end(), isLarger);
  bottoms.resize(std::min<std::size_t>(bottoms.size(), 10));
  const auto lake = VRKPolyWatershedBasinVolumeOpe::CreateInstance(basins, *mesh);
  for (const int bottom : bottoms) {
    const Data::Cell_t& basin = basins.m_Cells[bottom];
    const VRKMathPoint p = mesh->GetVertexPosition(bottom);
    report << "basin at " << p.x << " " << p.y << ": area " << basin.m_Area2D << " depth " << basin.m_Depth;
    if (HoldsWater(*mesh, basin)) {
      // A new body for each basin, so that the volume of one lake does not run into the next.
      support::Triangles body;
      Check(lake->ComputeBasinVolume(bottom, body, VRKPolyWatershedBasinVolumeOpe::kBody), "a lake");
      report << " volume " << support::EnclosedVolume(body);
    }
    report << " longest path " << GetLength(basin.m_LongestPath) << "\n";
  }
}

// All the ground that drains to a place, also through pits, of which measured ground is full: each spills
// over into the next, down to an outlet below the border.
class Catchments {
 public:
  // The steps build on each other: outlets are added to a copy of the terrain, the copy is
  // segmented, its pits are merged, and the ways through them are found from merger and watershed.
  // Any failure throws, so a finished object can be measured.
  Catchments(const VRKIPolyMesh& terrain, const VRKTolerance& tolerance)
      : m_Ground(VRKPolyMeshCopier::Copy(terrain)) {
    // Changes the mesh, which is why it works on the copy and comes before the segmentation.
    support::AddOutlets(*m_Ground);
    m_Watershed = VRKPolyWatershedSegmentationOperator::CreateInstance(*m_Ground, tolerance);
    Check(m_Watershed->Run(m_Basins), "the basins");
    const auto merger = VRKPolyBasinMergerOperator::CreateInstance(*m_Watershed->GetMesh(), m_Basins);
    Data merged;
    // No height difference within the terrain exceeds the diagonal of its box, so as a merge depth
    // this covers its deepest pit.
    Check(merger->MergeBasins(merged, terrain.GetBoundingBox().GetDiagonal()), "where pits spill over");
    // The bottoms are those left after merging, while the ways below are built with the basins
    // from before it.
    std::vector<int> bottoms;
    for (const auto& [bottom, basin] : merged.m_Cells) bottoms.push_back(bottom);
    m_Ways = VRKPolyWatershedPathExtender::CreateInstance(*merger, *m_Watershed, bottoms, m_Basins, tolerance,
                                                          nullptr);
    Check(m_Ways->Run(0), "the ways through pits");
    m_Drained = VRKPolyWatershedContributionsOperator::CreateInstanceForPolyline(*m_Ground, tolerance);
    Check(m_Drained->Init(), "the catchments");
  }

  // The ground that drains into a square round the place.
  double Measure(const VRKMathPoint& place, double halfWidth) const {
    std::vector<VRKMathPoint> square;
    // The ring is closed by repeating its first corner. Round (100, 50) with a half width of 2 it
    // runs (98, 48), (102, 48), (102, 52), (98, 52), (98, 48), all at the height of the place.
    for (const auto& [x, y] : {std::pair{-1, -1}, {1, -1}, {1, 1}, {-1, 1}, {-1, -1}})
      square.push_back(place + halfWidth * VRKMathVector{1.0 * x, 1.0 * y, 0});
    VRKPolyPtr<VRKIPolyMesh> own;
    Check(m_Drained->Run(square, own), "a catchment");
    // Starts as the ground that drains there directly; the extender then gets it to add what
    // arrives through pits. The area is taken from this mesh, not from own.
    VRKPolyPtr<VRKIPolyMesh> all = own;
    Check(VRKPolyWatershedContributorExtender::CreateInstance(m_Drained.get(), square, *m_Ways)
              ->Run(*own, 0, all, true),
          "a catchment");
    return support::PlanArea(*all);
  }

 private:
  // Declared first and so destroyed last, after the operators that were created on it.
  const VRKPolyPtr<VRKIPolyMesh> m_Ground;
  std::unique_ptr<VRKPolyWatershedSegmentationOperator> m_Watershed;
  Data m_Basins;
  std::unique_ptr<VRKPolyWatershedPathExtender> m_Ways;
  std::unique_ptr<VRKPolyWatershedContributionsOperator> m_Drained;
};

using ValleyEdge = VRKPolyWatershedFlowGraph::EdgeGraph::GraphEdge;

// The others lead on from the ends of valleys.
bool IsValley(const ValleyEdge& edge) {
  return edge.m_Flow > 0;
}

// The middle of the valley edge through which most water runs.
std::optional<VRKMathPoint> FindLargestValley(const VRKPolyWatershedFlowGraph& flows) {
  const auto& [nodes, edges] = flows.m_EdgeGraph;
  const ValleyEdge* largest = nullptr;
  // The strict comparison keeps the first of several edges with equal flow. Edges that only lead
  // on are left out, however much water they carry.
  for (const ValleyEdge& edge : edges)
    if (IsValley(edge) && (!largest || edge.m_CumulatedFlow > largest->m_CumulatedFlow)) largest = &edge;
  if (!largest) return std::nullopt;
  // Between nodes at (0, 0, 10) and (4, 2, 8) this is (2, 1, 9).
  return Lerp(nodes[largest->m_From].m_Point.m_Point, nodes[largest->m_To].m_Point.m_Point, 0.5);
}

// The place itself when it is as near as that to a valley; else where its water first runs along one, or
// comes to rest. None when the water leaves the terrain before.
std::optional<VRKMathPoint> FindValleyBelow(const VRKIPolyMesh& tilted, const VRKTolerance& tolerance,
                                            const VRKPolyWatershedFlowGraph& flows, double x, double y,
                                            double near) {
  using DropPath = VRKPolyDropPathOnTerrainOperator;
  // The first hit of the vertical line serves as the ground at x, y; without any hit there is
  // nothing to start from.
  const std::vector<VRKPolyTriangleTree::Hit> ground = VRKPolyTriangleTree(tilted).GetVerticalHits(x, y);
  if (ground.empty()) throw std::runtime_error("the point lies beside the terrain");
  const auto& [nodes, edges] = flows.m_EdgeGraph;
  const auto isNear = [&, &nodes = nodes](int node) {
    const VRKMathPoint& p = nodes[node].m_Point.m_Point;
    // The larger of the two offsets counts, which makes a square like the one Measure draws. With
    // near = 3, an offset of (2, -3) is near and one of (0, 3.1) is not.
    return std::max(std::abs(p.x - x), std::abs(p.y - y)) <= near;
  };
  // Nearness is judged by the two ends of an edge. When one is near enough, the place is returned
  // as it is and no path is followed.
  if (std::any_of(edges.begin(), edges.end(), [&](const ValleyEdge& edge) {
        return IsValley(edge) && (isNear(edge.m_From) || isNear(edge.m_To));
      }))
    return ground[0].point;

  const auto drop = DropPath::CreateInstance(tilted, tolerance);
  Check(drop->Init(), "the way of the water");
  std::vector<DropPath::PathElem_t> path;
  Check(drop->Run(ground[0].point, ground[0].triangle, DropPath::kDescending, path), "the way of the water");
  // The first step along an edge marks where the water reaches a valley; its start is the place
  // sought, and later steps do not matter.
  for (const DropPath::PathElem_t& step : path)
    if (step.m_Type == DropPath::PathElem_t::AlongEdge) return step.m_Start.m_Point;
  if (path.empty()) return std::nullopt;
  const auto& [end, position] = path.back().m_End;
  // Without such a step, the end counts only if the water stops on a vertex inside the terrain. An
  // end on the border, or on no vertex, gives no place.
  const bool isAtRest =
      position.m_Kind == DropPath::PointPos_t::OnVertex && !tilted.IsBoundaryVertex(position.m_Index);
  return isAtRest ? std::optional(end) : std::nullopt;
}

// Lets level ground down again that was tilted; vertices added there lie as high as their neighbours.
void RestoreHeights(const VRKIPolyMesh& terrain, VRKIPolyMesh& tilted) {
  VRKRawCollint neighbours;
  // The tilted mesh began as a copy with the same vertex numbers, so a number that the terrain
  // does not know belongs to a vertex added by the tilting.
  for (const int v : tilted.GetVertexIterator()) {
    VRKMathPoint p = tilted.GetVertexPosition(v);
    if (!terrain.IsValidVertex(v)) tilted.GetVertexNeighborsOfVertex(v, neighbours);
    // An added vertex takes the height of its first neighbour, which therefore has to be a vertex
    // of the terrain. Only z changes.
    p.z = terrain.GetVertexPosition(terrain.IsValidVertex(v) ? v : *neighbours.begin()).z;
    tilted.SetVertexPosition(v, p);
  }
}

// Ground from which little water comes is light, the most is dark blue.
void Write(const std::string& path, const VRKIPolyMesh& terrain, const VRKPolyWatershedFlowGraph& flows) {
  support::PlyColumns columns;
  columns.properties = {{"flow", {}}};
  // Stays valid because no further property is added.
  std::vector<double>& values = columns.properties[0].values;
  for (const int t : terrain.GetTriangleIterator())
    values.push_back(flows.m_TriangleNodes[t].m_CumulatedCoeff);
  // The iterators are dereferenced next, so the mesh needs at least one triangle.
  const auto [least, most] = std::minmax_element(values.begin(), values.end());
  // On a logarithmic scale small streams still show beside large ones: flows of 0, 9 and 99 get
  // the shares 0, 0.5 and 1. Adding 1 keeps a flow of 0 finite.
  const double low = std::log1p(*least), range = std::log1p(*most) - low;
  for (const double flow : values) {
    // When all flows are equal the range is 0; the share is then 0 and the ground light, instead
    // of a division by zero.
    const double share = range > 0 ? (std::log1p(flow) - low) / range : 0;
    // From (0.95, 0.92, 0.80) at share 0 to (0.05, 0.30, 0.65) at share 1.
    columns.colours.push_back({0.95 - 0.9 * share, 0.92 - 0.62 * share, 0.80 - 0.15 * share});
  }
  support::WritePly(path, terrain, {}, columns);
}

void Run(const support::Arguments& arguments) {
  const auto start = std::chrono::steady_clock::now();
  const VRKPolyPtr<VRKIPolyMesh> terrain = support::ReadTerrain(arguments.Get(0));
  const VRKTolerance tolerance = VRKPolyFlatAreaTilter::SuggestTolerance(*terrain);  // whatever its units
  std::ostringstream report;  // printed at the end: the operators write their times in between
  report << std::setprecision(12);
  ReportBasins(report, *terrain, tolerance);

  // The tilter works in place, so it gets a copy; the basins and the catchments are computed from
  // the terrain itself.
  const VRKPolyPtr<VRKIPolyMesh> tilted = VRKPolyMeshCopier::Copy(*terrain);
  Check(VRKPolyFlatAreaTilter::CreateInstance(*tilted, tolerance)->Run(), "slopes on level ground");
  std::shared_ptr<VRKPolyWatershedFlowGraph> flows;
  Check(VRKPolyWatershedFlowGraphOpe::CreateInstance(*tilted, tolerance)->Run(flows), "the flows");
  const Catchments catchments(*terrain, tolerance);
  // One and a half times the side of a square with the area of two average triangles. With 800
  // triangles over an area of 400 the side is 1 and near is 1.5. It serves both as the search
  // distance and as the half width of the measured square.
  const double near = 1.5 * std::sqrt(2 * support::PlanArea(*terrain) / terrain->GetNbTriangles());
  // Prints nothing when there is no place, as when the terrain has no valley or the water leaves
  // it.
  const auto reportCatchment = [&](const char* name, const std::optional<VRKMathPoint>& place) {
    if (place)
      report << name << ": " << catchments.Measure(*place, near) << " at " << place->x << " " << place->y
             << "\n";
  };
  reportCatchment("largest catchment", FindLargestValley(*flows));
  if (arguments.Has(2))
    reportCatchment("catchment below the point",
                    FindValleyBelow(*tilted, tolerance, *flows, arguments.GetNumber(2, "X", 0),
                                    arguments.GetNumber(3, "Y", 0), near));
  // Must follow the search below the point, which needs the slopes, and precede the writing, so
  // that the file shows the real heights.
  RestoreHeights(*terrain, *tilted);
  // The tilted mesh is written because the flows are stored by its triangle numbers.
  Write(arguments.Get(1, "terrain_flows.ply"), *tilted, *flows);
  const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
  std::cout << report.str() << "seconds: " << seconds.count() << "\n";
}

}  // namespace

int main(int argc, char** argv) {
  return support::RunProgram(argc, argv, "terrain_flows [TERRAIN.obj [OUT.ply [X Y]]]", 4, Run);
}
