#pragma once

#include "system/hash_table.h"
#include "system/raw_coll.h"

// Triangles or vertices in the order in which they were added, each once. Costs what it holds.
class NumberSet {
 public:
  NumberSet() = default;
  explicit NumberSet(const VRKRawCollint& numbers) : m_Places(numbers.Size()) { Add(numbers); }

  bool Add(int number) {  // false when it is there
    if (!m_Places.Insert(number, GetSize() + 1)) return false;
    m_Numbers.Append(number);
    return true;
  }
  void Add(const VRKRawCollint& numbers) {
    for (const int number : numbers) Add(number);
  }
  bool Contains(int number) const { return m_Places.Find(number) != nullptr; }
  int GetPlace(int number) const { return m_Places.Locate(number); }  // from 1; 0 = absent
  const VRKRawCollint& GetNumbers() const { return m_Numbers; }
  int GetSize() const { return m_Numbers.Size(); }
  bool IsEmpty() const { return GetSize() == 0; }

  auto begin() const { return m_Numbers.begin(); }
  auto end() const { return m_Numbers.end(); }

 private:
  VRKRawCollint m_Numbers;
  VRKMapOfIntToInt m_Places;
};
