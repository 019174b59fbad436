#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include "VRKPolyCanonicDetectOper.h"
#include "support/form_families.h"
#include "support/shapes.h"

namespace {

// The parameters of a form, whichever it is.
std::vector<double> GetParameters(const VRKPolyGeometricForm& form) {
  VRKMathPoint p, q;
  VRKMathVector axis;
  double r = 0, s = 0;
  [[maybe_unused]] const bool isKnown =
      form.GetPlaneParameters(p, axis) || form.GetCylinderParameters(p, axis, r) ||
      form.GetConeParameters(p, q, axis, r, s) || form.GetSphereParameters(p, r) ||
      form.GetTorusParameters(p, axis, r, s) || form.GetFilletParameters(r);
  return {p.x, p.y, p.z, q.x, q.y, q.z, axis.x, axis.y, axis.z, r, s};
}

// All patches of a whole segmentation with their triangles and forms, in one list.
std::vector<double> Segment(const support::Shape& shape) {
  const auto mesh = support::MakeMesh(shape);
  VRKPolyCanonicDetectOper segmentation;
  support::SwitchOnFamilies(segmentation);
  segmentation.SetFilletDetection(1);
  VRKPolyIntegerSetPartition patches;
  VRKPolySegmentLayer forms;
  EXPECT_EQ(segmentation.Run(*mesh, mesh->GetTriangleIterator(), patches, &forms, true), S_OK);
  std::vector<double> values;
  for (const int id : patches.GetSubSets()) {
    const VRKPolyGeometricForm form = forms.GetGeometricForm(id);
    values.insert(values.end(), {static_cast<double>(id), static_cast<double>(form.GetType())});
    for (const double value : GetParameters(form)) values.push_back(value);
    for (const int triangle : patches.GetSubSetElements(id)) values.push_back(triangle);
  }
  return values;
}

// Together these go through every parallel loop: a face of more than 4096 vertices, so that one is measured
// and fitted by several threads, a part with many small ones, and a free form.
TEST(SegmentationThreads, DoNotChangeAnyPatch) {
  support::Shape sheet = support::Patch(100, 100, 16, 16);
  for (VRKMathPoint& p : sheet.points) p.z = 4 * std::sin(0.2 * p.x) * std::cos(0.13 * p.y);
  const support::Shape shapes[] = {
      support::WithNoise(support::Tube(40, 100, 90, 48), 0.02, 2),
      support::Joined(support::TurnedPart(), support::Moved(support::RoundedLBlock(5, 6, 10, 8), {90, 0, 0})),
      sheet};
  std::vector<std::vector<double>> all;
  for (const support::Shape& shape : shapes) all.push_back(Segment(shape));
  const tbb::global_control one(tbb::global_control::max_allowed_parallelism, 1);
  for (std::size_t i = 0; i < std::size(shapes); ++i) EXPECT_TRUE(Segment(shapes[i]) == all[i]) << i;
}

}  // namespace
