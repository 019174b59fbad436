#pragma once

#include <deque>
#include <span>
#include <vector>

#include "mesh/mesh.h"

// Values that are made at the first question, each for a triangle or for several that share it.
template <class Value>
class TriangleTable {
 public:
  explicit TriangleTable(const VRKIPolyMesh& mesh)
      : m_Places(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1) {}

  const Value* Find(int triangle) const {  // null while there is none
    const int place = m_Places[static_cast<std::size_t>(triangle)];
    return place == 0 ? nullptr : &m_Values[static_cast<std::size_t>(place) - 1];
  }
  // The triangles may be a list of the value's own. It stays where it is from now on.
  const Value& Add(std::span<const int> triangles, Value&& value) {
    const int place = static_cast<int>(m_Values.size()) + 1;
    for (const int t : triangles) m_Places[static_cast<std::size_t>(t)] = place;
    return m_Values.emplace_back(std::move(value));
  }

 private:
  std::vector<int> m_Places;  // by triangle, from 1; 0 = none
  std::deque<Value> m_Values;
};
