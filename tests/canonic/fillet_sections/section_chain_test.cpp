/*
 * Checks that ComputeFilletSectionChain puts shuffled sections of a torus into their order along
 * the bend and drops those that do not belong. MakeSections builds the sections with known places
 * and marks them in _Vertex and _Radius, the tests shuffle or spoil them, and ExpectInOrder reads
 * the order back from the marks. The chain is changed in place, so the same vector is input and
 * result.
 */
#include "fillet_sections/section_chain.h"

#include <gtest/gtest.h>

#include <random>

#include "support/shapes.h"

namespace {

// Sections of a torus' tube, one a column, numbered by the column in _Vertex.
std::vector<SectionOnVertex> MakeSections(double major, double minor, int count, double sector,
                                          double tubeTurn) {
  std::vector<SectionOnVertex> sections;
  for (int i = 0; i < count; ++i) {
    // Both ends of the sector get a section, so count must be at least 2.
    const double angle = sector * i / (count - 1);
    const VRKMathVector out{std::cos(angle), std::sin(angle), 0};
    // The radius is raised by 0.001 a column although the points keep the plain one: it is a mark
    // that ties the field to _Vertex.
    SectionOnVertex section{
        0.001, minor + 0.001 * i, VRKMathPoint{} + major * out, {-out.y, out.x, 0}, i + 1, tubeTurn, {}};
    for (int k = 0; k <= 8; ++k) {
      const double t = tubeTurn * k / 8;
      section._Points.push_back(section._Center +
                                minor * (std::cos(t) * out + VRKMathVector{0, 0, std::sin(t)}));
    }
    sections.push_back(section);
  }
  return sections;
}

// Either end of the spine may come first, so the first two sections set the direction. This needs
// at least two of them, numbered without gaps.
void ExpectInOrder(const std::vector<SectionOnVertex>& sections, int count) {
  ASSERT_EQ(std::ssize(sections), count);
  const int step = sections[0]._Vertex < sections[1]._Vertex ? 1 : -1;
  for (int i = 0; i < count; ++i) {
    EXPECT_EQ(sections[i]._Vertex, sections[0]._Vertex + i * step);
    // Exact comparison works because the expected value repeats the same arithmetic that made the
    // mark.
    EXPECT_EQ(sections[i]._Radius, 5 + 0.001 * (sections[i]._Vertex - 1));  // the fields move together
    // Shows that points and centre still belong together. With 20 sections on a quarter, the
    // neighbour's centre would be 5.67 away instead of 5.
    EXPECT_LT(sections[i]._Points[0].DistanceTo(sections[i]._Center), 5.1);
  }
}

TEST(FilletSectionChain, FollowsTheSpineFromEndToEnd) {
  const auto mesh = support::MakeMesh(support::Torus(30, 5, 24, 8, VRKPI / 2, 0, VRKPI / 2));
  const auto tube = support::MakeMesh(support::Torus(30, 5, 48, 16, VRKPI));
  const VRKPolyCanonicOperData data(mesh.get(), false), tubeData(tube.get(), false);
  std::unique_ptr<VRKPolyTriangleTree> tree;
  for (const std::uint32_t seed : {1u, 2u, 3u, 4u})
    for (const double spacing : {0.5, 1e4}) {  // also longer than the whole spine
      // The spine is 30 * pi / 2 = 47.1 long: twenty sections stand 2.48 apart, eight stand 6.73
      // apart.
      const int count = spacing < 1 ? 20 : 8;
      std::vector<SectionOnVertex> sections = MakeSections(30, 5, count, VRKPI / 2, VRKPI / 2);
      std::shuffle(sections.begin(), sections.end(), std::mt19937(seed));
      ASSERT_EQ(ComputeFilletSectionChain(mesh.get(), data, spacing, false, tree, sections), 0);
      ExpectInOrder(sections, count);
    }
  for (const std::uint32_t seed : {1u, 2u, 3u, 4u}) {
    // Here the sections are full circles, whose first and last points coincide, along half a turn
    // of a closed tube.
    std::vector<SectionOnVertex> sections = MakeSections(30, 5, 20, VRKPI, 2 * VRKPI);
    std::shuffle(sections.begin(), sections.end(), std::mt19937(seed));
    ASSERT_EQ(ComputeFilletSectionChain(tube.get(), tubeData, 0.5, true, tree, sections), 0);
    ExpectInOrder(sections, 20);
  }
}

// On fine meshes the sections stand in groups, with gaps far wider than the steps within them.
TEST(FilletSectionChain, LeadsOverGapsBetweenGroups) {
  const auto mesh = support::MakeMesh(support::Torus(30, 5, 96, 8, VRKPI / 2, 0, VRKPI / 2));
  const VRKPolyCanonicOperData data(mesh.get(), false);
  std::unique_ptr<VRKPolyTriangleTree> tree;
  for (const std::uint32_t seed : {1u, 2u, 3u, 4u}) {
    std::vector<SectionOnVertex> sections = MakeSections(30, 5, 400, VRKPI / 2, VRKPI / 2);
    // Keeps ten columns out of forty, so 100 of 400 remain. Steps within a group are 47.1 / 399 =
    // 0.118 long, while the gap from column 10 to column 41 is 31 steps, or 3.66.
    std::erase_if(sections, [](const SectionOnVertex& s) { return (s._Vertex - 1) % 40 >= 10; });
    // ExpectInOrder wants numbers without gaps and radii that match them, so both marks are
    // renewed while the sections are still in order, before the shuffle.
    for (int i = 0; i < std::ssize(sections); ++i) {
      sections[i]._Vertex = i + 1;
      sections[i]._Radius = 5 + 0.001 * i;
    }
    std::shuffle(sections.begin(), sections.end(), std::mt19937(seed));
    ASSERT_EQ(ComputeFilletSectionChain(mesh.get(), data, 0.05, false, tree, sections), 0);
    ExpectInOrder(sections, 100);
  }
}

TEST(FilletSectionChain, DropsPoorSectionsAndThoseBeyondTheSurface) {
  const auto mesh = support::MakeMesh(support::Torus(30, 5, 24, 8, VRKPI / 2, 0, VRKPI / 2));
  const VRKPolyCanonicOperData data(mesh.get(), false);
  std::unique_ptr<VRKPolyTriangleTree> tree;
  std::vector<SectionOnVertex> sections = MakeSections(30, 5, 20, VRKPI / 2, VRKPI / 2);
  // A bend of radius 42 carries these sections past the mesh, whose tube ends at 35: their points
  // stay at least 8 away from the surface.
  std::vector<SectionOnVertex> outside = MakeSections(42, 5, 5, VRKPI / 2, VRKPI / 2);
  sections.insert(sections.begin() + 7, outside.begin(), outside.end());
  // The insertion began at index 7, so index 3 still names a good section. Its copy loses its
  // points, and it and the five outsiders must go to leave the original 20.
  sections.push_back(sections[3]);
  sections.back()._Points.clear();
  ASSERT_EQ(ComputeFilletSectionChain(mesh.get(), data, 0.5, false, tree, sections), 0);
  ExpectInOrder(sections, 20);

  std::vector<SectionOnVertex> poor = sections;
  for (SectionOnVertex& section : poor) section._Points.resize(1);
  ASSERT_EQ(ComputeFilletSectionChain(mesh.get(), data, 0.5, false, tree, poor), 0);
  // When all sections have just one point, the call succeeds and keeps the full number instead of
  // emptying the chain.
  EXPECT_EQ(poor.size(), sections.size());
  poor.clear();
  // No sections, or no mesh, gives status 1.
  EXPECT_EQ(ComputeFilletSectionChain(mesh.get(), data, 0.5, false, tree, poor), 1);
  EXPECT_EQ(ComputeFilletSectionChain(nullptr, data, 0.5, false, tree, sections), 1);
}

}  // namespace
