/*
 * Gives patches and subsets the same numbers by making and emptying both together, so the elements
 * are stored in the partition alone. Removing a patch leaves an empty entry, which keeps later
 * numbers valid. Connections are written into the lists of both patches; removing or unregistering
 * one leaves stale numbers in the others' lists, which checks on both ends hide until a reading
 * drops them.
 */
#include "patches/patch_manager.h"

#include <algorithm>

VRKPolyElementsPatch::~VRKPolyElementsPatch() = default;

VRKPolyPartitionManager::VRKPolyPartitionManager(VRKPolyIntegerSetPartition& partition)
    : m_Partition(partition) {
  m_Partition.Empty();
}

void VRKPolyPartitionManager::Initialize() {
  m_Patches.clear();
  m_Partition.Empty();
}

int VRKPolyPartitionManager::AddPatch(std::unique_ptr<VRKPolyElementsPatch> patch) {
  if (!patch) return 0;
  patch->m_Partition = &m_Partition;
  // Subset and entry are added in step: after two patches both calls give 3.
  patch->m_Id = m_Partition.MakeSubSet();
  m_Patches.push_back({std::move(patch), false, {}});
  return GetNbPatchs();
}

void VRKPolyPartitionManager::RemovePatch(int id) {
  if (!GetPatch(id)) return;
  m_Partition.EmptySubSet(id);
  m_Patches[id - 1] = {};
}

void VRKPolyPartitionManager::UnregisterPatch(int id) {
  if (GetPatch(id)) m_Patches[id - 1].isUnregistered = true;
}

bool VRKPolyPartitionManager::IsPatchRegistred(int id) const {
  return CanTouch(id) && m_Partition.GetNbElements(id) > 0;
}

HRESULT VRKPolyPartitionManager::AddElementToPatch(int element, int id) {
  if (element < 1 || !GetPatch(id)) return E_FAIL;
  // An unregistered patch still takes elements; one already in this patch keeps its place.
  m_Partition.AddElementToSubSet(element, id);
  return S_OK;
}

void VRKPolyPartitionManager::RemoveElementFromPatch(int element, int id) {
  if (id > 0 && GetElementPatch(element) == id) m_Partition.RemoveElement(element);
}

void VRKPolyPartitionManager::ConnectPatchs(int a, int b) {
  // A patch counts as connected to itself, so it never enters its own list.
  if (!CanTouch(a) || !CanTouch(b) || PatchsConnected(a, b)) return;
  m_Patches[a - 1].neighbours.push_back(b);
  m_Patches[b - 1].neighbours.push_back(a);
}

bool VRKPolyPartitionManager::PatchsConnected(int a, int b) const {
  if (!CanTouch(a) || !CanTouch(b)) return false;
  if (a == b) return true;
  // Two patches that can both touch list each other, so searching the shorter list is enough.
  if (m_Patches[a - 1].neighbours.size() > m_Patches[b - 1].neighbours.size()) std::swap(a, b);
  const std::vector<int>& shorter = m_Patches[a - 1].neighbours;
  return std::find(shorter.begin(), shorter.end(), b) != shorter.end();
}

VRKRawCollint VRKPolyPartitionManager::GetPatchNeighbors(int id) const {
  VRKRawCollint registered;
  if (!IsNumber(id)) return registered;
  std::vector<int>& neighbours = m_Patches[id - 1].neighbours;
  // Dropping these for good is sound, since neither removal nor unregistering is undone under the
  // same number. An unregistered patch can still be asked for its own neighbours.
  std::erase_if(neighbours, [&](int neighbour) { return !CanTouch(neighbour); });
  // An empty one may be filled later: it stays in the list.
  for (const int neighbour : neighbours)
    if (IsPatchRegistred(neighbour)) registered.Append(neighbour);
  return registered;
}
