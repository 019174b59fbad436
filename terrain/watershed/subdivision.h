#pragma once

#include <map>

#include "blocks/operator_run.h"
#include "blocks/path_points.h"
#include "system/hash_table.h"

// Cuts the triangles of a terrain along paths, which thereby become edges of the mesh. A caller passes the
// steps of its paths in this order: both ends of each to AddPointOnEdge; MakePolygon; those that cross a
// triangle to AddEdgeInTriangle; Triangulate; those that run along an edge to AddSegmentOnEdge (also before
// Triangulate); GetForbiddenEdges. Points on edges are told apart by their position, so that both triangles
// of the edge get the same new vertices.
class VRKPolyConvexComplexSubdivision {
 public:
  struct InsertedVertex_t {
    std::pair<int, int> m_Edge;  // of the mesh before, the smaller vertex first
    double m_Param;              // weight of the edge's first vertex
    VRKMathPoint m_Point;
    int m_Vertex = 0;  // 0 before Triangulate
  };

  // Changes the mesh in place; the steps of the work are reported through the caller's run.
  VRKPolyConvexComplexSubdivision(VRKIPolyMesh& mesh, const OperatorRun& run)
      : m_Mesh(mesh), m_Run(run), m_Messages("VRKPolyConvexComplexSubdivision") {
    SetObserver(run.GetObserver());
  }
  void SetObserver(VRKIPolyOperatorObserver* observer) { m_Messages.SetObserver(observer); }

  HRESULT AddPointOnEdge(const PathPoint& point);
  HRESULT MakePolygon();
  HRESULT AddEdgeInTriangle(int triangle, const PathPoint& from, const PathPoint& to);
  // The edge as a directed pair. A segment that runs against it is no barrier.
  HRESULT AddSegmentOnEdge(const PathPoint& from, const PathPoint& to, const std::pair<int, int>& edge);
  HRESULT Triangulate(std::map<int, std::vector<int>>& subTriangles);
  // Of a triangle of the new mesh: itself, or the one that it is a part of.
  int GetOldTriangle(int triangle) const {
    return triangle <= m_NbOldTriangles
               ? triangle
               : m_OldTriangles[static_cast<std::size_t>(triangle - m_NbOldTriangles) - 1];
  }
  // The edges of the new mesh that lie on a path, the smaller vertex first, sorted.
  HRESULT GetForbiddenEdges(std::vector<std::pair<int, int>>& edges) const;

  // Those of one edge stand together, from its first vertex to its second.
  const std::vector<InsertedVertex_t>& GetInsertedVertices() const { return m_Points; }
  HRESULT GetVertexInd(const PathPoint& point, int& vertex) const;
  // Where a step from a point through a triangle ends beside its own end, which rounding has put in the wrong
  // order; 0 for all others.
  int GetExchangedEnd(int triangle, const PathPoint& from) const;
  // Those along an edge of the mesh before, from one point on it up to another that is left out: also the
  // vertices that other paths have made between the two.
  HRESULT AppendVerticesOnEdge(const PathPoint& from, const PathPoint& to, const std::pair<int, int>& edge,
                               std::vector<int>& vertices) const;
  // Moves the inserted vertices to the heights of their edges, after the ends of these have changed theirs;
  // to the middle of an edge shorter than the resolution.
  void RestoreHeights(double resolution);

 private:
  // A vertex of the mesh as it was: its number. A new one: its place in m_Points beyond these.
  using Node = int;
  static constexpr Node kNoNode = 0;
  struct Run_t {
    int start = 0, end = 0;
  };
  struct Chord {
    int triangle;
    Node from, to;
  };
  struct Segment {
    std::pair<int, int> edge;
    Node from, to;
  };
  // A triangle or a piece of it: the nodes of its border in order, and the path steps that cross it.
  struct Polygon_t {
    std::vector<Node> nodes;
    std::vector<std::pair<Node, Node>> chords;
  };

  Node GetNode(const PathPoint& point) const;
  int GetVertexOfNode(Node node) const {
    return node <= m_NbOldVertices ? node
                                   : m_Points[static_cast<std::size_t>(node - m_NbOldVertices) - 1].m_Vertex;
  }
  VRKMathPoint GetPointOfNode(Node node) const {
    return node <= m_NbOldVertices ? m_Mesh.GetVertexPosition(node)
                                   : m_Points[static_cast<std::size_t>(node - m_NbOldVertices) - 1].m_Point;
  }
  void AppendNodesInside(int from, int to, std::vector<Node>& nodes) const;
  std::vector<Node> GetNodesOnEdge(const std::pair<int, int>& edge) const;  // with its ends
  Polygon_t MakePolygonOf(int triangle) const;
  bool PutEndsInOrder(int triangle, const Polygon_t& polygon);
  static bool SplitPolygons(const Polygon_t& polygon, std::vector<Polygon_t>& pieces);
  HRESULT TriangulatePolygon(const Polygon_t& piece, std::vector<int>& triangles);
  void DumpPolygon(int triangle, const Polygon_t& polygon) const;
  HRESULT AddBarriersOnEdge(const Segment& segment, std::vector<std::pair<int, int>>& edges) const;

  VRKIPolyMesh& m_Mesh;
  const OperatorRun& m_Run;
  OperatorRun m_Messages;
  int m_NbOldVertices = 0;
  std::vector<InsertedVertex_t> m_Points;  // sorted by MakePolygon
  VRKHTable_K_D<std::pair<int, int>, Run_t> m_PointsOfEdge;
  int m_NbOldTriangles = 0;
  std::vector<int> m_OldTriangles;  // by new triangle
  std::vector<int> m_Triangles;     // with points on their sides, increasing
  std::vector<Chord> m_Chords;      // sorted by triangle in Triangulate
  std::vector<Chord> m_Exchanged;   // those of m_Chords with the end of another one
  std::vector<Segment> m_Segments;
};
