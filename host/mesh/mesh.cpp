/*
 * Keeps a triangle mesh as numbered positions and corner triples, and derives three parts from
 * them when a read first needs them: rows (the triangles at each vertex, packed into one pool),
 * neighbours across the sides, and normals. Each part is built under m_Making and announced by its
 * flag; neighbours are found through the rows, so the rows come first. Triangle edits write the
 * corners, then patch the rows, then relink the neighbours from those rows. Normals are not
 * patched but dropped and made again at the next read that needs them.
 */
#include "mesh/mesh.h"

#include <algorithm>
#include <cmath>

#include "mesh/facet_geometry.h"
#include "system/output.h"

namespace {

// Meshes start 2^32 apart, so that no two share a stamp.
std::uint64_t NextFirstStamp() {
  // Adding and reading back is one atomic step, so meshes made at the same time in several threads
  // still get different ranges.
  static std::atomic<std::uint64_t> last{0};
  return last += std::uint64_t{1} << 32;
}

bool Contains(const std::array<int, 3>& corners, int v) {
  return corners[0] == v || corners[1] == v || corners[2] == v;
}

// Unit vectors stay as they are to the last digit, so that a copy has the same. None where it is too short
// to tell a direction.
VRKMathVector MakeUnit(const VRKMathVector& normal) {
  constexpr double kShortest = 0.001, kRounding = 1e-14;
  const double length = normal.Norm();
  if (length < kShortest) return {};
  return std::abs(length - 1) <= kRounding ? normal : normal.Normalized();
}

// Rounds up to a multiple of four, so that most rows can take a few more triangles in place: 5
// gives 8, while 4 and 0 stay.
std::uint32_t WithRoom(std::uint32_t count) {
  return (count + 3) / 4 * 4;
}

}  // namespace

// Entry 0 of both lists is a dummy: numbers start at 1, and 0 is free to mean none.
VRKIPolyMesh::VRKIPolyMesh() : m_Positions(1), m_Triangles(1), m_Stamp(NextFirstStamp()) {}

// Positions and corners change only through edits and are copied without the lock. The derived
// parts may be filled by a read in another thread, so they are copied under it.
VRKIPolyMesh::VRKIPolyMesh(const VRKIPolyMesh& other)
    : VRKPolyRefCounted(other),
      m_Positions(other.m_Positions),
      m_Triangles(other.m_Triangles),
      m_IsNormalGiven(other.m_IsNormalGiven),
      m_NbTriangles(other.m_NbTriangles),
      m_Stamp(NextFirstStamp()) {
  const std::lock_guard lock(other.m_Making);  // a part may just be in the making
  m_HasRows.Set(other.m_HasRows.IsSet());
  m_HasNeighbours.Set(other.m_HasNeighbours.IsSet());
  m_HasNormals.Set(other.m_HasNormals.IsSet());
  m_Rows = other.m_Rows;
  m_Pool = other.m_Pool;
  m_NbDeadInPool = other.m_NbDeadInPool;
  m_Neighbours = other.m_Neighbours;
  m_HasCrowdedSide = other.m_HasCrowdedSide;
  m_Normals = other.m_Normals;
}

VRKPolyPtr<VRKIPolyMesh> VRKIPolyMesh::New() {
  return VRKPolyPtr<VRKIPolyMesh>(new VRKIPolyMesh);
}

// Gives an empty pointer and a message when a point is not finite or a triangle has unknown or
// repeated corners; the message counts from 1, as the mesh does.
VRKPolyPtr<VRKIPolyMesh> VRKIPolyMesh::New(std::span<const VRKMathPoint> points,
                                           std::span<const std::array<int, 3>> triangles) {
  VRKPolyPtr<VRKIPolyMesh> mesh = New();
  if (const auto bad = std::ranges::find_if_not(points, &VRKMathPoint::IsFinite); bad != points.end()) {
    VRKHVMOutput::GetOut() << "VRKIPolyMesh::New : point " << bad - points.begin() + 1 << " is not finite\n";
    return {};
  }
  // The points go in before the triangles are checked, because AreCorners tests the corners
  // against the vertices of the mesh.
  mesh->m_Positions.insert(mesh->m_Positions.end(), points.begin(), points.end());
  for (std::size_t i = 0; i < triangles.size(); ++i) {
    const auto [a, b, c] = triangles[i];
    if (mesh->AreCorners(a, b, c)) continue;
    VRKHVMOutput::GetOut() << "VRKIPolyMesh::New : triangle " << i + 1 << " has the corners " << a << ", "
                           << b << ", " << c << " of " << points.size()
                           << " points: one is unknown or repeated\n";
    return {};
  }
  mesh->m_Triangles.insert(mesh->m_Triangles.end(), triangles.begin(), triangles.end());
  mesh->m_NbTriangles = static_cast<int>(triangles.size());
  return mesh;
}

// Both numbers are totals, not additions, and negative ones count as 0. Parts not yet made are
// passed over, since making them sizes them anyway.
void VRKIPolyMesh::Reserve(int nbVertices, int nbTriangles) {
  const auto vertices = static_cast<std::size_t>(std::max(nbVertices, 0)) + 1,
             triangles = static_cast<std::size_t>(std::max(nbTriangles, 0)) + 1;
  if (m_HasRows.IsSet()) {
    m_Rows.reserve(vertices);
    // A new triangle stands in three rows; one that has no room left moves, with about as many others.
    if (triangles > m_Triangles.size()) m_Pool.reserve(m_Pool.size() + 12 * (triangles - m_Triangles.size()));
  }
  if (m_HasNeighbours.IsSet()) m_Neighbours.reserve(triangles);
  m_Positions.reserve(vertices);
  m_Triangles.reserve(triangles);
}

// Corners must differ: a repeated one would put the same triangle twice into one row.
bool VRKIPolyMesh::AreCorners(int a, int b, int c) const {
  return IsValidVertex(a) && IsValidVertex(b) && IsValidVertex(c) && a != b && b != c && c != a;
}

VRKMathBox VRKIPolyMesh::GetBoundingBox() const {
  VRKMathBox box;
  // From 1, so that the dummy at the origin does not stretch the box. Vertices without triangles
  // count too.
  for (std::size_t v = 1; v < m_Positions.size(); ++v) box.AddInside(m_Positions[v]);
  return box;
}

// ---- Parts made on demand. Plain loops: a parallel one inside the lock could hand this thread a task that
// waits for it.

void VRKIPolyMesh::MakeRows() const {
  if (m_HasRows.IsSet()) return;
  const std::lock_guard lock(m_Making);
  // Another thread may have built the rows while this one waited for the lock.
  if (m_HasRows.IsSet()) return;
  BuildRows();
  // Set last, because a reader that finds the flag set uses the rows without taking the lock.
  m_HasRows.Set(true);
}

// Counting sort of the corners by vertex.
void VRKIPolyMesh::BuildRows() const {
  // First pass: room serves as the counter of triangles per vertex. Removed triangles have 0 as
  // their corners and are skipped.
  m_Rows.assign(m_Positions.size(), {});
  for (std::size_t t = 1; t < m_Triangles.size(); ++t)
    if (m_Triangles[t][0] != 0)
      for (const int v : m_Triangles[t]) ++m_Rows[v].room;
  // Second pass: counts become places in the pool. Counts 0, 5, 2 for entries 0, 1, 2 give the
  // rooms 0, 8, 4, the starts 0, 0, 8 and a pool of 12.
  std::uint32_t end = 0;
  for (Row& row : m_Rows) {
    row = {end, 0, WithRoom(row.room)};
    end += row.room;
  }
  m_Pool.assign(end, 0);
  m_NbDeadInPool = 0;
  // Third pass: taking the triangles in rising order leaves each row sorted. The binary search in
  // RemoveFromRow and the choice of the lowest neighbour depend on that.
  for (std::size_t t = 1; t < m_Triangles.size(); ++t)
    if (m_Triangles[t][0] != 0)
      for (const int v : m_Triangles[t]) m_Pool[m_Rows[v].start + m_Rows[v].count++] = static_cast<int>(t);
}

void VRKIPolyMesh::MakeNeighbours() const {
  if (m_HasNeighbours.IsSet()) return;
  // MakeRows locks m_Making itself, so it has to run before the lock is taken here.
  MakeRows();
  const std::lock_guard lock(m_Making);
  if (m_HasNeighbours.IsSet()) return;
  m_Neighbours.assign(m_Triangles.size(), {});
  m_HasCrowdedSide = false;
  for (std::size_t t = 1; t < m_Triangles.size(); ++t) {
    if (m_Triangles[t][0] == 0) continue;
    for (int k = 0; k < 3; ++k) {
      const int a = m_Triangles[t][k], b = m_Triangles[t][(k + 1) % 3];
      // Rows rise, so the first match is the lowest other triangle. A second match means that
      // three or more share the side. With 2, 5 and 9 on it, 2 gets 5, and both 5 and 9 get 2.
      for (const int u : TrianglesAtEndOf(a, b))
        if (u != static_cast<int>(t) && Contains(m_Triangles[u], a) && Contains(m_Triangles[u], b)) {
          if (m_Neighbours[t][k] != 0) {
            m_HasCrowdedSide = true;
            break;
          }
          m_Neighbours[t][k] = u;
        }
    }
  }
  m_HasNeighbours.Set(true);
}

void VRKIPolyMesh::MakeNormals() const {
  if (m_HasNormals.IsSet()) return;
  const std::lock_guard lock(m_Making);
  if (m_HasNormals.IsSet()) return;
  std::vector<VRKMathVector> sums(m_Positions.size());
  for (std::size_t t = 1; t < m_Triangles.size(); ++t) {
    if (m_Triangles[t][0] == 0) continue;
    const std::array<VRKMathPoint, 3> p = GetTrianglePositions(static_cast<int>(t));
    const VRKMathVector normal = VRKFacetNormal(p);
    if (normal == VRKMathVector{}) continue;
    // Weighted by the angle at the corner, so that the way a flat face is cut does not matter: two
    // triangles with 45 degrees each pull as much as one with 90.
    for (int k = 0; k < 3; ++k) sums[m_Triangles[t][k]] += VRKFacetAngle(p, k) * normal;
  }
  m_Normals.resize(m_Positions.size());
  // Normals set by SetNormal stay. A vertex without any triangle that has area gets the zero
  // vector.
  for (int v = 1; v <= GetMaxVertexIndex(); ++v)
    if (!HasGivenNormal(v)) m_Normals[v] = sums[v].Normalized();
  m_HasNormals.Set(true);
}

// ---- Reads

VRKMathVector VRKIPolyMesh::GetNormal(int v) const {
  if (!IsValidVertex(v)) return {};
  // A given normal is read directly and does not cause the others to be made.
  if (!HasGivenNormal(v)) MakeNormals();
  return m_Normals[v];
}

std::span<const int> VRKIPolyMesh::GetFacetNeighborsOfVertex(int v) const {
  if (!IsValidVertex(v)) return {};
  MakeRows();
  return TrianglesAt(v);
}

// Those of the end with fewer triangles; all triangles of the edge are among them.
std::span<const int> VRKIPolyMesh::TrianglesAtEndOf(int a, int b) const {
  // The rows must exist already. For an edge between a vertex with 1000 triangles and one with 6,
  // only 6 are looked at.
  return TrianglesAt(m_Rows[a].count <= m_Rows[b].count ? a : b);
}

// Both ways give the neighbours in rising order, each once; an unknown vertex gives an empty list.
void VRKIPolyMesh::GetVertexNeighborsOfVertex(int v, VRKRawCollint& vertices) const {
  constexpr int kInsertionSort = 32;  // up to this many entries it is the faster way
  std::vector<int> found;
  const std::span<const int> triangles = GetFacetNeighborsOfVertex(v);
  found.reserve(2 * triangles.size());
  const bool isShort = static_cast<int>(triangles.size()) <= kInsertionSort;
  for (const int t : triangles)
    for (const int corner : m_Triangles[t]) {
      if (corner == v) continue;
      if (!isShort) {
        found.push_back(corner);
        continue;
      }
      // Goes back past the larger entries. With 3 and 7 found, 5 goes between them, while a second
      // 7 meets its equal and is left out.
      auto place = found.end();
      while (place != found.begin() && *(place - 1) > corner) --place;
      if (place == found.begin() || *(place - 1) != corner) found.insert(place, corner);
    }
  if (!isShort) {
    std::sort(found.begin(), found.end());
    found.erase(std::unique(found.begin(), found.end()), found.end());
  }
  vertices = VRKRawCollint(std::move(found));
}

// Entry k is the triangle across the side from corner k to the next corner, 0 where there is none.
std::array<int, 3> VRKIPolyMesh::GetTriangleNeighbors(int t) const {
  if (!IsValidTriangle(t)) return {};
  MakeNeighbours();
  return m_Neighbours[t];
}

// The two lowest triangles with this edge, whichever way they run along it; missing ones are 0. Of
// 4, 7 and 9 it gives 4 and 7, so a full pair does not rule out a third.
std::array<int, 2> VRKIPolyMesh::GetEdgeTrianglePair(int a, int b) const {
  std::array<int, 2> pair{};
  if (!IsValidVertex(a) || !IsValidVertex(b) || a == b) return pair;
  MakeRows();
  int count = 0;
  for (const int t : TrianglesAtEndOf(a, b))
    if (Contains(m_Triangles[t], a) && Contains(m_Triangles[t], b)) {
      pair[count++] = t;
      if (count == 2) break;
    }
  return pair;
}

void VRKIPolyMesh::GetEdgeTriangles(int a, int b, VRKRawCollint& triangles) const {
  triangles.RemoveAll();
  if (!IsValidVertex(a) || !IsValidVertex(b) || a == b) return;
  MakeRows();
  for (const int t : TrianglesAtEndOf(a, b))
    if (Contains(m_Triangles[t], a) && Contains(m_Triangles[t], b)) triangles.Append(t);
}

// The edge that two triangles share, in the direction in which t runs along it; two zeros when
// they share none. It compares corners only and needs no derived part.
std::array<int, 2> VRKIPolyMesh::GetBar(int t, int u) const {
  if (t == u || !IsValidTriangle(t) || !IsValidTriangle(u)) return {};
  for (int k = 0; k < 3; ++k) {
    const int a = m_Triangles[t][k], b = m_Triangles[t][(k + 1) % 3];
    if (Contains(m_Triangles[u], a) && Contains(m_Triangles[u], b)) return {a, b};
  }
  return {};
}

// Exactly one triangle: an edge that no triangle has is not a boundary either.
bool VRKIPolyMesh::IsBoundaryEdge(int a, int b) const {
  const auto [first, second] = GetEdgeTrianglePair(a, b);
  return first != 0 && second == 0;
}

bool VRKIPolyMesh::IsBoundaryVertex(int v) const {
  if (!IsValidVertex(v)) return false;
  MakeNeighbours();
  // Only the two sides that meet at v count; an open side opposite v does not make it a boundary
  // vertex.
  for (const int t : TrianglesAt(v))
    for (int k = 0; k < 3; ++k)
      if (m_Neighbours[t][k] == 0 && (m_Triangles[t][k] == v || m_Triangles[t][(k + 1) % 3] == v))
        return true;
  return false;
}

bool VRKIPolyMesh::CheckVertex(int v) const {
  // Each triangle joins two vertices around v. One fan: no such vertex has more than two triangles, and
  // walking from triangle to triangle reaches all of them.
  const std::span<const int> triangles = GetFacetNeighborsOfVertex(v);
  if (triangles.size() <= 1) return true;
  std::vector<std::array<int, 2>> sides;  // vertex beside v, place of the triangle
  for (int i = 0; i < static_cast<int>(triangles.size()); ++i)
    for (const int corner : m_Triangles[triangles[i]])
      if (corner != v) sides.push_back({corner, i});
  // Sorting puts the triangles that share an edge from v next to each other.
  std::sort(sides.begin(), sides.end());
  // A triangle has two sides at v, so two links are enough for each.
  std::vector<std::array<int, 2>> next(triangles.size(), {-1, -1});
  const auto link = [&](int from, int to) { next[from][next[from][0] < 0 ? 0 : 1] = to; };
  for (std::size_t i = 0; i + 1 < sides.size(); ++i) {
    if (sides[i][0] != sides[i + 1][0]) continue;
    // A third entry for the same vertex: more than two triangles meet at that edge.
    if (i + 2 < sides.size() && sides[i + 2][0] == sides[i][0]) return false;
    link(sides[i][1], sides[i + 1][1]);
    link(sides[i + 1][1], sides[i][1]);
  }
  // Walks the links from the first triangle. Two fans of three that touch only at v leave the
  // queue at 3 of 6, and the check fails.
  std::vector<bool> isReached(triangles.size());
  std::vector<int> queue{0};
  isReached[0] = true;
  for (std::size_t i = 0; i < queue.size(); ++i)
    for (const int to : next[queue[i]])
      if (to >= 0 && !isReached[to]) {
        isReached[to] = true;
        queue.push_back(to);
      }
  return queue.size() == triangles.size();
}

// Passes an edge with one triangle, or with two that run along it in opposite directions, as (1,
// 2, 3) and (2, 1, 4) do along 1–2. No triangle, or more than two, fails.
bool VRKIPolyMesh::CheckBar(int a, int b) const {
  VRKRawCollint triangles;
  GetEdgeTriangles(a, b, triangles);
  const auto runsForward = [&](int t) {
    const auto& [p, q, r] = m_Triangles[t];
    return (p == a && q == b) || (q == a && r == b) || (r == a && p == b);
  };
  return triangles.Size() == 1 ||
         (triangles.Size() == 2 && runsForward(triangles[1]) != runsForward(triangles[2]));
}

// ---- Edits

void VRKIPolyMesh::NoteEdit() {
  ++m_Stamp;
  // One moved corner changes the normals of the vertices around it, so all computed ones are
  // dropped.
  m_HasNormals.Set(false);
}

int VRKIPolyMesh::AddVertex(const VRKMathPoint& p) {
  if (!p.IsFinite()) return 0;
  m_Positions.push_back(p);
  // An empty row without room; the first InsertIntoRow finds count equal to room and gives it a
  // place at the end of the pool.
  if (m_HasRows.IsSet()) m_Rows.push_back({static_cast<std::uint32_t>(m_Pool.size()), 0, 0});
  if (!m_IsNormalGiven.empty()) m_Normals.resize(m_Positions.size());
  NoteEdit();
  return GetMaxVertexIndex();
}

int VRKIPolyMesh::AddTriangle(int a, int b, int c) {
  if (!AreCorners(a, b, c)) return 0;
  m_Triangles.push_back({a, b, c});
  ++m_NbTriangles;
  const int t = GetMaxTriangleIndex();
  // Rows before neighbours, here and in the other edits: LinkSides finds the triangles of a side
  // through the rows.
  if (m_HasRows.IsSet())
    for (const int v : {a, b, c}) InsertIntoRow(v, t);
  if (m_HasNeighbours.IsSet()) {
    m_Neighbours.push_back({});
    LinkSides({a, b, c});
  }
  NoteEdit();
  return t;
}

HRESULT VRKIPolyMesh::RemoveTriangle(int t) {
  if (!IsValidTriangle(t)) return E_FAIL;
  const std::array<int, 3> corners = m_Triangles[t];
  // The entry stays as zeros, so that the numbers of the other triangles do not shift.
  m_Triangles[t] = {};
  --m_NbTriangles;
  if (m_HasRows.IsSet())
    for (const int v : corners) RemoveFromRow(v, t);
  if (m_HasNeighbours.IsSet()) {
    m_Neighbours[t] = {};
    // The triangle has left the rows by now, so those that remain at its sides get their next
    // neighbour, or 0.
    LinkSides(corners);
  }
  NoteEdit();
  return S_OK;
}

HRESULT VRKIPolyMesh::SetTriangle(int t, int a, int b, int c) {
  if (!IsValidTriangle(t) || !AreCorners(a, b, c)) return E_FAIL;
  const std::array<int, 3> old = m_Triangles[t], corners{a, b, c};
  m_Triangles[t] = corners;
  if (m_HasRows.IsSet()) {
    // Only corners that leave or arrive touch the rows; reversing a triangle changes none.
    for (const int v : old)
      if (!Contains(corners, v)) RemoveFromRow(v, t);
    for (const int v : corners)
      if (!Contains(old, v)) InsertIntoRow(v, t);
  }
  if (m_HasNeighbours.IsSet()) {
    // The old sides are for the triangles left behind there; the new ones also fill in the entries
    // of t itself.
    LinkSides(old);
    LinkSides(corners);
  }
  NoteEdit();
  return S_OK;
}

// Cuts every triangle at the edge in two: (a, b, c) keeps its number as (a, middle, c), and
// (middle, b, c) is added. Replacing one corner in place keeps the turning sense. Gives 0 when no
// triangle has the edge.
int VRKIPolyMesh::SplitBar(int a, int b) {
  VRKRawCollint triangles;
  // A list of its own, because the edits below change the rows while the loop runs.
  GetEdgeTriangles(a, b, triangles);
  if (triangles.Size() == 0) return 0;
  const int middle = AddVertex(Lerp(m_Positions[a], m_Positions[b], 0.5));
  for (const int t : triangles) {
    std::array<int, 3> atA = m_Triangles[t], atB = atA;
    std::replace(atA.begin(), atA.end(), b, middle);
    std::replace(atB.begin(), atB.end(), a, middle);
    SetTriangle(t, atA[0], atA[1], atA[2]);
    AddTriangle(atB[0], atB[1], atB[2]);
  }
  return middle;
}

// Rows and neighbours depend on the corner numbers alone and stay valid when a vertex moves.
HRESULT VRKIPolyMesh::SetVertexPosition(int v, const VRKMathPoint& p) {
  if (!IsValidVertex(v) || !p.IsFinite()) return E_FAIL;
  m_Positions[v] = p;
  NoteEdit();
  return S_OK;
}

HRESULT VRKIPolyMesh::SetNormal(int v, const VRKMathVector& n) {
  // Testing the square also turns down finite vectors whose square overflows, such as (1e200, 0,
  // 0).
  if (!IsValidVertex(v) || !std::isfinite(n.SquareNorm())) return E_FAIL;
  m_Normals.resize(m_Positions.size());
  if (static_cast<int>(m_IsNormalGiven.size()) <= v) m_IsNormalGiven.resize(m_Positions.size());
  m_Normals[v] = MakeUnit(n);
  // A vector too short for a direction takes the given normal back, and the next read computes one
  // from the triangles.
  m_IsNormalGiven[v] = m_Normals[v] != VRKMathVector{};
  if (!HasGivenNormal(v)) m_HasNormals.Set(false);
  // Not NoteEdit: a given normal has no effect on the computed normals of other vertices, so these
  // are kept.
  ++m_Stamp;
  return S_OK;
}

void VRKIPolyMesh::InsertIntoRow(int v, int t) {
  Row& row = m_Rows[v];
  if (row.count == row.room) {  // move the run to the end of the pool
    // Grows by about half, so that moves stay rare: a full row of 4 gets room for 8, one of 8 gets
    // 16.
    const std::uint32_t room = WithRoom(row.count + row.count / 2 + 1);
    const std::size_t start = m_Pool.size();
    m_Pool.resize(start + room);
    std::copy_n(m_Pool.begin() + row.start, row.count, m_Pool.begin() + static_cast<std::ptrdiff_t>(start));
    m_NbDeadInPool += row.room;
    row.start = static_cast<std::uint32_t>(start);
    row.room = room;
  }
  // Taken after the resize, which may move the whole pool in memory.
  int* const run = m_Pool.data() + row.start;
  std::uint32_t place = row.count++;
  // Shifts larger numbers up to keep the row sorted. A triangle just added has the highest number
  // and goes straight to the end.
  for (; place > 0 && run[place - 1] > t; --place) run[place] = run[place - 1];
  run[place] = t;
  // Compacts only when more than half of the pool is abandoned room, and over 1024 entries of it,
  // so small meshes are spared the copying.
  if (m_NbDeadInPool > m_Pool.size() / 2 && m_NbDeadInPool > 1024) CompactPool();
}

// The row must contain t. The freed place remains part of the row's room for a later insertion.
void VRKIPolyMesh::RemoveFromRow(int v, int t) {
  Row& row = m_Rows[v];
  int* const run = m_Pool.data() + row.start;
  int* const end = run + row.count;
  int* const place = std::lower_bound(run, end, t);
  std::copy(place + 1, end, place);
  --row.count;
}

void VRKIPolyMesh::CompactPool() {
  std::vector<int> pool;
  pool.reserve(m_Pool.size() - m_NbDeadInPool);
  for (Row& row : m_Rows) {
    const auto start = static_cast<std::uint32_t>(pool.size());
    // Copies the whole room and not just the used part, so rows keep their space to grow and only
    // their starts change.
    pool.insert(pool.end(), m_Pool.begin() + row.start, m_Pool.begin() + row.start + row.room);
    row.start = start;
  }
  m_Pool = std::move(pool);
  m_NbDeadInPool = 0;
}

void VRKIPolyMesh::LinkSides(const std::array<int, 3>& corners) {
  for (int k = 0; k < 3; ++k) LinkSide(corners[k], corners[(k + 1) % 3]);
}

// Sets the neighbour across a–b of every triangle there: the lowest of the others. That follows from the rows
// alone, so it stays right while an edge carries three triangles or neighbours are turned differently.
void VRKIPolyMesh::LinkSide(int a, int b) {
  // The lowest triangle gets the second as its neighbour, and the others get the lowest, just as
  // MakeNeighbours does. A single triangle gets 0, which clears a link to one that has gone.
  const auto [lowest, second] = GetEdgeTrianglePair(a, b);
  if (lowest == 0) return;
  int count = 0;
  for (const int t : TrianglesAtEndOf(a, b)) {
    // Rows are sorted, so triangles before the lowest match cannot have this edge.
    if (t < lowest) continue;
    const std::array<int, 3>& corners = m_Triangles[t];
    if (Contains(corners, a) && Contains(corners, b) && ++count > 2) m_HasCrowdedSide = true;
    for (int k = 0; k < 3; ++k) {
      const int p = corners[k], q = corners[(k + 1) % 3];
      if ((p == a && q == b) || (p == b && q == a)) m_Neighbours[t][k] = t == lowest ? second : lowest;
    }
  }
}
