#include "kernels/folded_angle.h"
#include "mesh_tools/geo_util.h"
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/expansion_run.h"
#include "patch_growing/finder_with_init.h"

namespace {

// The triangles that a hole surrounds, as long as they lie roughly in the patch's direction.
class Island {
 public:
  Island(const VRKPolyCanonicOperData& data, const NumberSet& patch, const VRKMathVector& normal,
         double angle)
      : m_Data(data), m_Patch(patch), m_Normal(normal), m_Angle(angle) {}

  bool Fill(const VRKRawCollint& border) {
    bool isFlat = true;
    for (int i = 1; i < border.Size(); ++i) {
      const auto [a, b] = m_Data.GetSurface()->GetEdgeTrianglePair(border[i], border[i + 1]);
      // At the border the patch's own side is judged: dirt of a single triangle may point anywhere.
      if (!Take(a, b) || !Take(b, a)) isFlat = false;
    }
    for (int i = 1; isFlat && i <= m_Facets.Size(); ++i)
      for (const int facet : VRKTrianglesBeside(*m_Data.GetSurface(), m_Facets[i]))
        isFlat = isFlat && (m_Met.Contains(facet) || Take(facet, facet));
    return isFlat;
  }
  // One at the border comes once for each of its sides there.
  const VRKRawCollint& GetFacets() const { return m_Facets; }

 private:
  bool Take(int facet, int judged) {
    if (facet == 0 || m_Patch.Contains(facet)) return true;
    VRKMathVector normal;
    if (m_Data.GetFacetNormal(judged, normal) >= 0 && FoldedAngle(normal, m_Normal) > m_Angle) return false;
    m_Facets.Append(facet);
    m_Met.Add(facet);
    return true;
  }

  const VRKPolyCanonicOperData& m_Data;
  const NumberSet& m_Patch;
  const VRKMathVector m_Normal;
  const double m_Angle;  // degrees
  VRKRawCollint m_Facets;
  NumberSet m_Met;
};

double GetArea(const VRKIPolyMesh& mesh, const VRKRawCollint& facets) {
  double sum = 0;
  for (const int facet : facets) {
    double area = 0;
    VRKFacetNormal(mesh.GetTrianglePositions(facet), &area);
    sum += area;
  }
  return sum;
}

}  // namespace

// A hole is small when its border is at most half as long as the longest one.
void VRKPolyFinderWithInit::FillSmallHoles(VRKRawCollint& facets) const {
  if (!m_Mesh) return;
  const std::vector<BorderLoop> holes = GetBorderLoops(*m_Mesh, facets);
  if (holes.size() < 2) return;
  VRKMathVector mean, normal;
  for (const int facet : facets)
    if (m_Data.GetFacetNormal(facet, normal) >= 0)
      mean = mean == VRKMathVector{} ? normal : FoldNormal(mean, normal);

  const NumberSet patch(facets);
  const double largestArea = GetArea(*m_Mesh, facets) / 4;
  const auto outer =
      std::max_element(holes.begin(), holes.end(),
                       [](const BorderLoop& a, const BorderLoop& b) { return a.length < b.length; });
  NumberSet filling, refused;
  for (auto hole = holes.begin(); hole != holes.end(); ++hole) {
    if (hole == outer || hole->length > outer->length / 2) continue;
    Island island(m_Data, patch, mean, 2 * m_Tolerance);
    if (!island.Fill(hole->vertices)) {
      refused.Add(island.GetFacets());
    } else if (GetArea(*m_Mesh, island.GetFacets()) <= largestArea) {
      for (const int facet : island.GetFacets())
        if (!refused.Contains(facet)) filling.Add(facet);
    }
  }
  facets.Append(filling.GetNumbers());
}
