#include "kernels/folded_angle.h"
#include "math/circle.h"
#include "math/plane.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"
#include "segmentation_seeds/band_merger.h"
#include "segments/surface_on_form.h"
#include "system/output.h"

namespace {

// Mean direction of axes that may point to either side.
VRKMathVector GetMeanAxis(std::span<const VRKPolyCircleChain> circles) {
  VRKMathVector sum;
  for (const VRKPolyCircleChain& circle : circles)
    sum += Dot(circle._Axis, sum) < 0 ? -circle._Axis : circle._Axis;
  return sum.Normalized();
}

// Largest distance of the vertices from their own circles: the noise of the mesh.
double GetNoise(std::span<const VRKPolyCircleChain> circles) {
  double noise = 0;
  for (const VRKPolyCircleChain& circle : circles)
    for (const int vertex : circle._Chain) noise = std::max(noise, circle.DistanceToVertex(vertex));
  return noise;
}

// The sides of a chamfered pin stand in rings as well, but their edges run deep inside of these.
bool IsAngular(const VRKPolyCircleChain& circle) {
  constexpr double kDeepest = 0.15;  // of the radius: edges of a hexagon
  for (int i = 1; i < circle._Chain.Size(); ++i)
    if (circle.DistanceToEdgeMiddle(circle._Chain[i], circle._Chain[i + 1]) > kDeepest * circle._Radius)
      return true;
  return false;
}

// The corners of a bent bar stand on a circle, too, but its sides lie deep inside: at 0.293 of the radius in
// a square one, at 0.134 in a hexagon. A tube in five strips lies at 0.191. Rows that run right round the
// axis belong to no bar but to a round rim, of which three make half a hexagon.
bool IsSideOfBar(double depth, bool runsRound) {  // of the radius
  constexpr double kSquare = 0.24, kLeastOfHexagon = 0.12, kMostOfHexagon = 0.16;
  return depth > kSquare || (!runsRound && depth > kLeastOfHexagon && depth < kMostOfHexagon);
}

// The points leave the line through their ends by three times what they are off their circle, and by three
// times the noise: a cone with a little noise has circles of any large radius.
template <class Distance>
bool IsBent(std::span<const VRKMathPoint> meridian, Distance&& fromCircle, double noise) {
  VRKMathLine line;
  if (!line.Set(meridian.front(), meridian.back())) return true;
  double offLine = 0;
  for (const VRKMathPoint& p : meridian) {
    noise = std::max(noise, fromCircle(p));
    offLine = std::max(offLine, line.DistanceTo(p));
  }
  return offLine >= 3 * noise;
}

}  // namespace

// The tube's circle in the half-plane through the axis: distance from the axis, height along it. The sections
// must follow each other there, and the surface must keep near the circle between two of them: the two edges
// of a chamfer lie on a circle with any third one.
std::optional<TorusValues> VRKPolyTorusBandMerger::FitMeridian(std::span<const Section> sections,
                                                               std::span<const Circle> circles,
                                                               const VRKMathVector& axis) const {
  const VRKMathPoint reference = sections.front().centre;
  VRKMathVector sum;
  for (const Section& section : sections) sum += section.centre - reference;
  const VRKMathPoint origin = reference + sum / static_cast<double>(sections.size());
  std::vector<VRKMathPoint> meridian;
  for (const Section& section : sections) {
    const VRKMathVector offset = section.centre - origin;
    const double height = Dot(offset, axis);
    if (!((offset - height * axis).Norm() <= 2 * m_Tolerances._Exact)) return std::nullopt;
    meridian.push_back({section.radius, height, 0});
  }
  const auto circle = VRKMathSetOfPointsND::FindCircle(meridian, m_Tolerances._Exact);
  if (!circle || std::ranges::any_of(circles, IsAngular)) return std::nullopt;
  const auto fromCircle = [&](const VRKMathPoint& p) {
    return std::abs(p.DistanceTo(circle->centre) - circle->radius);
  };
  const bool runsRound = std::ranges::all_of(circles, [&](const Circle& c) {
    return m_Data.GetSurface()->IsEdge(c._Chain[1], c._Chain[c._Chain.Size()]);
  });
  for (std::size_t i = 0; i + 1 < meridian.size(); ++i) {
    const double depth = fromCircle(Lerp(meridian[i], meridian[i + 1], 0.5));
    if (!(depth <= m_Tolerances._Sag) || IsSideOfBar(depth / circle->radius, runsRound)) return std::nullopt;
  }
  if (!IsBent(meridian, fromCircle, GetNoise(circles))) return std::nullopt;
  const TorusValues torus{origin + circle->centre.y * axis, axis, circle->radius, std::abs(circle->centre.x)};
  // A torus without a hole has no form of its own; without later steps its rows are better off as cones.
  // Circles that are found exactly place the centre as exactly, however wide the tube.
  const bool isSphere = Is<SphereValues>(GetTrueForm(torus, {.smallestRing = m_Tolerances._Exact}));
  if (!m_IsStrict && !isSphere && !torus.HasHole()) return std::nullopt;
  return torus;
}

void VRKPolyTorusBandMerger::RecognizeTorus(int id) {
  if (!m_Segments.IsPatchRegistred(id)) return;
  VRKPolyBandPatch* torus = m_Segments.GetPatchOn<TorusValues>(id);
  if (!torus) torus = MakeTorusFromThreeBands(id);
  if (!torus) return;
  for (const Side side : {BeyondSecondCircle, BeyondFirstCircle})
    while (ExtendTorus(*torus, side)) {
    }
  AbsorbNeighbourSeeds(torus->GetId());
}

VRKPolyBandPatch* VRKPolyTorusBandMerger::MakeTorusFromThreeBands(int id) {
  const auto neighbours = FindRawNeighbours(id);
  if (!neighbours) return nullptr;
  const auto& [q1, q2] = *neighbours;
  const Circle &second = GetEnd(*m_Segments.GetBandPatch(id), BeyondSecondCircle),
               &first = GetEnd(*m_Segments.GetBandPatch(id), BeyondFirstCircle);

  const std::array sections{
      Section{q1.far._Radius, q1.far._Centre},
      Section{(q1.near._Radius + second._Radius) / 2, Lerp(q1.near._Centre, second._Centre, 0.5)},
      Section{(q2.near._Radius + first._Radius) / 2, Lerp(q2.near._Centre, first._Centre, 0.5)},
      Section{q2.far._Radius, q2.far._Centre}};
  const std::vector<Circle> circles{q1.far, q1.near, second, first, q2.near, q2.far};
  const VRKMathVector axis = GetMeanAxis(circles);
  if (!HasEqualSteps(sections)) return nullptr;
  const auto fit = FitMeridian(sections, circles, axis);
  if (!fit) return nullptr;
  const double turn =
      GetDirection(sections[0], sections[1], axis).AngleTo(GetDirection(sections[1], sections[2], axis));
  if (GoesStraightOn(q1.band, q1.end, axis, turn) || GoesStraightOn(q2.band, q2.end, axis, turn))
    return nullptr;
  if (m_IsStrict && fit->minor > m_LargestTube) {
    VRKHVMOutput::GetOut() << " On valid pas un tore de rayon (SmallRadius): " << fit->minor << "\n";
    return nullptr;
  }
  VRKPolyBandPatch& torus = m_Segments.AddCurvedPatch(*fit);
  SetUp(torus, {q1.far, q1.near, q2.near, q2.far}, {id, q1.band, q2.band});
  return &torus;
}

// Two cones that meet have, with a row of triangles each, the look of a torus. But there the next row goes on
// in the same direction.
bool VRKPolyTorusBandMerger::GoesStraightOn(int id, Side end, const VRKMathVector& axis, double turn) const {
  const VRKPolyBandPatch& band = *m_Segments.GetBandPatch(id);
  const Circle &far = GetEnd(band, end), &near = GetEnd(band, GetOpposite(end));
  const Section last{far._Radius, far._Centre};
  const VRKMathVector direction = GetDirection({near._Radius, near._Centre}, last, axis);
  for (const Continuation& next : FindBandsBeyond(id, end))
    if (direction.AngleTo(GetDirection(last, {next.far._Radius, next.far._Centre}, axis)) < turn / 4)
      return true;
  return false;
}

// Rows of a torus are evenly spaced.
bool VRKPolyTorusBandMerger::HasEqualSteps(std::span<const Section> sections) const {
  const auto getStep = [&](std::size_t i) { return GetStep(sections[i], sections[i + 1]); };
  for (std::size_t i = 1; i + 1 < sections.size(); ++i)
    if (!(std::abs(getStep(i) - getStep(0)) < m_Tolerances._Exact)) return false;
  return true;
}

bool VRKPolyTorusBandMerger::ExtendTorus(VRKPolyBandPatch& torus, Side side) {
  for (const Continuation& next : FindBandsBeyond(torus.GetId(), side))
    if (m_Segments.GetPatchAs<VRKPolyStrategyBandPatch>(next.band) && AddBand(torus, next, side)) return true;
  return false;
}

// Close rows suit many tori, and with the far end of the next face one more of them. So where a row is longer
// than all before, the torus must suit them and it about as closely as the former one suited them. One that
// is much shorter is a strip of the flat face in which the torus ends.
bool VRKPolyTorusBandMerger::GoesOnEvenly(const VRKPolyBandPatch& torus, const Continuation& next,
                                          const TorusValues& fit) const {
  constexpr double kLonger = 1.5, kMuchShorter = 0.1, kFarther = 3;
  const auto getStep = [](const Circle& from, const Circle& to) {
    return GetStep({from._Radius, from._Centre}, {to._Radius, to._Centre});
  };
  const std::vector<Circle>& rows = torus._CircleRecords;
  double longest = 0, widest = 0;
  for (std::size_t i = 0; i + 1 < rows.size(); ++i) {
    longest = std::max(longest, getStep(rows[i], rows[i + 1]));
    widest = std::max(widest, rows[i]._Radius);
  }
  const double added = getStep(next.near, next.far);
  if (added <= kLonger * longest) return added >= kMuchShorter * longest;
  VRKRawCollint facets = torus.GetElements();
  const double before = GetLargestDistances(m_Data, facets, torus._Form).ofVertices;
  facets.Append(m_Segments.GetPatch(next.band)->GetElements());
  return GetLargestDistances(m_Data, facets, fit).ofVertices <=
         std::max(kFarther * before, kRounded * widest);
}

// Fits the torus anew with one more band beyond its end.
bool VRKPolyTorusBandMerger::AddBand(VRKPolyBandPatch& torus, const Continuation& next, Side side) {
  if (torus._CircleRecords.size() < 3 || !AreParallel(next.far._Axis, GetAxis(torus._Form))) return false;
  std::vector<Circle> circles = torus._CircleRecords;
  circles.insert(side == BeyondFirstCircle ? circles.end() : circles.begin(), next.far);
  std::vector<Section> sections;
  for (const Circle& c : circles) sections.push_back({c._Radius, c._Centre});
  const auto fit = FitMeridian(sections, circles, GetMeanAxis(circles));
  if (!fit || !GoesOnEvenly(torus, next, *fit)) return false;
  torus._Form = *fit;
  torus._CircleRecords = std::move(circles);
  side == BeyondFirstCircle ? torus.SetFirstCircle(next.far) : torus.SetSecondCircle(next.far);
  m_Segments.MergePatchs(torus.GetId(), next.band);
  return true;
}

void VRKPolyTorusBandMerger::RecognizeTorusFromTwoBands(int id) {
  if (!MakeTorusFromTwoBands(id, BeyondSecondCircle)) MakeTorusFromTwoBands(id, BeyondFirstCircle);
}

bool VRKPolyTorusBandMerger::MakeTorusFromTwoBands(int id, Side side) {
  const auto* band = m_Segments.GetPatchAs<VRKPolyStrategyBandPatch>(id);
  if (!band || !m_Segments.IsPatchRegistred(id)) return false;
  const auto beyond = FindBandsBeyond(id, side);
  if (beyond.empty() || !m_Segments.GetPatchAs<VRKPolyStrategyBandPatch>(beyond.front().band)) return false;
  const Continuation& q = beyond.front();

  const Circle &near = GetEnd(*band, side), &far = GetEnd(*band, GetOpposite(side));
  const std::vector<Circle> circles{q.far, q.near, near, far};
  const VRKMathVector axis = GetMeanAxis(circles);
  const std::array sections{
      Section{q.far._Radius, q.far._Centre},
      Section{(q.near._Radius + near._Radius) / 2, Lerp(q.near._Centre, near._Centre, 0.5)},
      Section{far._Radius, far._Centre}};
  // On one line they are a cone or a cylinder.
  const VRKMathVector start = GetDirection(sections[0], sections[1], axis);
  if (!HasEqualSteps(sections) || AreParallel(start, GetDirection(sections[0], sections[2], axis)))
    return false;
  const double turn = start.AngleTo(GetDirection(sections[1], sections[2], axis));
  if (GoesStraightOn(id, GetOpposite(side), axis, turn) || GoesStraightOn(q.band, q.end, axis, turn))
    return false;
  const auto fit = FitMeridian(sections, circles, axis);
  if (!fit || !IsSmoothJunction(id, q.band)) return false;
  VRKPolyBandPatch& torus = m_Segments.AddCurvedPatch(*fit);
  SetUp(torus, {q.far, far}, {id, q.band});
  torus._CircleRecords.clear();  // too few to be extended
  AbsorbNeighbourSeeds(torus.GetId());
  return true;
}

bool VRKPolyTorusBandMerger::IsSmoothJunction(int id, int other) const {
  if (!m_IsStrict) return true;
  constexpr double kLargestFold = 59;  // degrees
  const VRKIPolySurface& surface = *m_Data.GetSurface();
  for (const int facet : m_Segments.GetPatch(id)->GetElements())
    for (const int neighbour : VRKTrianglesBeside(surface, facet)) {
      if (m_Segments.GetElementPatch(neighbour) != other) continue;
      VRKMathVector a, b;
      m_Data.GetFacetNormal(facet, a);
      m_Data.GetFacetNormal(neighbour, b);
      if (a.AngleTo(b) > kLargestFold) return false;
    }
  return true;
}
