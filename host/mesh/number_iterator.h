#pragma once

#include <iterator>

// Walks the living elements of an owner by increasing number. A value: it borrows the owner, costs nothing to
// hold, and a copy has its own place. It covers what lives at Begin; elements added later come after a new
// Begin only, removed ones are skipped. It is its own range, which starts anew wherever the iterator stands:
// for (int t : mesh.GetTriangleIterator()).
//
// Elements names the kind: Last(owner) is its highest number, IsAlive(owner, number) tells whether it still
// stands.
template <class Owner, class Elements>
class VRKNumberIterator {
 public:
  VRKNumberIterator() = default;  // at its end
  explicit VRKNumberIterator(const Owner& owner) : m_Owner(&owner) { Begin(); }

  void Begin() {
    m_Last = m_Owner ? Elements::Last(*m_Owner) : 0;
    m_Current = 0;
    if (m_Last > 0)
      Next();
    else
      m_Current = 1;
  }
  bool IsEnd() const { return m_Current > m_Last; }
  int Get() const { return IsEnd() ? 0 : m_Current; }
  void Next() {
    if (IsEnd()) return;
    do ++m_Current;
    while (m_Current <= m_Last && !Elements::IsAlive(*m_Owner, m_Current));
  }

  VRKNumberIterator begin() const {
    VRKNumberIterator first = *this;
    first.Begin();
    return first;
  }
  std::default_sentinel_t end() const { return {}; }
  int operator*() const { return m_Current; }
  VRKNumberIterator& operator++() {
    Next();
    return *this;
  }
  friend bool operator==(const VRKNumberIterator& i, std::default_sentinel_t) { return i.IsEnd(); }

 private:
  const Owner* m_Owner = nullptr;
  int m_Current = 1;
  int m_Last = 0;
};
