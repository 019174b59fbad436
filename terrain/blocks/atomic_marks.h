/*
 * Threads mark numbers from 0 to below the size given to Reset, which must come first because
 * nothing checks the range.
 */
#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

// One mark per number, set from any thread.
class AtomicMarks {
 public:
  void Reset(int size) { m_Marks = std::vector<std::atomic<std::uint8_t>>(static_cast<std::size_t>(size)); }
  // Relaxed order keeps each mark whole but orders no other data: join the marking threads before
  // GetNumbers.
  void Set(int number) { m_Marks[static_cast<std::size_t>(number)].store(1, std::memory_order_relaxed); }
  bool TestAndSet(int number) {  // true for the first caller
    return m_Marks[static_cast<std::size_t>(number)].exchange(1, std::memory_order_relaxed) == 0;
  }
  std::vector<int> GetNumbers() const {  // increasing
    std::vector<int> numbers;
    for (std::size_t i = 0; i < m_Marks.size(); ++i)
      if (m_Marks[i].load(std::memory_order_relaxed) != 0) numbers.push_back(static_cast<int>(i));
    return numbers;
  }

 private:
  std::vector<std::atomic<std::uint8_t>> m_Marks;
};
