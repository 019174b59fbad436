/*
 * Appends a thousand numbers and requires that each one keeps its address while the array grows
 * block by block.
 */
#include "point_search/chunked_ptr_array.h"

#include <gtest/gtest.h>

namespace {

TEST(ChunkedArray, NeverMovesAnElement) {
  EXPECT_EQ((VRKPolyChunkedPtrArray<int, 64>::_BlockSize), 128u);
  EXPECT_EQ((VRKPolyChunkedPtrArray<int, 5>::_BlockSize), 8u);
  VRKPolyChunkedPtrArray<int, 5> array;
  std::vector<int*> places;
  for (int i = 1; i <= 1000; ++i) {
    ASSERT_EQ(array.Append(3 * i), static_cast<unsigned>(i));
    // Elements are numbered from 1, so element i is places[i - 1].
    places.push_back(&array[static_cast<unsigned>(i)]);
  }
  for (int i = 1; i <= 1000; ++i) {
    EXPECT_EQ(&array[static_cast<unsigned>(i)], places[i - 1]);
    EXPECT_EQ(*places[i - 1], 3 * i);
  }
}

}  // namespace
