#include "mesh_attributes/patch_clean_up.h"

#include <algorithm>
#include <deque>

#include "mesh/mesh_copy.h"
#include "mesh_tools/components.h"
#include "mesh_tools/triangle_walk.h"

void SplitInConnectedParts(const VRKIPolyMesh& mesh, std::vector<VRKRawCollint>& patches) {
  if (patches.size() <= 1) return;
  std::vector<VRKRawCollint> parts;
  for (const VRKRawCollint& patch : patches) {
    if (patch.Size() == 0) {  // the empty half of a cut
      parts.emplace_back();
      continue;
    }
    const VRKPolyPtr<VRKIPolyMesh> copy = VRKPolyMeshCopyOper().Run(mesh, patch);
    for (VRKRawCollint& part : VRKPolyMeshComponentOper::Run(*copy)) {
      for (int& triangle : part)
        triangle = patch[triangle];  // triangle i of the copy is entry i of the patch
      parts.push_back(std::move(part));
    }
  }
  patches = std::move(parts);
}

VRKRawCollint TakeSmallZones(int threshold, std::vector<VRKRawCollint>& patches) {
  VRKRawCollint smallZones;
  std::erase_if(patches, [&](const VRKRawCollint& patch) {
    const bool isSmall = patch.Size() < threshold;
    if (isSmall) smallZones.Append(patch);
    return isSmall;
  });
  return smallZones;
}

namespace {

// Walks from triangle to triangle across edges, breadth first, each at most once.
class Growth {
 public:
  Growth(const VRKIPolyMesh& mesh, int start) : m_Mesh(mesh), m_Queue{start} {
    m_Queued.Insert(start, 1);
    AddNeighbours(start);
  }
  // The next triangle met, 0 at the end.
  int Next() { return ++m_Place < m_Queue.size() ? m_Queue[m_Place] : 0; }
  void AddNeighbours(int triangle) {
    for (const int neighbour : VRKTrianglesBeside(m_Mesh, triangle))
      if (m_Queued.Insert(neighbour, 1)) m_Queue.push_back(neighbour);
  }

 private:
  const VRKIPolyMesh& m_Mesh;
  std::vector<int> m_Queue;
  std::size_t m_Place = 0;
  VRKMapOfIntToInt m_Queued;
};

class SmallZoneMerge {
 public:
  SmallZoneMerge(const VRKIPolyMesh& mesh, const SmoothedNormals& normals, const VRKRawCollint& smallZones,
                 std::vector<VRKRawCollint>& patches)
      : m_Mesh(mesh),
        m_Normals(normals),
        m_Patches(patches),
        m_PatchOf(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1),
        m_From(m_PatchOf.size()),
        m_IsSmall(m_PatchOf.size()) {
    for (int patch = 1; patch <= static_cast<int>(patches.size()); ++patch)
      for (const int triangle : patches[patch - 1]) {
        if (m_PatchOf[triangle] == 0)
          m_PatchOf[triangle] = patch;
        else
          m_Shared.emplace_back(triangle, patch);
      }
    std::ranges::sort(m_Shared);
    for (const int triangle : smallZones) m_IsSmall[triangle] = true;
  }

  VRKRawCollint Run(const VRKRawCollint& smallZones) {
    VRKRawCollint remaining;
    std::vector<bool> isHandled(m_PatchOf.size());
    for (const int triangle : smallZones) {
      if (m_PatchOf[triangle] != 0 || isHandled[triangle]) continue;
      const Zone zone = ExpandFunction(triangle);
      const int patch = FindClosestPatch(zone);
      VRKRawCollint& receiver = patch != 0 ? m_Patches[patch - 1] : remaining;
      const VRKNumberSet links = patch != 0 ? FindLinks(zone, patch) : VRKNumberSet();
      for (const int member : zone.triangles) {
        if (links.Contains(member)) receiver.Append(member);
        // Patches may overlap, and across an edge of three triangles an earlier zone is met again.
        if (m_PatchOf[member] != 0 || isHandled[member]) continue;
        isHandled[member] = true;
        m_PatchOf[member] = patch;
        receiver.Append(member);
      }
    }
    return remaining;
  }

 private:
  struct Zone {
    VRKRawCollint triangles;
    VRKRawCollint patches;          // that touch it, in the order of discovery
    VRKRawCollint borderTriangles;  // the first triangle met in each of them
  };

  Zone ExpandFunction(int start) const {
    Zone zone{{start}, {}, {}};
    VRKMapOfIntToInt metPatches;
    Growth growth(m_Mesh, start);
    while (const int triangle = growth.Next()) {
      if (m_IsSmall[triangle]) {
        zone.triangles.Append(triangle);
        growth.AddNeighbours(triangle);
      } else if (const int patch = m_PatchOf[triangle]; patch != 0 && metPatches.Insert(patch, 1)) {
        zone.patches.Append(patch);
        zone.borderTriangles.Append(triangle);
      }
    }
    return zone;
  }

  // 0 when no patch touches the zone or all are turned against it.
  int FindClosestPatch(const Zone& zone) const {
    const VRKMathVector normal = m_Normals.GetMean(zone.triangles);
    double smallest = 180;
    int closest = 0;
    for (int i = 1; i <= zone.patches.Size(); ++i) {
      const VRKRawCollint sample =
          ExpandInPatch(zone.borderTriangles[i], zone.patches[i], zone.triangles.Size());
      const double angle = normal.AngleTo(m_Normals.GetMean(sample));
      if (angle < smallest - kAngleRounding) {
        smallest = angle;
        closest = zone.patches[i];
      }
    }
    return closest;
  }

  bool IsIn(int triangle, int patch) const {
    return m_PatchOf[triangle] == patch || std::ranges::binary_search(m_Shared, std::pair(triangle, patch));
  }

  // Of the triangles of a zone that lie in other patches, those that hold the rest of it together with the
  // patch that takes it. The way from the patch goes through as few of them as it can.
  VRKNumberSet FindLinks(const Zone& zone, int patch) {
    std::deque<int> ahead;
    const auto reach = [&](int from, int triangle) {
      if (m_From[triangle] != 0) return;
      m_From[triangle] = from;
      m_PatchOf[triangle] == 0 ? ahead.push_front(triangle) : ahead.push_back(triangle);
    };
    const auto isInPatch = [&](int triangle) { return IsIn(triangle, patch); };
    for (const int triangle : zone.triangles)
      if (isInPatch(triangle) || std::ranges::any_of(VRKTrianglesBeside(m_Mesh, triangle), isInPatch))
        reach(triangle, triangle);
    while (!ahead.empty()) {
      const int triangle = ahead.front();
      ahead.pop_front();
      for (const int next : VRKTrianglesBeside(m_Mesh, triangle))
        if (m_IsSmall[next]) reach(triangle, next);
    }
    VRKNumberSet links;
    for (const int triangle : zone.triangles) {
      if (m_PatchOf[triangle] != 0) continue;
      int link = m_From[triangle];
      while (m_PatchOf[link] != 0 && !isInPatch(link) && links.Insert(link)) link = m_From[link];
    }
    return links;
  }

  // Up to `count` triangles of a patch around one of them.
  VRKRawCollint ExpandInPatch(int start, int patch, int count) const {
    VRKRawCollint triangles{start};
    Growth growth(m_Mesh, start);
    while (triangles.Size() < count) {
      const int triangle = growth.Next();
      if (triangle == 0) break;
      if (m_PatchOf[triangle] != patch) continue;
      triangles.Append(triangle);
      growth.AddNeighbours(triangle);
    }
    return triangles;
  }

  const VRKIPolyMesh& m_Mesh;
  const SmoothedNormals& m_Normals;
  std::vector<VRKRawCollint>& m_Patches;
  std::vector<int> m_PatchOf;                 // by triangle, the first one; patches from 1, 0 = none
  std::vector<std::pair<int, int>> m_Shared;  // in order: triangles, and further patches that hold them
  std::vector<int> m_From;                    // by triangle of a zone: through which its patch reaches it
  std::vector<bool> m_IsSmall;
};

}  // namespace

VRKRawCollint MergeSmallZones(const VRKIPolyMesh& mesh, const SmoothedNormals& normals,
                              const VRKRawCollint& smallZones, std::vector<VRKRawCollint>& patches) {
  if (smallZones.Size() == 0 || patches.empty()) return smallZones;
  return SmallZoneMerge(mesh, normals, smallZones, patches).Run(smallZones);
}
