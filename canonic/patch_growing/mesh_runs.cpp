/*
 * Finds the patch of a given form round a clicked triangle and writes it to a partition and a
 * segment layer. Run looks up the body of the seed, whose noise and simplified mesh are kept
 * between calls, and works on that body alone, with its own triangle numbers. There either the
 * finders of single forms or the expansion does the search; RunOnBody then turns the triangles
 * found back into numbers of the whole surface. The partition is emptied first and holds a patch
 * only on success.
 */
#include "fillet_sections/radius_filter.h"
#include "growth/expansion_run.h"
#include "growth/report_cpu.h"
#include "growth_of_rounds/fillet_region.h"
#include "kernels/form_record.h"
#include "part_surface/exactness.h"
#include "patch_growing/cylinder_finder.h"
#include "patch_growing/detect_patch.h"
#include "patch_growing/plane_finder.h"
#include "patch_growing/sphere_finder.h"
#include "segments/mesh_lengths.h"
#include "segments/mesh_noise.h"
#include "system/output.h"

using Form = VRKPolyGeometricForm;

namespace {

// Serves both ways of running, since planes are never expanded. Of the finders here only this one
// is given the noise.
HRESULT FindPlane(const PatchSettings& settings, double noise, VRKPolySegmentManager& segments, int seed,
                  int& patch, Form& form) {
  VRKPolyPlaneFinderWithInit finder(settings._Tolerances, segments, noise);
  if (finder.FindPatch(seed, patch) < 0) return E_FAIL;
  VRKMathPoint centre;
  VRKMathVector normal;
  finder.GetPlane(centre, normal);
  form.SetPlane(centre, normal);
  return S_OK;
}

HRESULT FindCylinder(const PatchSettings& settings, VRKPolySegmentManager& segments, int seed, int& patch,
                     Form& form) {
  VRKPolyCylinderFinderWithInit finder(settings._Tolerances, segments);
  if (finder.FindPatch(seed, patch) < 0) return E_FAIL;
  VRKMathPoint centre;
  VRKMathVector axis;
  double radius = 0;
  finder.GetCylinder(centre, axis, radius);
  form.SetCylinder(centre, axis, radius);
  return S_OK;
}

HRESULT FindSphere(const PatchSettings& settings, VRKPolySegmentManager& segments, int seed, int& patch,
                   Form& form) {
  VRKPolySphereFinderWithInit finder(settings._Tolerances, segments);
  if (finder.FindPatch(seed, patch) < 0) return E_FAIL;
  VRKMathPoint centre;
  double radius = 0;
  finder.GetSphere(centre, radius);
  form.SetSphere(centre, radius);
  return S_OK;
}

// Runs with default settings, so neither the tolerances nor the noise of the caller count here.
HRESULT CallFilletOperator(VRKPolySegmentManager& segments, int seed, int& patch, Form& form) {
  constexpr double kLargestRadius = 200;
  ExpansionRun run(*segments.GetData().GetSurface(), Form::Fillet, seed, {});
  const auto fillet = FindFilletRegion(run, [](const FilletRegion&) { return true; });
  if (!fillet) return E_FAIL;
  const double angle = GetLargestTurn(*fillet);
  // A radius of exactly 200 still passes, whereas an angle equal to its limit is refused.
  if (fillet->radius > kLargestRadius || angle >= kFullyRounded) {
    VRKHVMOutput::GetOut() << " Fillet : Fillet de trop grand Rayon = " << fillet->radius
                           << " Rayon Max = " << kLargestRadius
                           << "\n              ou de trop grand Angle = " << angle * VRKRadianToDegree
                           << "\n";
    return E_FAIL;
  }
  // The patch is made only after the checks, so a refused fillet leaves none behind.
  patch = segments.AddFilletPatch().GetId();
  for (const int triangle : fillet->triangles) segments.AddElementToPatch(triangle, patch);
  form.SetFillet(fillet->radius);
  return S_OK;
}

// On failure nothing is left in the partition.
template <class Find>
HRESULT FindOnePatch(Find&& find, const VRKIPolySurface& surface, VRKPolyIntegerSetPartition& partition,
                     VRKPolySegmentLayer& layer) {
  // Both objects live only for this call. What outlasts it is in the partition and the layer.
  const VRKPolyCanonicOperData data(&surface, false);
  VRKPolySegmentManager segments(data, partition);
  int patch = 0;
  Form form;
  if (find(segments, patch, form) < 0) {
    // A finder may fail after it has begun to fill a patch. Emptying everything loses nothing
    // else, as Run starts from an empty partition.
    partition.Empty();
    return E_FAIL;
  }
  layer.SetGeometricForm(patch, form);
  return S_OK;
}

HRESULT RunFinder(const PatchSettings& settings, double noise, int type, int seed,
                  VRKPolySegmentManager& segments, int& patch, Form& form) {
  switch (type) {
    case Form::Plane:
      return FindPlane(settings, noise, segments, seed, patch, form);
    case Form::Cylinder:
      return FindCylinder(settings, segments, seed, patch, form);
    case Form::Sphere:
      return FindSphere(settings, segments, seed, patch, form);
    case Form::Fillet:
      return CallFilletOperator(segments, seed, patch, form);
    // Cones and tori end here: they are found by expansion only.
    default:
      return E_FAIL;
  }
}

// More noise counts here than in a segmentation, whose tolerances cover some: a click asks whether corners
// lie exactly on a form. But on a plain solid the corners of a few large facets look like much of it, and how
// much it can be must not grow with other bodies.
KeptPart& LookAtPart(const VRKIPolySurface& surface, KeptPart& kept) {
  constexpr double kMostNoise = 0.02;  // of a body's size
  // The stamp tells whether the surface is still the one measured last. If so, noise, bodies and
  // their simplified meshes are used again; otherwise all of them are replaced, and references to
  // the former bodies become invalid.
  if (kept.stamp == surface.GetStamp()) return kept;
  const double noise = MeasureVertexNoise(surface);
  const bool isNoise = noise > GetRoundingOfCorners(surface);
  kept = {surface.GetStamp(), {}};
  for (MeshBody& body : GetBodies(surface)) {
    // Noise within the rounding of the coordinates gives size 0, so the test below turns it into
    // 0. Otherwise a body of size 100 keeps a noise of up to 2, and a noise of 3 counts as none.
    // The mesh has to be read here, before the next line moves the body away.
    const double size = isNoise ? GetSizeOfLargestBody(body.mesh ? *body.mesh : surface) : 0;
    kept.bodies.push_back({std::move(body), noise <= kMostNoise * size ? noise : 0, nullptr});
  }
  return kept;
}

// The triangle must belong to one of the bodies, as the result is dereferenced without a test. The
// binary search needs their triangle lists in ascending order.
KeptPart::Body& GetBodyOf(int triangle, KeptPart& part) {
  return *std::ranges::find_if(part.bodies, [&](const KeptPart::Body& body) {
    return std::ranges::binary_search(body.triangles, triangle);
  });
}

const PlainMesh& GetPlainMesh(const VRKIPolySurface& surface, KeptPart::Body& body) {
  // Built at the first request and kept with the body. Later calls don't look at the surface, so
  // it has to be the same one for a given body.
  if (!body.plain) body.plain = std::make_unique<PlainMesh>(surface);
  return *body.plain;
}

// Grows where no corner is in the way; on the mesh as given only where that tells more.
template <class Grow>
auto GrowOnPart(const PlainMesh& plain, const VRKIPolySurface& surface, int seed, bool needsAllCorners,
                Grow&& grow) {
  const VRKIPolyMesh* mesh = plain.GetMesh();
  // 0 stands for a seed without a counterpart on the simplified mesh, or for no such mesh at all;
  // then only the given surface is left to grow on.
  const int plainSeed = mesh ? plain.GetPlainTriangle(seed) : 0;
  if (plainSeed == 0) return grow(surface, seed);
  auto patch = grow(*mesh, plainSeed);
  // From here on the patch has the numbers of the given surface, in which the seed is looked up
  // next. A patch that lost the seed counts as not found.
  if (patch) patch->triangles = plain.GetTriangles(patch->triangles);
  if (patch && patch->triangles.Locate(seed) == 0) patch.reset();
  // Rounded corners hide the first strips of a small round, which go to the faces beside it.
  const bool isPlainEnough = !needsAllCorners && GetCoordinateError(surface, kDigitsOfRounds) == 0;
  // A patch that was found is returned in any case. The second growth, on the given surface, runs
  // only after a failure, and only when corners matter or the coordinates are rounded.
  return patch || isPlainEnough ? patch : grow(surface, seed);
}

// On a small part few decimals pass for noise, and hide rounds of few strips. From few corners the deviation
// is measured badly: up to the largest error counts.
bool IsRounding(const VRKIPolySurface& surface, double noise) {
  // Without noise the answer is no: a second try with noise 0 would only repeat the first.
  return noise > 0 && noise <= GetCoordinateError(surface, kDigitsOfRounds);
}

HRESULT RunWithExpand(const PatchSettings& settings, double noise, KeptPart::Body& body, int type, int seed,
                      const VRKIPolySurface& surface, VRKPolyIntegerSetPartition& partition,
                      VRKPolySegmentLayer& layer) {
  if (type == Form::Plane) {
    const auto find = [&](VRKPolySegmentManager& segments, int& patch, Form& form) {
      return FindPlane(settings, noise, segments, seed, patch, form);
    };
    return FindOnePatch(find, surface, partition, layer);
  }
  // A copy, so that the noise can be changed for a second try without touching the caller's
  // settings.
  ExpansionSettings expansion = settings.GetExpansionSettings(type);
  expansion.noise = noise;
  const auto growFillet = [&](const VRKIPolyMesh& mesh, int start) {
    return ExpandFillet(mesh, start, expansion);
  };
  const auto growForm = [&](const VRKIPolyMesh& mesh, int start) {
    return ExpandPatch(mesh, type, start, expansion);
  };
  // The radii imposed on a cone may end the patch between the corners that show its form.
  const bool hasBand = type == Form::Cone && (expansion.radius1 > 0 || expansion.radius2 > 0);
  const auto grow = [&](const auto& growth) {
    return GrowOnPart(GetPlainMesh(surface, body), surface, seed, hasBand, growth);
  };
  // Called only with a patch in hand, so a failed search leaves the partition as empty as it was.
  const auto write = [&](const VRKRawCollint& triangles, const Form& form) {
    const int id = partition.MakeSubSet();
    for (const int triangle : triangles) partition.AddElementToSubSet(triangle, id);
    layer.SetGeometricForm(id, form);
    return S_OK;
  };
  if (type == Form::Fillet) {
    // Sections lean where flat faces were meshed anew: only a blend that was refined itself needs it.
    const PlainMesh& plain = GetPlainMesh(surface, body);
    const auto fillet = plain.IsAlone(seed) ? growFillet(surface, seed) : grow(growFillet);
    return fillet ? write(fillet->triangles, MakeRecord(*fillet)) : E_FAIL;
  }
  auto patch = grow(growForm);
  if (!patch && IsRounding(surface, noise)) {
    // The growth lambdas hold the settings by reference, so the next call already grows without
    // noise.
    expansion.noise = 0;
    patch = grow(growForm);
  }
  return patch ? write(patch->triangles, MakeRecord(patch->form)) : E_FAIL;
}

// Runs on the clicked body: `find` takes its mesh and the seed's number there.
template <class Find>
HRESULT RunOnBody(const VRKIPolySurface& surface, const MeshBody& body, int seed,
                  VRKPolyIntegerSetPartition& partition, Find&& find) {
  // A body without a mesh of its own is searched on the surface itself, where the numbers need no
  // change.
  if (!body.mesh) return find(surface, seed);
  // The list is sorted and its index starts at 1, while the iterator offset starts at 0. With
  // triangles 5, 8 and 12, seed 8 has offset 1 and so number 2 in the body; below, index 2 leads
  // back to 8.
  const auto place = std::ranges::lower_bound(body.triangles, seed);
  const HRESULT status = find(*body.mesh, static_cast<int>(place - body.triangles.begin()) + 1);
  for (const int patch : partition.GetSubSets()) {  // there is one at most
    // Copied before the subset is emptied. The subset keeps its number, under which the layer
    // already holds the form.
    const VRKRawCollint found = partition.GetSubSetElements(patch);
    partition.EmptySubSet(patch);
    for (const int triangle : found) partition.AddElementToSubSet(body.triangles[triangle], patch);
  }
  return status;
}

}  // namespace

VRKPolyGeometricForm MakeRecord(const FilletRegion& fillet) {
  return MakeFilletRecord(fillet.radius, fillet.sections, fillet.isClosed);
}

HRESULT VRKPolyDetectPatch::Run(int iType, int iSeedTriangle, const VRKIPolySurface& iSurface,
                                VRKPolyIntegerSetPartition& oPartition, VRKPolySegmentLayer& ioLayer) {
  const VRKechTimer timer;
  const PatchSettings& settings = _State->settings;
  // Comes before the check of the seed, so that an invalid one does not leave the patch of an
  // earlier call.
  oPartition.Empty();
  if (!iSurface.IsValidTriangle(iSeedTriangle)) return E_FAIL;
  KeptPart& part = LookAtPart(iSurface, _State->part);
  KeptPart::Body& body = GetBodyOf(iSeedTriangle, part);
  const auto findOnBody = [&](const VRKIPolySurface& mesh, int seed) {
    if (settings._NewVersion)
      return RunWithExpand(settings, body.noise, body, iType, seed, mesh, oPartition, ioLayer);
    const auto find = [&](VRKPolySegmentManager& segments, int& patch, Form& form) {
      return RunFinder(settings, body.noise, iType, seed, segments, patch, form);
    };
    return FindOnePatch(find, mesh, oPartition, ioLayer);
  };
  const HRESULT status = RunOnBody(iSurface, body, iSeedTriangle, oPartition, findOnBody);
  if (!settings._NewVersion) return status;
  VRKHVMOutput::GetOut() << "\n";
  ReportCPU(" ------- Time for VRKPolyDetectPatch::Run =  ", timer);
  return status;
}
