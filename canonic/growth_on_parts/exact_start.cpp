#include "growth_on_parts/exact_start.h"

#include <random>

#include "growth/flat_regions.h"
#include "growth/form_checks.h"
#include "growth/form_of_surface.h"
#include "growth/region_tools.h"
#include "growth/seed_growths.h"
#include "growth/triangle_shape.h"
#include "kernels/folded_angle.h"
#include "kernels/form_measure.h"
#include "kernels/row_fit.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/exactness.h"

namespace {

// Small sets of triangles, drawn at random, propose forms; those that fit best are corrected by all that lies
// on them (Fischler and Bolles 1981).
class ExactStart {
 public:
  ExactStart(ExpansionRun& run, int fewest)
      : m_Run(run), m_Fewest(fewest), m_Near(GrowRound(run, GetSeed(), kNear, kSmooth)) {}

  std::optional<FormRegion> Run() {
    constexpr int kDraws = 60;
    constexpr std::size_t kCorrected = 10;
    // The corners of a row stand in two lines, through which go many cones and balls.
    const bool showsInRow = m_Run._Type == VRKPolyGeometricForm::Cylinder && !m_Run.IsNoisy();
    std::vector<Proposal> proposals = ProposeRowsOfCone();
    for (int draw = 0; draw < kDraws; ++draw) {
      const bool inRow = showsInRow && draw % 2 == 1;
      const VRKRawCollint drawn = Draw(inRow);
      if (auto proposal =
              Propose(drawn, inRow ? std::optional<CanonicForm>(FitCylinderToRow(m_Run._Mesh, drawn))
                                   : FitFormOfSurface(m_Run, drawn, kFitIterations)))
        proposals.push_back(std::move(*proposal));
    }
    // Among those that fit exactly, errors are but last digits: there rows come first.
    std::ranges::stable_sort(proposals, {}, [](const Proposal& p) { return std::max(p.error, kExact); });
    if (proposals.size() > kCorrected) proposals.resize(kCorrected);
    Proposal best;
    for (Proposal& proposal : proposals) {
      Correct(proposal);
      if (proposal.error <= kRounded && proposal.triangles.Size() > best.triangles.Size())
        best = std::move(proposal);
    }
    if (best.triangles.Size() == 0) return std::nullopt;
    FormRegion region{OrderedNumbers(best.triangles), best.form};
    // Between narrow rows few triangles of a long one are near.
    if (region.triangles.GetSize() < m_Fewest) region = Spread(std::move(region));
    return region.triangles.GetSize() >= m_Fewest ? std::optional(region) : std::nullopt;
  }

  // From what Run has found to all that lies on it, however far away.
  FormRegion Spread(FormRegion region) {
    constexpr int kMostRounds = 30, kEnough = 3000;  // triangles for a fit
    for (int round = 0; round < kMostRounds; ++round) {
      const double tolerance = GetRounding(m_Run, region.triangles.GetNumbers(), kRounded);
      const VRKRawCollint triangles = FindTrianglesOn(region.form, tolerance, [](int) { return true; });
      if (round > 0 && triangles.Size() <= region.triangles.GetSize()) break;
      region.triangles = OrderedNumbers(triangles);
      const auto form = Refit(m_Run, region.form, GetVertexPositions(m_Run, GetSample(triangles, kEnough)));
      if (!form) break;
      region.form = *form;
    }
    return region;
  }

 private:
  struct Proposal {
    VRKRawCollint triangles;
    CanonicForm form;
    double error = VRKMathInfinite;  // of the corners, beside the triangles' extent
  };

  int GetSeed() const { return m_Run._SeedTriangle; }

  // Connected triangles, the seed among them. In a row each goes on from the last one: nearly all other sets
  // reach over the rims of a face that is one triangle wide.
  VRKRawCollint Draw(bool inRow) {
    const int count = inRow ? 5 : 7;
    OrderedNumbers drawn, front;
    std::vector<int> candidates{GetSeed()};
    for (std::size_t nbBefore = 0; drawn.GetSize() < count && !candidates.empty();) {
      const std::size_t first = inRow && nbBefore < candidates.size() ? nbBefore : 0;
      const std::size_t place = first + m_Random() % (candidates.size() - first);
      const int triangle = candidates[place];
      candidates.erase(candidates.begin() + static_cast<std::ptrdiff_t>(place));
      drawn.Add(triangle);
      front.Add(triangle);
      nbBefore = candidates.size();
      for (const int t : VRKTrianglesBeside(m_Run._Mesh, triangle))
        if ((m_Near.Contains(t) || (inRow && GoesOn(triangle, t))) && front.Add(t)) candidates.push_back(t);
    }
    return drawn.GetNumbers();
  }

  // A taper may be one triangle wide, between faces with triangles as large. Its row is one of three.
  std::vector<Proposal> ProposeRowsOfCone() {
    std::vector<Proposal> proposals;
    if (m_Run._Type != VRKPolyGeometricForm::Cone || m_Run.IsNoisy()) return proposals;
    const auto [a, b, c] = m_Run._Mesh.GetTriangle(GetSeed());
    for (const std::array<int, 3>& corners : {std::array{a, b, c}, {b, c, a}, {c, a, b}})
      for (const int toEachSide : {2, 5}) {
        std::vector<int> row = FollowRow({corners[2], corners[1], corners[0]}, toEachSide);
        std::ranges::reverse(row);
        row.push_back(GetSeed());
        std::ranges::copy(FollowRow(corners, toEachSide), std::back_inserter(row));
        const VRKRawCollint triangles(row);
        if (auto proposal = Propose(triangles, FitConeToRow(m_Run._Mesh, triangles, kFitIterations)))
          proposals.push_back(std::move(*proposal));
      }
    return proposals;
  }

  // From the seed on, by turns to the left and to the right: always over the side across from the corner that
  // has been in the row for longest, the first one of the seed. But between two circles lie flat quads, and
  // the next one may be cut along the other diagonal.
  std::vector<int> FollowRow(std::array<int, 3> corners, int count) {
    std::vector<int> row;
    for (int triangle = GetSeed(); std::ssize(row) < count;) {
      const int next = GetAcross(triangle, corners[0]);
      if (next == 0) break;
      triangle = next;
      row.push_back(triangle);
      const int newest = VRKFacetThirdVertex(m_Run._Mesh.GetTriangle(triangle), corners[1], corners[2]);
      corners = {corners[1], corners[2], newest};
      if (!IsFlatAcross(triangle, corners[0]) && IsFlatAcross(triangle, corners[1]))
        std::swap(corners[0], corners[1]);
    }
    return row;
  }

  // The triangle across from a corner; 0 at a border, and where bodies touch.
  int GetAcross(int triangle, int corner) const {
    const int place = VRKFacetCorner(m_Run._Mesh.GetTriangle(triangle), corner);
    const VRKTrianglesBeside beside(m_Run._Mesh, triangle, (place + 1) % 3);
    return beside.end() - beside.begin() == 1 ? *beside.begin() : 0;
  }

  bool IsFlatAcross(int triangle, int corner) {
    const int next = GetAcross(triangle, corner);
    return next != 0 && &GetFlatRegion(m_Run, next) == &GetFlatRegion(m_Run, triangle);
  }

  bool GoesOn(int from, int to) {
    return FoldedAngle(GetShape(m_Run, from).normal, GetShape(m_Run, to).normal) < kSmooth;
  }

  std::optional<Proposal> Propose(const VRKRawCollint& triangles, const std::optional<CanonicForm>& form) {
    constexpr std::size_t kOnSomeTorus = 7;  // corners; through so many always goes one
    if (!form || (Is<TorusValues>(*form) && GetVertexPositions(m_Run, triangles).size() <= kOnSomeTorus))
      return std::nullopt;
    return Proposal{triangles, *form, GetError(triangles, *form)};
  }

  double GetError(const VRKRawCollint& triangles, const CanonicForm& form) const {
    const double largest = GetLargestDistance(form, GetVertexPositions(m_Run, triangles));
    return std::max(largest - m_Run._CornerError, 0.0) / GetBoxDiagonalOfTriangles(m_Run, triangles);
  }

  void Correct(Proposal& proposal) {
    constexpr int kMostRounds = 8;
    for (int round = 0; round < kMostRounds; ++round) {
      const VRKRawCollint triangles = FindTrianglesNear(proposal);
      if (round > 0 && triangles.Size() <= proposal.triangles.Size()) return;
      const auto form = Refit(m_Run, proposal.form, GetVertexPositions(m_Run, triangles));
      if (!form) return;
      proposal = {triangles, *form, GetError(triangles, *form)};
    }
  }

  // As near as those that the form was fitted to.
  VRKRawCollint FindTrianglesNear(const Proposal& proposal) {
    const double tolerance = m_Run._CornerError + 3 * std::max(proposal.error, kRounded) *
                                                      GetBoxDiagonalOfTriangles(m_Run, proposal.triangles);
    return FindTrianglesOn(proposal.form, tolerance, [&](int t) { return m_Near.Contains(t); });
  }

  // Connected with the seed.
  template <class MayTake>
  VRKRawCollint FindTrianglesOn(const CanonicForm& form, double tolerance, MayTake&& mayTake) {
    const auto liesOn = [&](int t) {
      const std::array<VRKMathPoint, 3> corners = m_Run._Mesh.GetTrianglePositions(t);
      return std::all_of(corners.begin(), corners.end(),
                         [&](const VRKMathPoint& p) { return GetDistance(form, p) <= tolerance; }) &&
             FacesAsForm(m_Run, form, t);
    };
    return VRKWalkTriangles(m_Run._Mesh, {GetSeed()}, [&](int t) { return mayTake(t) && liesOn(t); });
  }

  static constexpr int kNear = 150;      // triangles
  static constexpr double kSmooth = 60;  // degrees from one to the next
  // Most sets reach over a rim: they lie on no form, and their fits would go on for hundreds of iterations.
  static constexpr int kFitIterations = 100;
  ExpansionRun& m_Run;
  const int m_Fewest;  // triangles
  const OrderedNumbers m_Near;
  std::mt19937 m_Random;  // the same draws for the same mesh
};

}  // namespace

std::optional<FormRegion> FindExactStart(ExpansionRun& run) {
  return ExactStart(run, kFewestOnForm).Run();
}

std::optional<FormRegion> FindExactFace(ExpansionRun& run, int fewest) {
  ExactStart search(run, fewest);
  const auto start = search.Run();
  return start ? std::optional(search.Spread(*start)) : std::nullopt;
}
