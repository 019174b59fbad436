#pragma once

#include <map>

#include "VRKPolyLongestPathInBasinOper.h"
#include "flows_paths/path_pieces.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/holes.h"
#include "watershed/segmentation.h"

// The longest path of all basins at once. The search for one basin at a time derives from it.
class VRKPolyLongestPathInBasinOperImpl : public VRKPolyLongestPathInBasinOperPriv {
 public:
  VRKPolyLongestPathInBasinOperImpl(const VRKIPolyMesh& mesh, const std::vector<int>& bottoms,
                                    const VRKPolyWatershedSegmentationOperator& segmentation,
                                    VRKPolyDropPathOnTerrainOperator& drop,
                                    const VRKPolyWatershedPathExtender* extender)
      : m_Mesh(mesh),
        m_Segmentation(dynamic_cast<const VRKPolyWatershedSegmentationOperatorImpl*>(&segmentation)),
        m_Drop(dynamic_cast<const VRKPolyDropPathOnTerrainOperatorImpl*>(&drop)),
        m_Extender(extender),
        m_MergedWays(dynamic_cast<const MergedWays*>(extender)),
        m_Bottoms(bottoms) {}

  void SetObserver(VRKIPolyOperatorObserver* observer) override { m_Run.SetObserver(observer); }
  HRESULT Init(Data_t* data) override;
  HRESULT Run(int bottom, std::vector<PathElem>& path) override;
  void GetPathStartPoints(std::vector<VRKMathPoint>& points) const override { points = m_StartPoints; }

 protected:
  struct LongestPath_t {
    std::vector<PathElem> m_Path{};
    double m_Length = 0;
    void Offer(std::vector<PathElem>&& path, double length);  // kept when it is longer
  };

  // Water that is let drop somewhere.
  struct Drop_t {
    PathPoint m_Start;
    bool m_HasRun = false;
    MergedWays::Way m_Way{-1, 0};  // where it ends, and how far it comes, loops included
  };

  virtual HRESULT InitImpl(Data_t* data);
  // Calls visit(triangle, a, b) for the triangles at each edge a–b of the watershed lines and of the border.
  // Those without area on the plan, from which no water runs, are left out.
  template <class Visit>
  HRESULT VisitStarts(bool reportsProgress, Visit&& visit) const;
  // Drops that fail are left out, or fail the run.
  HRESULT MeasureDrops(std::vector<Drop_t>& drops, const OperatorRun& run, bool mustAllRun) const;
  // The longest of measured drops; through merged basins FinishPath adds the rest.
  HRESULT FindLongest(std::vector<const Drop_t*> drops, LongestPath_t& longest) const;
  // Where the way of a path ends and how long it is. Through merged basins it is only measured.
  HRESULT Follow(std::vector<PathElem>& path, MergedWays::Way& way) const;
  HRESULT FinishPath(LongestPath_t& longest) const;
  // Up from each triangle round a bottom.
  HRESULT OfferClimbs(int bottom, LongestPath_t& longest) const;

  const VRKIPolyMesh& m_Mesh;
  const VRKPolyWatershedSegmentationOperatorImpl* const m_Segmentation;
  const VRKPolyDropPathOnTerrainOperatorImpl* const m_Drop;
  const VRKPolyWatershedPathExtender* const m_Extender;
  const MergedWays* const m_MergedWays;  // the extender, when it is one by merges
  OperatorRun m_Run{"VRKPolyLongestPathInBasinOperImpl"};

 private:
  class KnownWays;

  HRESULT DropFromStarts();
  HRESULT InitFallback();
  HRESULT FillRecord(Data_t& data);

  const std::vector<int>& m_Bottoms;
  std::vector<VRKMathPoint> m_StartPoints;
  std::map<int, LongestPath_t> m_LongestPaths;  // by bottom
};

template <class Visit>
HRESULT VRKPolyLongestPathInBasinOperImpl::VisitStarts(bool reportsProgress, Visit&& visit) const {
  const auto visitEdge = [&](int a, int b) {
    VRKRawCollint triangles;
    m_Mesh.GetEdgeTriangles(a, b, triangles);
    for (const int t : triangles)
      if (VRKFacetDoubledArea(m_Mesh.GetTrianglePositions(t)).z != 0) visit(t, a, b);
  };
  const auto& lines = m_Segmentation->GetWatershedLines();
  for (const auto& line : lines) {
    if (m_Run.IsInterrupted()) return S_OK;
    if (reportsProgress)
      m_Run.Progress(static_cast<double>(&line - lines.data()) / static_cast<double>(lines.size()));
    if (line.m_PathVertices.empty()) {
      m_Run.ReportError(19);
      return E_FAIL;
    }
    for (std::size_t i = 1; i < line.m_PathVertices.size(); ++i)
      visitEdge(line.m_PathVertices[i - 1], line.m_PathVertices[i]);
  }
  for (const VRKRawCollint& border : VRKPolyGetHolesOper::Run(m_Mesh))
    for (auto vertex = border.begin(); vertex + 1 != border.end(); ++vertex) visitEdge(vertex[0], vertex[1]);
  return S_OK;
}
