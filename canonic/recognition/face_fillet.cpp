/*
 * Finds the radius of a rounded strip and the sections across it. InitFillet clears what an
 * earlier attempt left, lets one of two recognisers fill the shared face state and, on request,
 * refines the result. The refinement keeps a group of sections with similar radii, takes the
 * median of these as the radius of the fillet and hands the group on to be chained. The mesh, its
 * operation data and the medians of its triangles must be ready beforehand.
 */
#include <cmath>

#include "VRKPolyKDTree.h"
#include "VRKPolyP2D_RecognizeFilletV_2.h"
#include "fillet_sections/radius_filter.h"
#include "fillet_sections/recognize_fillet_by_sections.h"
#include "fillet_sections/section_chain.h"
#include "kernels/folded_angle.h"
#include "kernels/median.h"
#include "recognition/border_curves.h"
#include "recognition/face_candidates.h"
#include "system/output.h"

namespace {

using Section = FaceRecognition::Section;

// Returns true for any typed form, even one that is no fillet or whose radius is refused:
// _FilletFound then stays false, as InitFillet left it.
bool RecogniseByVertexSections(FaceRecognition& state) {
  VRKPolyP2D_RecognizeFilletV_2 recogniser(state._Mesh, state._Triangles);
  recogniser.SetReturnPointSection();
  if (recogniser.Run() < 0) return false;
  VRKPolyGeometricForm form;
  recogniser.GetInfoFillet(form, state._KOTriangles);
  std::ostream& out = VRKHVMOutput::GetOut();
  for (const int t : state._KOTriangles) out << "Liste de triangle ko de mavrel : " << t << '\n';
  if (form.GetType() == VRKPolyGeometricForm::Untyped) return false;

  double radius = 0, angle = 0;
  if (form.GetFilletParameters(radius)) {
    recogniser.GetAngleFillet(angle);
    // The angle comes in radians: 6.27 makes 359.2 degrees and counts as closed, 6.26 makes 358.7
    // and does not.
    state._FilletClosed = std::abs(angle * VRKRadianToDegree - 360) < 1;
    // A closed fillet is exempt from the limit on the angle, so _FilletClosed has to be set first.
    state._FilletFound = radius < GetMaxRadius(state) && (angle < kFullyRounded || state._FilletClosed);
    if (state._FilletFound) state._FilletRadius = radius;
  }
  std::span<const Section> sections;
  recogniser.GetPtrStructureSection(sections);
  // With a largest radius of 10, a section of 18 stays and one of 21 goes. Sections of radius zero
  // must go, as FindLargestFamily measures likeness in shares of the radius.
  for (const Section& section : sections)
    if (section._Radius > 0 && section._Radius <= 2 * GetMaxRadius(state))
      state._FilletSections.push_back(section);
  return true;
}

// Leaves _FilletClosed false, so ModifyFillet does not look for a start at a border here.
bool RecogniseByCrossSections(FaceRecognition& state) {
  VRKPolyRecognizeFilletBySections recogniser(state._Mesh);
  if (state._RadiusReference1 > 0 || state._RadiusReference2 > 0)
    recogniser.SetRadiusReference(state._RadiusReference1, state._RadiusReference2);
  recogniser.SetRefTriangle(state._RefTriangle);
  if (!state._ImposedPlanePoints.empty())
    recogniser.SetImposedPlanes(state._ImposedPlanePoints, state._ImposedPlaneDistance, state._TolOnVertices);
  if (recogniser.Run() != 0) return false;
  // For a fillet that is found, the mean radius replaces the one written here. The limits below
  // must therefore be tested last.
  state._FilletFound = recogniser.GetKOTriangles(state._KOTriangles, state._FilletRadius);
  if (state._FilletFound) recogniser.GetMeanRadius(state._FilletRadius);
  // Without a radius no imposed point met a round section.
  if (state._FilletRadius <= 0 || state._FilletRadius >= GetMaxRadius(state)) state._FilletFound = false;
  const std::span<const Section> sections = recogniser.GetSections();
  // Still a success: the radius stands, but the values per triangle and the precisions are not
  // refreshed.
  if (sections.empty()) return true;
  state._FilletSections.assign(sections.begin(), sections.end());
  recogniser.GetInfosPerTriangle(state._FilletTriangleRadii, state._FilletTriangleAxes);
  recogniser.GetPrecisionFillet(state._FilletPrecisionMax, state._FilletPrecisionMean);
  return true;
}

// The most sections whose radii lie within a tenth of that of the first; none when no two do.
std::vector<Section> FindLargestFamily(const std::vector<Section>& sections) {
  const auto isAlike = [](const Section& first, const Section& other) {
    // Addresses are compared, not values, so that a repeated section counts as another one. The
    // relation is not symmetric: 10 is like 11, as 1 < 1.1, but 11 is not like 10, as 1 < 1 fails.
    return &other != &first && std::abs(other._Radius - first._Radius) < first._Radius / 10;
  };
  const Section* opener = nullptr;
  std::ptrdiff_t size = 0;  // of the family, its first section included
  for (const Section& first : sections) {
    const auto nbAlike = std::count_if(sections.begin(), sections.end(),
                                       [&](const Section& other) { return isAlike(first, other); });
    if (nbAlike <= size) continue;
    size = nbAlike + 1;
    opener = &first;
  }
  if (!opener) return {};
  std::vector<Section> family{*opener};
  for (const Section& other : sections)
    if (isAlike(*opener, other)) family.push_back(other);
  return family;
}

// A closed fillet begins where a border runs along one of its sections.
void StartAtBorder(const FaceRecognition& state, std::vector<Section>& family) {
  // Distances are squared throughout, which leaves their order unchanged. Both records run on over
  // all borders.
  double smallestDistance = VRKMathInfinite, smallestAngle = 180;
  std::size_t start = 0;
  std::vector<int> nearest;
  for (const VRKRawCollint& border : state._Borders) {
    const std::vector<VRKMathPoint> points = GetPositions(state, border);
    const auto plane = FindMeanPlane(points);
    if (!plane) continue;
    VRKPolyKDTree tree;
    tree.Build(points, 60);
    for (std::size_t i = 0; i < family.size(); ++i) {
      double distance = VRKMathInfinite;
      for (const VRKMathPoint& p : family[i]._Points) {
        tree.FindKNearestNeighbors(p, 1, nearest);
        distance = std::min(distance, p.SquareDistanceTo(points[static_cast<std::size_t>(nearest.at(0))]));
      }
      const double angle = FoldedAngle(plane->GetNormal(), family[i]._Axis);
      // A section must improve on both counts: one at squared distance 1 and 12 degrees does not
      // displace one at 4 and 10 degrees.
      if (distance >= smallestDistance || angle >= smallestAngle) continue;
      smallestDistance = distance;
      smallestAngle = angle;
      start = i;
    }
  }
  // Without a match the first section changes places with itself. The family must not be empty.
  std::swap(family.front(), family[start]);
}

// Roots are taken before averaging: squares of 9 and 16 give 3.5. An empty list would divide zero
// by zero, but ReadFace refuses a mesh without triangles.
double GetMeanSize(const std::vector<double>& squareMedians) {
  double sum = 0;
  for (const double square : squareMedians) sum += std::sqrt(square);
  return sum / static_cast<double>(squareMedians.size());
}

}  // namespace

// Without a fillet, or without two similar sections, radius and sections stay as the recogniser
// left them.
void ModifyFillet(FaceRecognition& state) {
  if (!state._FilletFound) return;
  // Repeated sections count: the right ones share their centres, those that lean have one each.
  std::vector<Section> family = FindLargestFamily(state._FilletSections);
  if (family.empty()) return;
  if (state._FilletClosed && state._Borders.size() > 1) StartAtBorder(state, family);
  state._FilletRadius = GetMedian(GetRadii(family));  // sections at the ends may lean and be larger
  state._FilletSections = std::move(family);
}

bool InitFillet(FaceRecognition& state) {
  // The recognisers rely on this reset: one appends its sections, and both can return without
  // writing the results.
  state._FilletRadius = 0;
  state._FilletFound = state._FilletClosed = false;
  state._FilletSections.clear();
  if (!(state._FilletByImposedSections ? RecogniseByCrossSections(state) : RecogniseByVertexSections(state)))
    return false;
  if (!state._FilletPostProcess) return true;
  state._MeanTriangleMedian = GetMeanSize(state._TriangleMedians);
  ModifyFillet(state);
  // The chain needs the mean size computed above and the start chosen by ModifyFillet. When it
  // fails only the sections are lost; the radius stays and the call still succeeds.
  std::unique_ptr<VRKPolyTriangleTree> tree;
  if (ComputeFilletSectionChain(state._Mesh, *state._OperData, state._MeanTriangleMedian, state._FilletClosed,
                                tree, state._FilletSections) != 0)
    state._FilletSections.clear();
  return true;
}
