#include "fillet_sections/section_chain.h"

#include <algorithm>
#include <numeric>

#include "fillet_sections/point_chain.h"
#include "fillet_sections/radius_filter.h"
#include "mesh_tools/facet_sets.h"
#include "system/output.h"

namespace {

// Sections that take no part: leaning ones, those of fewer than two points and, on an open fillet, those
// whose centres lie on the side of the surface where the fewer centres are.
std::vector<char> FindExcluded(const VRKIPolyMesh& mesh, const VRKPolyCanonicOperData& operData,
                               bool isClosed, std::unique_ptr<VRKPolyTriangleTree>& tree,
                               const std::vector<SectionOnVertex>& sections) {
  std::vector<char> isExcluded = FindLeaning(sections);
  if (!isClosed) {
    std::vector<char> isAbove(sections.size());
    VRKMathVector normal;
    for (std::size_t i = 0; i < sections.size(); ++i) {
      const MeshProjection projection = ProjectPointOnPolyMesh(mesh, sections[i]._Center, tree);
      operData.GetFacetNormal(projection.triangle, normal);
      isAbove[i] = Dot(sections[i]._Center - projection.position, normal) > 0;
    }
    const auto nbAbove = static_cast<std::size_t>(std::count(isAbove.begin(), isAbove.end(), 1));
    const bool keepsAbove = 2 * nbAbove > sections.size();
    for (std::size_t i = 0; i < sections.size(); ++i) isExcluded[i] |= (isAbove[i] != 0) != keepsAbove;
  }
  for (std::size_t i = 0; i < sections.size(); ++i)
    if (sections[i]._Points.size() < 2) isExcluded[i] = 1;
  return isExcluded;
}

// From centre to centre. A first trial tells how far apart they are; where they stand unevenly, farther steps
// lead over the wider gaps.
std::vector<int> FollowCentres(std::span<const VRKMathPoint> centres, const std::vector<char>& isExcluded,
                               int start, double spacing) {
  constexpr int kMostWidenings = 5;
  constexpr double kMostLeftOver = 0.1;  // of the centres that take part
  std::vector<int> all(centres.size());
  std::iota(all.begin(), all.end(), 0);
  PointChains whole(centres, spacing);
  for (const int i : all)
    if (isExcluded[i]) whole.Take(i);
  const double mostLeftOver = kMostLeftOver * whole.CountFree();

  PointChains trial = whole;
  const double meanStep = trial.GetLength(all) / static_cast<double>(all.size());
  const std::vector<int> first = trial.Follow(start, 2 * meanStep);
  if (first.empty()) return {};
  double reach = 2 * trial.GetLength(first) / static_cast<double>(first.size() - 1);
  for (int widening = 0;; ++widening, reach *= 2) {
    PointChains chains = whole;
    std::vector<int> order = chains.FollowBothWays(start, reach);
    chains.OpenAtLargestGap(order);
    chains.ExtendNearestEnd(order, reach);
    if (widening == kMostWidenings || chains.CountFree() <= mostLeftOver) return order;
  }
}

}  // namespace

int ComputeFilletSectionChain(const VRKIPolyMesh* iMesh, const VRKPolyCanonicOperData& iOperData,
                              double iMinDistance, bool iClosedFillet,
                              std::unique_ptr<VRKPolyTriangleTree>& ioTree,
                              std::vector<SectionOnVertex>& ioSections) {
  if (!iMesh || ioSections.empty()) return 1;
  const std::vector<char> isExcluded = FindExcluded(*iMesh, iOperData, iClosedFillet, ioTree, ioSections);
  const auto first = std::find(isExcluded.begin(), isExcluded.end(), 0);
  if (first == isExcluded.end()) {
    VRKHVMOutput::GetOut() << " On a pas reussi a ordonner les sections : Pas de point de depart : \n";
    return 0;
  }
  const int start = static_cast<int>(first - isExcluded.begin());

  std::vector<VRKMathPoint> centres;
  for (const SectionOnVertex& section : ioSections) centres.push_back(section._Center);
  std::vector<int> order = FollowCentres(centres, isExcluded, start, iMinDistance);
  // Triangles as long as the fillet make the spacing larger than its spine.
  if (order.empty())
    order = FollowCentres(centres, isExcluded, start, GetBoxOfPoints(centres).GetDiagonal() / 10);
  if (order.empty()) return 0;
  std::vector<SectionOnVertex> ordered;
  for (const int i : order) ordered.push_back(std::move(ioSections[i]));
  ioSections = std::move(ordered);
  return 0;
}
