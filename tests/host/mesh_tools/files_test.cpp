/*
 * Writes meshes to OBJ and PLY files and reads OBJ text back, comparing exact values, exact text
 * or exact messages. ReadObj and WritePly report failure by throwing std::runtime_error, while
 * VRKPolyFileOBJ returns codes: Write opens a path, and each Put then appends a mesh. Vertex
 * numbers start at 1 in a mesh and in OBJ, but at 0 in PLY and in the vectors of a Shape.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <locale>
#include <sstream>

#include "mesh/file_obj.h"
#include "support/obj_reader.h"
#include "support/ply_writer.h"
#include "system/environment.h"

namespace {

TEST(ObjReader, ReadsEveryFormOfAFace) {
  // Besides the forms of a corner, this mixes both line endings, a plus sign, a tab, an exponent,
  // colours after a point and a last line without an end.
  std::istringstream file(
      "# a square with a roof\r\nmtllib none.mtl\nv 0 0 0\nv +1 0 0 0.5 0.5 0.5\nv 1 1 0\nv\t0 1e0 0\n"
      "vn 0 0 1\nvt 0 0\ng base\nf 1/1/1 2/1/1 3/1/1 4/1/1\nv 0.5 0.5 1\nf -1 -5 -4\nf 5//1 2//1 3//1\nf 5/1 "
      "3/1 4/1");
  const support::Shape shape = support::ReadObj(file, "square.obj");
  ASSERT_EQ(shape.points.size(), 5u);
  EXPECT_EQ(shape.points[1], (VRKMathPoint{1, 0, 0}));
  // The square becomes a fan from its first corner. Negative numbers count back from the latest
  // vertex: with five read, -1, -5 and -4 are 5, 1 and 2.
  EXPECT_EQ(shape.triangles,
            (std::vector<std::array<int, 3>>{{1, 2, 3}, {1, 3, 4}, {5, 1, 2}, {5, 2, 3}, {5, 3, 4}}));
}

TEST(ObjReader, RefusesAMalformedFileAndNamesTheLine) {
  const std::string triangle = "v 0 0 0\nv 1 0 0\nv 0 1 0\n";
  const struct {
    std::string text;
    const char* message;
  } cases[] = {
      {"v 0 0 0\nv 1 0\n", "bad.obj:2: a coordinate is no finite number"},
      {"v 0 0 0\nv 1 0 zero\n", "bad.obj:2: a coordinate is no finite number"},
      {"v 0 nan 0\n", "bad.obj:1: a coordinate is no finite number"},
      {"v 0 0 1e999\n", "bad.obj:1: a coordinate is no finite number"},
      {"v 0 0 -inf\n", "bad.obj:1: a coordinate is no finite number"},
      {"v 0 0 1,5\n", "bad.obj:1: a coordinate is no finite number"},
      {triangle + "f 1 2 4\n", "bad.obj:4: a face names an unknown vertex"},
      {triangle + "f 0 1 2\n", "bad.obj:4: a face names an unknown vertex"},
      {triangle + "f 1 2 -4\n", "bad.obj:4: a face names an unknown vertex"},
      {triangle + "f 1 2 99999999999\n", "bad.obj:4: a corner is no vertex number"},
      {triangle + "f 1 2 x\n", "bad.obj:4: a corner is no vertex number"},
      {triangle + "f 1 2 3.5\n", "bad.obj:4: a corner is no vertex number"},
      {triangle + "f 1 2\n", "bad.obj:4: a face has fewer than three corners"},
      {triangle + "f 1 2 2\n", "bad.obj:4: a face names a vertex twice"},
      {"\x89PNG\r\n\x1a\n", "bad.obj:2: no vertex in the file"},
      {"", "bad.obj:0: no vertex in the file"},
  };
  // What is missing altogether shows only at the end, so that message carries the number of lines
  // read: 2 for the PNG header and 0 for empty text.
  for (const auto& bad : cases) {
    std::istringstream file(bad.text);
    try {
      support::ReadObj(file, "bad.obj");
      // Reached only if the reader accepted the text.
      ADD_FAILURE() << bad.text;
    } catch (const std::runtime_error& error) {
      EXPECT_STREQ(error.what(), bad.message);
    }
  }
  EXPECT_THROW(support::ReadObj("no such file.obj"), std::runtime_error);
  // On some systems a directory opens like a file and fails only when read, so a check of the
  // opening alone would not be enough.
  EXPECT_THROW(support::ReadObj(std::filesystem::temp_directory_path().string()), std::runtime_error);
}

TEST(ObjFile, GivesBackTheSameDoubles) {
  // A third of a million with noise has no short decimal form, so a writer that rounded to fewer
  // than 17 digits would be noticed.
  const auto mesh = support::MakeMeshWithGaps(support::WithNoise(support::Icosphere(1e6 / 3, 2), 1e-3, 1));
  const std::string path = VRKTempFile("same_doubles.obj");
  {
    // The block ends the writer's life before the file is read, so nothing can be left in its
    // buffer.
    VRKPolyFileOBJ file;
    ASSERT_EQ(file.Write(path), 0);
    ASSERT_EQ(file.Put(*mesh), S_OK);
  }
  const support::Shape shape = support::ReadObj(path);
  std::filesystem::remove(path);
  ASSERT_EQ(static_cast<int>(shape.points.size()), mesh->GetNbVertices());
  for (const int v : mesh->GetVertexIterator()) EXPECT_EQ(shape.points[v - 1], mesh->GetVertexPosition(v));
  auto triangle = shape.triangles.begin();
  // A file has no gaps, so the triangles are matched by their order and not by their number.
  for (const int t : mesh->GetTriangleIterator()) EXPECT_EQ(*triangle++, mesh->GetTriangle(t));
  EXPECT_EQ(triangle, shape.triangles.end());
  EXPECT_NE(VRKPolyFileOBJ().Write("no such folder/mesh.obj"), 0);
}

// Several meshes in one file, in an application that writes numbers as 1.234,5.
TEST(ObjFile, NumbersMeshesOnAndIgnoresTheLocale) {
  struct Punctuation : std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
    char do_thousands_sep() const override { return '.'; }
    std::string do_grouping() const override { return "\3"; }
  };
  const auto mesh = support::MakeMesh(support::Patch(1, 1, 40, 40));  // more than a thousand vertices
  const std::string path = VRKTempFile("two_meshes.obj");
  // Must come before the writer exists, because a stream takes the global locale when it is made.
  // The new locale owns the facet and deletes it.
  const std::locale former = std::locale::global(std::locale(std::locale::classic(), new Punctuation));
  {
    VRKPolyFileOBJ file;
    // EXPECT and not ASSERT: returning from here would leave the changed locale to all later
    // tests.
    EXPECT_EQ(file.Write(path), 0);
    EXPECT_EQ(file.Put(*mesh), S_OK);
    EXPECT_EQ(file.Put(*mesh), S_OK);
  }
  std::locale::global(former);
  const support::Shape shape = support::ReadObj(path);
  std::filesystem::remove(path);
  const int vertices = mesh->GetNbVertices(), triangles = mesh->GetNbTriangles();
  ASSERT_EQ(static_cast<int>(shape.points.size()), 2 * vertices);
  ASSERT_EQ(static_cast<int>(shape.triangles.size()), 2 * triangles);
  EXPECT_EQ(shape.points[vertices + 1], mesh->GetVertexPosition(2));
  // The second mesh starts again at vertex 1, so its corners must be raised by the vertices
  // already written.
  for (int k = 0; k < 3; ++k) EXPECT_EQ(shape.triangles[triangles][k], mesh->GetTriangle(1)[k] + vertices);
}

TEST(PlyWriter, WritesColoursAndNamedNumbers) {
  const auto mesh = support::MakeMeshWithGaps(support::Patch(1, 1, 1, 1));
  const std::string path = VRKTempFile("columns.ply");
  // Colours are clamped to 0 to 1 and rounded to bytes: 0.5 gives 127.5 and so 128, 2 gives 255
  // and -1 gives 0.
  support::WritePly(path, *mesh, {{{{0, 0.5, 1}, {1, 1, 1}, {2, -1, 0}, {0, 0, 0}}}, {}},
                    {{}, {{"slope", {0.25, 7}}}});
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  std::filesystem::remove(path);
  EXPECT_EQ(
      text.str(),
      "ply\nformat ascii 1.0\nelement vertex 4\nproperty double x\nproperty double y\nproperty double z\n"
      "property uchar red\nproperty uchar green\nproperty uchar blue\n"
      "element face 2\nproperty list uchar int vertex_indices\nproperty double slope\nend_header\n"
      "0 0 0 0 128 255\n1 0 0 255 255 255\n0 1 0 255 0 0\n1 1 0 0 0 0\n3 0 1 3 0.25\n3 0 3 2 7\n");
  EXPECT_THROW(support::WritePly("no such folder/mesh.ply", *mesh, {}), std::runtime_error);
}

}  // namespace
