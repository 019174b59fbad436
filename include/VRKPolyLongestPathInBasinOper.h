#pragma once

#include "VRKPolyWatershedPathExtender.h"

// The longest way that water takes to the bottom of each basin, of drops from all along the basins' frontiers
// and the terrain's border. At a bottom on the border it may be a way up from there, when that is longer.
//
//   const auto mesh = watershed->GetMesh();
//   VRKPolyPtr<VRKIPolyMesh> tilted;
//   auto drop = VRKPolyDropPathOnTerrainOperator::CreateInstance(*mesh, tolerance, basins, tilted);
//   drop->Init();
//   auto longest = VRKPolyLongestPathInBasinOper::CreateInstance(
//       *mesh, tolerance, bottoms, *watershed, *drop, nullptr);
//   if (longest->Init(&basins) < 0) …   // basins.m_Cells[bottom].m_LongestPath
class VRK_EXPORT VRKPolyLongestPathInBasinOper {
 public:
  using Data_t = VRKPolyWatershedSegmentationData_t;
  using PathElem_t = VRKPolyDropPathOnTerrainOperator::PathElem_t;

  // Keeps all by address. The mesh is that of the segmentation, which has run, not its input: Init fails
  // otherwise. The drop path has been initialised and keeps to the basins. With a path extender, one by
  // merges that has run, water goes on to the final basins: the bottoms, and the record given to Init, are
  // then the merged ones.
  static std::unique_ptr<VRKPolyLongestPathInBasinOper> CreateInstance(
      const VRKIPolyMesh& mesh, const VRKTolerance& tolerance, const std::vector<int>& bottoms,
      const VRKPolyWatershedSegmentationOperator& segmentation, VRKPolyDropPathOnTerrainOperator& drop,
      const VRKPolyWatershedPathExtender* extender);
  // The same for one basin at a time: Init is quick, and each Run lets water drop from all round the basin,
  // wherever it ends. Copies what it needs of the record, which tells where a basin reaches: for merged ones
  // that after merging. The path extender may be one by depth.
  static std::unique_ptr<VRKPolyLongestPathInBasinOper> CreateInstance(
      const VRKIPolyMesh& mesh, const VRKTolerance& tolerance, const std::vector<int>& bottoms,
      const VRKPolyWatershedSegmentationOperator& segmentation, VRKPolyDropPathOnTerrainOperator& drop,
      const Data_t& data, const VRKPolyWatershedPathExtender* extender);
  virtual ~VRKPolyLongestPathInBasinOper() = default;

  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;
  // Of all basins, unless they are asked for one at a time; a record gets them in its cells. It may be null.
  // An interruption gives 0 and no paths.
  virtual HRESULT Init(Data_t* data) = 0;
  // Replaces the path. It is empty for a basin without ground, as an upright wall on the border is one: no
  // way leads there. Fails, and leaves it alone, for a bottom that is not among those given; where basins are
  // computed one at a time, the path is empty then, too.
  virtual HRESULT Run(int bottom, std::vector<PathElem_t>& path) = 0;
};

// Both CreateInstance give one: dynamic_cast leads to it.
class VRK_EXPORT VRKPolyLongestPathInBasinOperPriv : public VRKPolyLongestPathInBasinOper {
 public:
  // Where the drops of Init have started, one in each triangle; none when computed one basin at a time.
  virtual void GetPathStartPoints(std::vector<VRKMathPoint>& points) const = 0;
};
