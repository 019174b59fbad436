#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>

#include "VRKPolyPolylineMeshInserterOperator.h"
#include "blocks/flat_triangle.h"
#include "blocks/operator_run.h"
#include "flows_paths/triangles_by_pixel.h"
#include "system/hash_table.h"

// Until all new triangles are known, the terrain only loses what would be in the way. A failure gives that
// back.
class VRKPolyPolylineMeshInserterOperatorImpl final : public VRKPolyPolylineMeshInserterOperator {
 public:
  VRKPolyPolylineMeshInserterOperatorImpl(VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
      : m_Mesh(mesh), m_Tolerance(tolerance) {}

  HRESULT Run(const std::vector<VRKMathPoint2D>& polyline, std::vector<int>& vertices) override;
  HRESULT Insert(const std::vector<VRKMathPoint2D>& polyline);  // the same without listing all vertices
  // After a run: those on the polyline, in the order in which it passes them, by the stretches in which it
  // lies on the terrain.
  const std::vector<std::vector<int>>& GetVerticesOnPolyline() const { return m_VerticesOnPolyline; }

 private:
  HRESULT TryToInsert(const std::vector<VRKMathPoint2D>& polyline, TrianglesByPixel pixels);
  bool HasExtraTriangles(const std::vector<VRKMathPoint2D>& polyline, TrianglesByPixel& pixels) const;

  // Nearer to a corner or a side than this share of the triangle counts as on it.
  static constexpr double kBarycentricEpsilon = 3e-5;

  // Where a point lies: on a vertex (first), on an edge (first < second), or in a triangle (first).
  struct PointLocation_t {
    enum Kind_t { OnVertex, OnEdge, InTriangle } kind;
    int first, second = -1;
    double weight = 0;  // of the first end of an edge
  };
  // Where the line is to go next. A point off the terrain has no node (−1).
  struct Target_t {
    VRKMathPoint2D position;
    int node;
  };
  // A corner of the new triangles.
  struct Node_t {
    VRKMathPoint position;
    PointLocation_t location;
    int vertex = 0;  // 0 until it is made
  };
  // A part of the polyline between two nodes: in one triangle, or along an edge (triangle 0). Each stretch on
  // the terrain begins with one without length, so that a point by itself is part of the line too.
  struct PolylinePiece_t {
    int from, to;
    int triangle;
    std::vector<int> between{};  // nodes that it passes
  };
  struct DividedTriangle_t {
    std::vector<int> inner;   // nodes, not those on its border
    std::vector<int> pieces;  // places in m_Pieces
    std::vector<std::array<int, 3>> parts;
  };

  // Finding points on the terrain.
  int LocatePoint(const VRKMathPoint2D& p, const TrianglesByPixel& pixels);
  std::optional<std::array<double, 3>> GetWeights(const VRKMathPoint2D& p, int triangle) const;
  std::optional<Node_t> ClassifyPointInTriangle(const VRKMathPoint2D& p, int triangle) const;
  static VRKMathPoint GetPointBetween(const VRKMathPoint& a, const VRKMathPoint& b, double t);
  int GetNodeAt(const VRKMathPoint2D& p, int triangle);
  int GetNodeOnVertex(int vertex);
  int GetNodeOnEdge(int a, int b, double weight);  // of a
  int GetNodeInTriangle(int triangle, const VRKMathPoint& position);
  int AddNode(const VRKMathPoint& position, const PointLocation_t& location);

  // The walk.
  HRESULT FollowSegment(const VRKMathPoint2D& start, const Target_t& target, TrianglesByPixel& pixels);
  HRESULT ReportDeadEnd() const;
  // Seen from above, but for the last digits.
  bool AreOnePlace(const VRKMathPoint2D& p, const VRKMathPoint2D& q) const {
    return (p - q).Norm() <= m_Rounding;
  }
  bool ClimbWall(const std::function<bool(int node)>& willDo);
  void GoTo(int node);
  void StartAt(int node);
  int FindInOtherPiece(int node, const Target_t& target, std::set<int>& left, const TrianglesByPixel& pixels);
  bool Covers(int triangle, const VRKMathPoint2D& p) const;
  bool LeadsOn(int triangle, const VRKMathPoint2D& a, const VRKMathPoint2D& b) const;
  int EnterTerrain(const VRKMathPoint2D& start, const Target_t& target, int left, double& entered,
                   TrianglesByPixel& pixels);
  bool IsOnBorder(const PointLocation_t& location) const;
  bool IsOnWall(const PointLocation_t& location) const;
  std::vector<int> GetTrianglesAt(const PointLocation_t& location) const;
  bool IsAlongEdge(const PointLocation_t& a, const PointLocation_t& b) const;
  std::optional<int> GetPieceTriangle(int from, int to) const;
  int FindNext(int from, const Target_t& target);
  int FindVertexAhead(int from, const VRKMathPoint2D& b) const;
  int FindCrossing(int from, const VRKMathPoint2D& b);
  void AddPiece(int from, int to, int triangle);

  // Dividing triangles.
  HRESULT ProceedTriangles();
  HRESULT ProceedTriangle(int triangle, DividedTriangle_t& divided);
  std::vector<int> GetBorder(int triangle);
  void FindNodesOnEdge(PolylinePiece_t& piece) const;
  void FindNodesBetween(PolylinePiece_t& piece, const std::array<std::vector<int>, 2>& nodesByAxis,
                        const TriangleView& view) const;
  VRKMathVector2D GetPlace(int node, const TriangleView& view) const {
    return view.Project(m_Nodes[node].position - VRKMathPoint{});
  }
  void ReplaceTriangles();

  VRKIPolyMesh& m_Mesh;
  const VRKTolerance m_Tolerance;
  const OperatorRun m_Run{"VRKPolyPolylineMeshInserterOperatorImpl"};

  bool m_IsClockwise = false;  // seen from above: the triangles of the terrain
  double m_Rounding = 0;       // how far two places may differ in plan that are one
  std::vector<Node_t> m_Nodes;
  VRKMapOfIntToInt m_VertexNodes;                                    // by vertex: node + 1
  std::map<std::pair<int, int>, std::map<double, int>> m_EdgeNodes;  // by weight of the lower vertex
  VRKHTable_K_D<std::array<std::int64_t, 3>, int> m_InnerNodes;      // by triangle and place in it: node + 1
  int m_Current = -1;  // node that the walk has reached; −1 off the terrain
  std::vector<PolylinePiece_t> m_Pieces;
  std::map<int, DividedTriangle_t> m_Divided;
  std::vector<std::vector<int>> m_VerticesOnPolyline;
};
