#include "kernels/folded_angle.h"
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/expansion_run.h"

namespace {

class ExpansionStep {
 public:
  ExpansionStep(ExpansionRun& run, bool byDistance)
      : m_Run(run),
        m_Region(run._Region),
        m_Form(run._Form),
        m_ByDistance(byDistance),
        m_Rounding(GetRounding(run)) {
    const SizeSums sums = AddUp(run, m_Region.GetNumbers());
    m_Area = sums.area;
    m_MeanArea = sums.area / m_Region.GetSize();
    m_MeanSize = sums.size / m_Region.GetSize();
    m_SeedSize = GetShape(run, run._SeedTriangle).size;
    if (run._IsFormSettled)
      m_HeightOfVertex.assign(static_cast<std::size_t>(run._Mesh.GetMaxVertexIndex()) + 1, std::nan(""));
    if (!run.IsOfScan())
      for (const int triangle : m_Region)
        m_SmallestCircumFactor = std::min(m_SmallestCircumFactor, GetCircumFactor(run, triangle));
  }

  void Run() {
    NumberSet front(GetBorderTriangles(m_Run, m_Region));
    for (int i = 1; i <= front.GetSize(); ++i) {
      const int t = front.GetNumbers()[i];
      if (m_Run.IsDeactivated(t) || (!m_Run.IsOfScan() && !m_ByDistance && OpensIntoFlatFace(t))) continue;
      if (!m_Region.Contains(t)) {
        if (!GoesOnFromRegion(t) || !Fits(t)) continue;
        m_Region.Add(t);
        NoteTaken(t);
      }
      for (const int neighbour : VRKTrianglesBeside(m_Run._Mesh, t))
        if (!m_Region.Contains(neighbour)) front.Add(neighbour);
    }
  }

  // On a scan a single triangle says little: the noise hides where a tangent face leaves the form. It cancels
  // out in the mean over the triangles around.
  bool FitsItsSurroundings(int triangle) {
    constexpr double kShare = 0.4;  // of the tolerance
    const FaceView& view = GetFaceView(m_Run, triangle);
    const VRKMathPoint centre = VRKFacetCentroid(m_Run._Mesh.GetTrianglePositions(triangle));
    // The mean of so many normals is that exact; beside the border it leans by half a triangle's turn.
    constexpr double kSure = 3;  // standard deviations
    const double noise = GetNormalNoise(m_Run._DigitTol, view.meanSize) / std::sqrt(view.triangles.Size());
    const double along = kSure * noise + view.meanSize / GetSmallestRadius(m_Form) / 2 * VRKRadianToDegree;
    const double turn = FoldedAngle(view.normal, GetNormal(m_Form, centre));
    if (!m_Run._IsFormSettled) return turn < 30;
    if (turn > along) return false;
    double sum = 0;
    for (const int t : view.triangles)
      for (const int vertex : m_Run._Mesh.GetTriangle(t)) sum += GetHeight(vertex);
    return std::abs(sum) <= kShare * m_Run._DigitTol * 3 * view.triangles.Size();
  }

 private:
  // What of a flat region lies outside the patch.
  struct Outside {
    int count = 0;
    double area = 0;
  };
  Outside& GetOutside(const FlatRegion& flat, int triangle) {
    const int number = m_Run._FlatRegionOf[triangle];
    if (m_PlaceOfOutside.Insert(number, static_cast<int>(m_Outsides.size()))) {
      Outside& outside = m_Outsides.emplace_back();
      for (const int t : flat.triangles)
        if (!m_Region.Contains(t)) {
          ++outside.count;
          outside.area += GetShape(m_Run, t).area;
        }
    }
    return m_Outsides[static_cast<std::size_t>(m_PlaceOfOutside.Locate(number))];
  }
  void NoteTaken(int triangle) {
    const int* place = m_PlaceOfOutside.Find(m_Run._FlatRegionOf[triangle]);
    if (!place) return;
    Outside& outside = m_Outsides[static_cast<std::size_t>(*place)];
    --outside.count;
    outside.area -= GetShape(m_Run, triangle).area;
  }

  // Such a face beside the patch is set aside as a whole.
  bool OpensIntoFlatFace(int triangle) {
    if (m_Run._MarkedTriangles.Contains(triangle)) return true;
    const FlatRegion& flat = GetFlatRegion(m_Run, triangle);
    if (flat.nbBorders < 2) {
      const Outside& outside = GetOutside(flat, triangle);
      if (outside.count <= 1 || HasEqualArea(outside.area, m_Area) || outside.area <= m_Area / 5)
        return false;
    }
    if (m_SetAside.Add(m_Run._FlatRegionOf[triangle]))
      for (const int t : flat.triangles)
        if (flat.nbBorders >= 2 || !m_Region.Contains(t)) m_Run._MarkedTriangles.Add(t);
    return m_Run._MarkedTriangles.Contains(triangle);
  }

  // By size, and on a scan by the normals of its neighbours.
  bool GoesOnFromRegion(int triangle) {
    const TriangleShape shape = GetShape(m_Run, triangle);
    constexpr double kSharpEdge = 60, kSmallestScore = 2.5;
    if (m_Run.IsOfScan()) {
      double turn = VRKMathInfinite;
      for (const int t : VRKTrianglesBeside(m_Run._Mesh, triangle))
        if (m_Region.Contains(t)) turn = std::min(turn, shape.normal.AngleTo(GetShape(m_Run, t).normal));
      if (!(turn < kSharpEdge)) return false;
    }
    if (!m_Run.IsOfScan() && RunsAlong(triangle, 10)) return true;
    if (GetSimilarity(shape.size, m_SeedSize) < kSmallestScore) return false;
    return !m_ByDistance || HasSimilarSize(shape.size, m_MeanSize) || HasSimilarSize(shape.area, m_MeanArea);
  }

  bool RunsAlong(int triangle, double degrees) {
    const VRKMathPoint centre = VRKFacetCentroid(m_Run._Mesh.GetTrianglePositions(triangle));
    return FoldedAngle(GetShape(m_Run, triangle).normal, GetNormal(m_Form, centre)) < degrees;
  }

  bool Fits(int triangle) {
    const std::array<VRKMathPoint, 3> corners = m_Run._Mesh.GetTrianglePositions(triangle);
    const VRKMathPoint centre = VRKFacetCentroid(corners);
    double largest = 0;
    for (const VRKMathPoint& corner : corners) largest = std::max(largest, GetDistance(m_Form, corner));
    if (!IsWithinRadii(corners)) return false;
    if (m_Run.IsOfScan()) return largest <= m_Run._DigitTol && FitsItsSurroundings(triangle);

    const double centreDistance = GetDistance(m_Form, centre);
    const bool isCentreNear = IsWithin(centreDistance, m_Run._EstimateTolCenters, m_Rounding);
    if (!m_ByDistance && largest > m_Run._PropagationTol1 && centreDistance > m_Run._PropagationTol2)
      return false;
    // The middles of the large triangles at a trimmed border lie deeper under the surface than those of the
    // regular ones inside. They belong to it when they run along it.
    constexpr double kAlong = 30;  // degrees
    if (!IsWithin(largest, m_Run._EstimateTol, m_Rounding) || !(isCentreNear || RunsAlong(triangle, kAlong)))
      return false;
    if (m_ByDistance) return true;
    if (!RunsAlong(triangle, 10) && 2 * GetCircumFactor(m_Run, triangle) < m_SmallestCircumFactor)
      return false;
    m_Run._EstimateTol = std::max(m_Run._EstimateTol, largest);
    if (isCentreNear) m_Run._EstimateTolCenters = std::max(m_Run._EstimateTolCenters, centreDistance);
    return true;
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
    const auto [smallest, largest] = std::minmax(m_Run._FixedRadius1, m_Run._FixedRadius2);
    return std::all_of(corners.begin(), corners.end(), [&](const VRKMathPoint& corner) {
      const double radius = GetDistanceFromAxis(m_Form, corner);
      return radius >= smallest && radius <= largest;
    });
  }

  ExpansionRun& m_Run;
  NumberSet& m_Region;
  const CanonicForm& m_Form;
  const bool m_ByDistance;
  const double m_Rounding;
  double m_Area, m_MeanArea, m_MeanSize, m_SeedSize;
  double m_SmallestCircumFactor = VRKMathInfinite;
  VRKMapOfIntToInt m_PlaceOfOutside;  // by number of the flat region
  std::vector<Outside> m_Outsides;
  NumberSet m_SetAside;                  // numbers of flat regions
  std::vector<double> m_HeightOfVertex;  // on a scan that is grown again; not-a-number: not yet known
};

// The flat region goes on beyond the patch into a face that is no facet of a curved form: not surrounded by
// others of its size, and large.
bool BelongsToFlatFace(ExpansionRun& run, const FlatRegion& flat, double regionArea) {
  NumberSet outside;
  for (const int t : flat.triangles)
    if (!run._Region.Contains(t)) outside.Add(t);
  if (outside.IsEmpty()) return false;
  if (flat.nbBorders >= 2) return true;
  const double area = AddUp(run, outside.GetNumbers()).area;
  for (const int t : outside)
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t))
      if (!run._Region.Contains(neighbour) && !outside.Contains(neighbour) &&
          std::abs(GetFlatRegion(run, neighbour).area / area - 1) < 0.01)
        return false;
  return area > regionArea / 5;
}

}  // namespace

void RemovePlanarFacets(ExpansionRun& run) {
  const VRKechTimer timer;
  const double area = AddUp(run, run._Region.GetNumbers()).area;
  NumberSet examined, removed;
  for (const int triangle : GetBorderTriangles(run, run._Region)) {
    const FlatRegion& flat = GetFlatRegion(run, triangle);
    if (examined.Add(run._FlatRegionOf[triangle]) && BelongsToFlatFace(run, flat, area))
      removed.Add(flat.triangles);
  }
  ReportCPU(" CPU Remove Planar Facets = ", timer);
  if (!removed.IsEmpty()) run._Region = NumberSet(Without(run._Region.GetNumbers(), removed));
}

void ExpandStep(ExpansionRun& run, bool byDistance) {
  ExpansionStep(run, byDistance).Run();
  if (byDistance && !run.IsOfScan()) RemovePlanarFacets(run);
}

bool FitsRoundSeed(ExpansionRun& run) {
  return ExpansionStep(run, false).FitsItsSurroundings(run._SeedTriangle);
}
