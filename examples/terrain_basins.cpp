// Divides a terrain into basins: terrain_basins [TERRAIN.obj [OUT.ply [MERGE_DEPTH]]]
#include <VRKPolyBasinMergerOperator.h>
#include <VRKPolyFlatAreaTilter.h>
#include <VRKPolyWatershedSegmentationOperator.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <iomanip>
#include <iostream>
#include <string>

#include "support/ply_writer.h"
#include "support/program.h"
#include "support/terrains.h"

namespace {

using Data = VRKPolyWatershedSegmentationData_t;

// Prints how long each stage took when the next one begins.
class Clock {
 public:
  // Closes the stage before, so a caller needs End only after the last one.
  void Begin(const std::string& stage) {
    End();
    m_Stage = stage;
    m_Start = std::chrono::steady_clock::now();
  }
  void End() {
    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - m_Start;
    // An empty name means that no stage is running. The first Begin therefore prints nothing,
    // although m_Start holds no real start yet.
    if (!m_Stage.empty()) std::cout << m_Stage << ": " << seconds.count() << " s\n";
    m_Stage.clear();
  }

 private:
  std::string m_Stage;
  std::chrono::steady_clock::time_point m_Start;
};

// Neighbours get different colours: each basin the first one that its neighbours do not have.
std::map<int, int> ColourBasins(const Data& data) {
  std::map<int, int> colours;
  for (const auto& [id, cell] : data.m_Cells) {
    // Holds the colours of neighbours already visited. Those without a colour yet are passed over;
    // they will see this basin's colour when their turn comes. The basin itself has none so far
    // and cannot block its own choice.
    std::vector<int> taken;
    for (const int i : cell.m_Frontiers)
      for (const int neighbour : data.m_Frontiers[i].m_BasinCells)
        if (const auto found = colours.find(neighbour); found != colours.end())
          taken.push_back(found->second);
    // The smallest number not taken: with 0, 1 and 3 around it, the basin gets 2.
    int colour = 0;
    while (std::find(taken.begin(), taken.end(), colour) != taken.end()) ++colour;
    colours[id] = colour;
  }
  return colours;
}

void Write(const std::string& path, const VRKIPolyMesh& mesh, const Data& data) {
  const std::map<int, int> colours = ColourBasins(data);
  support::PlyColumns columns;
  columns.properties = {{"basin", {}}};
  for (const int t : mesh.GetTriangleIterator()) {
    // Basins are looked up by the triangle number itself, while the rows of the columns are
    // appended in the order of the iterator.
    const int basin = data.m_TriangleBasins[t];
    // at() throws when a triangle names a basin that has no cell, rather than inventing a colour.
    columns.colours.push_back(support::GetDistinctColour(colours.at(basin)));
    columns.properties[0].values.push_back(basin);
  }
  support::WritePly(path, mesh, {}, columns);
}

void Run(const support::Arguments& arguments) {
  // Read before the terrain, so that a bad number is reported before any long work.
  const double mergeDepth = arguments.GetNumber(2, "MERGE_DEPTH", 0);
  Clock clock;
  clock.Begin("read");
  const VRKPolyPtr<VRKIPolyMesh> terrain = support::ReadTerrain(arguments.Get(0));

  clock.Begin("segmentation");
  const auto watershed = VRKPolyWatershedSegmentationOperator::CreateInstance(
      *terrain, VRKPolyFlatAreaTilter::SuggestTolerance(*terrain));  // whatever its units
  Data basins;
  if (watershed->Run(basins) < 0) throw std::runtime_error("the terrain cannot be segmented");
  // From here on the operator's mesh is used instead of the terrain, as the triangle and vertex
  // numbers in the basins refer to it.
  const VRKPolyPtr<VRKIPolyMesh> mesh = watershed->GetMesh();

  // Merging depends on the argument being given, not on its value: a MERGE_DEPTH of 0 still runs
  // this step.
  if (arguments.Has(2)) {
    clock.Begin("merging");
    // The merger reads basins while it fills the result, so that needs a place of its own and is
    // moved over afterwards.
    Data merged;
    VRKPolyBasinMergerOperator::CreateInstance(*mesh, basins)->MergeBasins(merged, mergeDepth);
    basins = std::move(merged);
  }
  clock.Begin("write");
  Write(arguments.Get(1, "terrain_basins.ply"), *mesh, basins);
  clock.End();

  // Counted after a merge, so only the edges of the frontiers that are left add to the sum.
  std::size_t nbEdges = 0;
  for (const Data::Frontier_t& frontier : basins.m_Frontiers) nbEdges += frontier.m_ChainEdges.size();
  double area = 0, largest = 0;
  for (const auto& [bottom, basin] : basins.m_Cells) {
    area += basin.m_Area2D;
    largest = std::max(largest, basin.m_Area2D);
  }
  // The higher precision is set only now; the stage times above were printed with the default one.
  std::cout << std::setprecision(12) << "basins: " << basins.m_Cells.size()
            << "\nwatershed edges: " << nbEdges << "\nplan area: " << area << "\nlargest basin: " << largest
            << "\n";
}

}  // namespace

int main(int argc, char** argv) {
  return support::RunProgram(argc, argv, "terrain_basins [TERRAIN.obj [OUT.ply [MERGE_DEPTH]]]", 3, Run);
}
