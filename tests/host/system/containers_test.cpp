/*
 * Compares the containers with standard ones on random input and checks a few costs by counting.
 * The hash table runs beside a std::map and a list of keys in order of first insertion; the raw
 * list is compared with results built one element at a time. Further tests bound how unevenly the
 * hash fills its slots and how often a growing list moves, and check that lists collected in
 * parallel are joined in index order.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "system/hash_table.h"
#include "system/parallel_collect.h"
#include "system/raw_coll.h"

namespace {

TEST(HashTable, BehavesLikeAMapInOrderOfInsertion) {
  using Key = std::pair<int, int>;
  VRKHTable_K_D<Key, int> table;
  std::map<Key, int> model;
  std::vector<Key> order;
  std::mt19937 random(1);
  for (int i = 0; i < 50000; ++i) {
    const Key key{static_cast<int>(random() % 300u) - 150, static_cast<int>(random() % 300u)};
    const bool isNew = !model.contains(key);
    if (isNew) order.push_back(key);
    // Insert leaves the value of a known key alone, as emplace does, while Update overwrites it;
    // neither moves the key in the order.
    if (i % 2) {
      ASSERT_EQ(table.Insert(key, i), isNew);
      model.emplace(key, i);
    } else {
      table.Update(key, i);
      model[key] = i;
    }
    const Key other{static_cast<int>(random() % 300u) - 150, static_cast<int>(random() % 300u)};
    const auto found = model.find(other);
    // Locate gives 0 both for a missing key and for a stored 0, as after step 0; Find tells them
    // apart.
    ASSERT_EQ(table.Locate(other), found == model.end() ? 0 : found->second);
    ASSERT_EQ(table.Find(other) != nullptr, found != model.end());
  }
  ASSERT_EQ(table.Size(), static_cast<int>(order.size()));
  std::size_t place = 0;
  for (const auto& [key, value] : table) {
    ASSERT_EQ(key, order[place++]);
    ASSERT_EQ(value, model[key]);
  }
  table.RemoveAll();
  EXPECT_EQ(table.Find({1, 1}), nullptr);

  VRKHTable_K_D<double, int> numbers;
  numbers.Insert(0.0, 7);
  // Equal keys must hash alike even where their bits differ, as for 0.0 and -0.0.
  EXPECT_EQ(numbers.Locate(-0.0), 7);
}

// Edges of a grid fall evenly into the slots of a table.
TEST(Hash, SpreadsTheEdgesOfAGrid) {
  std::vector<int> counts(1 << 14);
  int nbEdges = 0;
  for (int v = 0; v < 1 << 16; ++v)
    for (const int w : {v + 1, v + 256, v + 257}) {
      ++counts[VRKHash{}(std::pair{v, w}) & (counts.size() - 1)];
      ++nbEdges;
    }
  // 196608 edges in 16384 slots make 12 on average; no slot may hold 60.
  EXPECT_LT(*std::max_element(counts.begin(), counts.end()), 5 * nbEdges / static_cast<int>(counts.size()));
}

TEST(RawColl, EditsLikeAVector) {
  std::mt19937 random(2);
  for (const int size : {0, 5, 31, 400}) {  // short lists are searched, long ones hashed
    VRKRawCollint list, other;
    for (int i = 0; i < size; ++i) {
      list.Append(static_cast<int>(random() % 50u));
      if (i % 3 == 0) other.Append(static_cast<int>(random() % 50u));
    }
    const auto contains = [](const VRKRawCollint& in, int value) {
      return std::find(in.begin(), in.end(), value) != in.end();
    };
    VRKRawCollint rest, common, unique;
    for (const int value : list) {
      (contains(other, value) ? common : rest).Append(value);
      if (!contains(unique, value)) unique.Append(value);
    }
    // Order and duplicates of the first list are kept.
    EXPECT_EQ(VRKRawCollint::Intersection(list, other), common);
    VRKRawCollint edited = list;
    edited.Remove(other);
    EXPECT_EQ(edited, rest);
    edited = list;
    edited.RemoveDuplicates();
    EXPECT_EQ(edited, unique);
    edited = list;
    edited.Append(edited);
    EXPECT_EQ(edited.Size(), 2 * size);
  }
  VRKRawCollint list{3, 1, 2};
  EXPECT_EQ(list[1], 3);
  EXPECT_EQ(list.Locate(2), 3);
  EXPECT_EQ(list.Locate(9), 0);
  // Places count from 1: {3, 1, 2} becomes {9, 3, 1, 2}, then loses its fourth element.
  list.InsertAt(1, 9);
  list.RemoveAt(4);
  EXPECT_EQ(list, (VRKRawCollint{9, 3, 1}));
  list.QuickSort();
  EXPECT_EQ(list, (VRKRawCollint{1, 3, 9}));
}

// Moved to larger memory some twenty times, not once for each short list.
TEST(RawColl, GrowsByShortListsInLinearTime) {
  const VRKRawCollint few{1, 2, 3};
  VRKRawCollint list;
  int nbMoves = 0;
  for (int i = 0; i < 100000; ++i) {
    const int* former = list.Size() > 0 ? &list[1] : nullptr;
    list.Append(few);
    nbMoves += &list[1] != former;
  }
  EXPECT_LT(nbMoves, 50);
}

TEST(CollectThreads, JoinListsInOrder) {
  const std::vector<int> found = VRKParallelCollect<int>(5, 30000, [](int i, std::vector<int>& list) {
    for (int k = 0; k < i % 3; ++k) list.push_back(i);
  });
  EXPECT_TRUE(std::is_sorted(found.begin(), found.end()));
  // Each i adds i % 3 entries: 30000 for 0 to 29999, less 4 for the skipped 0 to 4.
  EXPECT_EQ(found.size(), 29996u);
}

}  // namespace
