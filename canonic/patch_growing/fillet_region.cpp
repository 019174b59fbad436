#include "patch_growing/fillet_region.h"

#include <numeric>

#include "VRKPolyP2D_FilletSegmentation_V7K.h"
#include "mesh/mesh_copy.h"

namespace {

double GetDoubledArea(const std::array<VRKMathPoint, 3>& p) {
  return Cross(p[1] - p[0], p[2] - p[0]).Norm();
}

// Growth by sections leaves out triangles here and there, where a corner has no section of its own, and takes
// some beside the rim. Moved inwards by the radius, along the normals at its corners, a triangle of the blend
// shrinks to a piece of the ball's path, which is a line; one of a flat face keeps its shape.
class BlendTidier {
 public:
  BlendTidier(const VRKIPolyMesh& mesh, const FilletRegion& region) : m_Mesh(mesh), m_GeoUtil(mesh) {
    double side = 0;  // of the surface on which the ball lies
    for (const SectionOnVertex& section : region.sections)
      side += Dot(section._Center - mesh.GetVertexPosition(section._Vertex),
                  m_GeoUtil.GetVertexNormal(section._Vertex));
    m_Shift = std::copysign(region.radius, side);
  }

  VRKRawCollint Run(const VRKRawCollint& triangles, int seed) const {
    constexpr double kFlat = 0.7, kRound = 0.5;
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
  double GetShrinkage(int triangle) const {
    std::array<VRKMathPoint, 3> corners = m_Mesh.GetTrianglePositions(triangle);
    const double area = GetDoubledArea(corners);
    for (int k = 0; k < 3; ++k) corners[k] += m_Shift * GetNormal(triangle, m_Mesh.GetTriangle(triangle)[k]);
    return area > 0 ? GetDoubledArea(corners) / area : VRKMathInfinite;
  }

  // Of the smooth surface that the triangle lies in: beyond a sharp edge another one begins.
  VRKMathVector GetNormal(int triangle, int vertex) const {
    const VRKMathVector own = m_GeoUtil.GetTriangleNormal(triangle);
    VRKMathVector sum;
    for (const int t : m_Mesh.GetFacetNeighborsOfVertex(vertex)) {
      const VRKMathVector normal = m_GeoUtil.GetTriangleNormal(t);
      const int corner = VRKFacetCorner(m_Mesh.GetTriangle(t), vertex);
      if (normal.AngleTo(own) < kSmooth)
        sum += VRKFacetAngle(m_Mesh.GetTrianglePositions(t), corner) * normal;
    }
    return sum.Normalized();
  }

  static constexpr double kSmooth = 45;  // degrees
  const VRKIPolyMesh& m_Mesh;
  const VRKPolyGeoUtil m_GeoUtil;
  double m_Shift;  // from the surface to the ball's centre, along the normal
};

}  // namespace

std::optional<FilletRegion> FindFilletRegion(ExpansionRun& run) {
  // A section at every vertex takes long on a fine mesh. Those round the seed tell the radius, and with it
  // the rest.
  constexpr int kEnoughForRadius = 4000;
  constexpr double kAnyTurn = 360;  // degrees
  const VRKRawCollint near = GrowRound(run, run._SeedTriangle, kEnoughForRadius, kAnyTurn);
  VRKPolyMeshCopyOper copier;
  const auto copy = copier.Run(run._Mesh, near);  // the seed comes first
  if (!copy) return std::nullopt;

  // So few triangles are refined once, which numbers the parts of triangle i from 4i − 3 to 4i.
  constexpr int kFewest = 8, kEnough = 25;
  const bool isRefined = near.Size() >= kFewest && near.Size() < kEnough;
  std::vector<int> places(static_cast<std::size_t>(near.Size()));
  std::iota(places.begin(), places.end(), 1);
  VRKPolyP2D_FilletSegmentation_V7K growth(copy.get(), places, isRefined ? 4 : 1);
  VRKPolyGeometricForm form;
  FilletRegion region;
  if (growth.Run() != 0 || growth.GetInfoFillet(form) != 0 || !form.GetFilletParameters(region.radius))
    return std::nullopt;
  VRKRawCollint grown;
  growth.GetSegmentedTriangle(grown);
  NumberSet triangles;
  for (const int t : grown) triangles.Add(near[isRefined ? (t - 1) / 4 + 1 : t]);
  std::span<const SectionOnVertex> sections;
  growth.GetPtrStructureSection(sections);
  region.sections.assign(sections.begin(), sections.end());
  for (SectionOnVertex& section : region.sections) section._Vertex = copier.GetOldVertex(section._Vertex);
  region.triangles = isRefined
                         ? triangles.GetNumbers()
                         : BlendTidier(run._Mesh, region).Run(triangles.GetNumbers(), run._SeedTriangle);
  return region;
}
