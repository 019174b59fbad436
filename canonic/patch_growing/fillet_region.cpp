#include "patch_growing/fillet_region.h"

#include <numeric>

#include "VRKPolyP2D_FilletSegmentation_V7K.h"
#include "fillet_sections/median.h"
#include "fillet_sections/radius_filter.h"
#include "fillet_sections/section_march.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/blend_section.h"
#include "patch_growing/fillet_propagation.h"
#include "patch_growing/form_checks.h"
#include "patch_growing/seed_growths.h"
#include "patch_growing/triangle_shape.h"

namespace {

constexpr double kSmooth = kSmoothAngle * VRKRadianToDegree;

double GetDoubledArea(const std::array<VRKMathPoint, 3>& p) {
  return Cross(p[1] - p[0], p[2] - p[0]).Norm();
}

// Growth by sections leaves out triangles here and there, where a corner has no section of its own, and takes
// some beside the rim. Moved inwards by the radius, along the normals at its corners, a triangle of the blend
// shrinks to a piece of the ball's path, which is a line; one of a flat face keeps its shape.
class BlendTidier {
 public:
  BlendTidier(const ExpansionRun& run, const FilletRegion& region)
      : m_Mesh(run._Mesh), m_GeoUtil(run._GeoUtil), m_Path(FindStraightPath(run, region.triangles)) {
    double side = 0;  // of the surface on which the ball lies
    for (const SectionOnVertex& section : region.sections)
      side += Dot(section._Center - m_Mesh.GetVertexPosition(section._Vertex),
                  m_GeoUtil.GetVertexNormal(section._Vertex));
    m_Shift = std::copysign(region.radius, side);
  }

  // What is reached from the seed without an edge between, a chamfer's at the end of the blend.
  VRKRawCollint Run(const VRKRawCollint& triangles, int seed) const {
    constexpr double kFlat = 0.7, kRound = 0.5;
    const NumberSet grown(triangles);
    return VRKWalkTriangles(m_Mesh, {seed}, [&](int from, int t) {
      return GetShrinkage(t) < (grown.Contains(t) ? kFlat : kRound) && IsSmooth(from, t);
    });
  }

 private:
  // Of the ball, where most of the blend runs straight; else zero. What leans along it, as a chamfer does in
  // which the blend ends, is left out step by step.
  static VRKMathVector FindStraightPath(const ExpansionRun& run, const VRKRawCollint& triangles) {
    constexpr double kMost = 0.6;  // of the area
    std::vector<SurfacePoint> surface = GetPlainSurface(run, triangles);
    const auto getArea = [&] {
      double area = 0;
      for (const SurfacePoint& p : surface) area += p.weight;
      return area;
    };
    const double whole = getArea();
    VRKMathVector path;
    for (const double largestSine : {0.3, 0.1, 0.01}) {
      path = FindBlendAxis(surface);
      std::erase_if(surface,
                    [&](const SurfacePoint& p) { return std::abs(Dot(p.normal, path)) > largestSine; });
    }
    return getArea() > kMost * whole ? path : VRKMathVector();
  }

  // Along a straight path a smaller turn is an edge than across it, where the blend turns itself.
  bool IsSmooth(int from, int to) const {
    constexpr double kLargestTurn = 0.2;  // of the sine
    const VRKMathVector a = m_GeoUtil.GetTriangleNormal(from), b = m_GeoUtil.GetTriangleNormal(to);
    return a.AngleTo(b) < kSmooth && std::abs(Dot(b - a, m_Path)) <= kLargestTurn;
  }

  double GetShrinkage(int triangle) const {
    std::array<VRKMathPoint, 3> corners = m_Mesh.GetTrianglePositions(triangle);
    const double area = GetDoubledArea(corners);
    for (int k = 0; k < 3; ++k) corners[k] += m_Shift * GetNormal(triangle, m_Mesh.GetTriangle(triangle)[k]);
    return area > 0 ? GetDoubledArea(corners) / area : VRKMathInfinite;
  }

  // Of the smooth surface that the triangle lies in: beyond a sharp edge another one begins.
  VRKMathVector GetNormal(int triangle, int vertex) const {
    constexpr std::size_t kMostTriangles = 50;  // the tip of a fan is a corner of all of its triangles
    const std::span<const int> around = m_Mesh.GetFacetNeighborsOfVertex(vertex);
    VRKMathVector sum;
    for (std::size_t i = 0; i < around.size(); i += around.size() / kMostTriangles + 1) {
      const int t = around[i];
      const int corner = VRKFacetCorner(m_Mesh.GetTriangle(t), vertex);
      if (IsSmooth(triangle, t))
        sum += VRKFacetAngle(m_Mesh.GetTrianglePositions(t), corner) * m_GeoUtil.GetTriangleNormal(t);
    }
    return sum.Normalized();
  }

  const VRKIPolyMesh& m_Mesh;
  const VRKPolyGeoUtil& m_GeoUtil;
  const VRKMathVector m_Path;
  double m_Shift;  // from the surface to the ball's centre, along the normal
};

bool HasOneRadius(const FilletRegion& region) {  // half of the sections about the same
  constexpr double kAgreement = 0.08;
  std::vector<double> radii = GetRadii(region.sections);
  std::sort(radii.begin(), radii.end());
  return radii[radii.size() * 3 / 4] - radii[radii.size() / 4] < kAgreement * region.radius;
}

// Growths from triangles round the seed. Sections at every vertex take long on a fine mesh: those of so many
// triangles near the seed tell the radius, and with it the rest.
class GrowthNearSeed {
 public:
  GrowthNearSeed(ExpansionRun& run, int nbTriangles)
      : m_Run(run), m_Near(GrowRound(run, run._SeedTriangle, nbTriangles, kAnyTurn)) {
    m_Copy = m_Copier.Run(run._Mesh, m_Near);
    m_IsRefined = m_Near.Size() >= kFewest && m_Near.Size() < kEnough;
    m_Places.resize(static_cast<std::size_t>(m_Near.Size()));
    std::iota(m_Places.begin(), m_Places.end(), 1);
  }

  int GetSize() const { return m_Copy ? m_Near.Size() : 0; }

  // Places count from 1, nearest triangles first, the seed itself before all others.
  std::optional<FilletRegion> RunFrom(int place) {
    VRKPolyP2D_FilletSegmentation_V7K growth(m_Copy.get(), m_Places, m_IsRefined ? 4 * place : place);
    VRKPolyGeometricForm form;
    if (growth.Run() != 0 || growth.GetInfoFillet(form) != 0 || !form.IsFillet()) return std::nullopt;
    FilletRegion region;
    std::span<const SectionOnVertex> sections;
    growth.GetPtrStructureSection(sections);
    region.sections.assign(sections.begin(), sections.end());
    region.radius = GetMedian(GetRadii(region.sections));
    if (region.sections.size() < kFewestSections || !HasOneRadius(region)) return std::nullopt;
    for (SectionOnVertex& section : region.sections) section._Vertex = m_Copier.GetOldVertex(section._Vertex);
    VRKRawCollint grown;
    growth.GetSegmentedTriangle(grown);
    NumberSet triangles;
    for (const int t : grown) triangles.Add(m_Near[m_IsRefined ? (t - 1) / 4 + 1 : t]);
    region.triangles = triangles.GetNumbers();
    if (!m_IsRefined) region.triangles = BlendTidier(m_Run, region).Run(region.triangles, m_Near[place]);
    return region;
  }

 private:
  static constexpr double kAnyTurn = 360;  // degrees
  // So few triangles are refined once, which numbers the parts of triangle i from 4i − 3 to 4i.
  static constexpr int kFewest = 8, kEnough = 25;
  static constexpr std::size_t kFewestSections = 8;  // a triangle or two give less

  ExpansionRun& m_Run;
  const VRKRawCollint m_Near;
  VRKPolyMeshCopyOper m_Copier;
  VRKPolyPtr<VRKIPolyMesh> m_Copy;
  std::vector<int> m_Places;
  bool m_IsRefined = false;
};

// A blend runs on into the faces beside it; only its ends may be cut off.
bool RunsOnSmoothly(ExpansionRun& run, const VRKRawCollint& blend) {
  constexpr double kLeastShare = 0.2;  // of the border's length
  const NumberSet region(blend);
  double smooth = 0, border = 0;
  for (const int t : region)
    for (const int neighbour : VRKTrianglesBeside(run._Mesh, t)) {
      if (region.Contains(neighbour)) continue;
      const auto [a, b] = run._Mesh.GetBar(t, neighbour);
      const double length = run._Mesh.GetVertexPosition(a).DistanceTo(run._Mesh.GetVertexPosition(b));
      border += length;
      if (GetShape(run, t).normal.AngleTo(GetShape(run, neighbour).normal) < kSmooth) smooth += length;
    }
  return smooth >= kLeastShare * border;
}

}  // namespace

double GetLargestTurn(const FilletRegion& region) {
  double turn = 0;
  for (const SectionOnVertex& section : region.sections) turn = std::max(turn, section._Angle);
  return turn;
}

std::optional<FilletRegion> FindFilletRegion(ExpansionRun& run) {
  const auto holdsSeed = [&](const std::optional<FilletRegion>& region) {
    return region && region->triangles.Size() >= FilletRegion::kFewestTriangles &&
           NumberSet(region->triangles).Contains(run._SeedTriangle);
  };
  const auto isBlend = [&](const std::optional<FilletRegion>& region) {
    return holdsSeed(region) && RunsOnSmoothly(run, region->triangles);
  };
  constexpr int kMany = 4000, kEnough = 1000;  // triangles
  const auto ofSeed = GrowthNearSeed(run, kMany).RunFrom(1);
  if (isBlend(ofSeed)) return ofSeed;
  // Two or three strips give too few points to a section of their own, and a thin shaft is as round as its
  // end.
  if (auto region = PropagateFillet(run); isBlend(region) && HasOneRadius(*region)) return region;
  if (holdsSeed(ofSeed)) return std::nullopt;  // a cylinder between sharp edges
  // Beside a rim or where rounds meet, sections at the seed mix several surfaces. A triangle near it may show
  // the blend that both belong to.
  constexpr int kMostPlaces = 6;
  GrowthNearSeed growth(run, kEnough);
  for (int place = 2; place <= std::min(kMostPlaces, growth.GetSize()); ++place)
    if (auto region = growth.RunFrom(place); isBlend(region)) return region;
  return std::nullopt;
}
