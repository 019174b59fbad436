#include "kernels/folded_angle.h"
#include "kernels/sample.h"
#include "kernels/triangular_factor.h"
#include "part_surface/exactness.h"
#include "part_surface/facets_on_form.h"
#include "segmentation_steps/form_choice.h"
#include "segmentation_steps/steps.h"
#include "segments/patch_comparison.h"
#include "segments/patch_geometry.h"
#include "segments/patch_topology.h"
#include "segments/surface_on_form.h"
#include "system/number_set.h"

namespace {

// The torus closest to its own points and to further ones, to the first order: a linear fit takes a hundredth
// of the time of a true one, and depends on the number of further points alone.
class TorusTrend {
 public:
  TorusTrend(const TorusValues& torus, std::span<const VRKMathPoint> own) : m_Torus(torus), m_Form(torus) {
    constexpr std::size_t kMost = 1000;  // that many tell where the torus lies
    const std::size_t step = (own.size() + kMost - 1) / kMost;
    Rows rows = std::sqrt(static_cast<double>(step)) * GetRows(TakeEvery(step, own));
    TakeIntoFactor(rows, m_Factor);
  }

  // How far the further points lie from that torus.
  double GetLargestDistance(std::span<const VRKMathPoint> others) const {
    constexpr double kHeld = 1e-6;  // what the points do not tell stays as it is
    const Rows given = GetRows(others);
    Rows rows(given.rows() + kNbChanges, kNbChanges + 1);
    rows << given, kHeld * Eigen::MatrixXd::Identity(kNbChanges, kNbChanges + 1);
    Factor factor = m_Factor;
    TakeIntoFactor(rows, factor);
    const Eigen::Matrix<double, kNbChanges, 1> change =
        factor.topLeftCorner<kNbChanges, kNbChanges>().triangularView<Eigen::Upper>().solve(
            factor.topRightCorner<kNbChanges, 1>());
    return (given.leftCols<kNbChanges>() * change - given.col(kNbChanges)).cwiseAbs().maxCoeff();
  }

 private:
  static constexpr int kNbChanges = 7;  // of both radii, of the centre, and of the axis towards both sides
  using Rows = Eigen::Matrix<double, Eigen::Dynamic, kNbChanges + 1>;
  using Factor = Eigen::Matrix<double, kNbChanges + 1, kNbChanges + 1>;

  // By how much each change lifts a point above the torus, and how much would bring it down.
  Rows GetRows(std::span<const VRKMathPoint> points) const {
    const VRKMathPlane frame(m_Torus.centre, m_Torus.axis);
    Rows rows(points.size(), kNbChanges + 1);
    for (Eigen::Index i = 0; i < rows.rows(); ++i) {
      const VRKMathPoint& p = points[static_cast<std::size_t>(i)];
      const VRKMathVector n = GetNormal(m_Form, p), u = p - m_Torus.centre;
      const double along = Dot(n, m_Torus.axis), fromAxis = GetDistanceFromAxis(m_Form, p);
      rows.row(i) << -1, -Dot(n, u - Dot(u, m_Torus.axis) * m_Torus.axis) / fromAxis, -n.x, -n.y, -n.z,
          along * Dot(u, frame.GetFirstDirection()) / fromAxis,
          along * Dot(u, frame.GetSecondDirection()) / fromAxis, -GetHeight(m_Form, p);
    }
    return rows;
  }

  const TorusValues m_Torus;
  const CanonicForm m_Form;
  Factor m_Factor = Factor::Zero();
};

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

  // Absorbs neighbours that lie on a common torus: smaller ones, and further pieces of the same of any size.
  // True when there were some.
  bool Grow() {
    bool hasGrown = false;
    const int id = m_Torus.GetId();
    for (const int next : m_Run.segments.GetPatchNeighbors(id)) {
      const VRKPolyGeometric2DPatch& other = *m_Run.segments.GetPatch(next);
      const double smooth = m_Run.lengths.noise > 0 ? 60 : 30;  // degrees; noise turns the triangles
      const bool isSame = IsSameTorus(other);
      if (isSame ||
          (EstimateAreaOfPatch(m_Run, other) <= m_Area && AreSmoothlyJoined(m_Run, id, next, smooth)))
        hasGrown |= Absorb(other, isSame);
    }
    return hasGrown;
  }

 private:
  // The triangles of a coarse or irregular mesh may turn by any angle from one to the next, and those on the
  // outside of a tight bend are much larger than those inside. There another piece of the torus is one whose
  // triangles are chords of it, and span hardly more of its turn than its own do.
  bool IsSameTorus(const VRKPolyGeometric2DPatch& other) {
    constexpr double kFarther = 1.5;
    const VRKRawCollint facets = other.GetElements();
    const auto* torus = std::get_if<TorusValues>(&other._Form);
    return std::all_of(facets.begin(), facets.end(),
                       [&](int facet) {
                         const double turn = GetTurnOfChord(facet);
                         return turn < VRKMathInfinite && turn <= kFarther * GetLargestTurn() &&
                                (!other.IsFlat() || FacesAlong(facet, turn));
                       }) &&
           (!torus || GetLargestDistance(*torus, m_Points) <= GetRounding(*torus));
  }

  // Of the triangles with which the torus began. Most tori have no neighbour that needs it.
  double GetLargestTurn() {
    if (m_LargestTurn) return *m_LargestTurn;
    m_LargestTurn = 0;
    for (const int facet : m_Torus.GetElements())
      if (const double turn = GetTurnOfChord(facet); turn < VRKMathInfinite)
        m_LargestTurn = std::max(*m_LargestTurn, turn);
    return *m_LargestTurn;
  }

  static double GetRounding(const TorusValues& torus) { return kRounded * (torus.major + torus.minor); }

  // Infinite also for a triangle with a corner off the torus.
  double GetTurnOfChord(int facet) const {
    const CanonicForm& form = m_Torus._Form;
    const auto corners = m_Run.mesh.GetTrianglePositions(facet);
    return GetLargestDistance(form, corners) <= GetRounding(std::get<TorusValues>(form))
               ? ::GetTurnOfChord(form, corners)
               : VRKMathInfinite;
  }

  // As the torus does at its corners, within the turn between these. A flat face in which the torus ends has
  // its corners there, too, but faces elsewhere.
  bool FacesAlong(int facet, double turn) const {
    return std::ranges::all_of(m_Run.mesh.GetTrianglePositions(facet), [&](const VRKMathPoint& corner) {
      return FoldedAngle(m_Run._FacetNormals[facet], GetNormal(m_Torus._Form, corner)) <=
             turn * VRKRadianToDegree;
    });
  }

  // Fits both to one torus; the cost depends on the neighbour's size alone.
  bool Absorb(const VRKPolyGeometric2DPatch& other, bool isSame) {
    if (!isSame && !MayExplain(other)) return false;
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
    GetLargestTurn();  // before it changes
    m_Run.segments.AbsorbPatch(m_Torus.GetId(), other.GetId());
    m_Torus._Form = *torus;
    m_Trend.reset();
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
  // How far the neighbour's vertices may lie from a common torus: hardly farther than from their own form.
  double GetMostDistance(const VRKPolyGeometric2DPatch& other, std::span<const VRKMathPoint> points) const {
    const double exact = m_Run.lengths.GetCloseFit();
    if (!other.IsCurved()) return std::max(exact, kNoise * m_OwnDistance);
    const double fromOwnForm = GetLargestDistance(other._Form, points);
    const double noise =
        kNoise * std::max(m_OwnDistance, other.IsCylinder() || other.IsCone() ? 0 : fromOwnForm);
    return std::max({exact, noise, fromOwnForm});
  }
  // Most neighbours lie on no torus with this one, which shows before a fit.
  bool MayExplain(const VRKPolyGeometric2DPatch& other) {
    constexpr double kSurelyFarther = 1.75;
    if (!m_Trend) m_Trend.emplace(std::get<TorusValues>(m_Torus._Form), m_Points);
    const std::vector<VRKMathPoint> points = GetPoints(other);
    return !(m_Trend->GetLargestDistance(points) > kSurelyFarther * GetMostDistance(other, points));
  }
  // Better than the neighbour's own form does, or well enough when it has none.
  bool Explains(const TorusValues& torus, const VRKPolyGeometric2DPatch& other) const {
    constexpr double kMost = 90;
    const PatchShape shape(m_Run, other.GetElements());
    const FormMeasure ofVertices = MeasureForm(torus, shape.points, GetTolerance(torus));
    if (ofVertices.largest > GetMostDistance(other, shape.points)) return false;
    const double ofCentres =
        other.IsCurved() ? GetLargestDistance(other._Form, shape.centres) : m_LargestDeviation;
    if (!AreCentresAsNear(torus, shape.centres, ofCentres)) return false;
    return ofVertices.within > kMost &&
           (!other.IsFlat() || MeasureForm(torus, shape.centres, 2 * GetTolerance(torus)).within > kMost);
  }

  // The torus' own vertices lie on the new one too: two bends of one pipe are no common torus.
  bool KeepsOwn(const TorusValues& torus, const VRKPolyGeometric2DPatch& other, std::size_t nbOwn) const {
    double before = m_OwnDistance;
    if (other.IsCurved()) before = std::max(before, GetLargestDistance(other._Form, GetPoints(other)));
    return GetLargestDistance(torus, std::span(m_Points).first(nbOwn)) <=
           std::max(m_Run.lengths.Widen(m_Run.lengths.exact), kNoise * before);
  }

  std::vector<VRKMathPoint> GetPoints(const VRKPolyGeometric2DPatch& patch) const {
    return GetPositions(m_Run.mesh, GetVerticesOfFacets(m_Run.mesh, patch.GetElements()));
  }

  static constexpr double kNoise = 1.5;  // so many times farther the same vertices lie from a common torus

  SegmentationRun& m_Run;
  VRKPolyBandPatch& m_Torus;
  const TorusValues m_Start;
  const double m_Area;
  double m_LargestDeviation = 0, m_OwnDistance;  // of its triangles' centres; of its vertices before it grew
  std::optional<double> m_LargestTurn;           // of its triangles that are chords of it, once asked for
  VRKNumberSet m_Vertices;                       // of the torus as it is now
  std::vector<VRKMathPoint> m_Points;            // there, and of the neighbour that is tried
  std::unique_ptr<const FitPoints> m_FitPoints;  // of the torus alone
  std::optional<TorusTrend> m_Trend;             // likewise, once asked for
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
