#include <map>

#include "kernels/folded_angle.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"
#include "patch_growing/expansion_run.h"

namespace {

// The flat end of a pipe has its corners on it.
bool StandsAcross(ExpansionRun& run, const CanonicForm& form, int triangle) {
  constexpr double kAcross = 45;  // degrees
  const VRKMathPoint centre = VRKFacetCentroid(run._Mesh.GetTrianglePositions(triangle));
  return FoldedAngle(GetNormalOfFace(run, triangle), GetNormal(form, centre)) >= kAcross;
}

// Of a flat end or the like. Narrow triangles may stand across a form on which they lie, but then the one
// beside their longest side does not.
bool IsOfFaceAcross(ExpansionRun& run, const CanonicForm& form, int triangle) {
  if (!StandsAcross(run, form, triangle)) return false;
  const std::array<VRKMathPoint, 3> p = run._Mesh.GetTrianglePositions(triangle);
  const std::array lengths{p[0].DistanceTo(p[1]), p[1].DistanceTo(p[2]), p[2].DistanceTo(p[0])};
  const auto longest = static_cast<int>(std::ranges::max_element(lengths) - lengths.begin());
  return std::ranges::any_of(VRKTrianglesBeside(run._Mesh, triangle, longest),
                             [&](int next) { return StandsAcross(run, form, next); });
}

// How far the middle of a triangle whose corners lie on the form may be from it.
double GetDeflection(double size, const CanonicForm& form) {
  return size * size / (4 * GetSmallestRadius(form));
}

// Faces that a patch on a part surrounds and that lie along the form: their middle lies much deeper under it
// than those of the facets beside them, and they have more triangles than a facet.
class SurroundedFaces {
 public:
  SurroundedFaces(ExpansionRun& run, const CanonicForm& form) : m_Run(run), m_Form(form) {}

  bool Hold(int triangle) {
    constexpr int kMostOfFacet = 6;  // triangles
    const VRKRawCollint& flat = GetFlatRegion(m_Run, triangle).triangles;
    if (flat.Size() <= kMostOfFacet) return false;
    const auto [place, isNew] = m_IsDeep.try_emplace(&flat);
    if (isNew) place->second = IsDeep(flat);
    return place->second;
  }

 private:
  bool IsDeep(const VRKRawCollint& flat) const {
    constexpr double kMuchDeeper = 4;  // times
    const VRKNumberSet own(flat);
    double depth = 0, beside = m_Run._CornerError;
    for (const int t : flat) {
      depth = std::max(depth, GetDepth(t));
      for (const int next : VRKTrianglesBeside(m_Run._Mesh, t))
        if (!own.Contains(next)) beside = std::max(beside, GetDepth(next));
    }
    return depth > kMuchDeeper * beside;
  }
  double GetDepth(int triangle) const {
    return GetDistance(m_Form, VRKFacetCentroid(m_Run._Mesh.GetTrianglePositions(triangle)));
  }

  ExpansionRun& m_Run;
  const CanonicForm& m_Form;
  std::map<const VRKRawCollint*, bool> m_IsDeep;  // by flat region
};

// On a scan they lie far off.
bool IsFarFromScannedForm(ExpansionRun& run, const CanonicForm& form, int triangle) {
  constexpr double kFarOff = 5;  // tolerances
  return GetDistance(form, VRKFacetCentroid(run._Mesh.GetTrianglePositions(triangle))) >=
         kFarOff * run._DigitTol + GetDeflection(GetShape(run, triangle).size, form);
}

}  // namespace

VRKRawCollint LeaveOutSurroundedFaces(ExpansionRun& run, const FormRegion& region) {
  SurroundedFaces faces(run, region.form);
  VRKRawCollint own;
  for (const int t : region.triangles) {
    if (IsOfFaceAcross(run, region.form, t)) continue;
    if (t == run._SeedTriangle ||
        !(run.IsOfScan() ? IsFarFromScannedForm(run, region.form, t) : faces.Hold(t)))
      own.Append(t);
  }
  return own;
}
