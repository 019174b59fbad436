#pragma once

#include <memory>
#include <span>

#include "../host/math/sparse.h"
#include "../host/mesh/mesh.h"

// Deforms a mesh in place: some vertices, the handles, are displaced as told, and all others follow smoothly.
//
//   auto edit = VRKCreateLaplacianEditOper(mesh.get());
//   for (int v : foot) edit->SetHandle(v, {0, 0, 0});
//   edit->SetHandle(tip, {0, 0, 5});
//   if (edit->Run() != S_OK) …                      // no vertex has moved
//
// The displacements u minimise |A u|², A being the Laplacian L with weights 1 / (distance + 0.001), plus a
// share of L²: lengths are millimetres, in metres near and far neighbours weigh almost alike. The first run
// factorises a system of the size of the mesh (1 to 2 s for 100,000 vertices) and fixes which vertices are
// handles; further runs with other displacements take a tenth of that. Every run moves the mesh as it was
// before the first one, not the result of the last. Parts without a handle stay where they are. One thread
// at a time.
class VRK_EXPORT VRKPolyLaplacianEditOper {
 public:
  virtual ~VRKPolyLaplacianEditOper() = default;

  // 0; E_FAIL for an unknown vertex; 1 for a new handle after the first run. Setting a handle again replaces
  // its displacement.
  virtual HRESULT SetHandle(int iVertex, const VRKMathVector& iDisplacement) = 0;
  // Share of L², 0.01 when not set; read at the first run. 0 or less leaves it out.
  virtual void SetBiLaplacianWeight(double iWeight) = 0;
  virtual int GetNbHandles() const = 0;
  virtual HRESULT Run() = 0;

  // The vertex, then those of its direct neighbours that lie within the radius of the centre.
  virtual HRESULT GetNeighborsInSphere(const VRKMathPoint& iCenter, int iVertex, double iRadius,
                                       VRKRawCollint& oVertices) const = 0;
  // The closest point of the mesh and the vertex that weighs most there. 0, or 666 when there is no triangle.
  virtual int ProjectOnMesh(const VRKMathPoint& iPoint, VRKMathPoint& oProjected, int& oNearestVertex) = 0;

  // L and the order of its rows: the free vertices, then the fixed ones, both by increasing number. Its
  // entries are these weights divided by their sum along the row; every row adds up to 0.
  static HRESULT ComputeLaplacian(const VRKIPolyMesh* iMesh, std::span<const int> iFixed,
                                  VRKMathSparseMxNMatrix& oMatrix, VRKRawCollint& oVertices);
  static int GetVertices(const VRKIPolyMesh* iMesh, VRKRawCollint& oVertices);  // 0, or 666 without a mesh
  // Reports a missing object on the output stream and gives the code back.
  static int ReturnErrorNullPointer(int iCode, const char* iFile, int iLine);

 protected:
  VRKPolyLaplacianEditOper() = default;
  VRKPolyLaplacianEditOper(const VRKPolyLaplacianEditOper&) = default;
  VRKPolyLaplacianEditOper& operator=(const VRKPolyLaplacianEditOper&) = default;
};

// The mesh outlives the operator.
VRK_EXPORT std::unique_ptr<VRKPolyLaplacianEditOper> VRKCreateLaplacianEditOper(VRKIPolyMesh* iMesh);
