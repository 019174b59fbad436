#pragma once

#include <set>

#include "VRKPolyBasinMergerOperator.h"
#include "VRKPolyRingOperator.h"
#include "VRKPolyWatershedSegmentationOperator.h"

// Continues the way of the water beyond the bottom of a basin: up to a saddle, down into the next basin, and
// so on. By the merges that a basin merger has made it comes to the bottom of the merged basin:
//
//   auto merger = VRKPolyBasinMergerOperator::CreateInstance(*watershed->GetMesh(), basins);
//   merger->MergeBasins(merged, maxDepth);
//   std::vector<int> bottoms;
//   for (const auto& [bottom, basin] : merged.m_Cells) bottoms.push_back(bottom);
//   auto extender = VRKPolyWatershedPathExtender::CreateInstance(
//       *merger, *watershed, bottoms, basins, tolerance, nullptr);
//   if (extender->Run(0) < 0) …
//   extender->ExtendPath(path);   // of a drop path that keeps to the basins, ending in a bottom
//
// The other kind follows saddles up to a depth and needs no merger.
class VRK_EXPORT VRKPolyWatershedPathExtender {
 public:
  using Data_t = VRKPolyWatershedSegmentationData_t;
  using PathElem_t = VRKPolyDropPathOnTerrainOperator::PathElem_t;
  // Bottom → (saddle, its height above the bottom).
  using BottomToSaddle_t = std::map<int, std::set<std::pair<int, double>>>;
  using PathsFromSaddle_t = std::map<int, std::vector<Data_t::PathFromSaddle>>;  // by saddle

  // A piece of the way, in the order of walking: a climb from a bottom to a saddle, a descent from it, … Its
  // points run as it is walked, its elements downhill. One that could not be found has neither, and no ends.
  struct FlaggedPathFromSaddle_t : Data_t::PathFromSaddle {
    int m_Descending = 0;  // 1: walked from saddle to bottom; 0: uphill, and m_Saddle and m_Minimum exchanged
    int GetSaddle() const { return m_Descending == 1 ? m_Saddle : m_Minimum; }
  };

  // By depth. With `lowestSaddleOnly` the pieces from a bottom are those of the one way that a path takes
  // from there, else of all ways. The mesh is kept by address.
  static std::unique_ptr<VRKPolyWatershedPathExtender> CreateInstance(const VRKIPolyMesh& mesh,
                                                                      const VRKTolerance& tolerance,
                                                                      bool lowestSaddleOnly);
  // By the merges that a merger has made up to now, towards the final basins; what it merges later has no
  // effect. The segmentation and its record (of the basins before merging) are kept by address. The drop-path
  // operator, which may be null, traces what the segmentation has not.
  static std::unique_ptr<VRKPolyWatershedPathExtender> CreateInstance(
      const VRKPolyBasinMergerOperator& merger, const VRKPolyWatershedSegmentationOperator& segmentation,
      std::vector<int> finalBasins, const Data_t& data, const VRKTolerance& tolerance,
      VRKPolyDropPathOnTerrainOperator* flowOpe);
  virtual ~VRKPolyWatershedPathExtender() = default;

  const VRKTolerance& GetTolerance() const { return m_Tolerance; }

  // Operators that are lent, before Run; those not lent are made. The drop path is one that does not keep to
  // a basin.
  virtual void SetFlowOpe(VRKPolyDropPathOnTerrainOperator* /*flowOpe*/) {}
  virtual void SetIndexOpe(VRKPolyCriticalMorseIndexOperator* /*indexOpe*/) {}
  virtual void SetRingOpe(VRKPolyRingOperator* /*ringOpe*/) {}
  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;

  virtual HRESULT Run(double maxDepth) = 0;  // the depth means nothing to an extender by merges
  // Appends the way onwards from the bottom where the path ends: by depth, at each bottom over the lowest
  // saddle that leads to a new one, until the border or a bottom without such a saddle: over a low place of
  // the border no way leads on. Both fail before Run.
  virtual HRESULT ExtendPath(std::vector<PathElem_t>& path) const = 0;
  // The pieces of the way from a bottom. By depth they are those of all ways that branch off, each climb
  // before the descents behind it, unless only lowest saddles are wanted. A bottom that has none leaves the
  // list as it was.
  virtual HRESULT ExtendPath(int bottom, std::vector<FlaggedPathFromSaddle_t>& pieces) const = 0;
  virtual std::vector<int> GetExtendedBottoms() const = 0;  // increasing; none when extended by depth
  virtual void GetBottomToSaddle(BottomToSaddle_t& /*saddles*/) const {}
  // The ways down from each saddle, both as points and as elements.
  virtual void GetPathsFromSaddle(PathsFromSaddle_t& /*paths*/) const {}
  // What an extender by merges was made from; null when extended by depth.
  virtual const VRKPolyWatershedSegmentationOperator* GetSegmentation() const { return nullptr; }
  virtual const Data_t* GetSegmentationData() const { return nullptr; }

 protected:
  explicit VRKPolyWatershedPathExtender(const VRKTolerance& tolerance) : m_Tolerance(tolerance) {}

  VRKTolerance m_Tolerance;
};
