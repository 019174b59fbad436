#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "blocks/atomic_marks.h"
#include "blocks/operator_run.h"
#include "blocks/path_points.h"

// The directions in which a path can leave each vertex, downhill and uphill, the steepest first: along edges,
// and across triangles whose steepest line through the vertex reaches the opposite side. Kept in 16 bytes
// each; a Slope is made when one is asked for.
class VertexSlopes {
 public:
  VertexSlopes(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
      : m_Mesh(mesh), m_Resolution(tolerance.GetResolution()) {}

  // Throws VRKError "Null triangle slope" on a horizontal triangle when these are tested for. Marks the
  // vertices at which a steepest line begins or ends.
  void Compute(VRKPolySteepestSlopeOperator& slopes, const OperatorRun& run, bool isFlatTested,
               AtomicMarks& singular);

  int GetCount(int vertex, int flag) const;
  Slope Get(int vertex, int flag, int place) const;  // place from 0
  std::vector<Slope> GetAll(int vertex, int flag) const;
  // Those into some elements around the vertex: sorted pairs of 0 and a triangle or 1 and a neighbour.
  std::vector<Slope> GetAllInto(int vertex, int flag, std::span<const std::pair<int, int>> elements) const;

 private:
  struct Record {
    std::int32_t element;  // neighbour vertex, or triangle
    std::int32_t corner;   // of the vertex in the triangle; −1 for a neighbour
    double param;          // of the exit from the triangle
  };
  using Lists = std::array<std::vector<Record>, 2>;  // ascending, descending

  Lists ComputeAt(int vertex, const OperatorRun& run, bool isFlatTested, AtomicMarks& singular) const;
  double FindExit(int vertex, int triangle, int corner, const VRKMathVector& slope,
                  AtomicMarks& singular) const;
  Slope MakeSlope(int vertex, int flag, const Record& record) const;
  std::size_t GetStart(int vertex, int flag) const {
    return m_Starts[2 * static_cast<std::size_t>(vertex) + flag];
  }

  const VRKIPolyMesh& m_Mesh;
  double m_Resolution;
  VRKPolySteepestSlopeOperator* m_SlopeOpe = nullptr;
  std::vector<Record> m_Records;      // ascending and descending list of vertex 0, 1, 2, …
  std::vector<std::size_t> m_Starts;  // by 2 · vertex + flag, and the end
};

// Order of the slopes in a list: of descending ones the lowest direction first, of ascending ones the
// highest. Ten digits count, so that rounding does not choose between equal ones.
bool IsSteeper(int flag, const Slope& a, const Slope& b);
