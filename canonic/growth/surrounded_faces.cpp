#include "growth/surrounded_faces.h"

#include <map>
#include <set>

#include "growth/flat_regions.h"
#include "growth/triangle_shape.h"
#include "kernels/folded_angle.h"
#include "mesh/facet_geometry.h"
#include "mesh_tools/triangle_walk.h"
#include "part_surface/facets_on_form.h"

namespace {

// The flat end of a pipe has its corners on it.
bool StandsAcross(ExpansionRun& run, const CanonicForm& form, int triangle) {
  constexpr double kAcross = 45;  // degrees
  const VRKMathPoint centre = VRKFacetCentroid(run._Mesh.GetTrianglePositions(triangle));
  return FoldedAngle(GetNormalOfFace(run, triangle), GetNormal(form, centre)) >= kAcross;
}

// Of a flat end or the like. Narrow triangles may stand across a form on which they lie, but then the one
// beside their longest side does not, or, on an exact part, turns from them.
bool IsOfFaceAcross(ExpansionRun& run, const CanonicForm& form, int triangle) {
  constexpr double kSamePlane = 10;  // degrees
  if (!StandsAcross(run, form, triangle)) return false;
  const bool isExact = !run.IsOfScan() && !run.IsNoisy();
  const VRKMathVector normal = GetShape(run, triangle).normal;
  const std::array<VRKMathPoint, 3> p = run._Mesh.GetTrianglePositions(triangle);
  const std::array lengths{p[0].DistanceTo(p[1]), p[1].DistanceTo(p[2]), p[2].DistanceTo(p[0])};
  const auto longest = static_cast<int>(std::ranges::max_element(lengths) - lengths.begin());
  return std::ranges::any_of(VRKTrianglesBeside(run._Mesh, triangle, longest), [&](int next) {
    return StandsAcross(run, form, next) &&
           (!isExact || FoldedAngle(GetShape(run, next).normal, normal) < kSamePlane);
  });
}

// The coarse triangles of balls and tori lean by more than others.
bool TurnsBothWays(const CanonicForm& form) {
  return Is<SphereValues>(form) || Is<TorusValues>(form);
}

// How far a triangle faces outwards, as the form does at its corners: a cosine, negative inwards. At its
// middle the tube of a torus may be as near on one side as on the other. Where a torus runs through itself,
// its triangles are turned over beyond the axis.
double GetFacing(ExpansionRun& run, const CanonicForm& form, int triangle) {
  const VRKMathVector normal = GetNormalOfFace(run, triangle);
  const auto* torus = std::get_if<TorusValues>(&form);
  double sum = 0;
  int nbBeyondAxis = 0;  // of the corners
  for (const VRKMathPoint& p : run._Mesh.GetTrianglePositions(triangle)) {
    sum += Dot(normal, GetNormal(form, p));
    nbBeyondAxis += torus && IsBeyondAxis(*torus, p);
  }
  return (nbBeyondAxis >= 2 ? -sum : sum) / 3;
}

// The wall of a bore through a ball, or of a ring whose outside is domed, has its corners on that form, but
// faces the other way than the seed. Where it was clicked itself, it is much smaller than the rest.
class WallsOfBores {
 public:
  WallsOfBores(ExpansionRun& run, const FormRegion& patch) : m_Run(run), m_Form(patch.form) {
    if (!TurnsBothWays(m_Form)) return;
    constexpr double kMuchLarger = 4;  // times; the wall of a ring has up to three times the area of its dome
    double outwards = 0, inwards = 0;  // areas
    for (const int t : patch.triangles)
      (GetFacing(run, m_Form, t) > 0 ? outwards : inwards) += GetShape(run, t).area;
    const bool isOutside = GetFacing(run, m_Form, run._SeedTriangle) > 0 ? inwards <= kMuchLarger * outwards
                                                                         : outwards > kMuchLarger * inwards;
    m_Side = isOutside ? 1 : -1;
  }

  bool Hold(int triangle) const {
    constexpr double kLeast = 0.45;  // a cosine; 0.58 on an octahedron, 0.5 on a ring of four by four strips
    constexpr double kNarrow = 4;    // deviations; noise may turn what is narrower anywhere
    return m_Side != 0 && !StandsAcross(m_Run, m_Form, triangle) &&
           VRKFacetSmallestHeight(m_Run._Mesh.GetTrianglePositions(triangle)) > kNarrow * m_Run._Deviation &&
           m_Side * GetFacing(m_Run, m_Form, triangle) < kLeast;
  }

 private:
  ExpansionRun& m_Run;
  const CanonicForm& m_Form;
  int m_Side = 0;  // of the form on which the face lies: 1 outside, -1 inside; 0 on other forms
};

// How far the middle of a triangle whose corners lie on the form may be from it.
double GetDeflection(double size, const CanonicForm& form) {
  return size * size / (4 * GetSmallestRadius(form));
}

// Faces that a patch on a part surrounds and that lie along the form: their middle lies much deeper under it
// than those of the patch's facets beside them, and they have more triangles than a facet. Or they are flats
// whose long sides stand on it, as on a shaft. Only triangles of the patch are compared: a chamfer or the
// wall of a hole beside a flat may lean as much as it does, and a facet may go on as that of a bend.
class SurroundedFaces {
 public:
  SurroundedFaces(ExpansionRun& run, const FormRegion& patch)
      : m_Run(run), m_Form(patch.form), m_Patch(patch.triangles) {}

  bool Hold(int triangle) {
    constexpr int kMostOfFacet = 6;  // triangles
    const VRKRawCollint& flat = GetFlat(triangle);
    const auto [place, isNew] = m_IsHeld.try_emplace(&flat);
    if (isNew && flat.Size() > 1)  // a narrow triangle may lean by itself
      place->second = CutsAcross(flat) || IsSideOfBar(flat) || (flat.Size() > kMostOfFacet && IsDeep(flat));
    return place->second;
  }

 private:
  struct Side {
    VRKMathVector normal;
    double lean = 0;  // degrees
  };
  struct Strips {  // of the patch: those that may be sides of a bar, and the others
    std::vector<Side> sides;
    int nbDeep = 0, nbOthers = 0;      // those as deep as sides, even if a slot parts them; the rest
    double ofSides = 0, ofOthers = 0;  // their areas
  };

  bool IsDeep(const VRKRawCollint& flat) { return GetDepth(flat) > GetDeepestStrip(GetDepthBeside(flat)); }
  // Where a hole ends just past a line, only slivers of the flats beside it may touch this one.
  double GetDepthBeside(const VRKRawCollint& flat) {
    double beside = m_Run._CornerError;
    for (const int t : GetNeighbours(flat)) beside = std::max(beside, GetDepth(GetFlat(t)));
    return beside;
  }
  // None of the strips of a round is more than four times as wide as those beside it: this is a flat. On a
  // bar that its other sides show, one with a slot has more triangles than a strip, and some are less deep.
  bool IsSideOfBar(const VRKRawCollint& flat) {
    constexpr int kOfStrip = 2;  // triangles
    if (!IsDeep(flat)) return false;
    const bool isAllAlong = IsEvenlyDeep(flat);
    if (!isAllAlong && flat.Size() <= kOfStrip) return false;
    if (isAllAlong && GetDepth(flat) > GetDeepestStrip(GetDeepestStrip(GetDepthBeside(flat)))) return true;
    if (!m_IsTurnedBar) m_IsTurnedBar = IsTurnedBar(CountStrips());
    return *m_IsTurnedBar;
  }
  // The sides of a bar whose corners were turned round make much of it, and each corner has several strips.
  // Rounds whose strips have two widths and shafts that lost lines have few strips as deep, have them in turn
  // with others, or have some that are deeper still.
  static bool IsTurnedBar(const Strips& strips) {
    constexpr double kMuch = 1.0 / 3;  // of the area
    constexpr double kSeveral = 1.5;   // for each side; at open ends and slots a few are missing
    return strips.nbOthers > kSeveral * strips.nbDeep &&
           strips.ofSides > kMuch * (strips.ofSides + strips.ofOthers) && AreOfBar(strips.sides);
  }
  // They are all equally wide, or, where the bar is wider than high, each and the opposite one. Their long
  // edges tell, however a side is meshed round a slot.
  static bool AreOfBar(std::span<const Side> sides) {
    constexpr double kAlike = 1.05, kOpposite = -0.999;  // ratio; cosine
    const auto areAlike = [&](const Side& a, const Side& b) {
      return std::max(a.lean, b.lean) <= kAlike * std::min(a.lean, b.lean);
    };
    return std::ranges::all_of(sides, [&](const Side& a) { return areAlike(a, sides[0]); }) ||
           std::ranges::all_of(sides, [&](const Side& a) {
             return std::ranges::any_of(
                 sides, [&](const Side& b) { return Dot(a.normal, b.normal) < kOpposite && areAlike(a, b); });
           });
  }
  bool IsEvenlyDeep(const VRKRawCollint& flat) {
    return std::ranges::all_of(
        flat, [&](int t) { return !m_Patch.Contains(t) || GetDepthOfMiddle(t) > GetDepth(flat) / 2; });
  }
  Strips CountStrips() {
    Strips strips;
    std::set<const VRKRawCollint*> isMet;
    for (const int t : m_Patch) {
      const FlatRegion& flat = GetFlatRegion(m_Run, t);
      if (StandsAcross(m_Run, m_Form, t) || !isMet.insert(&flat.triangles).second) continue;
      const bool isDeep = flat.triangles.Size() > 1 && IsDeep(flat.triangles),
                 isSide = isDeep && IsEvenlyDeep(flat.triangles);
      ++(isDeep ? strips.nbDeep : strips.nbOthers);
      (isSide ? strips.ofSides : strips.ofOthers) += flat.area;
      if (isSide)
        strips.sides.push_back(
            {GetNormalOfFace(m_Run, t), GetLargest(flat.triangles, [&](int s) { return GetLean(s); })});
    }
    return strips;
  }
  double GetDepthOfMiddle(int t) const {
    return GetDistance(m_Form, VRKFacetCentroid(m_Run._Mesh.GetTrianglePositions(t)));
  }
  // Of the deepest middle of those in the patch.
  double GetDepth(const VRKRawCollint& flat) {
    const auto [place, isNew] = m_Depths.try_emplace(&flat);
    if (isNew) place->second = GetLargest(flat, [&](int t) { return GetDepthOfMiddle(t); });
    return place->second;
  }
  // It turns off the form farther than the facets beside it, which all turn alike where a form was divided
  // evenly.
  bool CutsAcross(const VRKRawCollint& flat) {
    constexpr double kLeast = 20, kFarther = 1.7;  // degrees; times
    const double lean = GetLargest(flat, [&](int t) { return GetLean(t); });
    if (lean < kLeast) return false;
    if (lean > kMostLeanOfCoarse && !TurnsBothWays(m_Form)) return true;
    const double beside = GetLargest(GetNeighbours(flat),
                                     [&](int t) { return StandsAcross(m_Run, m_Form, t) ? 0 : GetLean(t); });
    return beside > 0 && lean > kFarther * beside && AreOthersEven(flat);
  }
  // Noise turns thousands of flats as far: so all triangles are measured once, and each time those of the
  // flat are passed over.
  bool AreOthersEven(const VRKRawCollint& flat) {
    if (m_Squares.empty()) m_Squares = GetSquaresOfLeans(m_Patch.GetNumbers());
    const std::vector<double> own = GetSquaresOfLeans(flat);
    return AreEven(m_Squares.size() - own.size(), [&](std::size_t rank) {
      for (const double square : own) rank += square <= m_Squares[rank];
      return m_Squares[rank];
    });
  }
  // Of those in the patch, increasing. The depth of a strip grows with them.
  std::vector<double> GetSquaresOfLeans(const VRKRawCollint& triangles) const {
    std::vector<double> squares;
    for (const int t : triangles)
      if (m_Patch.Contains(t) && !StandsAcross(m_Run, m_Form, t)) squares.push_back(std::pow(GetLean(t), 2));
    std::ranges::sort(squares);
    return squares;
  }
  // As half of its width turns round the form.
  double GetLean(int t) const {
    return GetLargestLean(m_Form, m_Run._Mesh.GetTrianglePositions(t), GetNormalOfFace(m_Run, t));
  }
  const VRKRawCollint& GetFlat(int t) { return GetFlatRegion(m_Run, t).triangles; }
  // Of the flat, those in the patch.
  VRKRawCollint GetNeighbours(const VRKRawCollint& flat) {
    VRKRawCollint neighbours;
    for (const int t : flat)
      for (const int next : VRKTrianglesBeside(m_Run._Mesh, t))
        if (m_Patch.Contains(next) && &GetFlat(next) != &flat) neighbours.Append(next);
    return neighbours;
  }
  // Of those in the patch; 0 without any.
  template <class Measure>
  double GetLargest(const VRKRawCollint& triangles, Measure&& measure) const {
    double largest = 0;
    for (const int t : triangles)
      if (m_Patch.Contains(t)) largest = std::max(largest, measure(t));
    return largest;
  }

  ExpansionRun& m_Run;
  const CanonicForm& m_Form;
  const OrderedNumbers& m_Patch;
  std::map<const VRKRawCollint*, bool> m_IsHeld;    // by flat region
  std::map<const VRKRawCollint*, double> m_Depths;  // by flat region
  std::optional<bool> m_IsTurnedBar;                // empty until it is asked for
  std::vector<double> m_Squares;  // of the leans of its triangles; empty until they are asked for
};

// What does not stand across the form, nor belongs to another face in a hole.
template <class IsForeign>
OrderedNumbers LeaveOut(ExpansionRun& run, const FormRegion& region, IsForeign&& isForeign) {
  OrderedNumbers own;
  for (const int t : region.triangles)
    if (!IsOfFaceAcross(run, region.form, t) && !isForeign(t)) own.Add(t);
  return own;
}

}  // namespace

OrderedNumbers LeaveOutSurroundedFaces(ExpansionRun& run, const FormRegion& region) {
  const WallsOfBores walls(run, region);
  SurroundedFaces faces(run, region);
  return LeaveOut(run, region, [&](int t) { return walls.Hold(t) || faces.Hold(t); });
}

OrderedNumbers LeaveOutFarFaces(ExpansionRun& run, const FormRegion& region) {
  constexpr double kFarOff = 5;  // tolerances
  return LeaveOut(run, region, [&](int t) {
    const double distance = GetDistance(region.form, VRKFacetCentroid(run._Mesh.GetTrianglePositions(t)));
    return t != run._SeedTriangle &&
           distance >= kFarOff * run._DigitTol + GetDeflection(GetShape(run, t).size, region.form);
  });
}
