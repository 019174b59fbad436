#pragma once

#include <cstdint>
#include <vector>

#include "../system/raw_coll.h"

// Disjoint sets of numbers from 1, such as the triangles of each patch: what a segmentation leaves to its
// caller. Subsets count from 1 and their numbers are never used again until Empty. An element lies in one
// subset at most; adding it to another one moves it.
//
// Elements keep the order in which they came. Adding, moving and removing one takes constant time.
class VRKPolyIntegerSetPartition {
 public:
  explicit VRKPolyIntegerSetPartition(int expectedSubSets = 0) {
    m_SubSets.reserve(std::max(expectedSubSets, 0));
  }

  void Empty();  // costs what it holds, not what it once held
  int MakeSubSet() {
    m_SubSets.emplace_back();
    return static_cast<int>(m_SubSets.size());
  }
  void AddElementToSubSet(int element, int id);  // an element below 1 or an unknown subset changes nothing
  void RemoveElement(int element);
  void EmptySubSet(int id);

  VRKRawCollint GetSubSets() const;  // those that hold an element, by increasing number
  VRKRawCollint GetSubSetElements(int id) const;
  VRKRawCollint GetLastElements(int id, int count) const;  // the newest, in the same order
  int GetNbElements(int id) const { return IsSubSet(id) ? m_SubSets[id - 1].count : 0; }
  int GetFirstElement(int id) const { return IsSubSet(id) ? m_SubSets[id - 1].first : 0; }  // 0 when empty
  // Higher by 1 for each element that has come or gone: what was measured on a subset holds as long as it
  // stays. When it has risen as the number of elements has, nothing but new ones has come since.
  std::uint32_t GetStamp(int id) const { return IsSubSet(id) ? m_SubSets[id - 1].stamp : 0; }
  int GetSubSetOfElement(int element) const {  // 0 = none
    return element > 0 && element <= static_cast<int>(m_Elements.size()) ? m_Elements[element - 1].owner : 0;
  }

 private:
  struct Element {  // a link in the list of its owner; 0 = none
    int owner = 0, previous = 0, next = 0;
  };
  struct SubSet {
    int first = 0, last = 0, count = 0;
    std::uint32_t stamp = 1;
  };

  bool IsSubSet(int id) const { return id > 0 && id <= static_cast<int>(m_SubSets.size()); }

  std::vector<Element> m_Elements;  // by element − 1
  std::vector<SubSet> m_SubSets;    // by number − 1
};
using VRKPolyIntegerSetCover = VRKPolyIntegerSetPartition;

inline void VRKPolyIntegerSetPartition::Empty() {
  for (int id = 1; id <= static_cast<int>(m_SubSets.size()); ++id) EmptySubSet(id);
  m_SubSets.clear();
}

inline void VRKPolyIntegerSetPartition::AddElementToSubSet(int element, int id) {
  if (element < 1 || !IsSubSet(id) || GetSubSetOfElement(element) == id) return;
  RemoveElement(element);
  if (element > static_cast<int>(m_Elements.size())) m_Elements.resize(element);
  SubSet& subSet = m_SubSets[id - 1];
  m_Elements[element - 1] = {id, subSet.last, 0};
  (subSet.last != 0 ? m_Elements[subSet.last - 1].next : subSet.first) = element;
  subSet.last = element;
  ++subSet.count;
  ++subSet.stamp;
}

inline void VRKPolyIntegerSetPartition::RemoveElement(int element) {
  const int id = GetSubSetOfElement(element);
  if (id == 0) return;
  const Element link = m_Elements[element - 1];
  SubSet& subSet = m_SubSets[id - 1];
  (link.previous != 0 ? m_Elements[link.previous - 1].next : subSet.first) = link.next;
  (link.next != 0 ? m_Elements[link.next - 1].previous : subSet.last) = link.previous;
  --subSet.count;
  ++subSet.stamp;
  m_Elements[element - 1] = {};
}

inline void VRKPolyIntegerSetPartition::EmptySubSet(int id) {
  if (!IsSubSet(id)) return;
  for (int element = m_SubSets[id - 1].first; element != 0;) {
    const int next = m_Elements[element - 1].next;
    m_Elements[element - 1] = {};
    element = next;
  }
  m_SubSets[id - 1] = {0, 0, 0, m_SubSets[id - 1].stamp + 1};
}

inline VRKRawCollint VRKPolyIntegerSetPartition::GetSubSets() const {
  VRKRawCollint ids;
  for (int id = 1; id <= static_cast<int>(m_SubSets.size()); ++id)
    if (m_SubSets[id - 1].count > 0) ids.Append(id);
  return ids;
}

inline VRKRawCollint VRKPolyIntegerSetPartition::GetSubSetElements(int id) const {
  VRKRawCollint elements;
  elements.Reserve(GetNbElements(id));
  for (int element = GetFirstElement(id); element != 0; element = m_Elements[element - 1].next)
    elements.Append(element);
  return elements;
}

inline VRKRawCollint VRKPolyIntegerSetPartition::GetLastElements(int id, int count) const {
  std::vector<int> elements(static_cast<std::size_t>(std::clamp(count, 0, GetNbElements(id))));
  int element = elements.empty() ? 0 : m_SubSets[id - 1].last;
  for (auto place = elements.rbegin(); place != elements.rend(); ++place) {
    *place = element;
    element = m_Elements[element - 1].previous;
  }
  return VRKRawCollint(std::move(elements));
}
