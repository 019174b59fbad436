#pragma once

#include <memory>
#include <vector>

#include "../system/export.h"
#include "../system/status.h"
#include "partition.h"

class VRKPolyPartitionManager;

// A set of elements, mostly triangles, under one number of a partition; base of all recognised patches. Its
// elements change through the manager only; outside of one it is empty.
class VRK_EXPORT VRKPolyElementsPatch {
 public:
  VRKPolyElementsPatch() = default;
  VRKPolyElementsPatch(const VRKPolyElementsPatch&) = delete;
  VRKPolyElementsPatch& operator=(const VRKPolyElementsPatch&) = delete;
  virtual ~VRKPolyElementsPatch();

  int GetId() const { return m_Id; }  // its number in the manager, 0 outside of one
  // A copy, so that a caller may move elements or remove the patch while walking it. A work list takes one
  // element at a time by GetFirstElement.
  VRKRawCollint GetElements() const {
    return m_Partition ? m_Partition->GetSubSetElements(m_Id) : VRKRawCollint();
  }
  int GetNbElements() const { return m_Partition ? m_Partition->GetNbElements(m_Id) : 0; }
  int GetFirstElement() const {
    return m_Partition ? m_Partition->GetFirstElement(m_Id) : 0;
  }  // 0 when empty

 private:
  friend class VRKPolyPartitionManager;
  const VRKPolyIntegerSetPartition* m_Partition = nullptr;
  int m_Id = 0;
};

// Keeps the patches over a partition, and which of them touch. The patch of a number owns the subset of that
// number, so patches, partition and availability cannot disagree. At its end the manager destroys the
// patches; the subsets stay as the result.
//
// An unregistered patch has been merged into another one: it still lends its fields and holds what it holds,
// but it is nobody's neighbour any more.
class VRK_EXPORT VRKPolyPartitionManager {
 public:
  explicit VRKPolyPartitionManager(VRKPolyIntegerSetPartition& partition);  // borrowed, and emptied
  VRKPolyPartitionManager(const VRKPolyPartitionManager&) = delete;
  VRKPolyPartitionManager& operator=(const VRKPolyPartitionManager&) = delete;

  VRKPolyIntegerSetPartition& GetPartition() { return m_Partition; }
  const VRKPolyIntegerSetPartition& GetPartition() const { return m_Partition; }
  void Initialize();  // destroys all patches; numbers start at 1 again

  int AddPatch(std::unique_ptr<VRKPolyElementsPatch> patch);  // its number; 0 for null
  int GetNbPatchs() const {
    return static_cast<int>(m_Patches.size());
  }  // numbers given, removed ones included
  VRKPolyElementsPatch* GetPatch(int id) const {
    return IsNumber(id) ? m_Patches[id - 1].patch.get() : nullptr;
  }
  void RemovePatch(int id);  // frees its elements
  void UnregisterPatch(int id);
  bool IsPatchRegistred(int id) const;  // exists, was not unregistered and holds an element

  HRESULT AddElementToPatch(int element, int id);    // moves it; E_FAIL without such a patch or below 1
  void RemoveElementFromPatch(int element, int id);  // only when this patch holds it
  bool IsElementAvailable(int element) const { return GetElementPatch(element) == 0; }
  int GetElementPatch(int element) const { return m_Partition.GetSubSetOfElement(element); }  // 0 = none

  void ConnectPatchs(int a, int b);
  bool PatchsConnected(int a, int b) const;       // a patch is connected to itself
  VRKRawCollint GetPatchNeighbors(int id) const;  // the registered ones, in the order of first connection

 private:
  struct Entry {
    std::unique_ptr<VRKPolyElementsPatch> patch;
    bool isUnregistered = false;
    std::vector<int> neighbours;  // merged and removed ones drop out at the next reading
  };

  bool IsNumber(int id) const { return id > 0 && id <= GetNbPatchs(); }
  bool CanTouch(int id) const { return GetPatch(id) && !m_Patches[id - 1].isUnregistered; }

  VRKPolyIntegerSetPartition& m_Partition;
  mutable std::vector<Entry> m_Patches;  // by number − 1
};
using VRKPolyCoverManager = VRKPolyPartitionManager;
