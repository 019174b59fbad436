/*
 * Answers from the surface if there is one, else from the curve. Each method checks its elements
 * before it writes, so a failure leaves the output untouched. Curved results come from the corner
 * positions together with the vertex normals or tangents, flat ones from the positions alone.
 */
#include "kernels/canonic_oper_data.h"

#include <algorithm>

#include "math/curved_facets.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"

HRESULT VRKPolyCanonicOperData::GetVertexPosition(int vertex, VRKMathPoint& point) const {
  if (_Surface && _Surface->IsValidVertex(vertex)) {
    point = _Surface->GetVertexPosition(vertex);
    return S_OK;
  }
  // Curve vertices count from 1, so the last one is GetNbVertices() itself.
  if (_Curve && vertex >= 1 && vertex <= _Curve->GetNbVertices()) {
    point = _Curve->GetVertexPosition(vertex);
    return S_OK;
  }
  return E_FAIL;
}

HRESULT VRKPolyCanonicOperData::GetFacetNormal(int facet, VRKMathVector& normal) const {
  if (!_Surface || !_Surface->IsValidTriangle(facet)) return E_FAIL;
  const std::array<VRKMathPoint, 3> p = _Surface->GetTrianglePositions(facet);
  // Without area the cross product has no usable direction, so the neighbours have to supply one.
  normal = VRKFacetHasArea(p) ? VRKFacetDoubledArea(p).Normalized() : GetNormalOfNeighbourhood(facet);
  return S_OK;
}

VRKMathVector VRKPolyCanonicOperData::GetNormalOfNeighbourhood(int facet) const {
  constexpr int kNbRings = 4;     // of triangles with a common edge
  std::vector<int> found{facet};  // ring after ring
  std::size_t ringStart = 0;
  for (int ring = 0; ring < kNbRings; ++ring) {
    // The end is fixed before the loop because found grows inside it; otherwise one ring would run
    // on into the next. Indices also survive the reallocation that push_back may cause.
    const std::size_t ringEnd = found.size();
    for (; ringStart < ringEnd; ++ringStart)
      for (const int neighbour : VRKTrianglesBeside(*_Surface, found[ringStart]))
        if (std::find(found.begin(), found.end(), neighbour) == found.end()) found.push_back(neighbour);
  }
  VRKMathVector longest;
  // Starts at 1 to pass over the facet itself. The product's length is twice the area, so the
  // longest belongs to the largest triangle.
  for (std::size_t i = 1; i < found.size(); ++i) {
    const VRKMathVector product = VRKFacetDoubledArea(_Surface->GetTrianglePositions(found[i]));
    if (product.SquareNorm() > longest.SquareNorm()) longest = product;
  }
  return longest.Normalized();
}

HRESULT VRKPolyCanonicOperData::GetTriangleCenter(int facet, VRKMathPoint& center) const {
  if (!_Surface || !_Surface->IsValidTriangle(facet)) return E_FAIL;
  const std::array<VRKMathPoint, 3> p = _Surface->GetTrianglePositions(facet);
  if (!_Interpolate) {
    center = VRKFacetCentroid(p);
    return S_OK;
  }
  const auto [a, b, c] = _Surface->GetTriangle(facet);
  // The weights must add up to 1, hence 0.34 for the last corner.
  center = VRKPolyMathPNTriangleSurface::Evaluate(
      p, {_Surface->GetNormal(a), _Surface->GetNormal(b), _Surface->GetNormal(c)}, {0.33, 0.33, 0.34});
  return S_OK;
}

HRESULT VRKPolyCanonicOperData::GetEdgeMiddle(int vertex1, int vertex2, VRKMathPoint& middle) const {
  VRKMathPoint p, q;
  // Success also shows that a surface or a curve is present, so without a surface _Curve can be
  // used below.
  if (GetVertexPosition(vertex1, p) < 0 || GetVertexPosition(vertex2, q) < 0) return E_FAIL;
  if (!_Interpolate) {
    middle = Lerp(p, q, 0.5);
  } else if (_Surface) {
    middle = VRKPolyMathPNTriangleSurface::EvaluateEdge(p, q, _Surface->GetNormal(vertex1),
                                                        _Surface->GetNormal(vertex2), 0.5);
  } else if (_Curve->HasTangents()) {
    middle = VRKPolyMathCubicBezierCurve::Evaluate(p, q, _Curve->GetTangent(vertex1),
                                                   _Curve->GetTangent(vertex2), 0.5);
  } else {
    return E_FAIL;
  }
  return S_OK;
}
