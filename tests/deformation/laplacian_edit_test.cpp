/*
 * Tests the editing of a mesh by handles: vertices get a displacement, and Run moves the rest
 * along by solving for a smooth field. Results are compared with rigid moves, where the answer is
 * known, or with a dense solution built here from the definition of the operator. The positions at
 * rest are read before Run, because it writes into the mesh itself. Further tests cover the
 * matrix, refused input, the queries on the moved mesh and the debug files.
 */
#include <gtest/gtest.h>

#include <Eigen/Dense>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <locale>
#include <random>
#include <sstream>

#include "VRKPolyLaplacianEditOper.h"
#include "math/matrix.h"
#include "norm_of_square.h"
#include "support/messages.h"
#include "support/obj_reader.h"
#include "support/shapes.h"

namespace {

using Mesh = VRKPolyPtr<VRKIPolyMesh>;

// In the order of the iterator, so the tests find vertex v at index v - 1.
std::vector<VRKMathPoint> GetPositions(const Mesh& mesh) {
  std::vector<VRKMathPoint> positions;
  for (const int v : mesh->GetVertexIterator()) positions.push_back(mesh->GetVertexPosition(v));
  return positions;
}

// The lists must be in the same order, and b at least as long as a.
double GetLargestDistance(const std::vector<VRKMathPoint>& a, const std::vector<VRKMathPoint>& b) {
  double largest = 0;
  for (std::size_t i = 0; i < a.size(); ++i) largest = std::max(largest, a[i].DistanceTo(b[i]));
  return largest;
}

class LaplacianEdit : public testing::Test {
 protected:
  support::Messages m_Messages;
};

TEST_F(LaplacianEdit, OneHandleMovesItsPartAndNoOther) {
  support::Shape lonely;
  lonely.points = {{50, 0, 0}};
  const support::Shape part = support::Icosphere(3, 2);
  const Mesh mesh = support::MakeMesh(
      support::Joined(support::Joined(part, lonely), support::Moved(support::Icosphere(1, 1), {9, 0, 0})));
  const std::vector<VRKMathPoint> rest = GetPositions(mesh);
  const auto edit = VRKCreateLaplacianEditOper(mesh.get());
  const VRKMathVector displacement{1, -2, 0.5};
  EXPECT_EQ(edit->SetHandle(5, displacement), S_OK);
  ASSERT_EQ(edit->Run(), S_OK);

  std::vector<VRKMathPoint> expected = rest;
  // One handle holds nothing back, so its whole part follows without bending. The lonely vertex
  // and the second ball have no edge to it and must stay.
  for (std::size_t i = 0; i < part.points.size(); ++i) expected[i] += displacement;
  EXPECT_LT(GetLargestDistance(GetPositions(mesh), expected), 1e-6);
}

// Also where thousands of triangles meet in a vertex, and two such vertices share their neighbours.
TEST(NormOfSquare, IsThatOfTheProduct) {
  // Revolved, its two ends become vertices with 500 neighbours each, and these are the same ones
  // for both.
  const std::vector<VRKMathPoint2D> spindle{{0, -5}, {3, 0}, {0, 7}};
  for (const support::Shape& shape : {support::Revolved(spindle, false, 500),
                                      support::CappedTube(2, 5, 300, 2), support::Icosphere(3, 2)}) {
    const Mesh mesh = support::MakeMesh(support::WithNoise(shape, 0.01, 1));
    VRKMathSparseMxNMatrix laplacian;
    VRKRawCollint vertices;
    ASSERT_EQ(VRKPolyLaplacianEditOper::ComputeLaplacian(mesh.get(), {}, laplacian, vertices), S_OK);
    // Forms the product in full, which GetNormOfSquare is compared with to 12 digits.
    const double expected = VRKMathSparseMxNMatrix(laplacian * laplacian).norm();
    EXPECT_NEAR(GetNormOfSquare(laplacian), expected, 1e-12 * expected);
  }
}

TEST_F(LaplacianEdit, FarEndOfALongTubeFollows) {
  constexpr int around = 12;
  const Mesh mesh = support::MakeMesh(support::Tube(1, 1500, around, 3000));
  std::vector<VRKMathPoint> expected = GetPositions(mesh);
  const auto edit = VRKCreateLaplacianEditOper(mesh.get());
  const VRKMathVector displacement{0.3, 2, -1};
  for (const int v : mesh->GetVertexIterator())
    if (mesh->GetVertexPosition(v).z < 1e-9) edit->SetHandle(v, displacement);
  EXPECT_EQ(edit->GetNbHandles(), around);
  ASSERT_EQ(edit->Run(), S_OK);
  // The number of entries in one triangle of a symmetric matrix, diagonal included: 36,000 *
  // 36,001 / 2 = 648,018,000. The mesh has 3001 * 12 = 36,012 vertices, and 12 of them are
  // handles.
  EXPECT_TRUE(m_Messages.Contain(" / 648018000 => "));  // 36,000 free vertices
  for (VRKMathPoint& p : expected) p += displacement;
  EXPECT_LT(GetLargestDistance(GetPositions(mesh), expected), 1e-6);
}

// Joined to each other, the neighbours of the two centres would be 200 million pairs.
TEST_F(LaplacianEdit, CentreOfALargeFanCostsNoMoreThanOthers) {
  const Mesh mesh = support::MakeMesh(support::CappedTube(10, 5, 10000, 1));
  std::vector<VRKMathPoint> expected = GetPositions(mesh);
  const auto edit = VRKCreateLaplacianEditOper(mesh.get());
  const VRKMathVector displacement{1, 2, 3};
  edit->SetHandle(7, displacement);
  ASSERT_EQ(edit->Run(), S_OK);
  for (VRKMathPoint& p : expected) p += displacement;
  EXPECT_LT(GetLargestDistance(GetPositions(mesh), expected), 1e-6);
}

// The operator as a full matrix in the order of the vertices, straight from its definition.
Eigen::MatrixXd MakeDenseOperator(const Mesh& mesh, double biLaplacianWeight) {
  const int size = mesh->GetNbVertices();
  Eigen::MatrixXd laplacian = Eigen::MatrixXd::Zero(size, size);
  for (int a = 1; a <= size; ++a) {
    for (int b = 1; b <= size; ++b)
      if (a != b && mesh->IsEdge(a, b))
        laplacian(a - 1, b - 1) =
            -1 / (mesh->GetVertexPosition(a).DistanceTo(mesh->GetVertexPosition(b)) + 0.001);
    // Taken while the diagonal is still 0, so it adds up the neighbours alone.
    const double sum = -laplacian.row(a - 1).sum();
    laplacian(a - 1, a - 1) = sum;
    // Comes after the diagonal is set, so that it is divided too and the row still sums to 0. The
    // 0.001 also keeps a vertex without edges from dividing 0 by 0.
    laplacian.row(a - 1) /= sum + 0.001;
  }
  if (biLaplacianWeight <= 0) return laplacian;
  const Eigen::MatrixXd square = laplacian * laplacian;
  // The ratio of the norms gives the square the size of the laplacian before it is weighted: with
  // a weight of 1 both terms would count alike, whatever the size of the mesh.
  return laplacian + biLaplacianWeight * laplacian.norm() / square.norm() * square;
}

TEST_F(LaplacianEdit, ThreadsAgreeWithADenseLeastSquaresSolution) {
  const support::Shape sheet = support::WithNoise(support::Patch(19, 9, 19, 9), 0.3, 4);
  const support::Shape fans = support::CappedTube(5, 3, 210, 1);
  std::mt19937 random(2);
  std::uniform_real_distribution<double> component(-2, 2);
  for (const auto& [shape, weight] :
       {std::pair{sheet, 0.0}, {sheet, 0.01}, {sheet, 0.2}, {sheet, 5.0}, {fans, 0.01}, {fans, 5.0}}) {
    const Mesh mesh = support::MakeMesh(shape);
    const int size = mesh->GetNbVertices();
    const std::vector<VRKMathPoint> rest = GetPositions(mesh);
    const auto edit = VRKCreateLaplacianEditOper(mesh.get());
    edit->SetBiLaplacianWeight(weight);
    // No handle is known yet: the loop below turns the columns of the handles into the right side.
    Eigen::MatrixXd columns = MakeDenseOperator(mesh, weight), right = Eigen::MatrixXd::Zero(size, 3);
    std::vector<VRKMathPoint> expected = rest;
    for (int i = 0; i < 10; ++i) {
      const int vertex = 1 + static_cast<int>(random() % size);
      const VRKMathVector d{component(random), component(random), component(random)};
      // Skips a vertex that has been drawn before. A second handle would replace the first in the
      // operator, while here both would be added up.
      if (expected[vertex - 1] != rest[vertex - 1]) continue;
      edit->SetHandle(vertex, d);
      expected[vertex - 1] += d;
      // The displacement of a handle is known, so its share of the equations goes to the right
      // side and its column drops out.
      right -= columns.col(vertex - 1) * ToEigen(d).transpose();
      columns.col(vertex - 1).setZero();  // the solution of least norm is 0 there
    }
    // This decomposition gives the solution of least norm, which the zeroed columns rely on: any
    // other might put a value on a handle.
    const Eigen::MatrixXd solution = columns.completeOrthogonalDecomposition().solve(right);
    for (int i = 0; i < size; ++i) expected[i] += ToVector(solution.row(i).transpose());
    ASSERT_EQ(edit->Run(), S_OK);
    EXPECT_LT(GetLargestDistance(GetPositions(mesh), expected), 1e-5) << weight;
    // The message belongs to the runs with the squared term; at weight 0 it must be missing.
    EXPECT_EQ(m_Messages.Contain("SchurNorm"), weight > 0);
  }
}

TEST_F(LaplacianEdit, EveryRunStartsFromTheFirstShape) {
  const Mesh mesh = support::MakeMesh(support::Patch(10, 10, 10, 10));
  const auto edit = VRKCreateLaplacianEditOper(mesh.get());
  const std::vector<VRKMathPoint> rest = GetPositions(mesh);
  ASSERT_EQ(edit->Run(), S_OK);  // no handle: nothing moves
  EXPECT_EQ(GetPositions(mesh), rest);
  // After a run a vertex that had no handle can no longer get one: the result is 1 with a message,
  // neither S_OK nor E_FAIL.
  EXPECT_EQ(edit->SetHandle(1, {0, 0, 1}), 1);
  EXPECT_TRUE(m_Messages.Contain(" Error : Set of new Indes is forbiden !\n"));

  const auto bend = VRKCreateLaplacianEditOper(mesh.get());
  bend->SetHandle(1, {0, 0, 7});
  // Replaces the 7 of the line before, and the vertex still counts as one handle.
  bend->SetHandle(1, {0, 0, 1});
  bend->SetHandle(121, {0, 0, 0});
  EXPECT_EQ(bend->GetNbHandles(), 2);
  ASSERT_EQ(bend->Run(), S_OK);
  const std::vector<VRKMathPoint> bent = GetPositions(mesh);
  EXPECT_EQ(bent[0], rest[0] + VRKMathVector(0, 0, 1));
  // Starting from the bent shape would add the displacement again, so equal positions show that
  // the run goes back to the shape at rest.
  ASSERT_EQ(bend->Run(), S_OK);
  EXPECT_EQ(GetPositions(mesh), bent);
  // A vertex that is a handle already may change its displacement after a run.
  EXPECT_EQ(bend->SetHandle(1, {0, 0, 2}), S_OK);
  ASSERT_EQ(bend->Run(), S_OK);
  for (std::size_t i = 0; i < rest.size(); ++i)
    EXPECT_NEAR((GetPositions(mesh)[i] - rest[i]).z, 2 * (bent[i] - rest[i]).z, 1e-6);
}

TEST_F(LaplacianEdit, RefusesWhatItCannotDo) {
  const Mesh mesh = support::MakeMesh(support::Patch(1, 1, 1, 1));
  const std::vector<VRKMathPoint> rest = GetPositions(mesh);
  const auto edit = VRKCreateLaplacianEditOper(mesh.get());
  // The vertices are 1 to 4, so 0 and 5 lie just outside.
  for (const int unknown : {-3, 0, 5}) {
    EXPECT_EQ(edit->SetHandle(unknown, {}), E_FAIL);
    EXPECT_TRUE(m_Messages.Contain("ERROR :Ptr NULL Found in VRKPolyLaplacianEditImp at line  "));
  }
  EXPECT_EQ(edit->SetHandle(1, {0, std::nan(""), 0}), E_FAIL);
  // With all four as handles no vertex is left to solve for, so the run fails and leaves the mesh
  // as it was.
  for (int v = 1; v <= 4; ++v) EXPECT_EQ(edit->SetHandle(v, {1, 1, 1}), S_OK);
  // Clears the messages so far; otherwise the check after the run could find an earlier one.
  m_Messages.Take();
  EXPECT_EQ(edit->Run(), E_FAIL);
  EXPECT_TRUE(m_Messages.Contain("ERROR :Ptr NULL Found"));
  EXPECT_EQ(GetPositions(mesh), rest);

  const Mesh empty = VRKIPolyMesh::New();
  EXPECT_EQ(VRKCreateLaplacianEditOper(empty.get())->Run(), E_FAIL);

  const auto without = VRKCreateLaplacianEditOper(nullptr);
  VRKMathPoint projected;
  VRKRawCollint ring;
  int nearest;
  EXPECT_EQ(without->SetHandle(1, {}), E_FAIL);
  EXPECT_EQ(without->Run(), E_FAIL);
  EXPECT_EQ(without->GetNeighborsInSphere({}, 1, 1, ring), E_FAIL);
  // ProjectOnMesh reports failure by 666 and success by 0, unlike the calls around it.
  EXPECT_EQ(without->ProjectOnMesh({}, projected, nearest), 666);
}

TEST_F(LaplacianEdit, LaplacianPutsFixedVerticesLast) {
  const Mesh mesh = support::MakeMesh(support::Patch(2, 2, 2, 2));
  VRKMathSparseMxNMatrix matrix;
  VRKRawCollint order;
  ASSERT_EQ(
      VRKPolyLaplacianEditOper::ComputeLaplacian(mesh.get(), std::vector{7, 2, 7, 99, -1}, matrix, order),
      S_OK);
  EXPECT_EQ(order, (VRKRawCollint{1, 3, 4, 5, 6, 8, 9, 2, 7}));
  EXPECT_LT((matrix * Eigen::VectorXd::Ones(9)).lpNorm<Eigen::Infinity>(), 1e-15);
  // Row 0 is vertex 1 and column 2 is vertex 4. Vertex 1 has two neighbours at distance 1 and one
  // across the diagonal, which gives about −0.369. The division of the row by its sum cancels out
  // in the ratio.
  EXPECT_NEAR(matrix.coeff(0, 2) / matrix.coeff(0, 0),
              -1 / 1.001 / (2 / 1.001 + 1 / (std::sqrt(2.0) + 0.001)), 1e-12);
}

TEST_F(LaplacianEdit, FindsPointsOfTheMovedMesh) {
  const Mesh mesh = support::MakeMesh(support::Patch(4, 4, 4, 4));
  const auto edit = VRKCreateLaplacianEditOper(mesh.get());
  VRKMathPoint projected;
  int nearest = 0;
  EXPECT_EQ(edit->ProjectOnMesh({1.1, 2.05, 9}, projected, nearest), 0);
  EXPECT_LT(projected.DistanceTo({1.1, 2.05, 0}), 1e-12);
  EXPECT_EQ(mesh->GetVertexPosition(nearest), VRKMathPoint(1, 2, 0));
  // A single handle lifts the whole sheet by 3, so the second projection shows that the query
  // follows the moved positions.
  edit->SetHandle(1, {0, 0, 3});
  ASSERT_EQ(edit->Run(), S_OK);
  edit->ProjectOnMesh({1.1, 2.05, 9}, projected, nearest);
  EXPECT_NEAR(projected.z, 3, 1e-6);

  VRKRawCollint ring;
  const VRKMathPoint centre = mesh->GetVertexPosition(13);
  edit->GetNeighborsInSphere(centre, 13, 0, ring);
  EXPECT_EQ(ring, VRKRawCollint{13});
  // Vertex 13 is the middle of 5 by 5. Its neighbours at distance 1 fall within 1.1, those at √2
  // do not. The starting vertex comes first.
  edit->GetNeighborsInSphere(centre, 13, 1.1, ring);
  EXPECT_EQ(ring, (VRKRawCollint{13, 8, 12, 14, 18}));
}

TEST_F(LaplacianEdit, WritesDebugFilesIntoANamedFolder) {
  const auto folder = std::filesystem::temp_directory_path() / "laplacian_edit_test";
  std::filesystem::create_directories(folder);
  // The folder is taken from this variable. It is unset after the run, so that later tests write
  // no files.
  setenv("VRKCX_PolyHVM", folder.c_str(), 1);
  const Mesh mesh = support::MakeMesh(support::Patch(2, 1, 2, 1));
  const std::vector<VRKMathPoint> rest = GetPositions(mesh);
  const auto edit = VRKCreateLaplacianEditOper(mesh.get());
  edit->SetHandle(3, {0.1, -2, 1e-3});
  edit->SetHandle(1, {0, 0, 0});
  struct Punctuation : std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
  };
  // A decimal comma for all streams opened from now on: the files must keep their points all the
  // same. The former locale is put back before the files are read.
  const std::locale former = std::locale::global(std::locale(std::locale::classic(), new Punctuation));
  EXPECT_EQ(edit->Run(), S_OK);
  std::locale::global(former);
  unsetenv("VRKCX_PolyHVM");

  std::ifstream file(folder / "VRKPolyLaplacianEdit_Delta_1.txt");
  std::stringstream text;
  text << file.rdbuf();
  // In the order in which the handles were set, 3 before 1, and with the handle that does not
  // move.
  EXPECT_EQ(text.str(), "3  0.100000  -2.000000  0.001000\n1  0.000000  0.000000  0.000000\n");
  const support::Shape written = support::ReadObj((folder / "VRKPolyLaplacianEdit_InputMesh_1.obj").string());
  // The mesh is written as it was before the run moved it, without loss of digits.
  EXPECT_EQ(written.points, rest);
  std::filesystem::remove_all(folder);
}

}  // namespace
