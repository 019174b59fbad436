#pragma once

#include "math/inertial_frame.h"
#include "patch_growing/finder_with_init.h"

// Grows a plane over the triangles whose normals agree with its own to the Align tolerance. Where coordinates
// are rounded or noisy, small triangles lie askew: there the corners count. The noise is their standard
// deviation.
class VRKPolyPlaneFinderWithInit final : public VRKPolyFinderWithInit {
 public:
  VRKPolyPlaneFinderWithInit(const VRKPolyCanonicTolerances& tolerances, VRKPolySegmentManager& segments,
                             double noise = 0);

  HRESULT FindPatch(int seed, int& patch);
  HRESULT GetPlane(VRKMathPoint& centre, VRKMathVector& normal) const;  // of the last patch

 private:
  HRESULT InitPatch(int seed, VRKRawCollint& facets) override;
  HRESULT ComputeCharacteristics(const VRKRawCollint& facets) override;
  bool IsFacetMatching(int facet, double tolerance) const override;
  HRESULT CompletePatch(VRKRawCollint& facets) override;

  VRKMathVector GetLongestSide(int facet) const;
  double GetHeight(int facet) const;         // above its longest side
  double GetTilt(int facet) const;           // by which rounding may turn it, in degrees
  bool HasNormal(int facet) const;           // else it is so narrow that its normal says nothing
  double GetLean(int facet) const;           // from the plane, in degrees
  double GetMostError() const;               // of a corner of the face
  double GetUncertainty(double size) const;  // of the normal of what is so large, in degrees
  double GetMostHeight(const VRKMathPoint& p) const;

  const double m_Rounding;       // of corners that stand in one plane
  const double m_Deviation;      // of corners from their planes; 0 on most meshes
  InertialFrame m_Corners = {};  // of those to which the plane was fitted
  double m_NbCorners = 0;
  VRKMathPoint m_Centre;
  VRKMathVector m_Normal;
};
