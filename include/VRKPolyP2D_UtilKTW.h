#pragma once

#include <array>
#include <span>
#include <vector>

#include "../host/mesh/mesh.h"

// One side of a section or of a border, on its way from a first to a second point.
struct StructBarresOfFreeEdges {
  int first = 0, second = 0;  // point numbers from 1
  int position = -1;          // any number; it comes back with the contour
  bool isVisited = false;
};

// Services for patches cut out of a mesh: copy, area, flatness, refinement, and chaining of bars into
// contours. The mesh is borrowed and may be null for the chaining alone.
//
//   VRKPolyPtr<VRKIPolyMesh> patch, finer;
//   if (VRKPolyP2D_UtilKTW(&mesh).ExtractPolyMesh(triangles, patch) == 0 &&
//       VRKPolyP2D_UtilKTW(patch.get()).LOD_PolyMesh(1, finer, true) == 0) …
//
// Failures answer E_FAIL, unless said otherwise, and leave a code in GetError: 1000002 no mesh, 153624 a bar
// without its reverse.
class VRK_EXPORT VRKPolyP2D_UtilKTW {
 public:
  explicit VRKPolyP2D_UtilKTW(const VRKIPolyMesh* iMesh) : _Mesh(iMesh) {}
  int GetError() const { return _Error; }

  // Triangles and vertices of the new mesh are numbered in the order of the list; bad numbers are passed
  // over. Neighbouring triangles are turned alike.
  HRESULT ExtractPolyMesh(std::span<const int> iTriangles, VRKPolyPtr<VRKIPolyMesh>& oMesh);
  HRESULT ComputeArea(double& oArea);
  // Largest distance between the middle of an edge and the middle of the curve that fits the normals at its
  // ends. Answers 0 or the error code.
  int ChordalErrorEstimate(double& oError);
  // Vertex v stands at v − 1. The second form adds the vertex normals.
  HRESULT GetTriangles(std::vector<VRKMathPoint>& oPositions, std::vector<std::array<int, 3>>& oTriangles);
  HRESULT GetTriangles(std::vector<VRKMathPoint>& oPositions, std::vector<VRKMathVector>& oNormals,
                       std::vector<std::array<int, 3>>& oTriangles);

  // Parts every triangle into four, iLevels times: triangle t becomes 4(t − 1) + 1 to 4t, the middle one
  // last. New vertices lie in the middle of an edge or, curved, on the surface that the vertex normals
  // suggest. Vertices at one place become one, with a message.
  //
  // Answers 0 or an error code: 1000002, or 12348 for a mesh of fewer than two triangles; the new mesh is
  // empty then. Without a level there is no new mesh.
  int LOD_PolyMesh(int iLevels, VRKPolyPtr<VRKIPolyMesh>& oMesh, bool iCurved);

  // By first point, then by second: −1, 0 or 1.
  static int CompareBarresOfFreeEdges(const StructBarresOfFreeEdges& a, const StructBarresOfFreeEdges& b);
  // Chains bars, of which each is given in both directions, into contours: open ones first, each from the end
  // with the lower number. A contour's points are followed by −1; the positions of its bars by 0 and −1. A
  // closed one ends with its first point. Sorts the bars.
  HRESULT ComputeContourOnBarres(std::span<StructBarresOfFreeEdges> ioBars, VRKRawCollint& oVertices,
                                 VRKRawCollint& oPositions);
  // Place, from 0, of the first of the sorted bars that begin at a point, and their number; −1 and 0 without
  // one.
  static int FindPositionBarre(int iVertex, std::span<const StructBarresOfFreeEdges> iBars, int& oCount);

 private:
  HRESULT Fail(int error) {
    _Error = error;
    return E_FAIL;
  }

  const VRKIPolyMesh* _Mesh;
  int _Error = 0;
};
