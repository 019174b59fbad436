#pragma once

#include <map>
#include <optional>

#include "VRKPolyPolylineMeshInserterOperator.h"
#include "blocks/operator_run.h"
#include "flows_paths/triangles_by_pixel.h"
#include "system/hash_table.h"

// The terrain is only read until all new triangles are known; so a failure leaves it as it was.
class VRKPolyPolylineMeshInserterOperatorImpl final : public VRKPolyPolylineMeshInserterOperator {
 public:
  VRKPolyPolylineMeshInserterOperatorImpl(VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
      : m_Mesh(mesh), m_Tolerance(tolerance) {}

  HRESULT Run(const std::vector<VRKMathPoint2D>& polyline, std::vector<int>& vertices) override;
  HRESULT Insert(const std::vector<VRKMathPoint2D>& polyline);  // the same without listing all vertices
  // After a run: those on the polyline, in the order in which it passes them.
  const std::vector<int>& GetVerticesOnPolyline() const { return m_VerticesOnPolyline; }

 private:
  // Where a point lies: on a vertex (first), on an edge (first < second), or in a triangle (first).
  struct PointLocation_t {
    enum Kind_t { OnVertex, OnEdge, InTriangle } kind;
    int first, second = -1;
  };
  // A corner of the new triangles.
  struct Node_t {
    VRKMathPoint position;
    PointLocation_t location;
    int vertex = 0;  // 0 until it is made
  };
  // A stretch of the polyline between two nodes: in one triangle, or along an edge (triangle 0).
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
  int ClassifyPointInTriangle(const VRKMathPoint2D& p, int triangle);
  int GetNodeOnVertex(int vertex);
  int GetNodeOnEdge(int a, int b, double weight);  // of a
  int GetNodeInTriangle(int triangle, const VRKMathPoint& position);
  int AddNode(const VRKMathPoint& position, const PointLocation_t& location);

  // The walk.
  HRESULT WalkTo(int target);
  std::vector<int> GetTrianglesAt(const PointLocation_t& location) const;
  bool IsAlongEdge(const PointLocation_t& a, const PointLocation_t& b) const;
  std::optional<int> GetPieceTriangle(int from, int to) const;
  int FindOutsidePoint(int from, int target);
  void AddPiece(int from, int to, int triangle);

  // Dividing triangles.
  HRESULT ProceedTriangles();
  HRESULT ProceedTriangle(int triangle, DividedTriangle_t& divided);
  std::vector<int> GetBorder(int triangle);
  std::vector<int> GetNodesOnEdge(const PolylinePiece_t& piece) const;
  void SortByX(std::vector<int>& nodes) const;
  void FindNodesBetween(PolylinePiece_t& piece, const std::vector<int>& nodesByX) const;
  void ReplaceTriangles();

  VRKIPolyMesh& m_Mesh;
  const VRKTolerance m_Tolerance;
  const OperatorRun m_Run{"VRKPolyPolylineMeshInserterOperatorImpl"};

  std::vector<Node_t> m_Nodes;
  VRKMapOfIntToInt m_VertexNodes;                                    // by vertex: node + 1
  std::map<std::pair<int, int>, std::map<double, int>> m_EdgeNodes;  // by weight of the lower vertex
  VRKHTable_K_D<std::array<double, 2>, int> m_InnerNodes;            // by position: node + 1
  int m_Current = -1;                                                // node that the walk has reached
  std::vector<PolylinePiece_t> m_Pieces;
  std::map<int, DividedTriangle_t> m_Divided;
  std::vector<int> m_VerticesOnPolyline;
};
