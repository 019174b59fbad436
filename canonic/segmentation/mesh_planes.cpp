#include <numeric>

#include "VRKPolyCanonicDetectOper_2.h"
#include "VRKPolySegm_Utilities.h"
#include "kernels/folded_angle.h"
#include "mesh/facet_geometry.h"
#include "mesh_attributes/smoothed_normals.h"
#include "mesh_tools/triangle_walk.h"
#include "segmentation/leaf_planes.h"
#include "segments/patch_geometry.h"
#include "system/environment.h"
#include "system/output.h"
#include "system/parallel.h"

// Regions grow from one seed after another, each over triangles that no earlier one holds. A region stays for
// the next search unless it has lost triangles to the plane that was taken.
class VRKPolyCanonicDetectOper_2::Search {
 public:
  Search(const VRKIPolyMesh& mesh, double tolerance, bool byArea)
      : m_Mesh(mesh),
        m_Tolerance(tolerance),
        m_ByArea(byArea),
        m_Normals(mesh),
        m_SmoothNormals(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1),
        m_IsTaken(m_SmoothNormals.size()),
        m_IsLarge(m_SmoothNormals.size()) {}

  bool FindSeeds();      // true when some box of vertices is flat
  Region FindLargest();  // without triangles when there is none
  bool Absorb(Region& recorded, const Region& found);
  void Take(const Region& region) {
    for (const int triangle : region.triangles) m_IsTaken[triangle] = true;
  }
  double GetSize(const Region& region) const { return m_ByArea ? region.area : region.triangles.Size(); }

 private:
  struct Seed {
    int triangle;
    VRKMathVector normal;
  };

  void AddLargeTriangles();
  void AddSides(const VRKRawCollint& vertices);
  int FindTriangle(const LeafPlane& plane, std::span<const VRKMathPoint> positions,
                   const VRKRawCollint& vertices) const;
  Region GrowFrom(const Seed& seed, const std::vector<char>& isHeld) const;
  Region GrowOnPlane(const Seed& seed) const;
  void GrowByDistance(Region& region) const;
  bool IsOn(int triangle, const VRKMathPlane& plane) const;
  bool Refit(Region& region) const;
  void Refine(Region& region) const;
  bool IsBetweenFaces(const Region& region) const;

  const VRKIPolyMesh& m_Mesh;
  double m_Tolerance;
  bool m_ByArea;
  SmoothedNormals m_Normals;
  std::vector<VRKMathVector> m_SmoothNormals;  // by triangle
  std::vector<char> m_IsTaken;                 // by triangle: lies on a recorded plane
  std::vector<char> m_IsLarge;                 // by triangle: may be a face by itself
  std::vector<Seed> m_Seeds;
  std::vector<Region> m_Regions;  // by seed
};

bool VRKPolyCanonicDetectOper_2::Search::FindSeeds() {
  std::vector<VRKMathPoint> positions;
  for (const int vertex : m_Mesh.GetVertexIterator()) positions.push_back(m_Mesh.GetVertexPosition(vertex));
  if (positions.empty()) return false;
  VRKPolyPointsOctreeOper octree;
  bool isAnyFlat = false;
  for (const LeafPlane& plane : FindLeafPlanes(octree, positions, m_Tolerance, [](int) { return 0; })) {
    if (plane.leaf == 0) continue;
    isAnyFlat = true;
    const VRKRawCollint& vertices = octree.GetAllLeaves()[static_cast<std::size_t>(plane.leaf) - 1];
    if (const int triangle = FindTriangle(plane, positions, vertices); triangle != 0)
      m_Seeds.push_back({triangle, plane.normal});
  }
  AddLargeTriangles();
  constexpr int kNbExpansions = 5;
  constexpr double kLargestLean = 60;
  VRKParallelFor(1, m_Mesh.GetMaxTriangleIndex() + 1, [&](int triangle) {
    if (m_Mesh.IsValidTriangle(triangle))
      m_SmoothNormals[triangle] = m_Normals.GetWithNeighbours(triangle, kNbExpansions, kLargestLean);
  });
  for (const VRKRawCollint& vertices : octree.GetAllLeaves()) AddSides(vertices);
  m_Regions.resize(m_Seeds.size());
  return isAnyFlat;
}

// A box of vertices at an edge or corner lies on several faces: one triangle that faces each way.
void VRKPolyCanonicDetectOper_2::Search::AddSides(const VRKRawCollint& vertices) {
  constexpr double kOtherWay = 20;  // degrees
  const std::size_t first = m_Seeds.size();
  for (const int vertex : vertices)
    for (const int triangle : m_Mesh.GetFacetNeighborsOfVertex(vertex)) {
      const VRKMathVector& normal = m_SmoothNormals[triangle];
      if (normal == VRKMathVector{}) continue;
      if (std::none_of(m_Seeds.begin() + static_cast<std::ptrdiff_t>(first), m_Seeds.end(),
                       [&](const Seed& seed) { return seed.normal.AngleTo(normal) < kOtherWay; }))
        m_Seeds.push_back({triangle, normal});
    }
}

// A box of vertices misses a large face that has none inside: there the triangles themselves are the start.
void VRKPolyCanonicDetectOper_2::Search::AddLargeTriangles() {
  constexpr double kLarge = 0.001;  // of the whole area
  std::vector<double> areas(m_IsTaken.size());
  for (const int triangle : m_Mesh.GetTriangleIterator())
    VRKFacetNormal(m_Mesh.GetTrianglePositions(triangle), &areas[triangle]);
  const double large = kLarge * std::accumulate(areas.begin(), areas.end(), 0.0);
  for (const int triangle : m_Mesh.GetTriangleIterator()) {
    if (areas[triangle] <= large) continue;
    m_IsLarge[triangle] = true;
    m_Seeds.push_back({triangle, m_Normals.GetTriangle(triangle)});
  }
}

// Round the vertex of the leaf that is nearest to the plane's origin, the triangle whose centre is.
int VRKPolyCanonicDetectOper_2::Search::FindTriangle(const LeafPlane& plane,
                                                     std::span<const VRKMathPoint> positions,
                                                     const VRKRawCollint& vertices) const {
  const auto getDistance = [&](int v) {
    return positions[static_cast<std::size_t>(v) - 1].SquareDistanceTo(plane.origin);
  };
  const int vertex = *std::min_element(vertices.begin(), vertices.end(),
                                       [&](int a, int b) { return getDistance(a) < getDistance(b); });
  int nearest = 0;
  double smallest = VRKMathInfinite;
  for (const int triangle : m_Mesh.GetFacetNeighborsOfVertex(vertex)) {
    const VRKMathPoint centre = VRKFacetCentroid(m_Mesh.GetTrianglePositions(triangle));
    if (const double distance = centre.SquareDistanceTo(plane.origin); distance < smallest) {
      smallest = distance;
      nearest = triangle;
    }
  }
  return nearest;
}

VRKPolyCanonicDetectOper_2::Region VRKPolyCanonicDetectOper_2::Search::FindLargest() {
  const VRKechTimer timer;
  std::vector<char> isHeld(m_IsTaken.size());
  for (Region& region : m_Regions) {
    if (std::any_of(region.triangles.begin(), region.triangles.end(), [&](int t) { return m_IsTaken[t]; }))
      region = {};
    for (const int triangle : region.triangles) isHeld[triangle] = true;
  }
  const Region* largest = nullptr;
  for (std::size_t s = 0; s < m_Seeds.size(); ++s) {
    Region& region = m_Regions[s];
    if (region.triangles.Size() == 0 && !m_IsTaken[m_Seeds[s].triangle] && !isHeld[m_Seeds[s].triangle]) {
      region = GrowFrom(m_Seeds[s], isHeld);
      for (const int triangle : region.triangles) isHeld[triangle] = true;
    }
    if (!largest || GetSize(region) > GetSize(*largest)) largest = &region;
  }
  if (!largest || largest->triangles.Size() == 0) return {};
  if (VRKGetEnv("Activate_PolyPrint"))
    VRKHVMOutput::GetOut() << " Plan trouve de centre = " << largest->plane.GetOrigin()
                           << "       et de Normal =  " << largest->plane.GetNormal()
                           << "      _LargestListOfTriangles.Size() = " << largest->triangles.Size()
                           << "\n\n --------------> Global CPU Of ComputeLargestPlane  = "
                           << timer.GetCPU() / 1000 << "\n\n";
  return *largest;
}

VRKPolyCanonicDetectOper_2::Region VRKPolyCanonicDetectOper_2::Search::GrowFrom(
    const Seed& seed, const std::vector<char>& isHeld) const {
  constexpr double kLargestAngle = 5;
  Region region;
  region.triangles = VRKWalkTriangles(m_Mesh, {seed.triangle}, [&](int next) {
    return !isHeld[next] && !m_IsTaken[next] &&
           FoldedAngle(m_SmoothNormals[next], seed.normal) < kLargestAngle;
  });
  if (region.triangles.Size() > 1 && Refit(region)) {
    GrowByDistance(region);
    Refine(region);
  } else {
    if (!m_IsLarge[seed.triangle]) return {};
    region = {};
  }
  if (IsBetweenFaces(region)) region = {};
  const Region closer = GrowOnPlane(seed);
  return GetSize(closer) > GetSize(region) ? closer : region;
}

// Two faces that lean by less than the angle have a mean plane on which neither lies.
VRKPolyCanonicDetectOper_2::Region VRKPolyCanonicDetectOper_2::Search::GrowOnPlane(const Seed& seed) const {
  constexpr double kWorthRepeating = 1.01;
  Region region;
  region.triangles = {seed.triangle};
  region.plane = VRKMathPlane(VRKFacetCentroid(m_Mesh.GetTrianglePositions(seed.triangle)), seed.normal);
  for (double formerSize = 0; region.triangles.Size() > kWorthRepeating * formerSize;) {
    formerSize = region.triangles.Size();
    GrowByDistance(region);
    if (!Refit(region)) return {};
  }
  return region;
}

bool VRKPolyCanonicDetectOper_2::Search::IsOn(int triangle, const VRKMathPlane& plane) const {
  const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
  return std::all_of(p.begin(), p.end(),
                     [&](const VRKMathPoint& q) { return plane.DistanceTo(q) <= m_Tolerance; });
}

void VRKPolyCanonicDetectOper_2::Search::GrowByDistance(Region& region) const {
  region.triangles = VRKWalkTriangles(m_Mesh, std::move(region.triangles),
                                      [&](int next) { return !m_IsTaken[next] && IsOn(next, region.plane); });
  region.area = 0;
  for (const int triangle : region.triangles) {
    double area = 0;
    VRKFacetNormal(m_Mesh.GetTrianglePositions(triangle), &area);
    region.area += area;
  }
}

// The mean plane of the vertices, turned to the side of the triangles' normals: one plane must not look like
// two.
bool VRKPolyCanonicDetectOper_2::Search::Refit(Region& region) const {
  const std::vector<VRKMathPoint> points =
      GetPositions(m_Mesh, GetVerticesOfFacets(m_Mesh, region.triangles));
  VRKMathPlane mean;
  if (points.size() < 3 || VRKPolySegm_Utilities::ComputeMeanPlane_P(points, mean, false) != 0) return false;
  VRKMathVector sum;
  for (const int triangle : region.triangles) sum += m_Normals.GetTriangle(triangle);
  region.plane =
      VRKMathPlane(mean.GetOrigin(), Dot(mean.GetNormal(), sum) < 0 ? -mean.GetNormal() : mean.GetNormal());
  return true;
}

void VRKPolyCanonicDetectOper_2::Search::Refine(Region& region) const {
  VRKRawCollint near;
  for (const int triangle : region.triangles)
    if (region.plane.DistanceTo(VRKFacetCentroid(m_Mesh.GetTrianglePositions(triangle))) <= m_Tolerance)
      near.Append(triangle);
  region.triangles = near;
  if (!Refit(region)) {
    region = {};
    return;
  }
  GrowByDistance(region);
  Refit(region);
}

// Coarse faces that hardly lean, as both sides of a low roof, have a mean plane on which few of their
// triangles lie. Of many triangles it takes noise to put so many off.
bool VRKPolyCanonicDetectOper_2::Search::IsBetweenFaces(const Region& region) const {
  constexpr int kMany = 20;
  if (region.triangles.Size() >= kMany) return false;
  const auto nbOn = std::ranges::count_if(region.triangles, [&](int t) { return IsOn(t, region.plane); });
  return 2 * nbOn < region.triangles.Size();
}

// Triangles of a region that lie on a plane found before belong to that.
bool VRKPolyCanonicDetectOper_2::Search::Absorb(Region& recorded, const Region& found) {
  if (recorded.plane.GetNormal().AngleTo(found.plane.GetNormal()) > 5) return false;
  const int before = recorded.triangles.Size();
  for (const int triangle : found.triangles) {
    if (m_IsTaken[triangle] || !IsOn(triangle, recorded.plane)) continue;
    m_IsTaken[triangle] = true;
    recorded.triangles.Append(triangle);
    double area = 0;
    VRKFacetNormal(m_Mesh.GetTrianglePositions(triangle), &area);
    recorded.area += area;
  }
  return recorded.triangles.Size() > before;
}

HRESULT VRKPolyCanonicDetectOper_2::Run() {
  const VRKechTimer timer;
  std::ostream& out = VRKHVMOutput::GetOut();
  m_Planes.clear();
  const bool byArea = m_Criterion == VRKPolyCriterionForDetectPrimitives::Area;
  Search search(m_Mesh, m_Tolerance, byArea);
  const bool hasFlatBox = search.FindSeeds();
  while (byArea || GetNbPlanesResult() < std::max(1.0, std::floor(m_Limit))) {
    const Region found = search.FindLargest();
    if (found.triangles.Size() == 0) break;
    bool isAbsorbed = false;
    for (Region& recorded : m_Planes) isAbsorbed = search.Absorb(recorded, found) || isAbsorbed;
    if (isAbsorbed) continue;
    if (byArea && found.area < m_Limit) break;
    search.Take(found);
    out << " Area of current Plane : " << found.area << "\n";
    m_Planes.push_back(found);
  }
  if (m_Planes.empty() && !hasFlatBox) {
    out << " --------------> ERROR in ComputeInitPlanes    \n";
    return E_FAIL;
  }
  std::stable_sort(m_Planes.begin(), m_Planes.end(),
                   [&](const Region& a, const Region& b) { return search.GetSize(a) > search.GetSize(b); });
  out << "\n --------------> Global CPU Of VRKPolyCanonicDetectOper_2::Run  = " << timer.GetCPU() / 1000
      << "    _LargestListOfTriangles.Size() = " << (m_Planes.empty() ? 0 : m_Planes[0].triangles.Size())
      << "\n\n";
  return S_OK;
}

void VRKPolyCanonicDetectOper_2::GetPlane(int i, VRKMathPlane& plane, VRKRawCollint& triangles) const {
  if (i < 1 || i > GetNbPlanesResult()) return;
  const Region& region = m_Planes[static_cast<std::size_t>(i) - 1];
  VRKHVMOutput::GetOut() << " -------------> Plan trouve de  _LargestListOfTriangles.Size() = "
                         << region.triangles.Size() << "     d'aire : " << region.area << "\n";
  plane = region.plane;
  triangles = region.triangles;
}
