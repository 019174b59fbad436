#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

// Set of numbers from 0, one bit each. Memory comes in blocks of 4096 numbers, when one of them is met: a
// small set out of a million triangles costs little, and a large one no hashing.
class VRKNumberSet {
 public:
  VRKNumberSet() = default;
  explicit VRKNumberSet(std::span<const int> numbers) {
    for (const int number : numbers) Insert(number);
  }

  bool Insert(int number) {  // false when it is there
    const auto n = static_cast<std::uint32_t>(number);
    if (n / kBlock >= m_PlaceOfBlock.size()) m_PlaceOfBlock.resize(n / kBlock + 1);
    std::uint32_t& place = m_PlaceOfBlock[n / kBlock];
    if (place == 0) {
      m_Blocks.emplace_back();
      place = static_cast<std::uint32_t>(m_Blocks.size());
    }
    std::uint64_t& word = m_Blocks[place - 1][n % kBlock / 64];
    const std::uint64_t bit = std::uint64_t{1} << n % 64;
    if ((word & bit) != 0) return false;
    word |= bit;
    return true;
  }
  bool Contains(int number) const {
    const auto n = static_cast<std::uint32_t>(number);
    const std::uint32_t place = n / kBlock < m_PlaceOfBlock.size() ? m_PlaceOfBlock[n / kBlock] : 0;
    return place != 0 && (m_Blocks[place - 1][n % kBlock / 64] >> n % 64 & 1) != 0;
  }

 private:
  static constexpr std::uint32_t kBlock = 4096;

  std::vector<std::uint32_t> m_PlaceOfBlock;  // + 1 in m_Blocks; 0 = none yet
  std::vector<std::array<std::uint64_t, kBlock / 64>> m_Blocks;
};
