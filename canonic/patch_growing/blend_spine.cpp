#include "patch_growing/blend_spine.h"

#include "fillet_sections/section_chain.h"
#include "mesh/mesh_copy.h"
#include "patch_growing/triangle_shape.h"

namespace {

bool ComesBack(const std::vector<SectionOnVertex>& sections) {
  constexpr std::size_t kShortestRing = 5;  // sections
  constexpr double kWidestGap = 2;          // in largest steps
  double largestStep = 0;
  for (std::size_t i = 1; i < sections.size(); ++i)
    largestStep = std::max(largestStep, sections[i - 1]._Center.DistanceTo(sections[i]._Center));
  return sections.size() >= kShortestRing &&
         sections.front()._Center.DistanceTo(sections.back()._Center) <= kWidestGap * largestStep;
}

}  // namespace

void OrderSections(ExpansionRun& run, FilletRegion& blend) {
  if (blend.sections.empty() || blend.sections.front()._Points.empty()) return;
  const VRKPolyPtr<VRKIPolyMesh> mesh = VRKPolyMeshCopyOper().Run(run._Mesh, blend.triangles);
  if (!mesh) return;
  double sizes = 0;
  for (const int t : blend.triangles) sizes += GetShape(run, t).size;
  std::unique_ptr<VRKPolyTriangleTree> tree;
  ComputeFilletSectionChain(mesh.get(), {mesh.get(), false}, sizes / blend.triangles.Size(), false, tree,
                            blend.sections, false);
  blend.isClosed = ComesBack(blend.sections);
}
