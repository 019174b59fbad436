#include "patch_growing/fillet_region.h"

#include <numeric>

#include "VRKPolyP2D_FilletSegmentation_V7K.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/geo_util.h"
#include "patch_growing/number_set.h"

namespace {

double GetThickness(const std::array<VRKMathPoint, 3>& p) {  // smallest height
  const double longest = std::sqrt(
      std::max({p[0].SquareDistanceTo(p[1]), p[1].SquareDistanceTo(p[2]), p[2].SquareDistanceTo(p[0])}));
  return longest > 0 ? Cross(p[1] - p[0], p[2] - p[0]).Norm() / longest : 0;
}

// Growth by sections leaves out triangles here and there, where a corner has no section of its own, and takes
// some beside the rim. Moved inwards by the radius, along the normals at its corners, a triangle of the blend
// shrinks to a piece of the ball's path, which is a line; one of a flat face keeps its shape.
class BlendTidier {
 public:
  BlendTidier(const VRKIPolyMesh& mesh, const FilletRegion& region) : m_Mesh(mesh), m_GeoUtil(mesh) {
    double side = 0;  // of the surface on which the ball lies
    for (const SectionOnVertex& section : region.sections)
      side += Dot(section._Center - mesh.GetVertexPosition(section._Vertex), GetNormal(section._Vertex));
    m_Shift = std::copysign(region.radius, side);
  }

  VRKRawCollint Run(const VRKRawCollint& triangles, int seed) {
    constexpr double kFlat = 0.7, kRound = 0.35, kSmooth = 45;
    NumberSet blend;
    blend.Add(seed);
    for (const int t : triangles)
      if (GetShrinkage(t) < kFlat) blend.Add(t);
    for (int i = 1; i <= blend.GetSize(); ++i) {
      const int from = blend.GetNumbers()[i];
      for (const int t : m_Mesh.GetTriangleNeighbors(from))
        if (t != 0 && !blend.Contains(t) && GetShrinkage(t) < kRound &&
            m_GeoUtil.GetTriangleNormal(t).AngleTo(m_GeoUtil.GetTriangleNormal(from)) < kSmooth)
          blend.Add(t);
    }
    return blend.GetNumbers();
  }

 private:
  double GetShrinkage(int triangle) {
    std::array<VRKMathPoint, 3> corners = m_Mesh.GetTrianglePositions(triangle);
    const double thickness = GetThickness(corners);
    for (int k = 0; k < 3; ++k) corners[k] += m_Shift * GetNormal(m_Mesh.GetTriangle(triangle)[k]);
    return thickness > 0 ? GetThickness(corners) / thickness : VRKMathInfinite;
  }

  const VRKMathVector& GetNormal(int vertex) {
    if (!m_Normals.Find(vertex)) m_Normals.Insert(vertex, m_GeoUtil.GetVertexNormal(vertex));
    return *m_Normals.Find(vertex);
  }

  const VRKIPolyMesh& m_Mesh;
  const VRKPolyGeoUtil m_GeoUtil;
  double m_Shift;  // from the surface to the ball's centre, along the normal
  VRKHTable_K_D<int, VRKMathVector> m_Normals;
};

}  // namespace

std::optional<FilletRegion> FindFilletRegion(const VRKIPolyMesh& mesh, int seed) {
  VRKPolyMeshCopyOper copier;  // closes gaps in the numbering
  const auto copy = copier.Run(mesh);
  if (!copy) return std::nullopt;
  std::vector<int> places(static_cast<std::size_t>(copy->GetNbTriangles()));
  std::iota(places.begin(), places.end(), 1);
  const auto seedPlace = std::find_if(places.begin(), places.end(),
                                      [&](int place) { return copier.GetOldNumTriangle(place) == seed; });
  if (seedPlace == places.end()) return std::nullopt;

  // So few triangles are refined once, which numbers the parts of triangle i from 4i − 3 to 4i.
  constexpr int kFewest = 8, kEnough = 25;
  const bool isRefined = copy->GetNbTriangles() >= kFewest && copy->GetNbTriangles() < kEnough;
  VRKPolyP2D_FilletSegmentation_V7K growth(copy.get(), places, isRefined ? 4 * *seedPlace : *seedPlace);
  VRKPolyGeometricForm form;
  FilletRegion region;
  if (growth.Run() != 0 || growth.GetInfoFillet(form) != 0 || !form.GetFilletParameters(region.radius))
    return std::nullopt;
  VRKRawCollint grown;
  growth.GetSegmentedTriangle(grown);
  NumberSet triangles;
  for (const int t : grown) triangles.Add(copier.GetOldNumTriangle(isRefined ? (t - 1) / 4 + 1 : t));
  std::span<const SectionOnVertex> sections;
  growth.GetPtrStructureSection(sections);
  region.sections.assign(sections.begin(), sections.end());
  for (SectionOnVertex& section : region.sections) section._Vertex = copier.GetOldVertex(section._Vertex);
  region.triangles =
      isRefined ? triangles.GetNumbers() : BlendTidier(mesh, region).Run(triangles.GetNumbers(), seed);
  return region;
}
