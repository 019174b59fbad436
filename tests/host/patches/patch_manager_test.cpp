/*
 * Drives a partition manager with random operations and checks it after each one against a model
 * made of standard containers. A step picks an operation, applies it to the manager and mirrors it
 * in Model; Compare then asks the manager for what the model knows. Since the comparison runs on
 * each step, a failure names the first step that broke the agreement. A second test lets the
 * manager go out of scope and reads what remains in the partition it worked on.
 */
#include "patches/patch_manager.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

namespace {

// What the manager should hold, written down plainly.
struct Model {
  // An element is in at most one patch; no entry means that it is free, which the manager reports
  // as patch 0.
  std::map<int, int> owners;
  std::map<int, std::vector<int>> patches;  // elements in order of arrival
  std::set<int> merged;
  // Kept symmetric by Connect. Entries outlive a merge or removal, so readers filter them with
  // Stands or IsRegistered.
  std::map<int, std::vector<int>> neighbours;

  void Take(int element) {
    if (owners.contains(element)) std::erase(patches[owners[element]], element);
    owners.erase(element);
  }
  void Put(int element, int id) {
    // Adding an element again to its own patch must keep its place; Take and push_back would move
    // it to the end.
    if (owners.contains(element) && owners[element] == id) return;
    Take(element);
    owners[element] = id;
    patches[id].push_back(element);
  }
  bool Stands(int id) const { return patches.contains(id) && !merged.contains(id); }
  bool IsRegistered(int id) const { return Stands(id) && !patches.at(id).empty(); }
  void Connect(int a, int b) {
    if (a == b || !Stands(a) || !Stands(b)) return;
    if (std::ranges::count(neighbours[a], b) != 0) return;
    neighbours[a].push_back(b);
    neighbours[b].push_back(a);
  }
  void Remove(int id) {
    // Take erases from patches[id], so the loop walks a copy.
    for (const int element : std::vector(patches[id])) Take(element);
    patches.erase(id);
  }
};

void Compare(const VRKPolyPartitionManager& manager, Model& model, int nbElements) {
  // Ids just outside the valid range are asked for too and must give null.
  for (int id = -1; id <= manager.GetNbPatchs() + 1; ++id) {
    const VRKPolyElementsPatch* patch = manager.GetPatch(id);
    ASSERT_EQ(patch != nullptr, model.patches.contains(id)) << id;
    ASSERT_EQ(manager.IsPatchRegistred(id), model.IsRegistered(id)) << id;
    if (!patch) continue;
    const VRKRawCollint elements(model.patches[id]);
    ASSERT_EQ(patch->GetId(), id);
    ASSERT_EQ(patch->GetElements(), elements) << id;
    ASSERT_EQ(patch->GetNbElements(), elements.Size());
    ASSERT_EQ(patch->GetFirstElement(), elements.Size() > 0 ? elements[1] : 0);
    if (!model.Stands(id)) continue;
    VRKRawCollint neighbours;
    for (const int neighbour : model.neighbours[id]) {
      if (model.IsRegistered(neighbour)) neighbours.Append(neighbour);
      // An empty patch still counts as connected, though the neighbour list leaves it out.
      ASSERT_EQ(manager.PatchsConnected(id, neighbour), model.Stands(neighbour));
    }
    ASSERT_EQ(manager.GetPatchNeighbors(id), neighbours) << id;
  }
  for (int element = -1; element <= nbElements; ++element) {
    const int owner = model.owners.contains(element) ? model.owners[element] : 0;
    ASSERT_EQ(manager.GetElementPatch(element), owner);
    ASSERT_EQ(manager.IsElementAvailable(element), owner == 0);
  }
}

TEST(PatchManager, HoldsWhatAPlainModelHolds) {
  constexpr int kNbElements = 40;
  VRKPolyIntegerSetPartition partition(5);
  VRKPolyPartitionManager manager(partition);
  Model model;
  std::mt19937 random(1);
  const auto pick = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
  for (int step = 0; step < 4000; ++step) {
    // Reaches 0 and one id past the last, so that refused ids occur as well.
    const int a = pick(0, manager.GetNbPatchs() + 1), b = pick(0, manager.GetNbPatchs() + 1);
    const int element = pick(0, kNbElements);
    switch (pick(0, 7)) {
      case 0: {
        const int id = manager.AddPatch(std::make_unique<VRKPolyElementsPatch>());
        ASSERT_EQ(id, manager.GetNbPatchs());
        model.patches[id];
        break;
      }
      case 1:
      case 2:
        // A merged patch still accepts elements, hence contains and not Stands.
        if (model.patches.contains(a) && element > 0) {
          EXPECT_EQ(manager.AddElementToPatch(element, a), S_OK);
          model.Put(element, a);
        } else {
          EXPECT_EQ(manager.AddElementToPatch(element, a), E_FAIL);
        }
        break;
      case 3:
        manager.RemoveElementFromPatch(element, a);
        if (model.owners.contains(element) && model.owners[element] == a) model.Take(element);
        break;
      case 4:
        manager.ConnectPatchs(a, b);
        model.Connect(a, b);
        break;
      case 5:  // merge b into a, walking the list that the moves empty
        if (a == b || !model.patches.contains(a) || !model.patches.contains(b)) break;
        for (const int neighbour : manager.GetPatchNeighbors(b)) {
          manager.ConnectPatchs(a, neighbour);
          model.Connect(a, neighbour);
        }
        manager.UnregisterPatch(b);
        model.merged.insert(b);
        // Unregistering leaves the patch object and its elements in place. Each move then takes an
        // element out of the list being walked, so the loop relies on that list surviving the
        // change.
        for (const int moved : manager.GetPatch(b)->GetElements()) {
          manager.AddElementToPatch(moved, a);
          model.Put(moved, a);
        }
        break;
      case 6:
        manager.RemovePatch(a);
        if (model.patches.contains(a)) model.Remove(a);
        break;
      default:
        if (pick(0, 60) == 0) {
          manager.Initialize();
          model = {};
        }
    }
    Compare(manager, model, kNbElements);
    // A fatal assertion in Compare leaves only Compare, so the loop has to stop here itself.
    if (HasFatalFailure()) FAIL() << "step " << step;
  }
}

TEST(PatchManager, LeavesTheSubsetsBehind) {
  VRKPolyIntegerSetPartition partition;
  {
    VRKPolyPartitionManager manager(partition);
    for (int i = 0; i < 3; ++i) manager.AddPatch(std::make_unique<VRKPolyElementsPatch>());
    manager.AddElementToPatch(7, 3);
    manager.AddElementToPatch(5, 3);
    manager.AddElementToPatch(6, 1);
  }
  // Patch 2 never got an element and leaves no subset.
  EXPECT_EQ(partition.GetSubSets(), VRKRawCollint({1, 3}));
  EXPECT_EQ(partition.GetSubSetElements(3), VRKRawCollint({7, 5}));
  EXPECT_EQ(partition.GetLastElements(3, 1), VRKRawCollint({5}));
  EXPECT_EQ(partition.GetLastElements(3, 9), VRKRawCollint({7, 5}));
  partition.Empty();
  EXPECT_EQ(partition.GetSubSets().Size(), 0);
  EXPECT_EQ(partition.MakeSubSet(), 1);
}

}  // namespace
