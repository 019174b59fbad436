#include "fillet_sections/section_march.h"

#include <gtest/gtest.h>

#include "support/shapes.h"

namespace {

// Three pages of 4 × 3 squares that share the back of a book: a section across one of them crosses them all.
TEST(SectionMarch, CrossesAllTrianglesOfASide) {
  const support::Shape page = support::Patch(4, 3, 4, 3);
  support::Shape book = page;
  for (const double share : {0.2, 0.5})
    book = support::Joined(book, support::Turned(page, {0, 1, 0}, share * support::kFullTurn));
  book = support::Welded(book);
  for (const std::uint32_t numbering : {1u, 2u, 3u, 4u, 5u}) {
    const auto mesh = support::MakeMesh(support::Renumbered(book, numbering));
    SectionMarch march(*mesh, SectionMarch::Normals::OfAllTriangles);
    int nbStarts = 0;
    for (const int vertex : mesh->GetVertexIterator()) {
      if (mesh->GetVertexPosition(vertex).y != 1) continue;
      ++nbStarts;
      EXPECT_EQ(march.Run(VRKMathPlane({0, 1.4, 0}, {0, 1, 0}), vertex).size(), 3u * 8u);
    }
    EXPECT_EQ(nbStarts, 1 + 3 * 4);
  }
}

}  // namespace
