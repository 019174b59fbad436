#include "growth_of_rounds/blend_rounds.h"

#include <unordered_map>

#include "fillet_sections/section_march.h"
#include "growth/flat_regions.h"
#include "growth_of_rounds/rolling_ball.h"
#include "growth_of_rounds/round_finder.h"
#include "mesh_tools/triangle_walk.h"

namespace {

class BlendCompleter {
 public:
  BlendCompleter(ExpansionRun& run, FilletRegion& blend)
      : m_Run(run), m_Mesh(run._Mesh), m_Blend(blend), m_Grown(blend.triangles), m_Finder(run, blend) {}

  void Run() {
    AddRoundOfAll();
    if (ShowsRounds(m_Run, m_Blend.radius))
      Roll();
    else
      m_Whole.Add(m_Blend.triangles);
    m_Blend.triangles = m_Whole.GetNumbers();
  }

 private:
  // A whole ring tells its torus best: also where sections lean on an irregular mesh, and where that tells no
  // border to the faces beside it.
  void AddRoundOfAll() {
    auto round = m_Finder.FindOfAll(m_Blend.triangles);
    if (!round) return;
    m_Blend.radius = GetRadii(round->form).first;
    Add(*round, m_Run._SeedTriangle);
  }

  // From the seed on, over what has grown and over whole rounds.
  void Roll() {
    const int seed = m_Run._SeedTriangle;
    if (m_IsAsked.Insert(seed)) RollTo(seed);
    m_Whole.Add(seed);
    for (int i = 1; i <= m_Whole.GetSize(); ++i) {
      const int from = m_Whole.GetNumbers()[i];
      for (const int next : VRKTrianglesBeside(m_Mesh, from)) {
        const bool hasGrown = m_Grown.Contains(next);
        if (m_IsAsked.Contains(next) || (!hasGrown && !(IsSmooth(m_Run, from, next) && LeadsOn(from, next))))
          continue;
        m_IsAsked.Insert(next);
        if (RollTo(next, from) && hasGrown) m_Whole.Add(next);
      }
    }
  }

  // Adds the round at a triangle, if there is one. False where the ball does not roll on to there from the
  // triangle beside: where straight rounds end in a mitre, coarse strips near the rim lean little.
  bool RollTo(int triangle, int from = 0) {
    auto round = m_Finder.FindAt(triangle);
    if (!round) return true;
    if (from != 0 && !RunsOn(round->form, from, triangle)) return false;
    Add(*round, triangle);
    return true;
  }

  void Add(RoundFinder::Round& round, int start) {
    const VRKRawCollint triangles = m_Finder.Spread(round, start);
    for (const int t : triangles) m_IsAsked.Insert(t);
    m_Whole.Add(triangles);
    m_Blend.rounds.Add(round.form, triangles);
  }

  // Whether the ball goes on in about the same direction as on a round known there, if any is.
  bool RunsOn(const CanonicForm& form, int from, int to) const {
    const VRKMathPoint side = m_Mesh.GetVertexPosition(m_Mesh.GetBar(from, to)[0]);
    const VRKMathVector direction = GetDirectionOfBall(form, side);
    const auto known = m_Blend.rounds.GetAt(from);
    return known.empty() || std::ranges::any_of(known, [&](const CanonicForm& round) {
             const VRKMathVector before = GetDirectionOfBall(round, side);
             return std::abs(Dot(direction, before)) >=
                    std::cos(kSmoothAngle) * direction.Norm() * before.Norm();
           });
  }

  // Whether a side lies at the end of a known round. Those along the ball's direction lead to faces beside
  // it, or to deeper strips of its own.
  bool LeadsOn(int from, int to) const {
    constexpr double kAlong = 0.8;  // cosine
    const auto [a, b] = m_Mesh.GetBar(from, to);
    const VRKMathPoint p = m_Mesh.GetVertexPosition(a);
    const VRKMathVector side = m_Mesh.GetVertexPosition(b) - p;
    return std::ranges::any_of(m_Blend.rounds.GetAt(from), [&](const CanonicForm& round) {
      const VRKMathVector direction = GetDirectionOfBall(round, p);
      return std::abs(Dot(side, direction)) <= kAlong * side.Norm() * direction.Norm() ||
             m_Finder.HasCornersOn(round, to);
    });
  }

  ExpansionRun& m_Run;
  const VRKIPolyMesh& m_Mesh;
  FilletRegion& m_Blend;
  const OrderedNumbers m_Grown;
  RoundFinder m_Finder;
  OrderedNumbers m_Whole;
  VRKNumberSet m_IsAsked;
};

// Growth may run over a rim into a face beside the blend. Strips of a round are flat, too, but narrow.
void LeaveOutFlatFaces(ExpansionRun& run, FilletRegion& blend) {
  constexpr double kWide = 1.2;  // radii; a strip that turns by 60° is one radius wide
  std::unordered_map<const FlatRegion*, bool> isWide;
  VRKRawCollint kept;
  for (const int t : blend.triangles) {
    const FlatRegion& flat = GetFlatRegion(run, t);
    const auto [known, isNew] = isWide.try_emplace(&flat);
    if (isNew) known->second = GetWidth(run, flat) > kWide * blend.radius;
    if (!known->second) kept.Append(t);
  }
  blend.triangles = std::move(kept);
}

}  // namespace

void CompleteBlend(ExpansionRun& run, FilletRegion& blend) {
  LeaveOutFlatFaces(run, blend);
  BlendCompleter(run, blend).Run();
}
