#include "kernels/exactness.h"
#include "kernels/folded_angle.h"
#include "kernels/form_judge.h"
#include "kernels/torus_start.h"
#include "segmentation_steps/form_choice.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "system/number_set.h"

namespace {

VRKRawCollint GetAllFacets(const VRKPolyGeometric2DPatch& p, const VRKPolyGeometric2DPatch& q) {
  VRKRawCollint facets = p.GetElements();
  facets.Append(q.GetElements());
  return facets;
}

// Points in rows, each at an angle round a circle: there are more steps from row to row than so many, or so
// many equal ones.
bool ShowRound(std::vector<double> turns, std::size_t fewest) {
  constexpr double kSameRow = 0.05;  // of the whole turn
  constexpr double kEqual = 1.2;     // largest step per smallest
  std::sort(turns.begin(), turns.end());
  std::vector<double> steps;
  double last = turns[0];
  for (const double turn : turns) {
    if (turn - last <= kSameRow * (turns.back() - turns[0])) continue;
    steps.push_back(turn - last);
    last = turn;
  }
  if (steps.size() != fewest) return steps.size() > fewest;
  const auto [least, most] = std::minmax_element(steps.begin(), steps.end());
  return *most <= kEqual * *least;
}

// A bent pipe comes as a row of short cylinders: two of them show the bend.
std::optional<TorusValues> FindBend(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patchA,
                                    const VRKPolyGeometric2DPatch& patchB) {
  constexpr double kSameRadius = 0.1, kLeastTurn = 0.2, kMostTurn = 30, kSmooth = 45;
  const auto &a = std::get<CylinderValues>(patchA._Form), &b = std::get<CylinderValues>(patchB._Form);
  const double turn = FoldedAngle(a.axis, b.axis);
  if (std::abs(a.radius - b.radius) > kSameRadius * std::max(a.radius, b.radius) || turn < kLeastTurn ||
      turn > kMostTurn || !AreSmoothlyJoined(run, patchA.GetId(), patchB.GetId(), kSmooth))
    return std::nullopt;
  const PatchShape shape(run, GetAllFacets(patchA, patchB)), ofA(run, patchA.GetElements()),
      ofB(run, patchB.GetElements());

  // The axis of the bend is where the planes across both cylinders, at their middles, meet.
  const auto getMiddle = [&](const CylinderValues& cylinder, const PatchShape& own) {
    return cylinder.point + Dot(GetMeanPoint(own.points) - cylinder.point, cylinder.axis) * cylinder.axis;
  };
  const VRKMathPoint p = getMiddle(a, ofA), q = getMiddle(b, ofB);
  const VRKMathVector axis = Cross(a.axis, b.axis).Normalized(), across = Cross(axis, a.axis);
  const VRKMathPoint centre = p + Dot(q - p, b.axis) / Dot(across, b.axis) * across;
  const auto torus = FitTorus(
      shape.fitPoints, {centre, axis, (a.radius + b.radius) / 2, centre.DistanceTo(p)}, kTorusIterations);
  if (!torus || !torus->HasHole()) return std::nullopt;
  const double deviation = run.lengths.noise / kNoisePerDeviation;
  if (GetLargestDistance(*torus, shape.points) > run.lengths.GetTolerance(torus->minor) ||
      (IsAsNear(a, *torus, ofA.points, deviation) && IsAsNear(b, *torus, ofB.points, deviation)))
    return std::nullopt;
  // A straight pipe without rows between its ends has no vertex that tells it from a bend.
  const double ofCentres = std::max(GetLargestDistance(a, ofA.centres), GetLargestDistance(b, ofB.centres));
  return AreCentresAsNear(*torus, shape.centres, ofCentres) ? torus : std::nullopt;
}

// Angles of the points round the torus' axis.
std::vector<double> GetTurnsOfRing(const TorusValues& torus, std::span<const VRKMathPoint> points) {
  const VRKMathVector first = points[0] - torus.centre, x = first - Dot(first, torus.axis) * torus.axis,
                      y = Cross(torus.axis, x);
  std::vector<double> turns;
  for (const VRKMathPoint& p : points)
    turns.push_back(std::atan2(Dot(p - torus.centre, y), Dot(p - torus.centre, x)));
  return turns;
}

// Any three sections of a pipe lie on a torus. So a third cylinder has to go on along the bend; without one,
// the sections have to be evenly spaced.
bool IsBendShown(const SegmentationRun& run, const TorusValues& torus, int p, int q, bool isWithThird) {
  if (!isWithThird) {
    const auto facets = GetAllFacets(*run.segments.GetPatch(p), *run.segments.GetPatch(q));
    return ShowRound(GetTurnsOfRing(torus, GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets))), 2);
  }
  const auto goesOn = [&](int id, int other) {
    return std::ranges::any_of(run.segments.GetPatchNeighbors(id), [&](int next) {
      const auto* third = run.segments.GetPatchOn<CylinderValues>(next);
      return third && next != other &&
             GetLargestDistance(
                 torus, GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, third->GetElements()))) <=
                 run.lengths.Widen(run.lengths.exact);
    });
  };
  return goesOn(p, q) || goesOn(q, p);
}

// True when there were some.
bool JoinBends(SegmentationRun& run, bool isWithThird) {
  bool hasJoined = false;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const auto* cylinder = run.segments.GetPatchOn<CylinderValues>(id);
    if (!cylinder || cylinder->GetNbElements() == 0) continue;
    for (const int next : run.segments.GetPatchNeighbors(id)) {
      const auto* other = run.segments.GetPatchOn<CylinderValues>(next);
      const auto torus = other ? FindBend(run, *cylinder, *other) : std::nullopt;
      if (!torus || !IsBendShown(run, *torus, id, next, isWithThird)) continue;
      GiveForm(run, GetAllFacets(*cylinder, *other), *torus);
      run.segments.RemovePatch(id);
      run.segments.RemovePatch(next);
      hasJoined = true;
      break;
    }
  }
  return hasJoined;
}

bool IsRow(const VRKPolyGeometric2DPatch& patch) {
  return patch.IsCylinder() || patch.IsCone();
}

// Roughly: the axes of low rows waver under noise.
bool AreCoaxial(const CanonicForm& a, const CanonicForm& b, double radius) {
  constexpr double kParallel = 2, kNear = 0.01;  // degrees; of the radius
  return FoldedAngle(GetAxis(a), GetAxis(b)) < kParallel &&
         GetDistanceFromAxis(a, GetPoint(b)) <= kNear * radius;
}

// Points on a torus stand on circles round its axis. Three of them lie on a torus always, and four where a
// land stands between equal chamfers: there only equal steps tell that the surface is round.
bool ShowRoundTube(const TorusValues& torus, std::span<const VRKMathPoint> points) {
  std::vector<double> turns;
  for (const VRKMathPoint& p : points) {
    const double height = Dot(p - torus.centre, torus.axis);
    const double turn = std::atan2(height, GetDistanceFromAxis(torus, p) - torus.major);
    turns.push_back(turns.empty() ? turn : turns[0] + std::remainder(turn - turns[0], 2 * VRKPI));
  }
  return ShowRound(std::move(turns), 3);
}

// The vertices of rows on a torus, and of the next ones beyond them that lie on it too; some come twice.
std::vector<VRKMathPoint> GetPointsOnTorus(const SegmentationRun& run, const VRKRawCollint& rows,
                                           const TorusValues& torus, double tolerance) {
  VRKRawCollint near = rows;
  for (const int row : rows) near.Append(run.segments.GetPatchNeighbors(row));
  std::vector<VRKMathPoint> onTorus;
  for (const int id : near) {
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
    if (!IsRow(patch)) continue;
    const auto points = GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, patch.GetElements()));
    if (GetLargestDistance(torus, points) <= tolerance)
      onTorus.insert(onTorus.end(), points.begin(), points.end());
  }
  return onTorus;
}

// A turned surface whose rows of triangles differ in height comes as one cone a row.
void JoinRows(SegmentationRun& run) {
  constexpr double kSmooth = 30, kNoise = 1.5, kMuchCloser = 0.2;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    if (!run.segments.IsPatchRegistred(id)) continue;
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
    if (!IsRow(patch)) continue;
    const PatchShape own(run, patch.GetElements());
    VRKRawCollint rows{id}, facets = own.facets;
    for (const int next : run.segments.GetPatchNeighbors(id)) {
      const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
      if (!IsRow(other) || !AreCoaxial(patch._Form, other._Form, own.diagonal) ||
          !ComparePatches(run, patch, other) || !AreSmoothlyJoined(run, id, next, kSmooth))
        continue;
      rows.Append(next);
      facets.Append(other.GetElements());
    }
    if (rows.Size() < 3) continue;
    const PatchShape shape(run, facets);
    const auto start = StartTorusFromProfile(shape.points, GetPoint(patch._Form), GetAxis(patch._Form));
    const auto torus = start ? FitTorus(shape.fitPoints, *start, kTorusIterations) : std::nullopt;
    if (!torus) continue;
    const double distance = GetLargestDistance(*torus, shape.points);
    const double noise = std::max(run.lengths.Widen(run.lengths.exact / 10),
                                  kNoise * GetLargestDistance(patch._Form, own.points));
    if (distance > noise ||
        !AreCentresAsNear(*torus, shape.centres, GetLargestDistance(patch._Form, own.centres)) ||
        !ShowRoundTube(*torus, GetPointsOnTorus(run, rows, *torus, noise)))
      continue;
    const auto cone = FitClosestCone(shape);
    if (cone && distance > kMuchCloser * GetLargestDistance(*cone, shape.points)) continue;
    GiveForm(run, facets, *torus);
    for (const int row : rows) run.segments.RemovePatch(row);
  }
}

class TorusGrowth {
 public:
  TorusGrowth(SegmentationRun& run, VRKPolyBandPatch& torus)
      : m_Run(run),
        m_Torus(torus),
        m_Start(std::get<TorusValues>(torus._Form)),
        m_Area(EstimateAreaOfPatch(run, torus)) {
    m_Points.reserve(static_cast<std::size_t>(run.mesh.GetMaxVertexIndex()));  // fits point into it
    for (const int vertex : AddPoints(torus)) m_Vertices.Insert(vertex);
    m_FitPoints = std::make_unique<FitPoints>(m_Points);
    m_LargestDeviation = GetLargestDistance(torus._Form, GetCentres(run, torus.GetElements()));
    m_OwnDistance = GetLargestDistance(torus._Form, m_Points);
  }

  // Absorbs smaller neighbours that lie on a common torus. True when there were some.
  bool Grow() {
    bool hasGrown = false;
    const int id = m_Torus.GetId();
    for (const int next : m_Run.segments.GetPatchNeighbors(id)) {
      const VRKPolyGeometric2DPatch& other = *m_Run.segments.GetPatch(next);
      constexpr double kSmooth = 30;
      if (EstimateAreaOfPatch(m_Run, other) > m_Area) continue;
      const bool isSame = IsSameTorus(other);
      if (isSame || AreSmoothlyJoined(m_Run, id, next, kSmooth)) hasGrown |= Absorb(other, isSame);
    }
    return hasGrown;
  }

 private:
  // The triangles of a coarse or irregular mesh may turn by any angle from one to the next. There another
  // piece of the torus is one whose corners lie on it exactly, and which faces the same way.
  bool IsSameTorus(const VRKPolyGeometric2DPatch& other) const {
    constexpr double kAlong = 60;  // degrees; a cut across the tube has its corners there, too
    constexpr int kChance = 8;     // so few triangles lie on cylinders and cones by chance
    const auto isOn = [](const TorusValues& form, std::span<const VRKMathPoint> points) {
      return GetLargestDistance(form, points) <= kRounded * (form.major + form.minor);
    };
    const auto facesAlike = [&](int facet) {
      return FoldedAngle(m_Run._FacetNormals[facet], GetNormal(m_Torus._Form, m_Run._FacetCenters[facet])) <
             kAlong;
    };
    const VRKRawCollint facets = other.GetElements();
    const auto* torus = std::get_if<TorusValues>(&other._Form);
    if (!isOn(std::get<TorusValues>(m_Torus._Form), GetPoints(other))) return false;
    return torus ? isOn(*torus, m_Points)
                 : !(other.IsCurved() && facets.Size() > kChance) &&
                       std::all_of(facets.begin(), facets.end(), facesAlike);
  }

  // Fits both to one torus; the cost depends on the neighbour's size alone.
  bool Absorb(const VRKPolyGeometric2DPatch& other, bool isSame) {
    const std::size_t nbOwn = m_Points.size();
    m_FitPoints->GetPlaces(4);  // once for all neighbours
    const VRKRawCollint added = AddPoints(other);
    auto joined = std::make_unique<FitPoints>(*m_FitPoints, m_Points);
    const auto torus = FitTorus(*joined, m_Start, kTorusIterations);
    if (!torus || !(isSame || (Explains(*torus, other) && KeepsOwn(*torus, other, nbOwn)))) {
      m_Points.resize(nbOwn);
      return false;
    }
    for (const int vertex : added) m_Vertices.Insert(vertex);
    m_FitPoints = std::move(joined);
    m_Run.segments.AbsorbPatch(m_Torus.GetId(), other.GetId());
    m_Torus._Form = *torus;
    return true;
  }

  // The vertices that the torus has not yet.
  VRKRawCollint AddPoints(const VRKPolyGeometric2DPatch& patch) {
    VRKRawCollint added;
    for (const int vertex : GetVerticesOfFacets(m_Run.mesh, patch.GetElements())) {
      if (m_Vertices.Contains(vertex)) continue;
      added.Append(vertex);
      m_Points.push_back(m_Run.mesh.GetVertexPosition(vertex));
    }
    return added;
  }

  double GetTolerance(const TorusValues& torus) const {
    return m_Run.lengths.GetTolerance(std::max(torus.minor, torus.major));
  }
  // Better than the neighbour's own form does, or well enough when it has none.
  bool Explains(const TorusValues& torus, const VRKPolyGeometric2DPatch& other) const {
    constexpr double kMost = 90, kNoise = 1.5;
    const PatchShape shape(m_Run, other.GetElements());
    const FormMeasure ofVertices = MeasureForm(torus, shape.points, GetTolerance(torus));
    const bool hasForm = other.IsCurved();
    const double fromOwnForm = hasForm ? GetLargestDistance(other._Form, shape.points) : 0;
    const double noise = kNoise * std::max(m_OwnDistance, IsRow(other) ? 0 : fromOwnForm);
    const double exact = m_Run.lengths.exact;
    if (ofVertices.largest >
        (hasForm ? std::max({m_Run.lengths.Widen(exact / 10), noise, fromOwnForm}) : 2 * m_LargestDeviation))
      return false;
    if (hasForm && !AreCentresAsNear(torus, shape.centres, GetLargestDistance(other._Form, shape.centres)))
      return false;
    return ofVertices.within > kMost &&
           (!other.IsFlat() || MeasureForm(torus, shape.centres, 2 * GetTolerance(torus)).within > kMost);
  }

  // The torus' own vertices lie on the new one too: two bends of one pipe are no common torus.
  bool KeepsOwn(const TorusValues& torus, const VRKPolyGeometric2DPatch& other, std::size_t nbOwn) const {
    constexpr double kNoise = 1.5;
    double before = m_OwnDistance;
    if (other.IsCurved()) before = std::max(before, GetLargestDistance(other._Form, GetPoints(other)));
    return GetLargestDistance(torus, std::span(m_Points).first(nbOwn)) <=
           std::max(m_Run.lengths.Widen(m_Run.lengths.exact), kNoise * before);
  }

  std::vector<VRKMathPoint> GetPoints(const VRKPolyGeometric2DPatch& patch) const {
    return GetPositions(m_Run.mesh, GetVerticesOfFacets(m_Run.mesh, patch.GetElements()));
  }

  SegmentationRun& m_Run;
  VRKPolyBandPatch& m_Torus;
  const TorusValues m_Start;
  const double m_Area;
  double m_LargestDeviation = 0, m_OwnDistance;  // of its triangles' centres; of its vertices before it grew
  VRKNumberSet m_Vertices;                       // of the torus as it is now
  std::vector<VRKMathPoint> m_Points;            // there, and of the neighbour that is tried
  std::unique_ptr<const FitPoints> m_FitPoints;  // of the torus alone
};

}  // namespace

void GrowTori(SegmentationRun& run) {
  VRKRawCollint active = run.segments.GetPartition().GetSubSets();
  while (active.Size() > 0) {
    VRKRawCollint grown;
    for (const int id : active) {
      auto* torus = run.segments.GetPatchOn<TorusValues>(id);
      if (torus && Is<TorusValues>(GetTrueForm(torus->_Form)) && TorusGrowth(run, *torus).Grow())
        grown.Append(id);
    }
    active = grown;
  }
}

// Bends of two cylinders come last: of longer ones these may be the ends of two.
void AnalyseConeCylinderPatchs(SegmentationRun& run) {
  NewMethodForExpandCanonicsForms(run);
  JoinBends(run, true);
  JoinRows(run);
  GrowTori(run);
  if (JoinBends(run, false)) GrowTori(run);
  ReturnStripsToForms(run);
}
