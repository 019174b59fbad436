#include "growth_of_rounds/fillet_propagation.h"

#include "fillet_sections/strip_section.h"
#include "growth/form_checks.h"
#include "growth/region_tools.h"
#include "growth/seed_growths.h"
#include "growth/small_holes.h"
#include "growth/triangle_shape.h"
#include "growth_of_rounds/blend_section.h"
#include "growth_of_rounds/region_closing.h"
#include "growth_of_rounds/rolling_ball.h"
#include "kernels/folded_angle.h"
#include "kernels/sample.h"
#include "mesh_tools/facet_sets.h"
#include "mesh_tools/triangle_walk.h"
#include "system/output.h"

namespace {

VRKMathPoint GetCentre(const ExpansionRun& run, int triangle) {
  return VRKFacetCentroid(run._Mesh.GetTrianglePositions(triangle));
}

// Noise cancels out over many corners. Those of a part are exact: two or three rows of them follow a blend
// that bends, few show a section, and more only mix it with others.
struct SliceLimits {
  int nbNear;            // triangles round the seed, whose mean size is the measure
  double halfThickness;  // of a slice, in that size
  double mostAlong;      // sine by which the triangles of a blend look along it
  double leastAcross;  // cosine between their normals and the section's; single ones of a scan lean by noise
  // Heights of a section, where noise does not explain them: the faces beside a blend may bend, which shows
  // more where triangles are large.
  double mostOfRise, mostOfThickness;
  // Of the first section: triangles in which it is looked for; how far the seed may lie beside its arc, in
  // half thicknesses; and the standard deviation of the radius, in radii, at which no other one is tried. Few
  // corners of a part may lie on many sections.
  int fewest, most;
  double mostBeside, sureRadius;
};
constexpr SliceLimits kOnPart{12, 0.75, 0.3, 0.77, 0.1, 0.05, 15, 4000, VRKMathInfinite, 0},
    kOnScan{60, 1.5, 0.5, 0.5, 0, 0, 60, 64000, 1.0 / 3, 0.02};

const SliceLimits& GetLimits(const ExpansionRun& run) {
  return run.IsOfScan() ? kOnScan : kOnPart;
}

// A place on the way along the blend.
struct Station {
  BlendSection section;
  VRKRawCollint triangles;  // of the blend and the faces beside it, near the section
  BlendFit fit;             // to their corners
};

// Finds out where sections lie best. They are fitted to the corners of all triangles in a slice of the mesh.
class SectionFitter {
 public:
  explicit SectionFitter(ExpansionRun& run) : m_Run(run), m_Limits(GetLimits(run)) {
    const VRKRawCollint near = GrowRound(run, run._SeedTriangle, m_Limits.nbNear);
    m_HalfThickness = m_Limits.halfThickness * AddUp(run, near).size / near.Size();
  }

  double GetHalfThickness() const { return m_HalfThickness; }  // about a triangle

  // From a section that is roughly right and some triangles near it. False when there is no blend. Where the
  // search for one starts, the radius is free and the first slices take what lies farther off as well.
  bool Refine(Station& station, bool isStart) const {
    constexpr int kMostRounds = 10, kLooseRounds = 3, kFewest = 8;
    BlendSection& section = station.section;
    for (int round = 0; round < kMostRounds; ++round) {
      const bool isLoose = isStart && round < kLooseRounds;
      station.triangles = FindSlice(section, station.triangles, isLoose ? section.radius / 2 : 0);
      if (station.triangles.Size() < kFewest) return false;
      const VRKMathVector axis = FindBlendAxis(GetPlainSurface(m_Run, station.triangles));
      section.ChangeAxis(Dot(axis, section.axis) < 0 ? -axis : axis);
      const BlendSection before = section;
      Fit(!isStart, station);
      if (!isLoose && IsAlike(section, before)) break;
    }
    const double tolerance = GetTolerance(section);
    if (!m_Run.IsOfScan() && isStart && !RunsAlongTriangles(station)) return false;
    return station.fit.error < tolerance / 2 && GetRise(section) > tolerance / 2 &&
           section.halfTurn < VRKPI / 2;
  }

  // Where the search for a blend starts. Two strips and one face beside them lie on arcs of any radius. The
  // long triangles of the other face tell it, which a section that leans leaves out.
  bool RefineFirst(Station& station) const {
    constexpr double kOpen = 100;  // openness of the radius
    if (!Refine(station, true)) return false;
    if (station.fit.openness < kOpen) return true;
    const VRKRawCollint found = station.triangles;
    for (const int t : found)
      for (const int next : VRKTrianglesBeside(m_Run._Mesh, t))
        if (IsLong(m_Run._Mesh.GetTrianglePositions(next)) && IsSmooth(m_Run, t, next))
          station.triangles.Append(next);
    station.triangles.RemoveDuplicates();
    if (station.triangles.Size() == found.Size()) return true;
    Fit(false, station);
    return Refine(station, true);
  }

  // The triangles of a slice that are reached from some of it, along the arc and a first stretch of the faces
  // beside it. Their centres lie no higher than the slack, or as noise and bending explain.
  VRKRawCollint FindSlice(const BlendSection& section, const VRKRawCollint& from, double slack) const {
    const double height =
        std::max(slack, 2 * GetTolerance(section) + m_HalfThickness * m_HalfThickness / (8 * section.radius));
    OrderedNumbers slice, refused;
    const auto meet = [&](int t) {
      if (t == 0 || slice.Contains(t) || refused.Contains(t)) return;
      if (!m_Run.IsDeactivated(t) && Follows(section, t, height))
        slice.Add(t);
      else
        refused.Add(t);
    };
    for (const int t : from) meet(t);
    for (int i = 1; i <= slice.GetSize(); ++i)
      for (const int t : VRKTrianglesBeside(m_Run._Mesh, slice.GetNumbers()[i])) meet(t);
    return slice.GetNumbers();
  }

 private:
  // The section turns as its triangles do from one to the next. Not so an arc of a large radius over a flat
  // face with a strip of its neighbour.
  bool RunsAlongTriangles(const Station& station) const {
    constexpr double kMostOfTurn = 1.4;
    constexpr double kSharpEdge = 80;  // degrees
    const BlendSection& section = station.section;
    double leans = 0, turns = 0;
    for (const int t : station.triangles) {
      if (section.Locate(GetCentre(m_Run, t)).beyond != 0) continue;
      double area = 0, lean = 0, turn = 0;
      const VRKMathVector normal = m_Run._GeoUtil.GetTriangleNormal(t, &area);
      for (const VRKMathPoint& p : m_Run._Mesh.GetTrianglePositions(t))
        lean = std::max(lean, FoldedAngle(normal, section.GetNormal(section.Locate(p).angle)));
      for (const int neighbour : VRKTrianglesBeside(m_Run._Mesh, t)) {
        const double angle = normal.AngleTo(m_Run._GeoUtil.GetTriangleNormal(neighbour));
        if (angle < kSharpEdge) turn = std::max(turn, angle);
      }
      leans += area * lean;
      turns += area * turn;
    }
    return leans <= kMostOfTurn * turns;
  }

  static double GetRise(const BlendSection& section) {  // of the arc over its chord
    return section.radius * (1 - std::cos(section.halfTurn));
  }

  double GetTolerance(const BlendSection& section) const {  // of a section's heights
    return std::max(m_Run._DigitTol, std::min(m_Limits.mostOfRise * GetRise(section),
                                              m_Limits.mostOfThickness * m_HalfThickness));
  }

  // A face that looks along the blend lies beyond its end.
  bool LiesBeyondEnd(int triangle, const BlendSection& section) const {
    return std::abs(Dot(GetNormalOfFace(m_Run, triangle), section.axis)) > m_Limits.mostAlong;
  }

  // A scan cuts off the sharp edge at which a blend ends: corners there lie too low.
  std::vector<VRKMathPoint> GetCorners(const Station& station) const {
    std::vector<VRKMathPoint> corners;
    for (const int v : GetVerticesOfFacets(m_Run._Mesh, station.triangles)) {
      const auto isBeyond = [&](int t) { return LiesBeyondEnd(t, station.section); };
      if (!m_Run.IsOfScan() || std::ranges::none_of(m_Run._Mesh.GetFacetNeighborsOfVertex(v), isBeyond))
        corners.push_back(m_Run._Mesh.GetVertexPosition(v));
    }
    return corners;
  }

  // The path of a blend bends only when it can't be straight: noise would bend any path.
  void Fit(bool keepsRadius, Station& station) const {
    constexpr double kOnSection = 1e-4;   // of the radius
    constexpr std::size_t kEnough = 300;  // slices through long narrow triangles have thousands of corners
    const std::vector<VRKMathPoint> points = TakeAtMost(kEnough, GetCorners(station));
    station.fit = FitBlendSection(points, {.keepsRadius = keepsRadius, .keepsPath = true}, station.section);
    const double largestError = std::max(m_Run._DigitTol / 2, kOnSection * station.section.radius);
    if (station.fit.error > largestError)
      station.fit =
          FitBlendSection(points, {.keepsRadius = keepsRadius, .keepsPath = false}, station.section);
    // The exact corners of a part leave no doubt where the arc ends.
    if (m_Run.IsOfScan()) station.section.EndAtLastPoints(points);
  }

  static bool IsAlike(const BlendSection& a, const BlendSection& b) {
    constexpr double kSameRadius = 0.01, kSameTurn = 0.02;
    return std::abs(a.radius - b.radius) < kSameRadius * a.radius &&
           std::abs(a.halfTurn - b.halfTurn) < kSameTurn;
  }

  bool Follows(const BlendSection& section, int triangle, double height) const {
    const std::array<VRKMathPoint, 3> corners = m_Run._Mesh.GetTrianglePositions(triangle);
    const VRKMathPoint centre = VRKFacetCentroid(corners);
    if (std::abs(Dot(centre - section.centre, section.axis)) > m_HalfThickness) return false;
    const BlendSection::Place place = section.Locate(centre);
    double meanHeight = 0;
    for (const VRKMathPoint& p : corners) meanHeight += section.Locate(p).height / 3;
    // Flat faces may have large triangles, whose centres are far away.
    const double toCorner = 2 * std::sqrt(VRKFacetSquaredMedian(corners)) / 3;
    const double stretch = std::max(1.5 * m_HalfThickness, section.radius * section.halfTurn / 4);
    if (std::abs(place.beyond) > stretch + toCorner || std::abs(meanHeight) > height) return false;
    if (LiesBeyondEnd(triangle, section)) return false;
    const double along = Dot(m_Run._GeoUtil.GetTriangleNormal(triangle), section.GetNormal(place.angle));
    return (section.isHollow ? -along : along) > m_Limits.leastAcross;
  }

  ExpansionRun& m_Run;
  const SliceLimits& m_Limits;
  double m_HalfThickness = 0;
};

// Whether a section is certain: its arc lies in the middle of the region that has shown it, whose last
// triangle is the farthest, and leaves no doubt about its radius.
bool IsCertain(const ExpansionRun& run, const Station& station, const VRKRawCollint& region) {
  const BlendSection& section = station.section;
  const VRKMathPoint seed = GetCentre(run, run._SeedTriangle);
  const double reach = seed.DistanceTo(GetCentre(run, region[region.Size()]));
  return station.fit.radiusError < GetLimits(run).sureRadius * section.radius &&
         std::ranges::all_of(std::array{-section.halfTurn, section.halfTurn}, [&](double angle) {
           return seed.DistanceTo(section.centre + section.radius * section.GetNormal(angle)) < reach;
         });
}

// The section through the seed that suits the points round it best. How far to look for it depends on the
// radius, which is not known yet.
std::optional<Station> FindStart(ExpansionRun& run, const SectionFitter& fitter) {
  constexpr double kSameSide = 0.5;    // cosine
  constexpr double kSureRadius = 0.2;  // standard deviation, of the radius
  const SliceLimits& limits = GetLimits(run);
  const VRKMathPoint seed = GetCentre(run, run._SeedTriangle);
  const VRKMathVector normal = GetNormalOfFace(run, run._SeedTriangle);
  const auto isOnSameSide = [&](int, int t) { return Dot(GetNormalOfFace(run, t), normal) > kSameSide; };
  // Few corners may lie on many sections: the surest one counts.
  const auto getDoubt = [&](const Station& station) {
    return run.IsOfScan() ? station.fit.radiusError / station.section.radius
                          : station.fit.error + station.fit.radiusError / 10;
  };
  std::optional<Station> best;
  for (int count = limits.fewest; count <= limits.most; count *= 4) {
    const VRKRawCollint around = GrowRound(run, run._SeedTriangle, count, isOnSameSide);
    if (4 * around.Size() <= count) break;  // as before
    const auto section = GuessBlendSection(GetSurface(run, around));
    if (!section) continue;
    Station station{*section, {run._SeedTriangle}, {}};
    station.section.centre += Dot(seed - section->centre, section->axis) * section->axis;
    if (!fitter.RefineFirst(station) || station.fit.radiusError > kSureRadius * station.section.radius)
      continue;
    if (std::abs(station.section.Locate(seed).beyond) > limits.mostBeside * fitter.GetHalfThickness()) {
      VRKHVMOutput::GetOut() << " On rentre dans RattrapeInitList1 \n";
      continue;
    }
    if (!best || getDoubt(station) < getDoubt(*best)) best = std::move(station);
    if (IsCertain(run, *best, around)) break;
  }
  return best;
}

// Goes along the blend from section to section, both ways from the start.
class FilletWalk {
 public:
  FilletWalk(ExpansionRun& run, const SectionFitter& fitter)
      : m_Run(run), m_Fitter(fitter), m_Step(fitter.GetHalfThickness()) {}

  FilletRegion Run(const Station& start) {
    m_Radius = start.section.radius;
    Take(start);
    Follow(start, 1);
    if (!m_IsClosed) {
      std::reverse(m_Sections.begin(), m_Sections.end());
      Follow(start, -1);
    }
    return {GetRegion().GetNumbers(), m_Radius, m_Sections, m_IsClosed, {}};
  }

 private:
  // Where noise or damage hides the blend, it may go on behind.
  void Follow(const Station& start, double direction) {
    constexpr std::size_t kShortestRing = 4;  // sections
    const std::size_t nbBefore = m_Sections.size();
    Station last = start;
    std::vector<Station> missed;
    while (static_cast<double>(missed.size()) * m_Step <= 2 * m_Radius) {
      Station next = last;
      next.section.ChangeRadius(m_Radius);
      next.section.Advance(direction * m_Step);
      const BlendSection expected = next.section;
      if (m_Fitter.Refine(next, false) && GoesOn(last.section, next)) {
        for (const Station& station : missed) Take(station);
        missed.clear();
        if (!Take(next)) {
          m_IsClosed = m_Sections.size() > nbBefore + kShortestRing &&
                       next.section.centre.DistanceTo(start.section.centre) < 2 * m_Step;
          return;
        }
      } else {
        next = {expected, m_Fitter.FindSlice(expected, last.triangles, m_Radius / 2), {}};
        if (next.triangles.Size() == 0) return;
        missed.push_back(next);
      }
      last = std::move(next);
    }
  }

  // With the same radius, and in much the same direction.
  bool GoesOn(const BlendSection& last, const Station& next) const {
    constexpr double kSure = 3;          // standard deviations
    constexpr double kLargestTurn = 60;  // degrees
    return std::abs(next.fit.radius - m_Radius) < m_Radius / 10 + kSure * next.fit.radiusError &&
           next.section.axis.AngleTo(last.axis) < kLargestTurn;
  }

  // Every triangle goes by the section that is nearest to it. False when all were known.
  bool Take(const Station& station) {
    const BlendSection& section = station.section;
    const int before = m_Places.Size();
    for (const int t : station.triangles) {
      const VRKMathPoint centre = GetCentre(m_Run, t);
      const double distance = std::abs(Dot(centre - section.centre, section.axis));
      const Place* nearest = m_Places.Find(t);
      if (!nearest || distance < nearest->distance) m_Places.Update(t, {distance, IsOnArc(section, t)});
    }
    if (m_Places.Size() == before) return false;
    if (station.fit.radiusError > 0) AverageRadius(station.fit);
    m_Sections.push_back({station.fit.error,
                          section.radius,
                          section.centre,
                          section.axis,
                          m_Run._Mesh.GetTriangle(station.triangles[1])[0],
                          2 * section.halfTurn,
                          {}});
    return true;
  }

  // A flat triangle beside a blend may have all of its corners on the rim.
  bool IsOnArc(const BlendSection& section, int triangle) const {
    constexpr double kLeastTurn = 0.02;  // of the half turn
    const std::array<VRKMathPoint, 3> corners = m_Run._Mesh.GetTrianglePositions(triangle);
    if (section.Locate(VRKFacetCentroid(corners)).beyond != 0) return false;
    const auto [low, high] = std::minmax({section.Locate(corners[0]).angle, section.Locate(corners[1]).angle,
                                          section.Locate(corners[2]).angle});
    return high - low > kLeastTurn * section.halfTurn;
  }

  void AverageRadius(const BlendFit& fit) {
    const double weight = 1 / (fit.radiusError * fit.radiusError);
    m_Weight += weight;
    m_Radius += weight / m_Weight * (fit.radius - m_Radius);
  }

  // What a section has shown to lie beside the arc is set aside.
  OrderedNumbers GetRegion() const {
    OrderedNumbers onArc, besideArc;
    for (const auto& [t, place] : m_Places) (place.isOnArc ? onArc : besideArc).Add(t);
    OrderedNumbers region = GetPieceOfSeed(onArc);
    if (!m_Run.IsOfScan()) return CloseFilletRegion(m_Run, region, besideArc);
    region.Add(m_Run._SeedTriangle);  // which noise may have moved off the arc
    // On a part a hole may be the flat end of a shaft.
    return FillSmallHoles(m_Run, CloseFilletRegion(m_Run, region, besideArc));
  }

  // The seed itself may lie on the rim, or in the fringe that noise leaves there: the largest of the pieces
  // close to it counts.
  OrderedNumbers GetPieceOfSeed(const OrderedNumbers& triangles) const {
    const VRKMathPoint seed = GetCentre(m_Run, m_Run._SeedTriangle);
    std::vector<std::pair<double, int>> byDistance;  // squared
    for (const int t : triangles) byDistance.emplace_back(GetCentre(m_Run, t).SquareDistanceTo(seed), t);
    std::ranges::sort(byDistance);
    // So far from the rim the arc leaves the tangent by no more than noise.
    const double fringe = std::sqrt(2 * m_Radius * m_Run._DigitTol);
    OrderedNumbers largest;
    for (const auto& [distance, t] : byDistance) {
      if (!largest.IsEmpty() && distance > fringe * fringe) break;
      if (largest.Contains(t)) continue;
      const VRKRawCollint piece = KeepPieceOfSeed(m_Run, triangles.GetNumbers(), t);
      if (piece.Size() > largest.GetSize()) largest = OrderedNumbers(piece);
    }
    return largest;
  }

  struct Place {
    double distance = 0;  // from the nearest section
    bool isOnArc = false;
  };

  ExpansionRun& m_Run;
  const SectionFitter& m_Fitter;
  const double m_Step;
  double m_Radius = 0, m_Weight = 0;  // the mean so far, and how sure it is
  bool m_IsClosed = false;
  VRKHTable_K_D<int, Place> m_Places;       // of the triangles met
  std::vector<SectionOnVertex> m_Sections;  // in their order along the blend
};

}  // namespace

std::optional<FilletRegion> PropagateFillet(ExpansionRun& run) {
  const SectionFitter fitter(run);
  const auto start = FindStart(run, fitter);
  if (!start) return std::nullopt;
  return FilletWalk(run, fitter).Run(*start);
}
