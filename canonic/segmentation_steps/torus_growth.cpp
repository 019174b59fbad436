#include "kernels/exactness.h"
#include "kernels/folded_angle.h"
#include "segmentation_steps/form_choice.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "system/number_set.h"

namespace {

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
    const double noise =
        kNoise * std::max(m_OwnDistance, other.IsCylinder() || other.IsCone() ? 0 : fromOwnForm);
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
  JoinCylindersToBends(run, true);
  JoinRowsToTori(run);
  GrowTori(run);
  if (JoinCylindersToBends(run, false)) GrowTori(run);
  ReturnStripsToForms(run);
}
