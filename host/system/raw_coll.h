#pragma once

#include <algorithm>
#include <initializer_list>
#include <utility>
#include <vector>

#include "hash_table.h"

// A std::vector counted from 1: the form in which lists of vertices, triangles and numbers are handed round.
// Contiguous, so it converts to std::span. A new list owns no memory; RemoveAll keeps it for the next use.
template <class T>
class VRKRawColl {
 public:
  VRKRawColl() = default;
  VRKRawColl(std::initializer_list<T> values) : m_Values(values) {}
  explicit VRKRawColl(std::vector<T> values) : m_Values(std::move(values)) {}

  int Size() const { return static_cast<int>(m_Values.size()); }
  T& operator[](int position) { return m_Values[Index(position)]; }  // 1 … Size()
  const T& operator[](int position) const { return m_Values[Index(position)]; }

  void Append(const T& value) { m_Values.push_back(value); }
  void Append(const VRKRawColl& list) {
    // Read first: the list may be this one. No room is reserved: a list that grows by many short ones would
    // be copied for each.
    const std::size_t count = list.m_Values.size();
    for (std::size_t i = 0; i < count; ++i) m_Values.push_back(list.m_Values[i]);
  }
  void Reserve(int size) { m_Values.reserve(static_cast<std::size_t>(std::max(size, 0))); }
  void InsertAt(int position, const T& value) {  // 1 = in front
    m_Values.insert(m_Values.begin() + (position - 1), value);
  }
  void RemoveAt(int position) { m_Values.erase(m_Values.begin() + (position - 1)); }
  // Every occurrence of every value; the rest keeps its order.
  void Remove(const VRKRawColl& values) {
    const Membership unwanted(values);
    std::erase_if(m_Values, [&](const T& value) { return unwanted.Contains(value); });
  }
  void RemoveAll() { m_Values.clear(); }

  int Locate(const T& value) const {  // first position, 0 = absent
    const auto found = std::find(m_Values.begin(), m_Values.end(), value);
    return found == m_Values.end() ? 0 : static_cast<int>(found - m_Values.begin()) + 1;
  }
  void RemoveDuplicates() {  // keeps the first of each
    if (Size() <= kLinearSearch) {
      auto last = m_Values.begin();
      for (auto it = m_Values.begin(); it != m_Values.end(); ++it)
        if (std::find(m_Values.begin(), last, *it) == last) *last++ = *it;
      m_Values.erase(last, m_Values.end());
    } else {
      VRKHTable_K_D<T, char> seen(Size());
      std::erase_if(m_Values, [&](const T& value) { return !seen.Insert(value, 1); });
    }
  }
  void QuickSort() { std::sort(m_Values.begin(), m_Values.end()); }

  // The entries of a that are in b, in the order of a.
  static VRKRawColl Intersection(const VRKRawColl& a, const VRKRawColl& b) {
    const Membership wanted(b);
    VRKRawColl common;
    for (const T& value : a)
      if (wanted.Contains(value)) common.Append(value);
    return common;
  }

  auto begin() { return m_Values.begin(); }
  auto end() { return m_Values.end(); }
  auto begin() const { return m_Values.begin(); }
  auto end() const { return m_Values.end(); }
  friend bool operator==(const VRKRawColl&, const VRKRawColl&) = default;

 private:
  static constexpr int kLinearSearch = 30;  // up to this length a scan is faster than a hash table

  static std::size_t Index(int position) { return static_cast<std::size_t>(position) - 1; }

  class Membership {
   public:
    explicit Membership(const VRKRawColl& list)
        : m_List(list), m_Set(list.Size() > kLinearSearch ? list.Size() : 0) {
      if (list.Size() > kLinearSearch)
        for (const T& value : list) m_Set.Insert(value, 1);
    }
    bool Contains(const T& value) const {
      return m_Set.Size() > 0 ? m_Set.Find(value) != nullptr : m_List.Locate(value) != 0;
    }

   private:
    const VRKRawColl& m_List;
    VRKHTable_K_D<T, char> m_Set;
  };

  std::vector<T> m_Values;
};

using VRKRawCollint = VRKRawColl<int>;
using VRKRawColldouble = VRKRawColl<double>;
