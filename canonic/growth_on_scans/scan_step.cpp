#include "growth_on_scans/scan_step.h"

#include "growth/imposed_values.h"
#include "growth/region_tools.h"
#include "growth/triangle_shape.h"
#include "kernels/folded_angle.h"
#include "kernels/median.h"
#include "mesh_tools/triangle_walk.h"

namespace {

class ScanStep {
 public:
  ScanStep(ExpansionRun& run, const FormRegion& region, FormState state)
      : m_Run(run),
        m_Region(region.triangles),
        m_Form(region.form),
        m_IsSettled(state == FormState::Settled),
        m_LargestMeanHeight((run.HasConstraint() ? 1 : 0.4) * run._DigitTol),
        m_SeedSize(GetShape(run, run._SeedTriangle).size) {
    if (!m_IsSettled) return;
    m_HeightOfVertex.assign(static_cast<std::size_t>(run._Mesh.GetMaxVertexIndex()) + 1, std::nan(""));
    m_Verdicts.resize(static_cast<std::size_t>(run._Mesh.GetMaxTriangleIndex()) + 1);
  }

  OrderedNumbers Run() {
    VRKRawCollint border;
    for (const int t : GetBorderTriangles(m_Run, m_Region))
      if (!m_Run.IsDeactivated(t)) border.Append(t);
    VRKWalkTriangles(m_Run._Mesh, border, [&](int t) {
      return !m_Region.Contains(t) && !m_Run.IsDeactivated(t) && GoesOnFromRegion(t) && Fits(t) &&
             m_Region.Add(t);
    });
    return m_Region;
  }

  // Beside the border much of what surrounds a triangle belongs to the next face. What surrounds a neighbour
  // farther inside does not, and tells of both (after Kuwahara, Hachimura, Eiho and Kinoshita 1976).
  bool FitsItsSurroundings(int triangle) {
    constexpr double kLargestTurn = 30;  // degrees
    if (!m_IsSettled) return GetTurn(triangle) < kLargestTurn;
    if (HasFittingSurroundings(triangle)) return true;
    const std::array<int, 3> corners = m_Run._Mesh.GetTriangle(triangle);
    return GetMeanHeight({&triangle, 1}) <= m_LargestMeanHeight &&
           std::ranges::any_of(corners, [&](int vertex) {
             return std::ranges::any_of(m_Run._Mesh.GetFacetNeighborsOfVertex(vertex),
                                        [&](int t) { return HasFittingSurroundings(t); });
           });
  }

 private:
  double GetTurn(int triangle) {  // of the form from what is seen of the face, degrees
    const VRKMathPoint centre = VRKFacetCentroid(m_Run._Mesh.GetTrianglePositions(triangle));
    return FoldedAngle(GetFaceView(m_Run, triangle).normal, GetNormal(m_Form, centre));
  }

  double GetMeanHeight(std::span<const int> triangles) {  // of their corners over a settled form, or under it
    double sum = 0;
    for (const int t : triangles)
      for (const int vertex : m_Run._Mesh.GetTriangle(t)) sum += GetHeight(vertex);
    return std::abs(sum) / (3 * static_cast<double>(triangles.size()));
  }

  bool HasFittingSurroundings(int triangle) {
    std::optional<bool>& verdict = m_Verdicts[static_cast<std::size_t>(triangle)];
    if (verdict) return *verdict;
    const FaceView& view = GetFaceView(m_Run, triangle);
    // The mean of so many normals is that exact; beside the border it leans by half a triangle's turn.
    constexpr double kSure = 3;  // standard deviations
    const double noise = GetNormalNoise(m_Run._DigitTol, view.meanSize) / std::sqrt(view.triangles.Size());
    const double along = kSure * noise + view.meanSize / GetSmallestRadius(m_Form) / 2 * VRKRadianToDegree;
    verdict = GetTurn(triangle) <= along && GetMeanHeight(view.triangles) <= m_LargestMeanHeight;
    return *verdict;
  }

  // Over no sharp edge, and with about the size of the seed.
  bool GoesOnFromRegion(int triangle) {
    constexpr double kSharpEdge = 60, kSmallestScore = 2.5;
    const TriangleShape shape = GetShape(m_Run, triangle);
    const VRKTrianglesBeside neighbours(m_Run._Mesh, triangle);
    return std::any_of(neighbours.begin(), neighbours.end(),
                       [&](int t) {
                         return m_Region.Contains(t) &&
                                shape.normal.AngleTo(GetShape(m_Run, t).normal) < kSharpEdge;
                       }) &&
           GetSimilarity(shape.size, m_SeedSize) >= kSmallestScore;
  }

  bool Fits(int triangle) {
    const std::array<VRKMathPoint, 3> corners = m_Run._Mesh.GetTrianglePositions(triangle);
    return IsWithinRadii(corners) &&
           std::ranges::all_of(
               corners,
               [&](const VRKMathPoint& corner) { return GetDistance(m_Form, corner) <= m_Run._DigitTol; }) &&
           FitsItsSurroundings(triangle);
  }

  // Every vertex is asked for by many triangles.
  double GetHeight(int vertex) {
    double& height = m_HeightOfVertex[static_cast<std::size_t>(vertex)];
    if (std::isnan(height)) height = ::GetHeight(m_Form, m_Run._Mesh.GetVertexPosition(vertex));
    return height;
  }

  // Between the imposed radii of a cone; so is the sphere from which it starts.
  bool IsWithinRadii(const std::array<VRKMathPoint, 3>& corners) const {
    return !m_Run.HasBand() || std::ranges::all_of(corners, [&](const VRKMathPoint& corner) {
      return IsInBand(m_Form, corner, m_Run._FixedRadius1, m_Run._FixedRadius2, m_Run._DigitTol);
    });
  }

  ExpansionRun& m_Run;
  OrderedNumbers m_Region;
  const CanonicForm& m_Form;
  const bool m_IsSettled;
  const double m_LargestMeanHeight;  // of several corners; imposed values may keep the form off its face
  const double m_SeedSize;
  // Of a settled form.
  std::vector<double> m_HeightOfVertex;         // not-a-number: not yet known
  std::vector<std::optional<bool>> m_Verdicts;  // by triangle: do its surroundings fit?
};

}  // namespace

OrderedNumbers ExpandStep(ExpansionRun& run, const FormRegion& region, FormState state) {
  return ScanStep(run, region, state).Run();
}

bool FitsRoundSeed(ExpansionRun& run, const FormRegion& region) {
  return ScanStep(run, region, FormState::Settled).FitsItsSurroundings(run._SeedTriangle);
}

VRKRawCollint FindTrianglesAlongForm(ExpansionRun& run, const FormRegion& region) {
  std::vector<double> turns;
  for (const int t : region.triangles) {
    const VRKMathPoint centre = VRKFacetCentroid(run._Mesh.GetTrianglePositions(t));
    turns.push_back(FoldedAngle(GetFaceView(run, t).normal, GetNormal(region.form, centre)));
  }
  constexpr double kAlong = 3;  // degrees, or as much as half of the triangles lean
  const double limit = std::max(kAlong, GetMedian(turns));
  VRKRawCollint along;
  for (int i = 1; i <= region.triangles.GetSize(); ++i)
    if (turns[static_cast<std::size_t>(i) - 1] <= limit) along.Append(region.triangles.GetNumbers()[i]);
  return along;
}
