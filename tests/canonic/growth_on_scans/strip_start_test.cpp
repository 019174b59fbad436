/*
 * Checks how PropagateInActiveCase finds a starting strip between zones of deactivated triangles
 * on a flat sheet, and what it reports when there is none. Start marks the zones, picks a seed in
 * the middle, runs the search with the output redirected and returns the counts with the text. One
 * test asks for nearly all free triangles between two ragged zones, the other for the exact
 * message of each failure.
 */
#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <sstream>

#include "growth_on_scans/strip_start.h"
#include "mesh/facet_geometry.h"
#include "support/shapes.h"
#include "system/output.h"

namespace {

using IsInZone = std::function<bool(const VRKMathPoint& centre, int triangle)>;

struct Outcome {
  int nbFree = 0, nbFound = 0;  // triangles outside the zones; of the strip
  std::string report;
};

// From the middle of a sheet of 120 by 60, with triangles deactivated in some zones.
Outcome Start(const VRKIPolyMesh& sheet, const IsInZone& isInZone) {
  VRKMapOfIntToInt zones;
  int seed = 0;
  for (const int t : sheet.GetTriangleIterator()) {
    const VRKMathPoint centre = VRKFacetCentroid(sheet.GetTrianglePositions(t));
    if (isInZone(centre, t)) zones.Insert(t, 1);
    // Several triangles around the middle lie within 0.8, and the last one visited becomes the
    // seed.
    if (std::hypot(centre.x - 60, centre.y - 30) < 0.8) seed = t;
  }
  ExpansionSettings settings;
  // The settings keep a pointer, so zones has to outlive the run.
  settings.deactivatedTriangles = &zones;
  settings.scan.emplace().tolerance = 0.2;
  ExpansionRun run(sheet, VRKPolyGeometricForm::Cylinder, seed, settings);
  std::ostringstream report;
  // SetTarget hands back the former stream. It is restored before report goes out of scope,
  // otherwise later output would go to a dead stream.
  std::ostream* const target = VRKHVMOutput::SetTarget(&report);
  const auto start = PropagateInActiveCase(run);
  VRKHVMOutput::SetTarget(target);
  // A search without result counts as 0 triangles found.
  return {sheet.GetNbTriangles() - zones.Size(), start ? start->region.triangles.GetSize() : 0, report.str()};
}

TEST(StripStart, TakesTheWholeStripBetweenRaggedZones) {
  const auto sheet = support::MakeMesh(support::Patch(120, 60, 120, 60));
  for (unsigned shape = 0; shape < 20; ++shape) {
    std::mt19937 random(shape);
    std::vector<double> reach;
    // Triangles are numbered from 1, so the loop goes up to the count itself and slot 0 stays
    // unused.
    for (int t = 0; t <= sheet->GetNbTriangles(); ++t) reach.push_back(1.2 * random() / std::mt19937::max());
    // Each triangle has its own limit between 4 and 5.2 from the middle line, which makes the
    // borders ragged. The limit is drawn beforehand, so it does not depend on the order of visits.
    const Outcome outcome = Start(
        *sheet, [&](const VRKMathPoint& p, int t) { return std::abs(p.y - 30) > 4 + reach[std::size_t(t)]; });
    // At most five free triangles may be missed, whatever the outline.
    EXPECT_GE(outcome.nbFound, outcome.nbFree - 5) << shape << outcome.report;
  }
}

TEST(StripStart, SaysWhyThereIsNone) {
  const auto sheet = support::MakeMesh(support::Patch(120, 60, 120, 60));
  const auto isAbove = [](const VRKMathPoint& p) { return p.y > 34; };
  // The text is compared character by character, including the spaces and the line break at its
  // end. Only the digit between the two parts tells the cases apart.
  const std::string before = "  ------------------ Cas ",
                    after = " : On n'a pas trouve de triangles desactives !!!!!!!!!! \n";
  struct Case {
    const char* name;
    IsInZone isInZone;
    std::string report;
  };
  // Without any zone there is no message at all. The other three name cases 2, 3 and 4, so a wrong
  // branch shows in the report even though each of them finds nothing.
  for (const auto& [name, isInZone, report] :
       {Case{"nothing deactivated", [](const auto&, int) { return false; }, ""},
        Case{"a zone that the disk surrounds",
             [](const auto&p, int) { return std::hypot(p.x - 80, p.y - 30) < 1; }, before + "2" + after},
        Case{"one zone", [&](const auto&p, int) { return isAbove(p); }, before + "3" + after},
        Case{"a long zone and a short one",
             [&](const auto&p, int) { return isAbove(p) || (p.y < 26 && std::abs(p.x - 60) < 0.6); },
             before + "4" + after}}) {
    const Outcome outcome = Start(*sheet, isInZone);
    EXPECT_EQ(outcome.nbFound, 0) << name;
    EXPECT_EQ(outcome.report, report) << name;
  }
}

}  // namespace
