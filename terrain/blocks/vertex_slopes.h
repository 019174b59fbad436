#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "blocks/atomic_marks.h"
#include "blocks/operator_run.h"
#include "blocks/path_points.h"

// The directions in which a path can leave each vertex, downhill and uphill, the steepest first: along edges,
// and across triangles whose steepest line through the vertex reaches the opposite side. The steepest of both
// kinds are kept, the others are found again when one asks for them.
class VertexSlopes {
 public:
  VertexSlopes(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
      : m_Mesh(mesh), m_Tolerance(tolerance) {}

  // When level ground is tested for, throws VRKError "Null triangle slope" on a horizontal triangle that has
  // room on the plan, and at a vertex with no other triangles than horizontal ones. Marks the vertices at
  // which a steepest line begins or ends.
  void Compute(VRKPolySteepestSlopeOperator& slopes, const OperatorRun& run, bool isFlatTested,
               AtomicMarks& singular);

  // Before Compute, and as long as the mesh has no new ones.
  bool KnowsAllVertices() const {
    return m_Steepest.empty() || m_Mesh.GetMaxVertexIndex() < static_cast<int>(m_Steepest.size());
  }
  bool Has(int vertex, int flag) const {
    return vertex > 0 && vertex < static_cast<int>(m_Steepest.size()) &&
           m_Steepest[vertex][flag].element != 0;
  }
  bool IsOnBorder(int vertex) const { return m_IsOnBorder[vertex] != 0; }  // at once, however many neighbours
  Slope GetSteepest(int vertex, int flag) const;                           // of a vertex that has one
  std::vector<Slope> GetAll(int vertex, int flag) const;
  // Those into some elements around the vertex: pairs of 0 and a triangle or 1 and a neighbour.
  std::vector<Slope> GetAllInto(int vertex, int flag, std::span<const std::pair<int, int>> elements) const;

 private:
  struct Record {
    std::int32_t element = 0;  // neighbour vertex, or triangle; 0 = none
    std::int32_t corner = -1;  // of the vertex in the triangle; −1 for a neighbour
    double param = 0;          // of the exit from the triangle
  };

  void FindSteepest(int vertex, AtomicMarks& singular);
  std::optional<Record> FindLineAcross(int vertex, int triangle, AtomicMarks* singular) const;
  int GetFlag(int vertex, const VRKMathPoint& target) const;
  Slope MakeSlope(int vertex, int flag, const Record& record) const;

  const VRKIPolyMesh& m_Mesh;
  VRKTolerance m_Tolerance;
  VRKPolySteepestSlopeOperator* m_SlopeOpe = nullptr;
  std::vector<std::array<Record, 2>> m_Steepest;  // by vertex: ascending, descending
  std::vector<std::uint8_t> m_IsOnBorder;         // by vertex
};

// Order of the slopes in a list: of descending ones the lowest direction first, of ascending ones the
// highest. Ten digits count, so that rounding does not choose between equal ones.
bool IsSteeper(int flag, const Slope& a, const Slope& b);
