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
  const Value& Add(std::span<const int> triangles, Value value) {  // stays where it is
    m_Values.push_back(std::move(value));
    for (const int t : triangles) m_Places[static_cast<std::size_t>(t)] = static_cast<int>(m_Values.size());
    return m_Values.back();
  }

 private:
  std::vector<int> m_Places;  // by triangle, from 1; 0 = none
  std::deque<Value> m_Values;
};
