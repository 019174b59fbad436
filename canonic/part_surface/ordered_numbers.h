#pragma once

#include "system/number_set.h"
#include "system/raw_coll.h"

// Triangles or vertices in the order in which they were added, each once.
class OrderedNumbers {
 public:
  OrderedNumbers() = default;
  explicit OrderedNumbers(const VRKRawCollint& numbers) { Add(numbers); }

  bool Add(int number) {  // false when it is there
    if (!m_Members.Insert(number)) return false;
    m_Numbers.Append(number);
    return true;
  }
  void Add(const VRKRawCollint& numbers) {
    for (const int number : numbers) Add(number);
  }
  bool Contains(int number) const { return m_Members.Contains(number); }
  const VRKRawCollint& GetNumbers() const { return m_Numbers; }
  int GetSize() const { return m_Numbers.Size(); }
  bool IsEmpty() const { return GetSize() == 0; }

  auto begin() const { return m_Numbers.begin(); }
  auto end() const { return m_Numbers.end(); }

 private:
  VRKRawCollint m_Numbers;
  VRKNumberSet m_Members;
};
