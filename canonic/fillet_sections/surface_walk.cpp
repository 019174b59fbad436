/*
 * Orders sections by walking along mesh edges from one to the next. The constructor lists at each
 * vertex the sections that pass there and marks those met first from the borders. Two walks then
 * leave the start section's first point, each going to the nearest unused section until it meets
 * one at an end or finds none. They share the marks of used sections, so the second walk gets only
 * what the first left.
 */
#include "fillet_sections/surface_walk.h"

#include <algorithm>

#include "fillet_sections/point_chain.h"
#include "mesh_tools/geodesic.h"
#include "mesh_tools/holes.h"
#include "system/output.h"

namespace {

class SurfaceWalk {
 public:
  SurfaceWalk(const VRKIPolyMesh& mesh, std::unique_ptr<VRKPolyTriangleTree>& tree,
              std::span<const SectionOnVertex> sections, std::vector<char> isUsed)
      : m_Paths(mesh),
        m_IsUsed(std::move(isUsed)),
        m_IsAtEnd(sections.size()),
        m_SectionsAt(static_cast<std::size_t>(mesh.GetMaxVertexIndex()) + 1) {
    for (int i = 0; i < std::ssize(sections); ++i) {
      if (m_IsUsed[i]) continue;
      // All points of a section are entered, so that a walk can arrive at whichever is nearest. A
      // section may stand twice at one vertex; that is harmless, as a search there takes the first
      // unused entry.
      for (const VRKMathPoint& p : sections[i]._Points)
        m_SectionsAt[ProjectPointOnPolyMesh(mesh, p, tree).vertex].push_back(i);
    }
    FindEnds(mesh);
  }

  // From a vertex to a section at an end; the start is not among the result.
  std::vector<int> Follow(int vertex) {
    std::vector<int> walk;
    double length = 0;  // of the steps taken
    while (true) {
      const Step step = FindNearest(vertex);
      if (step.section < 0) return walk;
      const bool isAtEnd = m_IsAtEnd[step.section] != 0;
      // After steps of 5 and 7 the mean is 6, so a step of 1.5 is short, being below 2. The first
      // step has no mean to compare with and is never short.
      const bool isShort = !walk.empty() && step.length < length / static_cast<double>(walk.size()) / 3;
      // This section is left unused, so the other walk may still end at it.
      if (isShort && isAtEnd) return walk;
      m_IsUsed[step.section] = 1;
      // The walk stays at its vertex and the mean does not change. As the section is now marked,
      // the next search finds another one, and the loop comes to an end.
      if (isShort) continue;
      walk.push_back(step.section);
      length += step.length;
      vertex = step.vertex;
      if (isAtEnd) return walk;
    }
  }
  void Use(int section) { m_IsUsed[section] = 1; }

 private:
  struct Step {
    int section = -1, vertex = 0;
    double length = 0;
  };
  // The sections nearest to the vertices of the borders, in one search that starts at all sections.
  void FindEnds(const VRKIPolyMesh& mesh) {
    std::vector<int> starts;
    for (int v = 1; v <= mesh.GetMaxVertexIndex(); ++v)
      if (!m_SectionsAt[v].empty()) starts.push_back(v);
    m_Paths.SetStartExtremities(starts);
    VRKRawCollint path;
    for (const VRKRawCollint& border : VRKPolyGetHolesOper::Run(mesh))
      for (const int vertex : border) {
        m_Paths.SetEndExtremity(vertex);
        if (m_Paths.Run() != 0) continue;
        m_Paths.GetShortestPath(path);
        // The path starts at the sections' vertex, which is its entry 1. Of several sections
        // there, the one with the lowest number is marked.
        m_IsAtEnd[GetFreeSection(path[1])] = 1;
      }
  }
  int GetFreeSection(int vertex) const {
    for (const int section : m_SectionsAt[vertex])
      if (!m_IsUsed[section]) return section;
    return -1;
  }
  Step FindNearest(int vertex) {
    Step step;
    m_Paths.SetStartExtremity(vertex);
    const auto isWanted = [&](int v) {
      step.section = GetFreeSection(v);
      step.vertex = v;
      return step.section >= 0;
    };
    if (m_Paths.RunToNearest(isWanted) != 0) return {};
    VRKRawCollint path;
    step.length = m_Paths.GetShortestPath(path);
    return step;
  }

  VRKPolyMeshGeodesicOperator m_Paths;
  std::vector<char> m_IsUsed, m_IsAtEnd;       // by section
  std::vector<std::vector<int>> m_SectionsAt;  // by vertex: the sections that pass nearest to it, increasing
};

}  // namespace

std::vector<int> FollowSurface(const VRKIPolyMesh& mesh, std::unique_ptr<VRKPolyTriangleTree>& tree,
                               std::span<const SectionOnVertex> sections, const std::vector<char>& isExcluded,
                               int start) {
  VRKHVMOutput::GetOut() << " NbVerticesOfMesh = " << mesh.GetNbVertices()
                         << "          ioNfOfSections = " << sections.size() << "\n";
  SurfaceWalk walk(mesh, tree, sections, isExcluded);
  // Has to come before the walks, since the start section is listed at the very vertex from which
  // they set out.
  walk.Use(start);
  const int vertex = ProjectPointOnPolyMesh(mesh, sections[start]._Points[0], tree).vertex;
  std::vector<int> onward{start};
  const std::vector<int> further = walk.Follow(vertex), back = walk.Follow(vertex);
  onward.insert(onward.end(), further.begin(), further.end());
  std::vector<VRKMathPoint> centres;
  for (const SectionOnVertex& section : sections) centres.push_back(section._Center);
  return PointChains(centres, 0).JoinAtNearestEnds(std::move(onward), back);
}
