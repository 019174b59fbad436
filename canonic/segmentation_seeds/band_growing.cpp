#include "segmentation_seeds/band_growing.h"

#include <bit>

#include "part_surface/facets_on_form.h"

double GetDepthOfEdge(const VRKIPolySurface& mesh, const VRKPolyCircleChain& circle, int a, int b) {
  return mesh.GetVertexPosition(a).SquareDistanceTo(mesh.GetVertexPosition(b)) / (8 * circle._Radius);
}

int VRKPolyBandGrowingStrategy::GetThirdVertex(const VRKRawCollint& triangle, const Rung& rung) {
  for (const int vertex : triangle)
    if (vertex != rung.first && vertex != rung.second) return vertex;
  return 0;
}

VRKPolyBandGrowingStrategy::Rung VRKPolyBandGrowingStrategy::GetOppositeSide(const VRKRawCollint& quadrangle,
                                                                             const Rung& rung) {
  const int i = quadrangle.Locate(rung.second);
  if (i == 0) return {0, 0};
  if (GetCorner(quadrangle, i + 1) == rung.first)
    return {GetCorner(quadrangle, i + 3), GetCorner(quadrangle, i + 2)};
  if (GetCorner(quadrangle, i + 3) == rung.first)
    return {GetCorner(quadrangle, i + 1), GetCorner(quadrangle, i + 2)};
  return {0, 0};
}

const VRKPolyPlanePatch* VRKPolyBandGrowingStrategy::FindSeedAcrossEdge(const VRKPolyPlanePatch& seed,
                                                                        const Rung& rung) const {
  const auto getCell = [&](int id) -> const VRKPolyPlanePatch* {
    const auto* plane = m_Segments.GetPatchAs<VRKPolyPlanePatch>(id);
    if (!plane || plane == &seed || plane->_BoundaryVertices.Size() > 4) return nullptr;
    const VRKRawCollint& outline = plane->_BoundaryVertices;
    for (int i = 1; i <= outline.Size(); ++i) {
      const int a = outline[i], b = GetCorner(outline, i + 1);
      if ((a == rung.second && b == rung.first) || (a == rung.first && b == rung.second)) return plane;
    }
    return nullptr;
  };
  // Round a thin plate a band would turn back.
  const auto getFree = [&](const VRKPolyPlanePatch* plane) {
    constexpr double kBack = -0.01;  // cosine of a little more than 90 degrees
    return plane && m_Finder.IsSeedAvailable(plane->GetId()) &&
                   Dot(GetAxis(plane->_Form), GetAxis(seed._Form)) > kBack
               ? plane
               : nullptr;
  };

  // Most sides are a single edge, where at most one other seed lies. Where bodies touch, both triangles may
  // be the seed's own.
  const auto [t, u] = m_Surface.GetEdgeTrianglePair(rung.second, rung.first);
  const int ofT = m_Segments.GetElementPatch(t), ofU = m_Segments.GetElementPatch(u);
  if (t != 0 && (ofT != seed.GetId() || ofU != seed.GetId())) {
    for (const int id : {ofT, ofU})
      if (const auto* plane = getCell(id)) return getFree(plane);
    return nullptr;
  }
  for (const int id : m_Segments.GetPatchNeighbors(seed.GetId()))
    if (const auto* plane = getCell(id)) return getFree(plane);
  return nullptr;
}

// The usual fit takes the first, middle and last vertex. On a ring that is nearly closed, the last one stands
// beside the first and a little noise moves the circle far: there all vertices decide.
bool VRKPolyBandGrowingStrategy::IsCircle(VRKPolyCircleChain& chain) const {
  bool ok = false;
  chain.Fit(m_Tolerances, ok);
  const int size = chain._Chain.Size();
  if (ok || size < 8 || chain._AxisOnly) return ok;
  const int first = chain._Chain[1];
  const bool isRing = GetLength(first, chain._Chain[size]) < GetLength(first, chain._Chain[size / 2]);
  return isRing && chain.FitAllVertices(m_Tolerances);
}

bool VRKPolyBandGrowingStrategy::MayBeCircle(const VRKPolyCircleChain& chain) const {
  const auto size = static_cast<unsigned int>(chain._Chain.Size());
  if (size < 8 || !std::has_single_bit(size)) return true;
  VRKPolyCircleChain trial = chain;
  return IsCircle(trial);
}

bool VRKPolyBandGrowingStrategy::MeetsFlat(const VRKPolyCircleChain& chain, int vertex) const {
  constexpr int kMostEdges = 8;
  const int size = chain._Chain.Size(), last = chain.GetLastVertex();
  if (!chain._Fitted || size < 2) return false;
  const bool growsAtFront = last == chain._Chain[1];
  std::array<double, kMostEdges + 1> depths{GetDepthOfEdge(m_Surface, chain, last, vertex)};
  const int nbEdges = std::min(size - 1, kMostEdges);
  for (int i = 1; i <= nbEdges; ++i) {
    const int place = growsAtFront ? i : size - i;
    depths[i] = GetDepthOfEdge(m_Surface, chain, chain._Chain[place], chain._Chain[place + 1]);
  }
  const std::span<double> all = std::span(depths).first(nbEdges + 1);
  std::iter_swap(std::ranges::max_element(all), all.begin());
  return IsFlatBetween(all[0], all.subspan(1), m_Tolerances._Exact);
}

std::optional<VRKPolyCircleChain> VRKPolyBandGrowingStrategy::TryAddVertex(const VRKPolyCircleChain& chain,
                                                                           int vertex) const {
  const auto followsCircle = [&](const VRKPolyCircleChain& circle) {
    return circle.DistanceToVertex(vertex) <= m_Tolerances._Exact &&
           circle.DistanceToEdgeMiddle(chain.GetLastVertex(), vertex) <= m_Tolerances._Sag;
  };
  if (MeetsFlat(chain, vertex)) return std::nullopt;
  VRKPolyCircleChain extended = chain;
  const bool closesRing = extended.AddVertex(vertex) < 0;
  if (chain._Fitted && !followsCircle(chain)) {
    // The edge that closes a ring is no part of its chain: the flat of a shaft has both ends on the circle.
    if (!IsCircle(extended) || (closesRing && !followsCircle(extended))) return std::nullopt;
  }
  return extended;
}
