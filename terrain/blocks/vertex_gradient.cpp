/*
 * Finds for each vertex the directions in which valleys and ridges leave it, along marked edges
 * and across triangles whose steepest line passes through the vertex. Run has the slope, ridge and
 * ring operators do their work first, as the loop over the vertices reads all three, and then
 * stores a pair of sorted lists for each vertex, valleys first and ridges second.
 * GetGradientsAtVertex only reads that table.
 */
#include <algorithm>
#include <optional>

#include "VRKPolyVertexGradientOperator.h"
#include "blocks/ridge_valley.h"
#include "blocks/ring_operator.h"

namespace {

using Gradient = VRKPolyVertexGradientOperator::Gradient_t;
using Lists = std::pair<std::vector<Gradient>, std::vector<Gradient>>;

class VRKPolyVertexGradientOperatorImpl final : public VRKPolyVertexGradientOperator {
 public:
  VRKPolyVertexGradientOperatorImpl(const VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
      : m_Mesh(mesh), m_Tolerance(tolerance), m_Run("VRKPolyVertexGradientOperatorImpl") {}

  HRESULT Run() override {
    if (m_Run.IsSkipped("RunImpl")) return S_OK;
    // Made anew for each run: the mesh may have been edited after one that failed.
    m_SlopeOpe.emplace(m_Mesh, m_Tolerance);
    m_RidgeValleyOpe.emplace(m_Mesh, m_Tolerance);
    // The ridge and valley operator is handed a pointer into m_SlopeOpe, so the slope operator has
    // to be in place before this and must not be replaced while the other is in use.
    m_RidgeValleyOpe->SetSlopeOpe(&*m_SlopeOpe);
    m_RingOpe.emplace(m_Mesh);
    if (m_SlopeOpe->Run() < 0 || m_RidgeValleyOpe->Run() < 0 || m_RingOpe->Run() < 0) return E_FAIL;
    m_Gradients.assign(static_cast<std::size_t>(m_Mesh.GetMaxVertexIndex()) + 1, {});
    for (const int vertex : m_Mesh.GetVertexIterator()) {
      const VRKPolyRingDecomposition ring = m_RingOpe->GetDecomposedOneRing(vertex);
      // One vertex whose ring is not a single part ends the whole run: the vertices after it keep
      // empty lists, and Finish is not reached.
      if (ring.parts.size() != 1) {
        m_Run.Print("RunImpl", " : ");
        return E_FAIL;
      }
      m_Gradients[vertex] = FindGradients(vertex, ring.parts[0]);
    }
    return m_Run.Finish();
  }

  bool IsComputed() const override { return m_Run.IsComputed(); }

  Lists GetGradientsAtVertex(int vertex) const override {
    // Before the first run the table is empty, so every number gets empty lists; 0 is no vertex.
    return vertex > 0 && vertex < static_cast<int>(m_Gradients.size()) ? m_Gradients[vertex] : Lists{};
  }

 private:
  Lists FindGradients(int vertex, const VRKPolyRingDecomposition::Part_t& part) {
    Lists lists;
    auto& [valleys, ridges] = lists;
    for (const auto& element : part) {
      if (element.type == 1) {
        const VRKMathVector d =
            (m_Mesh.GetVertexPosition(element.index) - m_Mesh.GetVertexPosition(vertex)).Normalized();
        if (m_RidgeValleyOpe->IsRidgeEdge({vertex, element.index})) ridges.push_back({d, 0, element.index});
        if (m_RidgeValleyOpe->IsValleyEdge({vertex, element.index})) valleys.push_back({d, 0, element.index});
      } else if (element.previous && element.next) {
        AddTriangle(vertex, element.index, element.previous.index, element.next.index, lists);
      }
    }
    const auto height = [](const Gradient& g) { return g.m_Direction.z; };
    // Ridges go from the lowest direction to the highest, valleys the other way: heights 0.5, -0.2
    // and 0.1 become -0.2, 0.1, 0.5 for ridges and 0.5, 0.1, -0.2 for valleys. Equal heights keep
    // the order of the ring.
    std::stable_sort(ridges.begin(), ridges.end(),
                     [&](const auto& a, const auto& b) { return height(a) < height(b); });
    std::stable_sort(valleys.begin(), valleys.end(),
                     [&](const auto& a, const auto& b) { return height(a) > height(b); });
    return lists;
  }

  // A triangle between neighbours a and b that both lie above the vertex, or both below, gives the line
  // through the vertex if that runs between them.
  void AddTriangle(int vertex, int triangle, int a, int b, Lists& lists) {
    const bool isUp = m_RingOpe->IsLower(vertex, a);
    if (isUp != m_RingOpe->IsLower(vertex, b)) return;
    VRKMathVector direction;
    m_SlopeOpe->GetSlopeAtTriangle(triangle, direction);
    // The slope of a triangle points downhill; below two higher neighbours it is turned round, so
    // that it leads from the vertex into the triangle.
    if (isUp) direction = -direction;
    const auto cross = [](const VRKMathVector& p, const VRKMathVector& q) { return p.x * q.y - p.y * q.x; };
    const VRKMathPoint p = m_Mesh.GetVertexPosition(vertex);
    VRKMathVector toA = m_Mesh.GetVertexPosition(a) - p, toB = m_Mesh.GetVertexPosition(b) - p;
    if (cross(toA, toB) < 0) std::swap(toA, toB);  // closed rings run clockwise
    // Both products must be positive, so a line along a side is left out. With toA (1, 0) and toB
    // (0, 1), direction (1, 1) gives 1 and 1 and is taken, while (1, 0) gives 0 for the first.
    if (cross(toA, direction) > 0 && cross(direction, toB) > 0)
      (isUp ? lists.second : lists.first).push_back({direction, 1, triangle});
  }

  const VRKIPolyMesh& m_Mesh;
  const VRKTolerance m_Tolerance;
  OperatorRun m_Run;
  std::optional<VRKPolySteepestSlopeOperatorImpl> m_SlopeOpe;
  std::optional<VRKPolyRidgeValleyOperatorImpl2> m_RidgeValleyOpe;
  std::optional<VRKPolyRingOperatorImpl> m_RingOpe;
  std::vector<Lists> m_Gradients;  // by vertex
};

}  // namespace

std::unique_ptr<VRKPolyVertexGradientOperator> VRKPolyVertexGradientOperator::CreateInstance(
    const VRKIPolyMesh& mesh, const VRKTolerance& tolerance) {
  return std::make_unique<VRKPolyVertexGradientOperatorImpl>(mesh, tolerance);
}
