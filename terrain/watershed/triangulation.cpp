// How the subdivision replaces the triangles that paths cross: each is cut along the paths into convex
// pieces, and each piece becomes a fan.
#include <algorithm>
#include <cmath>
#include <fstream>
#include <utility>

#include "system/environment.h"
#include "watershed/subdivision.h"

using Subdivision = VRKPolyConvexComplexSubdivision;

HRESULT Subdivision::Triangulate(std::map<int, std::vector<int>>& subTriangles) {
  const VRKPolyWatershedTimer timer("VRKPolyWatershedSegmentationOperatorImpl::Triangulation");
  m_Run.Begin("Triangulation");
  const bool stopAtError = VRKGetEnv("WATERSHED_STOP") != nullptr;
  m_Messages.Print("Triangulate", std::string(" : StopAtError = ") + (stopAtError ? "TRUE" : "FALSE"));
  std::stable_sort(m_Chords.begin(), m_Chords.end(),
                   [](const Chord& a, const Chord& b) { return a.triangle < b.triangle; });

  m_NbOldTriangles = m_Mesh.GetMaxTriangleIndex();
  // A polygon has two triangles fewer than corners, and a point is one in the two triangles of its edge.
  m_Mesh.Reserve(m_NbOldVertices + static_cast<int>(m_Points.size()),
                 m_NbOldTriangles + static_cast<int>(m_Triangles.size() + 2 * m_Points.size()));
  std::vector<Polygon_t> pieces;
  double count = 0;
  for (const int triangle : m_Triangles) {
    Polygon_t polygon = MakePolygonOf(triangle);
    bool isSplit = SplitPolygons(polygon, pieces);
    if (!isSplit && PutEndsInOrder(triangle, polygon)) {
      polygon = MakePolygonOf(triangle);
      isSplit = SplitPolygons(polygon, pieces);
    }
    if (!isSplit) {
      m_Messages.Fail(kNoKind, "Polygon_t::GetVertexPosition", " : can not retrieve vertex");
      m_Messages.Fail(30, "Triangulate", " : error in SplitPolygons");
      if (stopAtError) return E_FAIL;
      DumpPolygon(triangle, polygon);
      continue;
    }
    m_Mesh.RemoveTriangle(triangle);
    std::vector<int>& replacements = subTriangles[triangle];
    for (const Polygon_t& piece : pieces)
      if (TriangulatePolygon(piece, replacements) < 0)
        return m_Messages.Fail(29, "Triangulate", " : error in TriangulatePolygon");
    m_OldTriangles.resize(static_cast<std::size_t>(m_Mesh.GetMaxTriangleIndex() - m_NbOldTriangles),
                          triangle);
    if (m_Run.IsInterrupted()) return S_OK;
    m_Run.Progress(count++ / static_cast<double>(m_Triangles.size()));
  }
  timer.Stop();
  return S_OK;
}

Subdivision::Polygon_t Subdivision::MakePolygonOf(int triangle) const {
  Polygon_t polygon;
  const std::array<int, 3> corners = m_Mesh.GetTriangle(triangle);
  for (int k = 0; k < 3; ++k) {
    polygon.nodes.push_back(corners[k]);
    AppendNodesInside(corners[k], corners[(k + 1) % 3], polygon.nodes);
  }
  for (const Chord& chord : std::ranges::equal_range(m_Chords, triangle, {}, &Chord::triangle))
    polygon.chords.emplace_back(chord.from, chord.to);
  return polygon;
}

// Lines that climb the same slope may come so close to each other that rounding exchanges their ends on a
// side. They are parallel: round the triangle all starts follow one another, and then, backwards, the ends.
bool Subdivision::PutEndsInOrder(int triangle, const Polygon_t& polygon) {
  VRKHTable_K_D<Node, int> places;
  double largest = 0;  // coordinate
  for (const Node node : polygon.nodes) {
    places.Insert(node, places.Size());
    const VRKMathPoint p = GetPointOfNode(node);
    largest = std::max({largest, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
  }
  const auto getWay = [&](Node from, Node to) {  // counter-clockwise, in nodes
    return (places.Locate(to) - places.Locate(from) + places.Size()) % places.Size();
  };
  const auto lines = std::ranges::equal_range(m_Chords, triangle, {}, &Chord::triangle);
  const Node start = lines.front().from, end = lines.front().to;
  std::ranges::sort(lines, {}, [&](const Chord& line) {
    return std::pair(getWay(end, line.from), getWay(line.to, start));
  });
  std::vector<Node> ends;
  for (const Chord& line : lines) ends.push_back(line.to);
  std::ranges::sort(ends, {}, [&](Node node) { return getWay(node, start); });

  constexpr double kRounding = 1e-13;  // of the largest coordinate; lines that lie farther apart do cross
  const auto isNear = [&](Node a, const Chord& line) {
    return GetPointOfNode(a).DistanceTo(GetPointOfNode(line.to)) <= kRounding * largest;
  };
  if (!std::ranges::equal(ends, lines, isNear)) return false;
  for (std::size_t i = 0; i < ends.size(); ++i)
    if (std::exchange(lines[i].to, ends[i]) != ends[i]) m_Exchanged.push_back(lines[i]);
  return true;
}

// Each cut gives the chords that start strictly inside a half to that half. Steepest lines in one triangle
// are parallel: of several chords that start at one node the others are repetitions and are dropped.
// False for chords that cross.
bool Subdivision::SplitPolygons(const Polygon_t& polygon, std::vector<Polygon_t>& pieces) {
  pieces.clear();
  std::vector<Polygon_t> waiting{polygon};
  while (!waiting.empty()) {
    Polygon_t current = std::move(waiting.back());
    waiting.pop_back();
    if (current.chords.empty()) {
      pieces.push_back(std::move(current));
      continue;
    }
    const std::size_t n = current.nodes.size();
    const auto findPlace = [&](Node node) {
      return static_cast<std::size_t>(std::find(current.nodes.begin(), current.nodes.end(), node) -
                                      current.nodes.begin());
    };
    // The middle one: thousands of lines through one triangle would else be looked at once for each.
    const auto [a, b] = current.chords[current.chords.size() / 2];
    const std::size_t placeOfA = findPlace(a), placeOfB = findPlace(b);
    if (placeOfA == n || placeOfB == n) return false;

    const auto takeNodes = [&](std::size_t from, std::size_t to, Polygon_t& half) {  // strictly between them
      for (std::size_t i = (from + 1) % n; i != to; i = (i + 1) % n) {
        half.nodes.push_back(current.nodes[i]);
        const auto chord = std::find_if(current.chords.begin(), current.chords.end(),
                                        [&](const auto& c) { return c.first == current.nodes[i]; });
        if (chord != current.chords.end()) half.chords.push_back(*chord);
      }
    };
    Polygon_t first{{a}, {}}, second{{a, b}, {}};
    if (a != b) takeNodes(placeOfA, placeOfB, first);
    first.nodes.push_back(b);
    if (a != b) takeNodes(placeOfB, placeOfA, second);
    waiting.push_back(std::move(first));
    waiting.push_back(std::move(second));
  }
  return true;
}

// Nodes in a row on one side give triangles without area. They stay: the mesh hangs together through them.
HRESULT Subdivision::TriangulatePolygon(const Polygon_t& piece, std::vector<int>& triangles) {
  const std::size_t n = piece.nodes.size();
  if (n < 3) return m_Messages.Fail(26, "TriangulatePolygon", " : nb polygon side < 3");
  std::vector<int> vertices;
  for (const Node node : piece.nodes) {
    if (node > m_NbOldVertices) {
      InsertedVertex_t& point = m_Points[static_cast<std::size_t>(node - m_NbOldVertices) - 1];
      if (point.m_Vertex == 0) point.m_Vertex = m_Mesh.AddVertex(point.m_Point);
    }
    vertices.push_back(GetVertexOfNode(node));
  }
  for (std::size_t k = 1; k + 1 < n; ++k) {
    const int triangle = m_Mesh.AddTriangle(vertices[0], vertices[k], vertices[k + 1]);
    if (triangle == 0) return m_Messages.Fail(kMeshQuery, "TriangulatePolygon", " : error in AddTriangle");
    triangles.push_back(triangle);
  }
  return S_OK;
}

// A script that draws the polygon that could not be cut, its sides in red and the paths in green.
void Subdivision::DumpPolygon(int triangle, const Polygon_t& polygon) const {
  const VRKUnicodeString path = VRKTempFile("dump_polygon_" + std::to_string(triangle) + ".py");
  m_Messages.Print("Triangulate", " : dump into " + path);
  if (path.empty()) return;
  std::string lines, colours;
  const auto addLine = [&](const VRKMathPoint& p, const VRKMathPoint& q, const char* colour) {
    if (!lines.empty()) {
      lines += " ";
      colours += ",";
    }
    lines += "[(" + std::to_string(p.x) + " , " + std::to_string(p.y) + " ) , (" + std::to_string(q.x) +
             " , " + std::to_string(q.y) + " )] ,";
    colours += colour;
  };
  const std::array<VRKMathPoint, 3> p = m_Mesh.GetTrianglePositions(triangle);
  for (int k = 0; k < 3; ++k) addLine(p[k], p[(k + 1) % 3], "(1, 0, 0, 1)");
  for (const auto& [a, b] : polygon.chords) addLine(GetPointOfNode(a), GetPointOfNode(b), "(0, 1, 0, 1)");
  std::ofstream(path)
      << "import numpy as np\nimport pylab as pl\nfrom matplotlib import collections  as mc\n\n"
      << "lines = [" << lines << "]\nc = np.array([" << colours << "])\n"
      << "lc = mc.LineCollection(lines, colors = c, linewidths = 2)\n"
      << "fig, ax = pl.subplots()\nax.add_collection(lc)\nax.autoscale()\nax.margins(0.1)\n"
      << "pl.show()\n";
}
