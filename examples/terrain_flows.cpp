// Follows the water on a terrain: terrain_flows [TERRAIN.obj [OUT.ply [X Y]]]
// With a point it also tells how much ground drains into the valley to which that point's water runs.
#include <VRKPolyFlatAreaTilter.h>
#include <VRKPolyLongestPathInBasinOper.h>
#include <VRKPolyWatershedBasinVolumeOpe.h>
#include <VRKPolyWatershedContributionsOperator.h>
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

void Check(HRESULT status, const char* what) {
  if (status < 0) throw std::runtime_error(std::string("cannot find ") + what);
}

double GetLength(const std::vector<VRKMathPoint>& polyline) {
  double length = 0;
  for (std::size_t i = 1; i < polyline.size(); ++i) length += polyline[i].DistanceTo(polyline[i - 1]);
  return length;
}

// Filled up to its lowest saddle a basin holds water, unless that runs over the border of the terrain first.
bool HoldsWater(const VRKIPolyMesh& mesh, const Data::Cell_t& basin) {
  if (basin.m_SaddleVertex == 0) return false;
  const double level = mesh.GetVertexPosition(basin.m_SaddleVertex).z;
  return std::none_of(basin.m_Triangles.begin(), basin.m_Triangles.end(), [&](int t) {
    const std::array<int, 3> corners = mesh.GetTriangle(t);
    return std::any_of(corners.begin(), corners.end(), [&](int v) {
      return mesh.IsBoundaryVertex(v) && mesh.GetVertexPosition(v).z < level;
    });
  });
}

void ReportBasins(std::ostream& report, const VRKIPolyMesh& terrain, const VRKTolerance& tolerance) {
  const auto watershed = VRKPolyWatershedSegmentationOperator::CreateInstance(terrain, tolerance);
  Data basins;
  Check(watershed->Run(basins), "the basins");
  const VRKPolyPtr<VRKIPolyMesh> mesh = watershed->GetMesh();
  std::vector<int> bottoms;
  for (const auto& [bottom, basin] : basins.m_Cells) bottoms.push_back(bottom);

  VRKPolyPtr<VRKIPolyMesh> tilted;
  const auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*mesh, tolerance, basins, tilted);
  Check(drop->Init(), "the way of the water");
  Check(VRKPolyLongestPathInBasinOper::CreateInstance(*mesh, tolerance, bottoms, *watershed, *drop, nullptr)
            ->Init(&basins),
        "the longest paths");

  const auto isLarger = [&](int a, int b) { return basins.m_Cells[a].m_Area2D > basins.m_Cells[b].m_Area2D; };
  std::stable_sort(bottoms.begin(), bottoms.end(), isLarger);
  bottoms.resize(std::min<std::size_t>(bottoms.size(), 10));
  const auto lake = VRKPolyWatershedBasinVolumeOpe::CreateInstance(basins, *mesh);
  for (const int bottom : bottoms) {
    const Data::Cell_t& basin = basins.m_Cells[bottom];
    const VRKMathPoint p = mesh->GetVertexPosition(bottom);
    report << "basin at " << p.x << " " << p.y << ": area " << basin.m_Area2D << " depth " << basin.m_Depth;
    if (HoldsWater(*mesh, basin)) {
      support::Triangles body;
      Check(lake->ComputeBasinVolume(bottom, body, VRKPolyWatershedBasinVolumeOpe::kBody), "a lake");
      report << " volume " << support::EnclosedVolume(body);
    }
    report << " longest path " << GetLength(basin.m_LongestPath) << "\n";
  }
}

// A place that ground drains to, and a triangle that holds it.
struct Outlet {
  VRKMathPoint point;
  int triangle;
};

// The valley edge through which most water runs.
std::optional<Outlet> FindLargestOutlet(const VRKIPolyMesh& tilted, const VRKPolyWatershedFlowGraph& flows) {
  const auto& [nodes, edges] = flows.m_EdgeGraph;
  const VRKPolyWatershedFlowGraph::EdgeGraph::GraphEdge* largest = nullptr;
  for (const auto& edge : edges)  // the others lead on from the ends of valleys
    if (edge.m_Flow > 0 && (!largest || edge.m_CumulatedFlow > largest->m_CumulatedFlow)) largest = &edge;
  if (!largest) return std::nullopt;
  const auto &from = nodes[largest->m_From].m_Point, &to = nodes[largest->m_To].m_Point;
  return Outlet{Lerp(from.m_Point, to.m_Point, 0.5),
                tilted.GetEdgeTrianglePair(from.m_Pos.m_Index, to.m_Pos.m_Index)[0]};
}

// Where the water of any place first runs along a valley; none when it leaves the terrain before.
std::optional<Outlet> FindOutletBelow(const VRKIPolyMesh& tilted, const VRKTolerance& tolerance, double x,
                                      double y) {
  using DropPath = VRKPolyDropPathOnTerrainOperator;
  const std::vector<VRKPolyTriangleTree::Hit> ground = VRKPolyTriangleTree(tilted).GetVerticalHits(x, y);
  if (ground.empty()) throw std::runtime_error("the point lies beside the terrain");
  const auto drop = DropPath::CreateInstance(tilted, tolerance);
  Check(drop->Init(), "the way of the water");
  std::vector<DropPath::PathElem_t> path;
  Check(drop->Run(ground[0].point, ground[0].triangle, DropPath::kDescending, path), "the way of the water");
  for (const DropPath::PathElem_t& step : path)
    if (step.m_Type == DropPath::PathElem_t::AlongEdge)  // it ends at a vertex
      return Outlet{step.m_End.m_Point, tilted.GetFacetNeighborsOfVertex(step.m_End.m_Pos.m_Index)[0]};
  return std::nullopt;
}

// On a terrain without level ground.
void ReportCatchment(std::ostream& report, const char* name, const VRKIPolyMesh& tilted,
                     const VRKTolerance& tolerance, const std::optional<Outlet>& outlet) {
  if (!outlet) return;
  const auto contributions = VRKPolyWatershedContributionsOperator::CreateInstance(tilted, tolerance);
  Check(contributions->Init(), "the watershed lines");
  VRKPolyPtr<VRKIPolyMesh> catchment;
  VRKPolyWatershedContributionsOperator::ContributionPaths_t paths;
  Check(contributions->Run(outlet->point, outlet->triangle, catchment, paths), name);
  report << name << ": " << support::PlanArea(*catchment) << " at " << outlet->point.x << " "
         << outlet->point.y << "\n";
}

// Lets level ground down again that was tilted; vertices added there lie as high as their neighbours.
void RestoreHeights(const VRKIPolyMesh& terrain, VRKIPolyMesh& tilted) {
  VRKRawCollint neighbours;
  for (const int v : tilted.GetVertexIterator()) {
    VRKMathPoint p = tilted.GetVertexPosition(v);
    if (!terrain.IsValidVertex(v)) tilted.GetVertexNeighborsOfVertex(v, neighbours);
    p.z = terrain.GetVertexPosition(terrain.IsValidVertex(v) ? v : *neighbours.begin()).z;
    tilted.SetVertexPosition(v, p);
  }
}

// Ground from which little water comes is light, the most is dark blue.
void Write(const std::string& path, const VRKIPolyMesh& terrain, const VRKPolyWatershedFlowGraph& flows) {
  support::PlyColumns columns;
  columns.properties = {{"flow", {}}};
  std::vector<double>& values = columns.properties[0].values;
  for (const int t : terrain.GetTriangleIterator())
    values.push_back(flows.m_TriangleNodes[t].m_CumulatedCoeff);
  const auto [least, most] = std::minmax_element(values.begin(), values.end());
  const double low = std::log1p(*least), range = std::log1p(*most) - low;
  for (const double flow : values) {
    const double share = range > 0 ? (std::log1p(flow) - low) / range : 0;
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

  const VRKPolyPtr<VRKIPolyMesh> tilted = VRKPolyMeshCopier::Copy(*terrain);
  Check(VRKPolyFlatAreaTilter::CreateInstance(*tilted, tolerance)->Run(), "slopes on level ground");
  std::shared_ptr<VRKPolyWatershedFlowGraph> flows;
  Check(VRKPolyWatershedFlowGraphOpe::CreateInstance(*tilted, tolerance)->Run(flows), "the flows");
  ReportCatchment(report, "largest catchment", *tilted, tolerance, FindLargestOutlet(*tilted, *flows));
  if (arguments.Has(2))
    ReportCatchment(
        report, "catchment below the point", *tilted, tolerance,
        FindOutletBelow(*tilted, tolerance, arguments.GetNumber(2, "X", 0), arguments.GetNumber(3, "Y", 0)));
  RestoreHeights(*terrain, *tilted);
  Write(arguments.Get(1, "terrain_flows.ply"), *tilted, *flows);
  const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
  std::cout << report.str() << "seconds: " << seconds.count() << "\n";
}

}  // namespace

int main(int argc, char** argv) {
  return support::RunProgram(argc, argv, "terrain_flows [TERRAIN.obj [OUT.ply [X Y]]]", 4, Run);
}
