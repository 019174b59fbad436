#include "growth/part_step.h"

#include <unordered_map>
#include <unordered_set>

#include "growth/flat_regions.h"
#include "growth/form_checks.h"
#include "growth/region_tools.h"
#include "growth/report_cpu.h"
#include "growth/triangle_shape.h"
#include "mesh_tools/triangle_walk.h"
#include "system/output.h"

namespace {

// Four times the circumscribed circle's radius.
double GetCircumFactor(const ExpansionRun& run, int triangle) {
  const std::array<VRKMathPoint, 3> p = run._Mesh.GetTrianglePositions(triangle);
  const double area = VRKFacetDoubledArea(p).Norm() / 2;
  const double sides = p[0].DistanceTo(p[1]) * p[1].DistanceTo(p[2]) * p[2].DistanceTo(p[0]);
  return area > 0 ? sides / area : VRKMathInfinite;
}

// One pass.
class PartStep {
 public:
  // Without bounds triangles count by distance alone.
  PartStep(ExpansionRun& run, const FormRegion& region, PartTolerances& tolerances,
           const PartTolerances* bounds, OrderedNumbers& setAside)
      : m_Run(run),
        m_Region(region.triangles),
        m_Form(region.form),
        m_Tolerances(tolerances),
        m_Bounds(bounds),
        m_SetAside(setAside),
        m_Slack(GetSlack(run, region.triangles.GetNumbers())) {
    const SizeSums sums = AddUp(run, m_Region.GetNumbers());
    m_Area = sums.area;
    m_MeanArea = sums.area / m_Region.GetSize();
    m_MeanSize = sums.size / m_Region.GetSize();
    m_SeedSize = GetShape(run, run._SeedTriangle).size;
    for (const int triangle : m_Region)
      m_SmallestCircumFactor = std::min(m_SmallestCircumFactor, GetCircumFactor(run, triangle));
  }

  OrderedNumbers Run() {
    VRKRawCollint border;
    for (const int t : GetBorderTriangles(m_Run, m_Region))
      if (!IsBarred(t)) border.Append(t);
    VRKWalkTriangles(m_Run._Mesh, border, [&](int t) {
      if (m_Region.Contains(t) || IsBarred(t) || !GoesOnFromRegion(t) || !Fits(t)) return false;
      NoteTaken(t);
      return m_Region.Add(t);
    });
    return m_Region;
  }

 private:
  bool IsBarred(int triangle) {
    return m_Run.IsDeactivated(triangle) || (m_Bounds && OpensIntoFlatFace(triangle));
  }

  // Of a flat region beside the patch.
  struct Beside {
    FlatRest rest;
    bool isSetAside = false;
  };
  // Counted once for all triangles of a flat region, and kept up to date.
  Beside& GetBeside(const FlatRegion& flat) {
    const auto [place, isNew] = m_Beside.try_emplace(&flat);
    FlatRest& rest = place->second.rest;
    if (isNew)
      for (const int t : flat.triangles)
        if (!m_Region.Contains(t)) {
          ++rest.count;
          rest.area += GetShape(m_Run, t).area;
        }
    return place->second;
  }
  void NoteTaken(int triangle) {
    const auto place = m_Beside.find(m_Run._FlatRegions.Find(triangle));
    if (place == m_Beside.end()) return;
    --place->second.rest.count;
    place->second.rest.area -= GetShape(m_Run, triangle).area;
  }

  // Such a face beside the patch is set aside as a whole.
  bool OpensIntoFlatFace(int triangle) {
    if (m_SetAside.Contains(triangle)) return true;
    const FlatRegion& flat = GetFlatRegion(m_Run, triangle);
    Beside& beside = GetBeside(flat);
    if (!OpensWidely(flat, beside.rest, m_Area)) return false;
    if (!std::exchange(beside.isSetAside, true))
      for (const int t : flat.triangles)
        if (flat.nbBorders >= 2 || !m_Region.Contains(t)) m_SetAside.Add(t);
    return m_SetAside.Contains(triangle);
  }

  // By size, unless it runs along the form. The clicked triangle may be a narrow one between two rows.
  bool GoesOnFromRegion(int triangle) {
    constexpr double kSmallestScore = 2.5;
    if (RunsAlongClosely(triangle)) return true;
    const TriangleShape shape = GetShape(m_Run, triangle);
    if (std::max(GetSimilarity(shape.size, m_SeedSize), GetSimilarity(shape.size, m_MeanSize)) <
        kSmallestScore)
      return false;
    return m_Bounds || HasSimilarSize(shape.size, m_MeanSize) || HasSimilarSize(shape.area, m_MeanArea);
  }

  bool RunsAlongClosely(int triangle) {
    constexpr double kClosely = 10;  // degrees
    return GetLeanInMiddle(m_Run, m_Form, triangle) < kClosely;
  }

  bool Fits(int triangle) {
    const std::array<VRKMathPoint, 3> corners = m_Run._Mesh.GetTrianglePositions(triangle);
    const double ofCorners = GetDistanceOfTriangle(m_Run, m_Form, triangle),
                 ofMiddle = GetDistance(m_Form, VRKFacetCentroid(corners));
    if (m_Bounds && ofCorners > m_Bounds->corners && ofMiddle > m_Bounds->middles) return false;
    // The middles of the large triangles at a trimmed border lie deeper under the surface than those of the
    // regular ones inside. They belong to it when they run along it.
    const bool isMiddleNear = IsWithin(ofMiddle, m_Tolerances.middles, m_Slack);
    if (!IsWithin(ofCorners, m_Tolerances.corners, m_Slack) ||
        !(isMiddleNear || FacesAsForm(m_Run, m_Form, triangle)))
      return false;
    if (!m_Bounds) return true;
    if (!RunsAlongClosely(triangle) && 2 * GetCircumFactor(m_Run, triangle) < m_SmallestCircumFactor)
      return false;
    m_Tolerances.corners = std::max(m_Tolerances.corners, ofCorners);
    if (isMiddleNear) m_Tolerances.middles = std::max(m_Tolerances.middles, ofMiddle);
    return true;
  }

  ExpansionRun& m_Run;
  OrderedNumbers m_Region;
  const CanonicForm& m_Form;
  PartTolerances& m_Tolerances;
  const PartTolerances* const m_Bounds;
  OrderedNumbers& m_SetAside;
  const double m_Slack;
  double m_Area, m_MeanArea, m_MeanSize, m_SeedSize;
  double m_SmallestCircumFactor = VRKMathInfinite;
  std::unordered_map<const FlatRegion*, Beside> m_Beside;
};

// Directions of the sides across which a triangle of a flat region has another facet of the patch, about
// as wide as itself.
std::vector<VRKMathVector> GetSidesBesideFacets(ExpansionRun& run, const OrderedNumbers& patch,
                                                const FlatRegion& flat, int triangle) {
  constexpr double kAlike = 1.2;  // ratio
  const auto isAsWide = [](double a, double b) { return std::max(a, b) < kAlike * std::min(a, b); };
  std::vector<VRKMathVector> sides;
  const std::array<VRKMathPoint, 3> p = run._Mesh.GetTrianglePositions(triangle);
  for (int side = 0; side < 3; ++side)
    for (const int across : VRKTrianglesBeside(run._Mesh, triangle, side))
      if (patch.Contains(across) && run._FlatRegions.Find(across) != &flat &&
          isAsWide(GetShape(run, triangle).area, GetShape(run, across).area))
        sides.push_back((p[(side + 1) % 3] - p[side]).Normalized());
  return sides;
}

// The strip on top of a bend lies in one plane with those of the pipes at its ends. Two triangles of it show
// its width between other strips; a flat on top of a bent bar is wider.
bool HoldsStripOfBend(ExpansionRun& run, const OrderedNumbers& patch, const FlatRegion& flat) {
  constexpr double kOpposite = -0.9;  // cosine, or less
  return std::ranges::any_of(flat.triangles, [&](int triangle) {
    for (const VRKMathVector& side : GetSidesBesideFacets(run, patch, flat, triangle))
      for (const int next : VRKTrianglesBeside(run._Mesh, triangle))
        if (run._FlatRegions.Find(next) == &flat)
          for (const VRKMathVector& opposite : GetSidesBesideFacets(run, patch, flat, next))
            if (Dot(side, opposite) < kOpposite) return true;
    return false;
  });
}

// The flat region goes on beyond the patch into a face that is no facet of a curved form: not surrounded by
// others of its size, and large.
bool BelongsToFlatFace(ExpansionRun& run, const OrderedNumbers& patch, const FlatRegion& flat,
                       double patchArea) {
  const OrderedNumbers outside(Without(flat.triangles, patch));
  if (outside.IsEmpty()) return false;
  if (run._Type == VRKPolyGeometricForm::Torus && HoldsStripOfBend(run, patch, flat)) return false;
  if (flat.nbBorders >= 2) return true;
  const double area = AddUp(run, outside.GetNumbers()).area;
  for (const int t : outside)
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t))
      if (!patch.Contains(neighbour) && !outside.Contains(neighbour) &&
          std::abs(GetFlatRegion(run, neighbour).area / area - 1) < 0.01)
        return false;
  return area > patchArea / 5;
}

OrderedNumbers RemovePlanarFacets(ExpansionRun& run, const OrderedNumbers& patch) {
  const VRKechTimer timer;
  const double area = AddUp(run, patch.GetNumbers()).area;
  std::unordered_set<const FlatRegion*> examined;
  OrderedNumbers removed;
  for (const int triangle : GetBorderTriangles(run, patch)) {
    const FlatRegion& flat = GetFlatRegion(run, triangle);
    if (examined.insert(&flat).second && BelongsToFlatFace(run, patch, flat, area))
      removed.Add(flat.triangles);
  }
  ReportCPU(" CPU Remove Planar Facets = ", timer);
  return removed.IsEmpty() ? patch : OrderedNumbers(Without(patch.GetNumbers(), removed));
}

}  // namespace

OrderedNumbers ExpandInPasses(ExpansionRun& run, const FormRegion& region, PartTolerances tolerances,
                              const PartTolerances& bounds) {
  constexpr int kMostPasses = 999;
  FormRegion grown = region;
  OrderedNumbers setAside;
  for (int pass = 0, size = 0; pass < kMostPasses && grown.triangles.GetSize() != size; ++pass) {
    size = grown.triangles.GetSize();
    grown.triangles = PartStep(run, grown, tolerances, &bounds, setAside).Run();
  }
  return grown.triangles;
}

OrderedNumbers ExpandByDistance(ExpansionRun& run, const FormRegion& region,
                                const PartTolerances& tolerances) {
  PartTolerances unchanged = tolerances;
  OrderedNumbers nothing;
  const OrderedNumbers grown =
      RemovePlanarFacets(run, PartStep(run, region, unchanged, nullptr, nothing).Run());
  if (grown.GetSize() != region.triangles.GetSize())
    VRKHVMOutput::GetOut() << " Propagation par distance Avant = " << region.triangles.GetSize()
                           << "      Apres = " << grown.GetSize() << "\n";
  return grown;
}
