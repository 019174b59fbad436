/*
 * Grows a region of triangles as far as a given form explains the mesh around it. ExpandStep makes
 * one pass: it walks outwards from the region's border and adds triangles that continue the
 * surface, lie near the form and agree with it together with their surroundings. The form does not
 * change during a pass, which is why heights over it can be stored per vertex. FitsRoundSeed
 * applies the surroundings test to the seed alone.
 */
#include "patch_growing/scan_step.h"

#include "kernels/folded_angle.h"
#include "mesh_tools/triangle_walk.h"

namespace {

class ScanStep {
 public:
  // Copies the region's triangles but refers to its form and to the run, so both must outlive this
  // object. Candidates are compared in size with the seed, not with each other, so sizes cannot
  // drift step by step.
  ScanStep(ExpansionRun& run, const FormRegion& region, FormState state)
      : m_Run(run),
        m_Region(region.triangles),
        m_Form(region.form),
        m_IsSettled(state == FormState::Settled),
        m_SeedSize(GetShape(run, run._SeedTriangle).size) {
    // GetHeight indexes this table unchecked, so it must reach the largest vertex number, hence
    // the plus 1. With an unsettled form it stays empty, as FitsItsSurroundings returns before
    // asking for a height.
    if (m_IsSettled)
      m_HeightOfVertex.assign(static_cast<std::size_t>(run._Mesh.GetMaxVertexIndex()) + 1, std::nan(""));
  }

  NumberSet Run() {
    VRKRawCollint border;
    for (const int t : GetBorderTriangles(m_Run, m_Region))
      if (!m_Run.IsDeactivated(t)) border.Append(t);
    VRKWalkTriangles(m_Run._Mesh, border, [&](int t) {
      // Adding comes last, after the tests; a triangle taken here then serves GoesOnFromRegion as
      // the neighbour of those met later.
      return !m_Region.Contains(t) && !m_Run.IsDeactivated(t) && GoesOnFromRegion(t) && Fits(t) &&
             m_Region.Add(t);
    });
    return m_Region;
  }

  bool FitsItsSurroundings(int triangle) {
    constexpr double kShare = 0.4;  // of the tolerance
    const FaceView& view = GetFaceView(m_Run, triangle);
    const VRKMathPoint centre = VRKFacetCentroid(m_Run._Mesh.GetTrianglePositions(triangle));
    // The mean of so many normals is that exact; beside the border it leans by half a triangle's turn.
    constexpr double kSure = 3;  // standard deviations
    const double noise = GetNormalNoise(m_Run._DigitTol, view.meanSize) / std::sqrt(view.triangles.Size());
    // Triangles of size 1 on a smallest radius of 10 add 1 / 10 / 2 = 0.05 radians, about 2.9
    // degrees, to the share of the noise.
    const double along = kSure * noise + view.meanSize / GetSmallestRadius(m_Form) / 2 * VRKRadianToDegree;
    const double turn = FoldedAngle(view.normal, GetNormal(m_Form, centre));
    if (!m_IsSettled) return turn < 30;
    if (turn > along) return false;
    double sum = 0;
    for (const int t : view.triangles)
      for (const int vertex : m_Run._Mesh.GetTriangle(t)) sum += GetHeight(vertex);
    // Bounds the mean height, in which bumps and dents cancel, more tightly than Fits bounds
    // single corners. With a tolerance of 0.1 and 10 triangles, 30 heights are summed and may
    // reach 0.4 * 0.1 * 30 = 1.2.
    return std::abs(sum) <= kShare * m_Run._DigitTol * 3 * view.triangles.Size();
  }

 private:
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
    if (!m_Run.HasBand()) return true;
    // The imposed radii may come in either order; corners exactly on a limit pass.
    const auto [smallest, largest] = std::minmax(m_Run._FixedRadius1, m_Run._FixedRadius2);
    return std::all_of(corners.begin(), corners.end(), [&](const VRKMathPoint& corner) {
      const double radius = GetDistanceFromAxis(m_Form, corner);
      return radius >= smallest && radius <= largest;
    });
  }

  ExpansionRun& m_Run;
  NumberSet m_Region;
  const CanonicForm& m_Form;
  const bool m_IsSettled;
  const double m_SeedSize;
  std::vector<double> m_HeightOfVertex;  // over a settled form; not-a-number: not yet known
};

}  // namespace

NumberSet ExpandStep(ExpansionRun& run, const FormRegion& region, FormState state) {
  return ScanStep(run, region, state).Run();
}

bool FitsRoundSeed(ExpansionRun& run, const FormRegion& region) {
  // Settled is passed whatever the state of the region, because the height test is skipped
  // otherwise.
  return ScanStep(run, region, FormState::Settled).FitsItsSurroundings(run._SeedTriangle);
}
