#pragma once

#include "VRKPolyCanonicTolerances.h"
#include "kernels/canonic_oper_data.h"

// One circle fitted to an ordered chain of vertices that grows at one end. The axis can be imposed: then only
// distances from the cylinder round it count.
class VRKPolyCircleChain {
 public:
  explicit VRKPolyCircleChain(const VRKPolyCanonicOperData* accessor) : _Accessor(accessor) {}  // borrowed
  VRKPolyCircleChain(const VRKPolyCircleChain&) = default;
  VRKPolyCircleChain& operator=(const VRKPolyCircleChain& other);  // keeps its own accessor
  virtual ~VRKPolyCircleChain() = default;

  int SetOrientation(int orientation);  // 0 grows at the end, 1 at the front, any other refuses to grow
  // E_FAIL when the vertex stands at the other end already, which would close the chain.
  HRESULT AddVertex(int vertex);
  void RemoveVertex(int vertex) { _Chain.Remove({vertex}); }
  int GetLastVertex() const;  // at the growing end; −1 without one

  // Infinite without an accessor.
  double DistanceToVertex(int vertex) const;
  double GetFarthestVertex() const;  // its distance; 0 for an empty chain
  double DistanceToEdgeMiddle(int first, int second) const;
  double RadialDistanceToEdgeMiddle(int first, int second) const;

  HRESULT SetCentreToCentroid();
  // Test the status before the flag: a chain of fewer than three vertices gives E_FAIL and ok. The flag says
  // that the edge middles lie within Sag of the circle and, without an imposed axis, the vertices within
  // Exact.
  HRESULT Fit(const VRKPolyCanonicTolerances& tolerances, bool& ok);
  // The same for a chain whose axis is free, by all vertices instead of three: better where the mesh has
  // noise and on a whole ring, whose ends lie side by side. The circle stays when there is none within the
  // tolerances.
  bool FitAllVertices(const VRKPolyCanonicTolerances& tolerances);

  double _Radius = 0;
  VRKMathPoint _Centre;
  VRKMathVector _Axis;     // unit normal of the circle's plane; given by the user when it is imposed
  bool _AxisOnly = false;  // the axis is imposed
  bool _Fitted = false;    // a fit has found a circle
  VRKRawCollint _Chain;
  // Of the last fit without an imposed axis: its three vertices, and numbers of which the third is the weight
  // of the last of them in the centre.
  VRKRawCollint _FitVertices;
  std::array<double, 3> _FitCoefficients{};

 private:
  VRKMathPoint GetPosition(int vertex) const;
  VRKMathPoint GetEdgeMiddle(int first, int second) const;
  double RadialDistance(const VRKMathPoint& p) const;
  double FullDistance(const VRKMathPoint& p) const;
  template <class Distance>
  bool AreEdgeMiddlesWithin(double tolerance, Distance&& distance) const;
  HRESULT FitThroughThreeVertices(const VRKPolyCanonicTolerances& tolerances, bool& ok);
  HRESULT FitAroundAxis(const VRKPolyCanonicTolerances& tolerances, bool& ok);

  int _Orientation = 0;
  const VRKPolyCanonicOperData* _Accessor;
};
