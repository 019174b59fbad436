#pragma once

#include "SectionOnVertex.h"
#include "kernels/canonic_form.h"
#include "patches/contour.h"
#include "patches/patch_manager.h"
#include "recognition/circle_chain.h"

// The patches of a segmentation: sets of triangles, each with the form that it has been given so far. Steps
// read and write the form directly. A patch is made by VRKPolySegmentManager; its form keeps its kind, and a
// patch of another kind replaces it.
class VRKPolyGeometric2DPatch : public VRKPolyElementsPatch {
 public:
  enum Kind {
    Plane = 1,  // seed: triangles with one normal
    RawBand = 4,
    Fillet = 6,
    Cone = 7,
    Cylinder = 8,
    Torus = 9,
    Sphere = 10,
    FreeSurf = 11,
    Planar = 12  // zone that is flat within tolerance
  };

  int GetPatchType() const { return m_Kind; }
  bool IsPlane() const { return m_Kind == Plane; }
  bool IsFillet() const { return m_Kind == Fillet; }
  bool IsCone() const { return m_Kind == Cone; }
  bool IsCylinder() const { return m_Kind == Cylinder; }
  bool IsTorus() const { return m_Kind == Torus; }
  bool IsSphere() const { return m_Kind == Sphere; }
  bool IsFreeSurf() const { return m_Kind == FreeSurf; }
  bool IsPlanar() const { return m_Kind == Planar; }
  bool IsFlat() const { return IsPlane() || IsPlanar(); }
  bool IsCurved() const { return m_Kind >= Cone && m_Kind <= Sphere; }
  bool IsBand() const { return m_Kind >= RawBand && m_Kind <= Sphere; }  // a VRKPolyBandPatch

  CanonicForm _Form;  // nothing for raw bands, fillets and free surfaces

  // The border, as of the last UpdatePatchTopologyBqv.
  VRKPolyContour& GetContour() { return m_Contour; }
  const VRKPolyContour& GetContour() const { return m_Contour; }

 protected:
  explicit VRKPolyGeometric2DPatch(Kind kind) : m_Kind(kind) {}

 private:
  Kind m_Kind;
  VRKPolyContour m_Contour;
};

class VRKPolyPlanePatch final : public VRKPolyGeometric2DPatch {
 public:
  static constexpr Kind kKind = Plane;
  VRKPolyPlanePatch() : VRKPolyGeometric2DPatch(kKind) { _Form = PlaneValues(); }

  VRKRawCollint _BoundaryVertices;  // corners of its convex outline; 3 or 4 make it a cell of a band
  double _Area = 0;
};

class VRKPolyPlanarPatch final : public VRKPolyGeometric2DPatch {
 public:
  static constexpr Kind kKind = Planar;
  VRKPolyPlanarPatch() : VRKPolyGeometric2DPatch(kKind) { _Form = PlaneValues(); }

  double _Area = 0;
  int _SeedId = 0;  // the seed plane, or the first triangle, that it grew from
};

// A strip between two circles, and every form that grows out of such strips: by itself a cone, cylinder,
// torus or sphere. Circles are there once CreateCircles has made them.
class VRKPolyBandPatch : public VRKPolyGeometric2DPatch {
 public:
  explicit VRKPolyBandPatch(const CanonicForm& form);  // a curved one

  VRKPolyCircleChain* GetFirstCircle() { return m_FirstCircle.get(); }  // null before CreateCircles
  VRKPolyCircleChain* GetSecondCircle() { return m_SecondCircle.get(); }
  const VRKPolyCircleChain* GetFirstCircle() const { return m_FirstCircle.get(); }
  const VRKPolyCircleChain* GetSecondCircle() const { return m_SecondCircle.get(); }
  HRESULT CreateCircles(const VRKPolyCanonicOperData& data);  // E_FAIL when there are some
  HRESULT SetFirstCircle(const VRKPolyCircleChain& circle);   // copies; E_FAIL before CreateCircles
  HRESULT SetSecondCircle(const VRKPolyCircleChain& circle);
  HRESULT SwapCircles();
  HRESULT OrientCircles();  // both axes then point from the second circle to the first

  VRKRawCollint _AbsorbedIds;                      // seed planes that were merged into it
  int _SeedId = -1;                                // seed plane from which the band started
  std::vector<VRKPolyCircleChain> _CircleRecords;  // all circles that made the form
  double _BandTolerance = 0;  // of a cylinder: largest distance of its circles' edge middles; 0 = not known

 protected:
  explicit VRKPolyBandPatch(Kind kind) : VRKPolyGeometric2DPatch(kind) {}

 private:
  std::unique_ptr<VRKPolyCircleChain> m_FirstCircle, m_SecondCircle;
};

// A strip of seed planes that has no form yet.
class VRKPolyStrategyBandPatch final : public VRKPolyBandPatch {
 public:
  static constexpr Kind kKind = RawBand;
  VRKPolyStrategyBandPatch() : VRKPolyBandPatch(kKind) {}

  bool _IsRevolution = false;  // its circles were fitted round one axis
};

class VRKPolyFilletPatch final : public VRKPolyBandPatch {
 public:
  static constexpr Kind kKind = Fillet;
  VRKPolyFilletPatch() : VRKPolyBandPatch(kKind) {}
  void SetSections(bool closed, std::vector<SectionOnVertex> sections);  // none: keeps the former ones

  double _Radius = 0;
  bool _Closed = false;
  std::vector<SectionOnVertex> _Sections;
};

// What no form explains. It remembers cylinders and cones that were given up into it, so that a later step
// can try them again.
class VRKPolyFreeSurfPatch final : public VRKPolyGeometric2DPatch {
 public:
  static constexpr Kind kKind = FreeSurf;
  VRKPolyFreeSurfPatch() : VRKPolyGeometric2DPatch(kKind) {}

  struct SubZone {
    CanonicForm form;
    VRKRawCollint facets;
  };
  std::vector<SubZone> _SubZones;
};

// The patch as one of its kind, or of VRKPolyBandPatch as any kind between two circles; null for other kinds.
//
//   if (const auto* fillet = As<VRKPolyFilletPatch>(patch)) …
template <class Patch, class AnyPatch>
auto As(AnyPatch& patch) {
  using Result = std::conditional_t<std::is_const_v<AnyPatch>, const Patch, Patch>;
  bool isOfKind = false;
  if constexpr (std::is_same_v<Patch, VRKPolyBandPatch>)
    isOfKind = patch.IsBand();
  else
    isOfKind = patch.GetPatchType() == Patch::kKind;
  return isOfKind ? static_cast<Result*>(&patch) : nullptr;
}
