#include "segmentation/body_runs.h"

#include <array>
#include <map>

#include "part_surface/exactness.h"
#include "part_surface/touching_bodies.h"
#include "segmentation/merge_stages.h"
#include "segments/patch_record.h"
#include "system/parallel.h"

namespace {

// By how much one mesh has to move to be the other one; nothing when they differ.
std::optional<VRKMathVector> GetShift(const VRKIPolyMesh& from, const VRKIPolyMesh& to) {
  constexpr double kRounding = 1e-15;  // of the coordinates
  if (from.GetNbVertices() != to.GetNbVertices() || from.GetNbTriangles() != to.GetNbTriangles())
    return std::nullopt;
  const VRKMathVector shift = to.GetVertexPosition(1) - from.GetVertexPosition(1);
  for (const int v : from.GetVertexIterator()) {
    const VRKMathPoint p = from.GetVertexPosition(v), q = to.GetVertexPosition(v);
    const double rounding = kRounding * (VRKMathPoint().DistanceTo(p) + VRKMathPoint().DistanceTo(q));
    if (!((q - p - shift).Norm() <= rounding) || from.HasGivenNormal(v) || to.HasGivenNormal(v))
      return std::nullopt;
  }
  for (const int t : from.GetTriangleIterator())
    if (from.GetTriangle(t) != to.GetTriangle(t)) return std::nullopt;
  return shift;
}

// Bodies that differ in their place alone have the same; hardly any others do, be they the same ones turned.
std::array<float, 5> GetFingerprint(const VRKIPolyMesh& mesh) {
  const VRKMathPoint first = mesh.GetVertexPosition(1);
  VRKMathVector sum;
  double size = 0;  // more than any coordinate of the sum: what is 0 but for rounding does not count
  for (const int v : mesh.GetVertexIterator()) {
    const VRKMathVector offset = mesh.GetVertexPosition(v) - first;
    sum += offset;
    size += offset.Norm();
  }
  const auto round = [](double x) { return static_cast<float>(x); };
  return {round(mesh.GetNbTriangles()), round(size), round(size + sum.x), round(size + sum.y),
          round(size + sum.z)};
}

// Whose run serves a body: that of the first one which differs in its place alone, so far away.
struct Model {
  std::size_t body;
  VRKMathVector shift;
};

std::vector<Model> FindModels(const std::vector<MeshBody>& bodies) {
  std::vector<Model> models;
  std::map<std::array<float, 5>, std::vector<std::size_t>> alike;  // by fingerprint
  for (std::size_t i = 0; i < bodies.size(); ++i) {
    const VRKIPolyMesh& mesh = *bodies[i].mesh;
    std::vector<std::size_t>& candidates = alike[GetFingerprint(mesh)];
    Model model{i, {}};
    for (const std::size_t candidate : candidates)
      if (const auto shift = GetShift(*bodies[candidate].mesh, mesh)) {
        model = {candidate, *shift};
        break;
      }
    if (model.body == i) candidates.push_back(i);
    models.push_back(model);
  }
  return models;
}

// What a whole run says.
struct BodyFaces {
  HRESULT status = S_OK;
  SegmentationReport report;
  VRKPolyIntegerSetPartition patches;
  VRKPolySegmentLayer forms;
};

std::vector<BodyFaces> RunOnModels(const SegmentationRun& run, const std::vector<MeshBody>& bodies,
                                   const std::vector<Model>& models) {
  SegmentationOptions options = run.options;
  options.isPartOfRun = true;
  std::vector<BodyFaces> faces(bodies.size());
  VRKParallelFor(0, static_cast<int>(bodies.size()), [&](int index) {
    const auto i = static_cast<std::size_t>(index);
    BodyFaces& found = faces[i];
    if (models[i].body == i)
      found.status = run.runWithMerges(*bodies[i].mesh, options, found.report, found.patches, found.forms);
  });
  return faces;
}

void AddFaces(SegmentationRun& run, const BodyFaces& faces, const VRKRawCollint& triangles,
              const VRKMathVector& shift) {
  for (const int face : faces.patches.GetSubSets()) {
    const VRKRawCollint elements = faces.patches.GetSubSetElements(face);
    VRKPolyGeometricForm form = faces.forms.GetGeometricForm(face);
    form.Move(shift);
    // The seed may be a seed plane of the body's own run, which nobody knows here.
    if (form.GetSeed() != 0) form.SetSeed(triangles[elements[1]]);
    const int patch = AddPatchOfRecord(run.segments, form).GetId();
    for (const int t : elements) run.segments.AddElementToPatch(triangles[t], patch);
    if (run.layer) run.layer->SetGeometricForm(patch, form);
  }
  run.report._ZonesToDebug.Append(faces.report._ZonesToDebug);
  for (const int t : faces.report._SmallAngleTriangles) run.report._SmallAngleTriangles.Append(triangles[t]);
}

}  // namespace

bool SegmentBodies(SegmentationRun& run) {
  const double deviation = std::max(run.lengths.deviation, run.lengths.slightDeviation);
  const double ofDigits = std::max(GetRoundingOfCorners(run.mesh), GetErrorOfDecimals(run.mesh));
  if (run.options.isPartOfRun || deviation > ofDigits) return false;
  const std::vector<MeshBody> bodies = GetBodies(run.mesh);
  if (bodies.size() == 1) return false;
  const std::vector<Model> models = FindModels(bodies);
  const std::vector<BodyFaces> faces = RunOnModels(run, bodies, models);
  for (const BodyFaces& found : faces)
    if (found.status != S_OK) return false;
  for (std::size_t i = 0; i < bodies.size(); ++i)
    AddFaces(run, faces[models[i].body], bodies[i].triangles, models[i].shift);
  PrepareMergeStages(run);
  return true;
}
