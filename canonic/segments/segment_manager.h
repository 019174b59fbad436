#pragma once

#include "segments/form_patches.h"

// The patches of one run on a surface, by kind, and the two operations on their whole graph.
//
//   VRKPolyGeometric2DPatch& cylinder = segments.AddPatchOfForm(CylinderValues{point, axis, radius});
//   segments.AbsorbPatch(cylinder.GetId(), band);
//   if (auto* plane = segments.GetPatchAs<VRKPolyPlanePatch>(id)) …
//
// Pointers stay valid until their patch is removed.
class VRKPolySegmentManager : public VRKPolyPartitionManager {
 public:
  // Both borrowed. The partition is emptied, and is the run's result at the end.
  VRKPolySegmentManager(const VRKPolyCanonicOperData& data, VRKPolyIntegerSetPartition& partition)
      : VRKPolyPartitionManager(partition), m_Data(data) {}

  const VRKPolyCanonicOperData& GetData() const { return m_Data; }

  // New patches are empty; GetId gives their number.
  int AddPatch(std::unique_ptr<VRKPolyGeometric2DPatch> patch) {
    return VRKPolyPartitionManager::AddPatch(std::move(patch));
  }
  VRKPolyPlanePatch& AddPlanePatch() { return Add<VRKPolyPlanePatch>(); }
  VRKPolyStrategyBandPatch& AddBandPatch() { return Add<VRKPolyStrategyBandPatch>(); }
  VRKPolyFilletPatch& AddFilletPatch() { return Add<VRKPolyFilletPatch>(); }
  VRKPolyFreeSurfPatch& AddFreeSurfPatch() { return Add<VRKPolyFreeSurfPatch>(); }
  VRKPolyPlanarPatch& AddPlanarPatch() { return Add<VRKPolyPlanarPatch>(); }
  VRKPolyBandPatch& AddCurvedPatch(const CanonicForm& form) { return Add<VRKPolyBandPatch>(form); }
  // A planar patch for a plane, a free surface for nothing.
  VRKPolyGeometric2DPatch& AddPatchOfForm(const CanonicForm& form);

  // Null when there is no such patch. A merged one, or one without triangles, is still given.
  VRKPolyGeometric2DPatch* GetPatch(int id) const {
    return static_cast<VRKPolyGeometric2DPatch*>(VRKPolyPartitionManager::GetPatch(id));
  }
  template <class Patch>
  Patch* GetPatchAs(int id) const {  // null also for another kind
    VRKPolyGeometric2DPatch* patch = GetPatch(id);
    return patch ? As<Patch>(*patch) : nullptr;
  }
  template <class Values>
  VRKPolyBandPatch* GetPatchOn(int id) const {  // null unless its form is such a curved one
    static_assert(!std::is_same_v<Values, PlaneValues>);
    VRKPolyGeometric2DPatch* patch = GetPatch(id);
    return patch && Is<Values>(patch->_Form) ? As<VRKPolyBandPatch>(*patch) : nullptr;
  }
  VRKPolyBandPatch* GetBandPatch(int id) const {  // any kind between two circles
    return GetPatchAs<VRKPolyBandPatch>(id);
  }

  // Moves the triangles and the neighbours of the second patch to the first. The second one is then no longer
  // registered, but keeps its fields until it is removed. E_FAIL, and nothing changes, unless both exist and
  // differ.
  HRESULT MergePatchs(int first, int second);
  // The same, and the second patch is gone.
  HRESULT AbsorbPatch(int first, int second) {
    const HRESULT status = MergePatchs(first, second);
    if (status >= 0) RemovePatch(second);
    return status;
  }
  // A new patch of another kind takes the triangles and neighbours of an existing one, which is gone.
  template <class Patch>
  Patch& ReplacePatch(int id) {
    Patch& patch = Add<Patch>();
    AbsorbPatch(patch.GetId(), id);
    return patch;
  }
  // Those without triangles and those merged into others.
  void RemoveMergedPatchs() {
    for (int id = 1; id <= GetNbPatchs(); ++id)
      if (!IsPatchRegistred(id)) RemovePatch(id);
  }
  // Connects every two patches that share an edge.
  void ConnectAdjacentPatchs();

 private:
  template <class Patch, class... Arguments>
  Patch& Add(const Arguments&... arguments) {
    auto patch = std::make_unique<Patch>(arguments...);
    Patch& added = *patch;
    AddPatch(std::move(patch));
    return added;
  }

  const VRKPolyCanonicOperData& m_Data;
};
