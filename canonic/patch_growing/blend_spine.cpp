#include "patch_growing/blend_spine.h"

#include <queue>

#include "VRKPolyKDTree.h"
#include "fillet_sections/border_lines.h"
#include "fillet_sections/radius_filter.h"
#include "fillet_sections/vertex_normals.h"
#include "mesh/mesh_copy.h"

namespace {

// Where the centre of the ball stands when it touches a corner of the blend's triangles, and the ways between
// these places along the mesh. They lead nowhere across the round, and along the whole of a straight piece,
// however long its triangles are. Vertices are those of the blend's own mesh.
class SpinePlaces {
 public:
  using SectionsByVertex = std::vector<const SectionOnVertex*>;  // null without one

  SpinePlaces(const VRKIPolyMesh& blend, double radius, SectionsByVertex sections)
      : m_Blend(blend),
        m_Sections(std::move(sections)),
        m_Places(m_Sections.size()),
        m_Joined(m_Sections.size()) {
    PlaceVertices(radius);
    JoinNearSections(radius / 4);
  }

  struct Ways {  // the shortest ones from a vertex
    explicit Ways(std::size_t nbVertices) : lengths(nbVertices, VRKMathInfinite), before(nbVertices) {}
    std::vector<double> lengths;  // by vertex; infinite where none leads
    std::vector<int> before;      // by vertex; 0 at the start
    std::vector<int> sections;    // the vertices with a section that they reach, the nearest first
  };
  Ways FindWays(int start) const {
    Ways ways(m_Places.size());
    Search(start, ways);
    return ways;
  }
  // Of the connected piece with most sections, the one farthest from another; 0 without any.
  int FindEnd() const {
    std::vector<int> largest;
    Ways ways(m_Places.size());
    for (int v = 0; v < std::ssize(m_Sections); ++v) {
      if (!m_Sections[v] || ways.lengths[v] < VRKMathInfinite) continue;
      ways.sections.clear();
      Search(v, ways);
      if (ways.sections.size() > largest.size()) largest = ways.sections;
    }
    return largest.empty() ? 0 : largest.back();
  }
  std::vector<VRKMathPoint> GetWay(const Ways& ways, int end) const {
    std::vector<VRKMathPoint> way;
    for (int v = end; v != 0; v = ways.before[v]) way.push_back(m_Places[v]);
    return way;
  }
  const SectionOnVertex& GetSection(int vertex) const { return *m_Sections[vertex]; }

 private:
  // At the centre of the section, else one radius along the normal, to the side where the centres are. A
  // section whose centre is elsewhere leans.
  void PlaceVertices(double radius) {
    const std::vector<VRKMathVector> normals = ComputeVertexNormals(m_Blend);
    int nbAbove = 0;  // less those below
    for (const int v : m_Blend.GetVertexIterator())
      if (m_Sections[v])
        nbAbove += Dot(m_Sections[v]->_Center - m_Blend.GetVertexPosition(v), normals[v]) > 0 ? 1 : -1;
    const double height = nbAbove > 0 ? radius : -radius;
    for (const int v : m_Blend.GetVertexIterator()) {
      m_Places[v] = m_Blend.GetVertexPosition(v) + height * normals[v];
      if (m_Sections[v] && m_Sections[v]->_Center.DistanceTo(m_Places[v]) > radius / 2)
        m_Sections[v] = nullptr;
      if (m_Sections[v]) m_Places[v] = m_Sections[v]->_Center;
    }
  }
  // The triangles of a blend may leave gaps, over which its sections lead.
  void JoinNearSections(double reach) {
    constexpr int kMostJoined = 8;
    std::vector<int> vertices, near;
    std::vector<VRKMathPoint> centres;
    for (int v = 0; v < std::ssize(m_Sections); ++v)
      if (m_Sections[v]) {
        vertices.push_back(v);
        centres.push_back(m_Places[v]);
      }
    VRKPolyKDTree tree;
    tree.Build(centres, 60);
    for (int i = 0; i < std::ssize(centres); ++i) {
      tree.FindKNearestNeighbors(i, kMostJoined, near);
      for (const int j : near)
        if (j != i && centres[i].DistanceTo(centres[j]) < reach) {
          m_Joined[vertices[i]].push_back(vertices[j]);
          m_Joined[vertices[j]].push_back(vertices[i]);
        }
    }
  }
  // Adds the ways from a vertex that none has reached (Dijkstra 1959).
  void Search(int start, Ways& ways) const {
    using Candidate = std::pair<double, int>;  // length, vertex
    std::priority_queue<Candidate, std::vector<Candidate>, std::greater<>> queue;
    ways.lengths[start] = 0;
    queue.emplace(0, start);
    VRKRawCollint neighbours;
    while (!queue.empty()) {
      const auto [length, v] = queue.top();
      queue.pop();
      if (length > ways.lengths[v]) continue;
      if (m_Sections[v]) ways.sections.push_back(v);
      const auto reach = [&](int next) {
        const double further = length + m_Places[v].DistanceTo(m_Places[next]);
        if (further >= ways.lengths[next]) return;
        ways.lengths[next] = further;
        ways.before[next] = v;
        queue.emplace(further, next);
      };
      m_Blend.GetVertexNeighborsOfVertex(v, neighbours);
      std::ranges::for_each(neighbours, reach);
      std::ranges::for_each(m_Joined[v], reach);
    }
  }

  const VRKIPolyMesh& m_Blend;
  SectionsByVertex m_Sections;
  std::vector<VRKMathPoint> m_Places;      // by vertex
  std::vector<std::vector<int>> m_Joined;  // by vertex: those of sections near its own
};

struct Spine {
  std::vector<int> vertices;  // of its sections, in their order
  bool isClosed = false;
};

// From one end to the other. On a ring these are the ends of either half, and the sections that lie off the
// way between them follow on the way back.
Spine FindSpine(const SpinePlaces& places, double radius) {
  constexpr double kOff = 0.5, kStep = 0.25;  // of the radius
  constexpr double kOffShortWay = 1.0 / 8;    // of its length
  constexpr double kLeastShare = 0.2;         // of the others; slanted ends have a few beyond them
  const int start = places.FindEnd();
  if (start == 0) return {};
  const SpinePlaces::Ways ways = places.FindWays(start);
  const int end = ways.sections.back();
  if (end == start) return {{start}, false};
  const std::vector<VRKMathPoint> way = places.GetWay(ways, end);
  const BorderLines line({&way, 1});
  const double off = std::min(kOff * radius, kOffShortWay * ways.lengths[end]);
  std::vector<int> onward, back;
  for (const int v : ways.sections) {
    const auto isOnWay = [&](int segment) { return segment + 1 < std::ssize(way); };  // not from end to start
    (line.GetClosest(places.GetSection(v)._Center, isOnWay).distance > off ? back : onward).push_back(v);
  }
  const bool isClosed =
      static_cast<double>(back.size()) >= kLeastShare * static_cast<double>(onward.size()) &&
      ways.lengths[back.back()] - ways.lengths[back.front()] > kOff * radius;
  Spine spine{{}, isClosed};
  const auto follow = [&](const std::vector<int>& half) {
    double last = -VRKMathInfinite;
    for (const int v : half) {
      if (std::abs(ways.lengths[v] - last) < kStep * radius) continue;
      last = ways.lengths[v];
      spine.vertices.push_back(v);
    }
  };
  follow(onward);
  std::ranges::reverse(back);
  if (isClosed) follow(back);
  return spine;
}

}  // namespace

void OrderSections(ExpansionRun& run, FilletRegion& blend) {
  if (blend.sections.empty() || blend.sections.front()._Points.empty()) return;
  VRKPolyMeshCopyOper copier;
  const VRKPolyPtr<VRKIPolyMesh> mesh = copier.Run(run._Mesh, blend.triangles);
  if (!mesh) return;
  const std::vector<char> isLeaning = FindLeaning(blend.sections);
  SpinePlaces::SectionsByVertex sections(static_cast<std::size_t>(mesh->GetMaxVertexIndex()) + 1);
  for (std::size_t i = 0; i < blend.sections.size(); ++i)
    if (const int v = copier.GetNewVertex(blend.sections[i]._Vertex); v != 0 && !isLeaning[i])
      sections[v] = &blend.sections[i];
  const SpinePlaces places(*mesh, blend.radius, std::move(sections));
  const Spine spine = FindSpine(places, blend.radius);
  std::vector<SectionOnVertex> ordered;
  for (const int v : spine.vertices) ordered.push_back(places.GetSection(v));
  blend.sections = std::move(ordered);
  blend.isClosed = spine.isClosed;
}
