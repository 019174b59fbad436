/*
 * Sums up a segmentation: PrintResults goes through the non-empty patches, sorts them by form into
 * the slots of kKinds, and appends totals, counts and sizes to the report before it prints the
 * counts. The slot number links the table, the counts and the report. Free surfaces get a second
 * pass, which tells what share of them is small. A further call adds to the lists of the report
 * and replaces nothing.
 */
#include "segmentation/run_report.h"

#include "segments/patch_topology.h"
#include "system/output.h"

namespace {

using Form = VRKPolyGeometricForm;

// In the order of the report.
struct Kind {
  int type;
  const char* name;
};
// Rows keep their places: PrintResults reads the free surfaces as counts[7], and the row without a
// name holds slot 6 in the report, though it is left out of the print.
constexpr Kind kKinds[] = {{Form::Plane, "Plans              "},
                           {Form::Cylinder, "Cylindres          "},
                           {Form::Cone, "Cones              "},
                           {Form::Sphere, "Spheres            "},
                           {Form::Torus, "Tores              "},
                           {Form::Fillet, "Fillets            "},
                           {-1, nullptr},  // never counted
                           {Form::FreeSurface, "FreeSurfs          "},
                           {Form::Untyped, "NoForms            "}};
constexpr std::size_t kNbKinds = std::size(kKinds);

// Counts, other than GetTrueForm, tori whose tube is lost in the ring as spheres as well.
int GetCountedType(const Form& form) {
  VRKMathPoint centre;
  VRKMathVector axis;
  double minor = 0, major = 0;
  const bool isTorus = form.GetTorusParameters(centre, axis, minor, major);
  // Radii of 0.5 and 100 give a sphere, 1 and 100 still a torus. Other forms keep their own type.
  return isTorus && std::min(minor, major) < std::max(minor, major) / 100 ? Form::Sphere : form.GetType();
}

// Shares of the free surfaces that are small by area and by number of triangles, percent.
std::array<double, 2> GetSmallFreeSurfaces(const SegmentationRun& run, double areaLimit, int facetLimit,
                                           int nbFreeSurfaces) {
  // Zero free surfaces must leave here, as the shares are divided by their number.
  if (!run._MergeSteps || nbFreeSurfaces == 0) return {0, 0};
  int nbByArea = 0, nbByFacets = 0;
  for (int id = 1; id <= run.segments.GetNbPatchs(); ++id) {
    const auto* patch = run.segments.GetPatchAs<VRKPolyFreeSurfPatch>(id);
    if (!patch || patch->GetNbElements() == 0) continue;
    nbByArea += EstimateAreaOfPatch(run, *patch) <= areaLimit;
    nbByFacets += patch->GetNbElements() <= facetLimit;
  }
  return {100.0 * nbByArea / nbFreeSurfaces, 100.0 * nbByFacets / nbFreeSurfaces};
}

}  // namespace

void PrintResults(SegmentationRun& run, double seedingSeconds) {
  int nbZones = 0, nbFacets = 0;
  std::array<int, kNbKinds> counts{}, sizes{};
  // The layer is tested in the loop condition, so without one the counts and sizes still get their
  // entries, all 0.
  for (int id = 1; run.layer && id <= run.segments.GetNbPatchs(); ++id) {
    const VRKPolyGeometric2DPatch* patch = run.segments.GetPatch(id);
    if (!patch || patch->GetNbElements() == 0) continue;
    ++nbZones;
    nbFacets += patch->GetNbElements();
    const int type = GetCountedType(run.layer->GetGeometricForm(id));
    for (std::size_t k = 0; k < kNbKinds; ++k)
      if (kKinds[k].type == type) {
        ++counts[k];
        sizes[k] += patch->GetNbElements();
      }
  }
  // The total goes first, then one entry for each row of kKinds, so a call adds ten entries to
  // both lists.
  run.report._PartitionCounts.Append(nbZones);
  run.report._PartitionSizes.Append(nbFacets);
  for (const int count : counts) run.report._PartitionCounts.Append(count);
  for (const int size : sizes) run.report._PartitionSizes.Append(size);
  for (const double seconds : {seedingSeconds, 0.0, 0.0}) run.report._PartitionTimes.Append(seconds);

  const double areaLimit = run._TotalArea * 0.001;
  // One triangle in a thousand, rounded, but at least 3: 12,600 triangles give 13, and 1,000 give
  // 3.
  const int facetLimit = std::max(3, static_cast<int>(run.mesh.GetNbTriangles() * 0.001 + 0.5));
  const auto [byArea, byFacets] = GetSmallFreeSurfaces(run, areaLimit, facetLimit, counts[7]);
  for (const double value : {areaLimit, static_cast<double>(facetLimit), byArea, byFacets})
    run.report._PartitionStats.Append(value);

  std::ostream& out = VRKHVMOutput::GetOut();
  constexpr const char* kRule = " =============================================== \n";
  out << kRule << " Print pour moi           : \n" << kRule;
  for (std::size_t k = 0; k < kNbKinds; ++k)
    if (kKinds[k].name) out << "    Nbre " << kKinds[k].name << ": " << counts[k] << "\n";
  out << "\n    Nbre Zones              : " << nbZones << "\n";
  out << "    InitSegmStepCPU         : " << seedingSeconds << "\n";
  out << "    MergeSegmStepCPU        : " << 0.0 << "\n\n\n";
}
