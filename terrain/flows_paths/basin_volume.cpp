#include "VRKPolyWatershedBasinVolumeOpe.h"

#include <algorithm>
#include <cmath>

#include "blocks/flat_triangle.h"
#include "blocks/operator_run.h"
#include "flows_paths/closed_polygon.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/checks.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/holes.h"
#include "mesh_tools/horizontal_clip.h"
#include "system/hash_table.h"

namespace {

using Triangle = VRKPolyWatershedBasinVolumeOpe::Triangle_t;

// The triangles of a water surface joined at their common corners. Those without area would put more than two
// on a side, where no border can be followed.
VRKPolyPtr<VRKIPolyMesh> Weld(const std::vector<Triangle>& triangles) {
  const VRKPolyPtr<VRKIPolyMesh> mesh = VRKIPolyMesh::New();
  VRKHTable_K_D<std::array<double, 3>, int> vertices;
  for (const Triangle& triangle : triangles) {
    if (TriangleView(triangle).GetDoubledArea() == 0) continue;
    std::array<int, 3> corners;
    for (int k = 0; k < 3; ++k) {
      const std::array<double, 3> key{triangle[k].x, triangle[k].y, triangle[k].z};
      corners[k] = vertices.Locate(key);
      if (corners[k] != 0) continue;
      corners[k] = mesh->AddVertex(triangle[k]);
      vertices.Insert(key, corners[k]);
    }
    mesh->AddTriangle(corners[0], corners[1], corners[2]);
  }
  return mesh;
}

class VRKPolyWatershedBasinVolumeOpeImpl final : public VRKPolyWatershedBasinVolumeOpe {
 public:
  VRKPolyWatershedBasinVolumeOpeImpl(const VRKPolyWatershedSegmentationData_t& data, const VRKIPolyMesh& mesh)
      : m_Data(data), m_Mesh(mesh) {
    const VRKMathBox box = GetBoxOfFacets(mesh);
    m_Lowering = 1e-6 * std::min(1.0, box.GetHighLimit().z - box.GetLowLimit().z);
  }

  HRESULT ComputeBasinVolume(int basin, std::vector<Triangle>& triangles, int mode) const override {
    const auto cell = m_Data.m_Cells.find(basin);
    if ((mode != kSurface && mode != kBody) || cell == m_Data.m_Cells.end()) return E_FAIL;
    const double level = GetSpillHeight(cell->second) - m_Lowering;
    if (!std::isfinite(level)) return E_FAIL;  // of a closed mesh, which has no border either
    const VRKPolyPtr<VRKIPolyMesh> ground = VRKPolyMeshCopyOper().Run(m_Mesh, cell->second.m_Triangles);
    if (!ground) return E_FAIL;
    VRKPolyTerrainFacing::TurnUp(*ground);
    if (mode == kSurface) return FillOutlines(*ground, level, triangles);
    const VRKPolyHorizontalClip water = VRKPolyHorizontalClip::Run(*ground, level);
    for (const std::vector<Triangle>* part : {&water.floor, &water.surface, &water.walls})
      triangles.insert(triangles.end(), part->begin(), part->end());
    return S_OK;
  }

 private:
  // A basin without neighbours has no saddle: it spills over the border of the terrain.
  double GetSpillHeight(const VRKPolyWatershedSegmentationData_t::Cell_t& cell) const {
    return m_Mesh.IsValidVertex(cell.m_SaddleVertex) ? m_Mesh.GetVertexPosition(cell.m_SaddleVertex).z
                                                     : m_Mesh.GetVertexPosition(cell.m_Id).z + cell.m_Depth;
  }

  // Shores pass so close by each other that they would cross where maps lie, millions of metres out.
  static VRKMathVector MoveToOrigin(VRKIPolyMesh& ground) {
    const VRKMathPoint corner = ground.GetBoundingBox().GetLowLimit();
    const VRKMathVector origin{corner.x, corner.y, 0};
    for (const int v : ground.GetVertexIterator())
      ground.SetVertexPosition(v, ground.GetVertexPosition(v) - origin);
    return origin;
  }

  // Each outline by itself, which covers the islands.
  HRESULT FillOutlines(VRKIPolyMesh& ground, double level, std::vector<Triangle>& triangles) const {
    const VRKMathVector origin = MoveToOrigin(ground);
    const VRKPolyPtr<VRKIPolyMesh> mesh = Weld(VRKPolyHorizontalClip::Run(ground, level).surface);
    for (const VRKRawCollint& outline : VRKPolyGetHolesOper::Run(*mesh)) {
      std::vector<VRKMathPoint2D> corners;
      for (int i = 1; i < outline.Size(); ++i) {
        const VRKMathPoint p = mesh->GetVertexPosition(outline[i]);
        corners.push_back({p.x, p.y});
      }
      const auto filled = TriangulateClosedPolygon(corners);
      if (!filled) {
        m_Run.Print("ComputeBasinVolumePriv1", " : error in PlaneCutOpe");
        return E_FAIL;
      }
      const auto place = [&](int i) { return VRKMathPoint{corners[i].x, corners[i].y, level} + origin; };
      for (const auto& [a, b, c] : *filled) triangles.push_back({place(a), place(b), place(c)});
    }
    return S_OK;
  }

  const VRKPolyWatershedSegmentationData_t& m_Data;
  const VRKIPolyMesh& m_Mesh;
  double m_Lowering;  // of the water below the saddle, so that it does not touch the frontier there
  const OperatorRun m_Run{"VRKPolyWatershedBasinVolumeOpeImpl"};
};

}  // namespace

std::unique_ptr<VRKPolyWatershedBasinVolumeOpe> VRKPolyWatershedBasinVolumeOpe::CreateInstance(
    const VRKPolyWatershedSegmentationData_t& data, const VRKIPolyMesh& mesh) {
  return std::make_unique<VRKPolyWatershedBasinVolumeOpeImpl>(data, mesh);
}
