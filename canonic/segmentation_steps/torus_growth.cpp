#include "kernels/folded_angle.h"
#include "kernels/torus_start.h"
#include "segmentation_steps/form_choice.h"
#include "segmentation_steps/patch_type.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"

namespace {

using Form = VRKPolyGeometricForm;

VRKRawCollint GetAllFacets(const VRKPolyGeometric2DPatch& p, const VRKPolyGeometric2DPatch& q) {
  VRKRawCollint facets = p.GetElements();
  facets.Append(q.GetElements());
  return facets;
}

// A bent pipe comes as a row of short cylinders: two of them show the bend.
std::optional<TorusValues> FindBend(const SegmentationRun& run, const VRKPolyCylinderPatch& a,
                                    const VRKPolyCylinderPatch& b) {
  constexpr double kSameRadius = 0.1, kLeastTurn = 0.2, kMostTurn = 30, kSmooth = 45;
  const double turn = FoldedAngle(a._Axis, b._Axis);
  if (std::abs(a._Radius - b._Radius) > kSameRadius * std::max(a._Radius, b._Radius) || turn < kLeastTurn ||
      turn > kMostTurn || !AreSmoothlyJoined(run, a.GetId(), b.GetId(), kSmooth))
    return std::nullopt;
  const PatchShape shape(run, GetAllFacets(a, b));

  // The axis of the bend is where the planes across both cylinders, at their middles, meet.
  const auto getMiddle = [&](const VRKPolyCylinderPatch& cylinder) {
    const VRKMathPoint mean =
        GetMeanPoint(GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, cylinder.GetElements())));
    return cylinder._Centre + Dot(mean - cylinder._Centre, cylinder._Axis) * cylinder._Axis;
  };
  const VRKMathPoint p = getMiddle(a), q = getMiddle(b);
  const VRKMathVector axis = Cross(a._Axis, b._Axis).Normalized(), across = Cross(axis, a._Axis);
  const VRKMathPoint centre = p + Dot(q - p, b._Axis) / Dot(across, b._Axis) * across;
  const double radius = (a._Radius + b._Radius) / 2;
  const auto torus =
      FitTorus(shape.fitPoints, {centre, axis, radius, centre.DistanceTo(p)}, kTorusIterations);
  if (!torus || torus->major <= torus->minor) return std::nullopt;
  const PatchShape ofA(run, a.GetElements()), ofB(run, b.GetElements());
  const double before = std::max(GetLargestDistance(a, ofA.points), GetLargestDistance(b, ofB.points));
  const double after = MeasureForm(MakeRecord(*torus), shape.points, 0).largest;
  if (after > std::min(torus->minor / 100, 0.1) || after > before / 2) return std::nullopt;
  // A straight pipe without rows between its ends has no vertex that tells it from a bend.
  const double ofCentres = std::max(GetLargestDistance(a, ofA.centres), GetLargestDistance(b, ofB.centres));
  return AreCentresAsNear(MakeRecord(*torus), shape.centres, ofCentres) ? torus : std::nullopt;
}

void JoinBends(SegmentationRun& run) {
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const auto* cylinder = run.segments.GetPatchAs<VRKPolyCylinderPatch>(id);
    if (!cylinder || cylinder->GetNbElements() == 0) continue;
    for (const int next : run.segments.GetPatchNeighbors(id)) {
      const auto* other = run.segments.GetPatchAs<VRKPolyCylinderPatch>(next);
      const auto torus = other ? FindBend(run, *cylinder, *other) : std::nullopt;
      if (!torus) continue;
      GiveForm(run, GetAllFacets(*cylinder, *other), MakeRecord(*torus));
      run.segments.RemovePatch(id);
      run.segments.RemovePatch(next);
      break;
    }
  }
}

struct Axis {
  VRKMathPoint point;
  VRKMathVector direction;
};

std::optional<Axis> GetAxis(const VRKPolyGeometric2DPatch& patch) {
  if (patch.IsCylinder()) {
    const auto& cylinder = static_cast<const VRKPolyCylinderPatch&>(patch);
    return Axis{cylinder._Centre, cylinder._Axis};
  }
  if (patch.IsCone()) {
    const auto& cone = static_cast<const VRKPolyConePatch&>(patch);
    return Axis{cone._FirstPoint, cone._Axis};
  }
  return std::nullopt;
}

// Roughly: the axes of low rows waver under noise.
bool AreCoaxial(const Axis& a, const Axis& b, double radius) {
  constexpr double kParallel = 2, kNear = 0.01;  // degrees; of the radius
  return FoldedAngle(a.direction, b.direction) < kParallel &&
         Cross(b.point - a.point, a.direction).Norm() <= kNear * radius;
}

// A turned surface whose rows of triangles differ in height comes as one cone a row. Three rows of nearly one
// height tell that it is round: any two of them lie on a torus.
void JoinRows(SegmentationRun& run) {
  constexpr double kSmooth = 30, kNoise = 1.5, kMuchCloser = 0.2;
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    if (!run.segments.IsPatchRegistred(id)) continue;
    const VRKPolyGeometric2DPatch& patch = *run.segments.GetPatch(id);
    const auto axis = GetAxis(patch);
    if (!axis) continue;
    const PatchShape own(run, patch.GetElements());
    VRKRawCollint rows{id}, facets = own.facets;
    for (const int next : run.segments.GetPatchNeighbors(id)) {
      const VRKPolyGeometric2DPatch& other = *run.segments.GetPatch(next);
      const auto otherAxis = GetAxis(other);
      if (!otherAxis || !AreCoaxial(*axis, *otherAxis, own.diagonal) || !ComparePatches(run, patch, other) ||
          !AreSmoothlyJoined(run, id, next, kSmooth))
        continue;
      rows.Append(next);
      facets.Append(other.GetElements());
    }
    if (rows.Size() < 3) continue;
    const PatchShape shape(run, facets);
    const auto start = StartTorusFromProfile(shape.points, axis->point, axis->direction);
    const auto torus = start ? FitTorus(shape.fitPoints, *start, kTorusIterations) : std::nullopt;
    if (!torus) continue;
    const Form form = MakeRecord(*torus);
    const double distance = MeasureForm(form, shape.points, 0).largest;
    if (distance >
            std::max(run.options._Tolerances._Exact / 10, kNoise * GetLargestDistance(patch, own.points)) ||
        !AreCentresAsNear(form, shape.centres, GetLargestDistance(patch, own.centres)))
      continue;
    const auto cone = FitClosestCone(shape);
    if (cone && distance > kMuchCloser * MeasureForm(*cone, shape.points, 0).largest) continue;
    GiveForm(run, facets, form);
    for (const int row : rows) run.segments.RemovePatch(row);
  }
}

double GetTolerance(const TorusValues& torus) {
  const double tolerance = std::max(torus.minor, torus.major) / 100;
  return tolerance > 1 ? 0.1 : tolerance;
}

class TorusGrowth {
 public:
  TorusGrowth(SegmentationRun& run, VRKPolyTorusPatch& torus)
      : m_Run(run),
        m_Torus(torus),
        m_Start{torus._Centre, torus._Axis, torus._MinorRadius, torus._MajorRadius},
        m_Area(EstimateAreaOfPatch(run, torus)) {
    for (const int facet : torus.GetElements())
      m_LargestDeviation = std::max(m_LargestDeviation, torus.DistanceToPoint(run._FacetCenters[facet]));
    m_OwnDistance =
        GetLargestDistance(torus, GetPositions(run.mesh, GetVerticesOfFacets(run.mesh, torus.GetElements())));
  }

  // Absorbs smaller neighbours that lie on a common torus. True when there were some.
  bool Grow() {
    bool hasGrown = false;
    const int id = m_Torus.GetId();
    for (const int next : m_Run.segments.GetPatchNeighbors(id)) {
      const VRKPolyGeometric2DPatch& other = *m_Run.segments.GetPatch(next);
      constexpr double kSmooth = 30;
      if (EstimateAreaOfPatch(m_Run, other) > m_Area || !AreSmoothlyJoined(m_Run, id, next, kSmooth))
        continue;
      const auto torus =
          FitTorus(PatchShape(m_Run, GetAllFacets(m_Torus, other)).fitPoints, m_Start, kTorusIterations);
      if (!torus || !Explains(*torus, other)) continue;
      m_Run.segments.AbsorbPatch(id, next);
      m_Torus._Centre = torus->centre;
      m_Torus._Axis = torus->axis;
      m_Torus._MinorRadius = torus->minor;
      m_Torus._MajorRadius = torus->major;
      hasGrown = true;
    }
    return hasGrown;
  }

 private:
  // Better than the neighbour's own form does, or well enough when it has none.
  bool Explains(const TorusValues& torus, const VRKPolyGeometric2DPatch& other) const {
    constexpr double kMost = 90, kNoise = 1.5;
    const PatchShape shape(m_Run, other.GetElements());
    const VRKPolyGeometricForm form = MakeRecord(torus);
    const FormMeasure ofVertices = MeasureForm(form, shape.points, GetTolerance(torus));
    const bool hasForm = other.IsCylinder() || other.IsCone();
    const double exact = m_Run.options._Tolerances._Exact / 10;
    if (hasForm ? ofVertices.largest >
                      std::max({exact, kNoise * m_OwnDistance, GetLargestDistance(other, shape.points)})
                : ofVertices.largest > 2 * m_LargestDeviation)
      return false;
    if (hasForm && !AreCentresAsNear(form, shape.centres, GetLargestDistance(other, shape.centres)))
      return false;
    const bool isFlat = other.IsPlane() || other.IsPlanar();
    return ofVertices.within > kMost &&
           (!isFlat || MeasureForm(form, shape.centres, 2 * GetTolerance(torus)).within > kMost);
  }

  SegmentationRun& m_Run;
  VRKPolyTorusPatch& m_Torus;
  const TorusValues m_Start;
  const double m_Area;
  double m_LargestDeviation = 0, m_OwnDistance;  // of its triangles' centres; of its vertices
};

}  // namespace

void AnalyseConeCylinderPatchs(SegmentationRun& run) {
  NewMethodForExpandCanonicsForms(run);
  JoinBends(run);
  JoinRows(run);
  VRKRawCollint active = run.segments.GetPartition().GetSubSets();
  while (active.Size() > 0) {
    VRKRawCollint grown;
    for (const int id : active) {
      auto* torus = run.segments.GetPatchAs<VRKPolyTorusPatch>(id);
      if (!torus || torus->_MajorRadius < std::max(torus->_MinorRadius, torus->_MajorRadius) / 100) continue;
      if (TorusGrowth(run, *torus).Grow()) grown.Append(id);
    }
    active = grown;
  }
  ReturnStripsToForms(run);
}
