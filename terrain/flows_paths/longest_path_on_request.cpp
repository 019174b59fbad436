/*
 * Computes the longest path of one basin at a time, when Run asks for it. Init lets no water drop:
 * it only sorts places near the watershed lines and the border by basin. Run measures those of its
 * basin, turns to the opposite vertices if they give no path, and to climbs from the bottom after
 * that. Paths are not stored, so each call searches anew, and it is refused until Init has gone
 * through all lines.
 */
#include "flows_paths/longest_path.h"
#include "mesh/facet_geometry.h"
#include "system/hash_table.h"
#include "system/number_set.h"

namespace {

// Computes the path of a basin when it is asked for, from drops near each vertex of its frontiers.
class VRKPolyLongestPathInBasinOperImpl2 final : public VRKPolyLongestPathInBasinOperImpl {
 public:
  // The offset is ten times the resolution within its limits: 0.001 gives 0.01, while 0.05 would
  // give 0.5 and is held at 0.1.
  VRKPolyLongestPathInBasinOperImpl2(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance,
                                     const std::vector<int>& bottoms,
                                     const VRKPolyWatershedSegmentationOperator& segmentation,
                                     VRKPolyDropPathOnTerrainOperator& drop, const Data_t& data,
                                     const VRKPolyWatershedPathExtender* extender)
      : VRKPolyLongestPathInBasinOperImpl(mesh, bottoms, segmentation, drop, extender),
        m_TriangleBasins(data.m_TriangleBasins),
        m_Offset(std::clamp(10 * tolerance.GetResolution(), 2 * kWeightResolution, 0.1)) {}

  HRESULT Run(int bottom, std::vector<PathElem>& path) override;

 private:
  struct Starts_t {
    std::vector<Drop_t> m_Candidates;
    std::vector<Drop_t> m_OppositeVertices;  // of the triangles at its frontiers
  };

  HRESULT InitImpl(Data_t*) override;
  int GetBasin(int triangle) const {
    // Triangles beyond the end of the table get basin 0.
    return triangle < static_cast<int>(m_TriangleBasins.size()) ? m_TriangleBasins[triangle] : 0;
  }

  // A copy, so later changes to the record do not reach it.
  const std::vector<int> m_TriangleBasins;
  // Weight of the two other corners for a start near a corner. With less of it water would start at the
  // corner, on a watershed line, and end there.
  const double m_Offset;
  // Prints under the name of this class, while m_Run of the base holds the observer and takes the
  // error codes.
  const OperatorRun m_Messages{"VRKPolyLongestPathInBasinOperImpl2"};

  // Written by Init.
  bool m_IsReady = false;
  std::map<int, Starts_t> m_Starts;  // by basin
};

using OnRequest = VRKPolyLongestPathInBasinOperImpl2;

// Called by Init of the base after its checks, in place of the drops for all basins.
HRESULT OnRequest::InitImpl(Data_t*) {
  m_IsReady = false;
  m_Starts.clear();
  VRKHTable_K_D<std::pair<int, int>, bool> corners, opposites;  // vertex and basin, once each
  VRKNumberSet isOpposite;
  const HRESULT status = VisitStarts(true, [&](int t, int a, int b) {
    const int basin = GetBasin(t);
    const std::array<int, 3> vertices = m_Mesh.GetTriangle(t);
    const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(t);
    // An offset of 0.01 gives the corners the weights 0.98, 0.01 and 0.01, and the greatest offset
    // 0.8, 0.1 and 0.1, so the start lies inside the triangle. A vertex where three basins meet
    // can get a start in each of them.
    for (int i = 0; i < 3; ++i)
      if (corners.Insert({vertices[i], basin}, true))
        m_Starts[basin].m_Candidates.push_back({m_Drop->PlaceInTriangle(
            p[i] + m_Offset * ((p[(i + 1) % 3] - p[i]) + (p[(i + 2) % 3] - p[i])), t)});
    const int opposite = VRKFacetThirdVertex(vertices, a, b);
    if (!isOpposite.Insert(opposite)) return;  // the tip of a fan is across from each of its triangles
    // The vertex serves every basin round it, not just that of the visited triangle.
    for (const int around : m_Mesh.GetFacetNeighborsOfVertex(opposite))
      if (opposites.Insert({opposite, GetBasin(around)}, true))
        m_Starts[GetBasin(around)].m_OppositeVertices.push_back(
            {{m_Drop->GetMesh().GetVertexPosition(opposite), PointPos::AtVertex(opposite)}});
  });
  if (status < 0) {
    m_Messages.Print("InitOpe", " : error in GetStartingPoints");
    m_Run.ReportError(kNoSubOperator);
    m_Messages.Print("InitImpl", " : error in InitOpe");
    return E_FAIL;
  }
  // VisitStarts returns success when interrupted, with part of the starts at most. Run must not
  // take these for the whole.
  m_IsReady = !m_Run.IsInterrupted();
  return S_OK;
}

HRESULT OnRequest::Run(int bottom, std::vector<PathElem>& path) {
  if (!m_IsReady) return E_FAIL;
  LongestPath_t longest;
  // No observer is set on it, so what MeasureDrops reports here does not go to that of m_Run.
  const OperatorRun silent("");
  // Takes the drops by value, since measuring writes into them. The starts in m_Starts stay fresh
  // for the next call.
  const auto search = [&](std::vector<Drop_t> drops) {
    m_Messages.Print("RunImpl", " : nb candidates elem = " + std::to_string(drops.size()));
    if (MeasureDrops(drops, silent, false) < 0) return E_FAIL;
    // These pointers lead into drops and end with this call; what lasts goes into longest.
    std::vector<const Drop_t*> arrived;
    for (const Drop_t& drop : drops)
      if (drop.m_HasRun) arrived.push_back(&drop);
    return FindLongest(std::move(arrived), longest);
  };
  const auto starts = m_Starts.find(bottom);
  // A basin without starts is no error: it goes on to the climbs.
  if (starts != m_Starts.end() && search(starts->second.m_Candidates) < 0) return E_FAIL;
  if (longest.m_Path.empty()) {
    m_Messages.Print("RunImpl", " : use fall back data");
    if (starts != m_Starts.end() && search(starts->second.m_OppositeVertices) < 0) return E_FAIL;
  }
  // Before the climbs are offered, so that a climb that wins is not extended. An empty path passes
  // through unchanged.
  if (FinishPath(longest) < 0) return E_FAIL;
  if ((longest.m_Path.empty() || m_Mesh.IsBoundaryVertex(bottom)) && OfferClimbs(bottom, longest) < 0) {
    m_Messages.Print("RunImpl", " : error in InitFallback");
    return E_FAIL;
  }
  // Written on success only; after a failure the caller still has the old path.
  path = std::move(longest.m_Path);
  return S_OK;
}

}  // namespace

// Of the record only the basins of the triangles are taken, by copy. The mesh and the other
// operators must outlive the instance.
std::unique_ptr<VRKPolyLongestPathInBasinOper> VRKPolyLongestPathInBasinOper::CreateInstance(
    const VRKIPolyMesh& mesh, const VRKTolerance& tolerance, const std::vector<int>& bottoms,
    const VRKPolyWatershedSegmentationOperator& segmentation, VRKPolyDropPathOnTerrainOperator& drop,
    const Data_t& data, const VRKPolyWatershedPathExtender* extender) {
  return std::make_unique<OnRequest>(mesh, tolerance, bottoms, segmentation, drop, data, extender);
}
