#include "kernels/folded_angle.h"
#include "kernels/form_judge.h"
#include "kernels/torus_start.h"
#include "math/circle.h"
#include "part_surface/exactness.h"
#include "part_surface/facets_on_form.h"
#include "segmentation_steps/form_choice.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"

namespace {

VRKRawCollint GetAllFacets(const VRKPolyGeometric2DPatch& p, const VRKPolyGeometric2DPatch& q) {
  VRKRawCollint facets = p.GetElements();
  facets.Append(q.GetElements());
  return facets;
}

VRKMathPoint GetMiddleOfAxis(const CylinderValues& cylinder, std::span<const VRKMathPoint> points) {
  return cylinder.point + Dot(GetMeanPoint(points) - cylinder.point, cylinder.axis) * cylinder.axis;
}

// A bent pipe comes as a row of short cylinders: two of them show the bend. A speck beside a straight pipe
// does not: a little of the bend that follows would turn the whole pipe into a torus.
std::optional<TorusValues> FindBend(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patchA,
                                    const VRKPolyGeometric2DPatch& patchB) {
  constexpr double kSameRadius = 0.1, kLeastTurn = 0.2, kMostTurn = 30, kSmooth = 45, kSpeck = 20;
  const auto &a = std::get<CylinderValues>(patchA._Form), &b = std::get<CylinderValues>(patchB._Form);
  const double turn = FoldedAngle(a.axis, b.axis);
  if (std::abs(a.radius - b.radius) > kSameRadius * std::max(a.radius, b.radius) || turn < kLeastTurn ||
      turn > kMostTurn || !AreSmoothlyJoined(run, patchA.GetId(), patchB.GetId(), kSmooth) ||
      GetSizeRatio(EstimateAreaOfPatch(run, patchA), EstimateAreaOfPatch(run, patchB)) > kSpeck)
    return std::nullopt;
  const PatchShape shape(run, GetAllFacets(patchA, patchB)), ofA(run, patchA.GetElements()),
      ofB(run, patchB.GetElements());

  // The axis of the bend is where the planes across both cylinders, at their middles, meet.
  const VRKMathPoint p = GetMiddleOfAxis(a, ofA.points), q = GetMiddleOfAxis(b, ofB.points);
  const VRKMathVector axis = Cross(a.axis, b.axis).Normalized(), across = Cross(axis, a.axis);
  const VRKMathPoint centre = p + Dot(q - p, b.axis) / Dot(across, b.axis) * across;
  const auto torus = FitTorus(
      shape.fitPoints, {centre, axis, (a.radius + b.radius) / 2, centre.DistanceTo(p)}, kTorusIterations);
  if (!torus || !torus->HasRing() || !IsBendSure(*torus, shape)) return std::nullopt;
  const double deviation = run.lengths.deviation;
  if (GetLargestDistance(*torus, shape.points) > run.lengths.GetTolerance(torus->minor) ||
      (IsAsNear(a, *torus, ofA.points, deviation) && IsAsNear(b, *torus, ofB.points, deviation)) ||
      !IsAsNear(*torus, a, ofA.points, deviation) || !IsAsNear(*torus, b, ofB.points, deviation))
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

// Any three sections of a pipe lie on a torus. So a third cylinder has to go on along the bend, beyond both;
// without one, the sections have to be evenly spaced.
bool IsBendShown(const SegmentationRun& run, const TorusValues& torus, int p, int q, bool isWithThird) {
  const auto getPoints = [&](const VRKRawCollint& facets) {
    return GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, facets));
  };
  const std::vector<VRKMathPoint> points =
      getPoints(GetAllFacets(*run.segments.GetPatch(p), *run.segments.GetPatch(q)));
  if (!isWithThird) return ShowRound(GetTurnsOfRing(torus, points), 2);
  const auto getTurn = [&](std::span<const VRKMathPoint> all) {
    const std::vector<double> turns = GetTurnsOfRing(torus, all);
    const auto [least, most] = std::ranges::minmax(turns);
    return most - least;
  };
  const double ownTurn = getTurn(points);
  const auto goesOn = [&](int id, int other) {
    return std::ranges::any_of(run.segments.GetPatchNeighbors(id), [&](int next) {
      constexpr double kFarther = 1.1;
      const auto* third = run.segments.GetPatchOn<CylinderValues>(next);
      if (!third || next == other) return false;
      std::vector<VRKMathPoint> all = getPoints(third->GetElements());
      if (GetLargestDistance(torus, all) > run.lengths.Widen(run.lengths.exact)) return false;
      all.insert(all.begin(), points.begin(), points.end());
      return getTurn(all) > kFarther * ownTurn;
    });
  };
  return goesOn(p, q) || goesOn(q, p);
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

// The vertices of rows, and of the next ones beyond them, that lie on a torus about as well as on the row's
// own form; some come twice. None when one of the rows themselves does not.
std::vector<VRKMathPoint> GetPointsOnTorus(const SegmentationRun& run, const VRKRawCollint& rows,
                                           const TorusValues& torus) {
  VRKRawCollint near = rows;
  for (const int row : rows) near.Append(run.segments.GetPatchNeighbors(row));
  std::vector<VRKMathPoint> onTorus;
  for (int i = 1; i <= near.Size(); ++i) {
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(near[i]);
    if (!IsRow(patch)) continue;
    const auto points = GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, patch.GetElements()));
    if (IsAsNear(torus, patch._Form, points, run.lengths.GetCloseDeviation()))
      onTorus.insert(onTorus.end(), points.begin(), points.end());
    else if (i <= rows.Size())
      return {};
  }
  return onTorus;
}

// A piece of a bent pipe: a row, or two that make a ball, since two equal rings always lie on one.
struct PipePiece {
  PipePiece(const SegmentationRun& run, int patch)
      : id(patch),
        form(run.segments.GetPatch(patch)->_Form),
        points(GetPositions(run.mesh,
                            GetVerticesOfFacets(run.mesh, run.segments.GetPatch(patch)->GetElements()))) {
    const auto* cylinder = std::get_if<CylinderValues>(&form);
    middle = cylinder ? GetMiddleOfAxis(*cylinder, points) : GetPoint(form);
  }

  int id;
  CanonicForm form;
  std::vector<VRKMathPoint> points;
  VRKMathPoint middle;
};

// Round the circle through the middles of three pieces, when these are evenly spaced and turn evenly.
std::optional<TorusValues> StartTorusAlong(const PipePiece& a, const PipePiece& b, const PipePiece& c) {
  constexpr double kEvenSteps = 1.5, kEvenTurns = 1.3;  // largest per smallest
  const VRKMathVector before = b.middle - a.middle, after = c.middle - b.middle;
  const double turnBefore = FoldedAngle(GetAxis(a.form), GetAxis(b.form)),
               turnAfter = FoldedAngle(GetAxis(b.form), GetAxis(c.form));
  if (!(Dot(before, after) > 0) || GetSizeRatio(before.Norm(), after.Norm()) > kEvenSteps ||
      GetSizeRatio(turnBefore, turnAfter) > kEvenTurns)
    return std::nullopt;
  const auto circle =
      VRKMathSetOfPointsND::FindCircle(std::array{a.middle, b.middle, c.middle}, VRKMathInfinite);
  if (!circle) return std::nullopt;
  return TorusValues{circle->centre, Cross(before, after).Normalized(), GetRadii(b.form).first,
                     circle->radius};
}

// One that suits each piece as well as its own form does.
std::optional<TorusValues> FindBend(const SegmentationRun& run,
                                    const std::array<const PipePiece*, 3>& pieces) {
  const auto start = StartTorusAlong(*pieces[0], *pieces[1], *pieces[2]);
  if (!start) return std::nullopt;
  VRKRawCollint facets;
  FacetDistance largest{0, 0};
  for (const PipePiece* piece : pieces) {
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(piece->id);
    facets.Append(patch.GetElements());
    const FacetDistance own = GetLargestDistances(run, patch);
    largest = {std::max(largest.ofVertices, own.ofVertices), std::max(largest.ofCentre, own.ofCentre)};
  }
  const PatchShape shape(run, facets);
  const auto torus = FitTorus(shape.fitPoints, *start, kTorusIterations);
  if (!torus || !torus->HasRing() || !IsBendSure(*torus, shape) ||
      GetLargestDistance(*torus, shape.points) > std::max(run.lengths.GetCloseFit(), largest.ofVertices) ||
      !AreCentresAsNear(*torus, shape.centres, largest.ofCentre))
    return std::nullopt;
  const bool suitsAll = std::ranges::all_of(pieces, [&](const PipePiece* piece) {
    return IsAsNear(*torus, piece->form, piece->points, run.lengths.deviation);
  });
  return suitsAll ? torus : std::nullopt;
}

// Neighbours that may be further pieces of the same pipe. Rows of one ball are none.
std::vector<PipePiece> GetPiecesBeside(const SegmentationRun& run, const VRKPolyGeometric2DPatch& patch) {
  constexpr double kSameRadius = 1.02;
  const double radius = GetRadii(patch._Form).first;
  std::vector<PipePiece> pieces;
  for (const int next : run.segments.GetPatchNeighbors(patch.GetId())) {
    const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
    if (other.GetPatchType() != patch.GetPatchType() ||
        GetSizeRatio(radius, GetRadii(other._Form).first) > kSameRadius ||
        (patch.IsSphere() && GetPoint(patch._Form).DistanceTo(GetPoint(other._Form)) <= kRounded * radius))
      continue;
    pieces.emplace_back(run, next);
  }
  return pieces;
}

void JoinWithBothSides(SegmentationRun& run, int id) {
  const std::vector<PipePiece> beside = GetPiecesBeside(run, *run.segments.GetPatch(id));
  if (beside.size() < 2) return;
  const PipePiece middle(run, id);
  for (std::size_t i = 0; i < beside.size(); ++i)
    for (std::size_t j = i + 1; j < beside.size(); ++j) {
      const std::array pieces{&beside[i], &middle, &beside[j]};
      const auto torus = FindBend(run, pieces);
      if (!torus) continue;
      const int bend = run.segments.AddPatchOfForm(*torus).GetId();
      for (const PipePiece* piece : pieces) run.segments.AbsorbPatch(bend, piece->id);
      return;
    }
}

}  // namespace

void JoinPiecesToBends(SegmentationRun& run) {
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
    if (patch && (patch->IsCylinder() || patch->IsSphere())) JoinWithBothSides(run, id);
  }
}

bool JoinCylindersToBends(SegmentationRun& run, bool isWithThird) {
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

// A turned surface whose rows of triangles differ in height comes as one cone a row.
void JoinRowsToTori(SegmentationRun& run) {
  constexpr double kSmooth = 30;   // degrees
  constexpr double kBulge = 0.03;  // of the tube's radius, over rows that turn by 30 degrees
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
    const CanonicForm form = GetTrueForm(*torus);  // of a ball the ring is hardly more than a point
    // Three chamfers are near some ball as well.
    if (Is<SphereValues>(form) && GetLargestDistance(form, shape.points) > kRounded * shape.diagonal)
      continue;
    // Triangles lie inside their row's form as the ring bulges over them, and inside the tube by its bulge,
    // too.
    const double inside = GetLargestDistance(patch._Form, own.centres) + kBulge * GetSmallestRadius(form);
    if (!AreCentresAsNear(form, shape.centres, inside) ||
        !ShowRoundTube(*torus, GetPointsOnTorus(run, rows, *torus)))
      continue;
    if (FindChamfer(shape, *torus)) continue;
    GiveForm(run, facets, form);
    for (const int row : rows) run.segments.RemovePatch(row);
  }
}
