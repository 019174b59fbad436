/*
 * Refines the patch mesh by splitting each triangle into four, level by level. The mesh is first
 * copied to plain arrays, vertices at one place are joined there, and each level adds its edge
 * middles to the same arrays; the refined mesh is built from them at the end. Joining has to come
 * before splitting, because middles are shared by vertex number and not by position.
 */
#include <algorithm>

#include "VRKPolyP2D_UtilKTW.h"
#include "math/box.h"
#include "math/curved_facets.h"
#include "mesh_tools/checks.h"
#include "system/output.h"

namespace {

struct Facets {
  std::vector<VRKMathPoint> positions;  // vertex v at v − 1
  std::vector<VRKMathVector> normals;
  std::vector<std::array<int, 3>> triangles;
};

// Vertices at one place, to single precision, become the first of them; not where a triangle would vanish.
void JoinVertices(const VRKMathPoint& centre, Facets& facets) {
  VRKMapOfFloatsToInt vertices(static_cast<int>(facets.positions.size()));
  std::vector<int> joined(facets.positions.size() + 1);
  for (int v = 1; v < std::ssize(joined); ++v) {
    const VRKMathPoint& p = facets.positions[v - 1];
    // Offsets from the centre stay small even for a patch far from the origin, so single precision
    // keeps more of their digits.
    const VRKMathVector d = p - centre;
    const std::array<float, 3> place{static_cast<float>(d.x), static_cast<float>(d.y),
                                     static_cast<float>(d.z)};
    if (!vertices.Insert(place, v))
      VRKHVMOutput::GetOut() << "      ... LOD_PolyMesh : Deux Vertex identiques " << v << " / " << p << "\n";
    joined[v] = vertices.Locate(place);
  }
  // Undoes a join that would give an edge two equal ends: with 5 and 8 both joined to 3, an edge
  // from 5 to 8 gives 8 its own number back.
  for (const auto& corners : facets.triangles)
    for (int k = 0; k < 3; ++k) {
      const int a = corners[k], b = corners[(k + 1) % 3];
      if (joined[a] == joined[b]) joined[std::max(a, b)] = std::max(a, b);
    }
  // Vertices joined away stay in the arrays without a triangle, so the other numbers remain valid.
  for (auto& corners : facets.triangles)
    for (int& v : corners) v = joined[v];
}

// One vertex in the middle of each edge, known by the edge's ends.
class EdgeMiddles {
 public:
  EdgeMiddles(Facets& facets, bool isCurved)
      : m_Facets(facets), m_IsCurved(isCurved), m_Middles(static_cast<int>(2 * facets.triangles.size())) {}

  int Get(int v, int w) {
    // With the ends sorted, both triangles of an edge ask for the same key, and the second gets
    // the vertex made for the first.
    const auto [a, b] = std::minmax(v, w);
    const int next = static_cast<int>(m_Facets.positions.size()) + 1;
    if (!m_Middles.Insert({a, b}, next)) return m_Middles.Locate({a, b});
    const VRKMathPoint p = m_Facets.positions[a - 1], q = m_Facets.positions[b - 1];
    const VRKMathVector np = m_Facets.normals[a - 1], nq = m_Facets.normals[b - 1];
    m_Facets.positions.push_back(m_IsCurved ? VRKPolyMathPNTriangleSurface::EvaluateEdge(p, q, np, nq, 0.5)
                                            : Lerp(p, q, 0.5));
    m_Facets.normals.push_back((np + nq).Normalized());
    return next;
  }

 private:
  Facets& m_Facets;
  bool m_IsCurved;
  VRKHTable_K_D<std::pair<int, int>, int> m_Middles;
};

void Refine(Facets& facets, bool isCurved) {
  EdgeMiddles middles(facets, isCurved);
  std::vector<std::array<int, 3>> parts;
  parts.reserve(4 * facets.triangles.size());
  for (const auto& [a, b, c] : facets.triangles) {
    const int ab = middles.Get(a, b), bc = middles.Get(b, c), ca = middles.Get(c, a);
    // Three corner parts and the middle one, all turning the same way as their parent. Ten
    // triangles become 40 after one level and 160 after two.
    parts.insert(parts.end(), {{a, ab, ca}, {b, bc, ab}, {c, ca, bc}, {ab, bc, ca}});
  }
  facets.triangles = std::move(parts);
}

}  // namespace

int VRKPolyP2D_UtilKTW::LOD_PolyMesh(int iLevels, VRKPolyPtr<VRKIPolyMesh>& oMesh, bool iCurved) {
  oMesh = {};
  if (iLevels < 1) return 0;
  Facets facets;
  if (GetTriangles(facets.positions, facets.normals, facets.triangles) < 0) return _Error;
  oMesh = VRKIPolyMesh::New();
  if (facets.triangles.size() <= 1) return 12348;
  const VRKMathBox box = _Mesh->GetBoundingBox();
  JoinVertices(Lerp(box.GetLowLimit(), box.GetHighLimit(), 0.5), facets);
  for (int level = 0; level < iLevels; ++level) Refine(facets, iCurved);
  oMesh = VRKIPolyMesh::New(facets.positions, facets.triangles);
  if (VRKPolyMeshConsistentOrientationChecker::Check(*oMesh) != 0)
    VRKPolyMeshConsistentOrientationChecker::MakeConsistent(*oMesh);
  _Error = 0;
  return 0;
}
