/*
 * Writes a mesh to disk and reads it back with the test reader, then feeds that reader good and
 * bad text. Write comes first and takes the path, Put follows with the mesh, and both results are
 * checked before the file is read.
 */
#include "mesh/file_obj.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <sstream>

#include "support/obj_reader.h"
#include "system/environment.h"

namespace {

TEST(ObjFiles, ComeBackAsTheyWereWritten) {
  const auto mesh = support::MakeMeshWithGaps(support::WithNoise(support::Torus(10, 3, 12, 8), 0.1, 1));
  const std::string path = VRKTempFile("vrk_test_torus.obj");
  VRKPolyFileOBJ file;
  ASSERT_EQ(file.Write(path), 0);
  ASSERT_EQ(file.Put(*mesh), S_OK);
  // The writer still exists here, so Put must have brought the whole text to the disk before
  // returning.
  const support::Shape shape = support::ReadObj(path);
  std::filesystem::remove(path);
  ASSERT_EQ(static_cast<int>(shape.points.size()), mesh->GetNbVertices());
  // Vertices count from 1 and the points read from 0. Coordinates must match exactly, so the text
  // needs enough digits.
  for (const int v : mesh->GetVertexIterator()) EXPECT_EQ(shape.points[v - 1], mesh->GetVertexPosition(v));
  std::size_t i = 0;
  for (const int t : mesh->GetTriangleIterator()) EXPECT_EQ(shape.triangles[i++], mesh->GetTriangle(t));
  EXPECT_NE(VRKPolyFileOBJ().Write("/no/such/folder/file.obj"), 0);
}

TEST(ObjFiles, AreReadWithPolygonsAndRefusedWithAReason) {
  // Corner -1 means the latest vertex, here 4, and the polygon 1 2 3 4 is split into a fan from
  // its first corner.
  std::istringstream good(
      "# comment\nv 0 0 0\r\nv +1 0 1e-3\nv 1 1 0\nvn 0 0 1\nv 0 1 0 1.0\nf 1/2/3 2//1 3/1 -1\n");
  const support::Shape shape = support::ReadObj(good, "good");
  EXPECT_EQ(shape.points.size(), 4u);
  EXPECT_EQ(shape.triangles, (std::vector<std::array<int, 3>>{{1, 2, 3}, {1, 3, 4}}));

  const std::pair<const char*, const char*> cases[] = {
      {"v 0 0\n", "a coordinate is no finite number"},
      {"v 0 nan 0\n", "a coordinate is no finite number"},
      {"v 0 1e999 0\n", "a coordinate is no finite number"},
      {"v 0 0 0\nf 1 1 1\n", "a face names a vertex twice"},
      {"v 0 0 0\nf 1 2 3\n", "a face names an unknown vertex"},
      {"v 0 0 0\nf 1 0 1\n", "a face names an unknown vertex"},
      {"v 0 0 0\nf 1 -2 1\n", "a face names an unknown vertex"},
      {"v 0 0 0\nf 1 99999999999 1\n", "a corner is no vertex number"},
      {"v 0 0 0\nf a b c\n", "a corner is no vertex number"},
      {"v 0 0 0\nf 1 1\n", "a face has fewer than three corners"},
  };
  for (const auto& [text, reason] : cases) {
    // Reaching ADD_FAILURE means that bad text was accepted. Only part of the message is compared,
    // so it may say more than the reason.
    std::istringstream input(text);
    try {
      support::ReadObj(input, "bad.obj");
      ADD_FAILURE() << text;
    } catch (const std::runtime_error& error) {
      EXPECT_NE(std::string(error.what()).find(reason), std::string::npos) << error.what();
    }
  }
  EXPECT_THROW(support::ReadObj("/no/such/file.obj"), std::runtime_error);
  // A folder can be opened as a stream on some systems although reading it fails, so that must be
  // reported too.
  EXPECT_THROW(support::ReadObj("/"), std::runtime_error);
}

}  // namespace
