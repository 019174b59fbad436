/*
 * Keeps the list of found primitives in order and sorts it by size or by kind and score. Storage
 * owns the objects, while the order holds bare pointers to them. Removal is only a flag that Get
 * filters out, so pointers to removed primitives stay valid until Clear.
 */
#include "cloud_primitives/primitives.h"

#include <algorithm>
#include <array>

#include "system/error.h"

std::vector<AbstractPrimitive*> PrimitiveList::Get() const {
  std::vector<AbstractPrimitive*> living;
  living.reserve(m_Order.size());
  std::copy_if(m_Order.begin(), m_Order.end(), std::back_inserter(living),
               [](const AbstractPrimitive* p) { return !p->_Removed; });
  return living;
}

void PrimitiveList::Clear() {
  m_Order.clear();
  m_Storage.clear();
}

void PrimitiveList::SortPrimitivesByDecreasingSize() {
  std::stable_sort(m_Order.begin(), m_Order.end(),
                   [](const AbstractPrimitive* a, const AbstractPrimitive* b) {
                     if (a->_Content.size() != b->_Content.size())
                       return a->_Content.size() > b->_Content.size();
                     return a->_Index < b->_Index;
                   });
}

void PrimitiveList::SortPrimitivesByTypeAndScore() {
  constexpr int kNone = -1;
  // Indexed by Kind, so it must follow the order of that enum: PLANE has rank 6 and TUBE rank 0.
  constexpr std::array kRank{6, 0, 2, 1, 3, 4, 5, kNone};  // by kind
  // Drops removed primitives from the order for good: clearing _Removed afterwards no longer
  // brings one back, unlike after the sort by size.
  m_Order = Get();
  for (const AbstractPrimitive* p : m_Order)
    if (kRank[p->GetType()] == kNone) VRKFatalError("Unexpected kind of primitive.");
  std::stable_sort(m_Order.begin(), m_Order.end(),
                   [&](const AbstractPrimitive* a, const AbstractPrimitive* b) {
                     if (kRank[a->GetType()] != kRank[b->GetType()])
                       return kRank[a->GetType()] < kRank[b->GetType()];
                     if (a->_Score != b->_Score) return a->_Score > b->_Score;
                     if (a->_Content.size() != b->_Content.size())
                       return a->_Content.size() > b->_Content.size();
                     return a->_Index < b->_Index;
                   });
}
