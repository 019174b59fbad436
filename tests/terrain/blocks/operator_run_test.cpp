// What all terrain operators have in common: their reports, interruption, threads, odd meshes.
#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <iostream>
#include <mutex>
#include <set>
#include <sstream>

#include "VRKPolyCriticalMorseIndexOperator.h"
#include "VRKPolyFlatAreaTilter.h"
#include "VRKPolyRidgeValleyOperator.h"
#include "VRKPolyRingOperator.h"
#include "VRKPolySimplificationOperator.h"
#include "VRKPolyTerrainChecker.h"
#include "VRKPolyVertexGradientOperator.h"
#include "blocks/standard_output.h"
#include "support/terrains.h"
#include "system/output.h"
#include "system/parallel.h"
#include "terrain/interrupter.h"

namespace {

using Results = std::vector<double>;

struct Operator {
  // Hides the type of an operator behind functions, so that the tests can treat different ones
  // alike. Copies refer to the same operator, because the functions share its ownership.
  std::string name;
  std::function<void(VRKIPolyOperatorObserver*)> setObserver;
  std::function<HRESULT()> run;
  std::function<bool()> isComputed;
  std::function<Results()> getResults;  // one or more numbers per element that has a result
};

template <class T, class GetResults>
Operator Wrap(const char* name, std::unique_ptr<T> made, GetResults getResults) {
  // std::function takes only what can be copied, which a unique_ptr is not, so the ownership is
  // shared by the four functions instead.
  const std::shared_ptr<T> shared = std::move(made);
  return {name, [=](VRKIPolyOperatorObserver* observer) { shared->SetObserver(observer); },
          [=] { return shared->Run(); }, [=] { return shared->IsComputed(); },
          [=] { return getResults(*shared); }};
}

std::vector<Operator> MakeOperators(const VRKIPolyMesh& mesh) {
  // The functions keep a reference to the mesh, which must therefore outlive the operators. Each
  // call makes new operators that have not run.
  const auto getKinds = [&mesh](VRKPolyCriticalMorseIndexOperator& operation) {
    Results kinds;
    // Elements for which the operator has no answer are left out. Before a run, or after an
    // interrupted one, the list is therefore empty, which the interruption test relies on.
    for (int v = 1, kind = 0; v <= mesh.GetNbVertices(); ++v)
      if (operation.GetIndex(v, kind) >= 0) kinds.push_back(kind);
    return kinds;
  };
  const auto getSlopes = [&mesh](VRKPolySteepestSlopeOperator& operation) {
    Results slopes;
    VRKMathVector d;
    for (const int t : mesh.GetTriangleIterator())
      if (operation.GetSlopeAtTriangle(t, d) >= 0) slopes.insert(slopes.end(), {d.x, d.y, d.z});
    return slopes;
  };
  const auto getEdges = [](VRKPolyRidgeValleyOperator& operation) {
    Results edges;
    // Ridges come first, then valleys, each edge with four numbers. The order in the operator's
    // lists is kept, so a comparison of results also compares that order.
    for (const auto& list : {operation.GetRidges(), operation.GetValleys()})
      for (const auto& edge : list)
        for (const int number : {edge.vertex1, edge.vertex2, edge.triangle1, edge.triangle2})
          edges.push_back(number);
    return edges;
  };
  const VRKTolerance& tolerance = VRKGetDefaultTolerance();
  return {Wrap("VRKPolySteepestSlopeOperatorImpl",
               VRKPolySteepestSlopeOperator::CreateInstance(mesh, tolerance), getSlopes),
          Wrap("VRKPolyCriticalMorseIndexOperatorImpl",
               VRKPolyCriticalMorseIndexOperator::CreateInstance(mesh), getKinds),
          Wrap("VRKPolyCriticalMorseIndexOperatorImplGen",
               VRKPolyCriticalMorseIndexOperator::CreateInstance2(mesh), getKinds),
          Wrap("VRKPolyRidgeValleyOperatorImpl2", VRKPolyRidgeValleyOperator::CreateInstance(mesh, tolerance),
               getEdges)};
}

// Writes down what it hears.
struct Recorder final : VRKIPolyOperatorObserver {
  void BeginStep(const char* name, const char* step) override {
    steps.push_back(std::string(name) + " " + step);
  }
  void Progress(double fraction, const char* label) override {
    // Progress can be reported from several threads at once, and both the map and the sets in it
    // change here.
    const std::lock_guard lock(mutex);
    fractions[label].insert(fraction);
  }
  void AnnounceSubOperators(const std::string& name,
                            const std::unordered_map<std::string, int>& closure) override {
    // An operator must be part of the closure that it announces.
    EXPECT_EQ(closure.count(name), 1u);
    announced.push_back(name);
  }
  void SetErrorCode(int code) override { codes.push_back(code); }

  std::mutex mutex;
  std::vector<std::string> steps, announced;
  // A multiset, because a fraction that was reported twice has to remain visible.
  std::map<std::string, std::multiset<double>> fractions;
  std::vector<int> codes;
};

TEST(TerrainOperatorThreads, ReportEveryElementOnce) {
  const auto mesh = support::MakeMesh(support::RandomTerrain(12, 10, 5, 3));
  for (const Operator& operation : MakeOperators(*mesh)) {
    SCOPED_TRACE(operation.name);
    Recorder recorder;
    operation.setObserver(&recorder);
    ASSERT_EQ(operation.run(), S_OK);
    EXPECT_EQ(recorder.announced, std::vector{operation.name});
    EXPECT_EQ(std::count(recorder.steps.begin(), recorder.steps.end(), operation.name + " Run"), 1);
    // With n elements the fractions are 0, 1/n, ... up to (n − 1)/n, plus the 0 at the start: n +
    // 1 entries, n of them different. The terrain has 13² = 169 vertices and 2 · 12² = 288
    // triangles, so for vertices the largest is 168/169.
    const std::multiset<double>& fractions = recorder.fractions[operation.name + "::Run"];
    const std::size_t count = fractions.size() - 1;  // 0 is reported at the start too
    EXPECT_TRUE(count == 169 || count == 288);
    EXPECT_EQ(std::set(fractions.begin(), fractions.end()).size(), count);
    EXPECT_EQ(*fractions.rbegin(), static_cast<double>(count - 1) / static_cast<double>(count));

    std::ostringstream text;  // a second run does nothing
    const std::size_t nbSteps = recorder.steps.size();
    std::ostream* const former = VRKHVMOutput::SetTarget(&text);
    // The results are still there, so the run only says that it skips them and announces no
    // further step.
    EXPECT_EQ(operation.run(), S_OK);
    VRKHVMOutput::SetTarget(former);
    EXPECT_EQ(text.str(), operation.name + "::RunImpl : results have already been computed - skip\n");
    EXPECT_EQ(recorder.steps.size(), nbSteps);
  }
}

TEST(TerrainOperators, TellWhyTheyFail) {
  const auto mesh = support::MakeMesh(support::Patch(4, 4, 4, 4));
  Recorder recorder;
  const auto rings = VRKPolyRingOperator::CreateInstance(*mesh);
  const auto kinds = VRKPolyCriticalMorseIndexOperator::CreateInstance(*mesh);
  const auto slopes = VRKPolySteepestSlopeOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
  rings->SetObserver(&recorder);
  kinds->SetObserver(&recorder);
  slopes->SetObserver(&recorder);
  std::vector<int> ring;
  int kind = 0;
  VRKMathVector slope;
  // Nothing has run yet, so each question is refused, and each refusal sends the observer its own
  // code, in the order of the questions.
  EXPECT_EQ(rings->GetOrderedOneRing(1, ring), E_FAIL);
  EXPECT_EQ(kinds->GetIndex(1, kind), E_FAIL);
  EXPECT_EQ(slopes->GetSlopeAtTriangle(1, slope), E_FAIL);
  EXPECT_EQ(recorder.codes, (std::vector{7, 22, 14}));
}

// Beyond the range of numbers: the second run fails as the first one does.
TEST(TerrainOperators, StayFailed) {
  // Sides become about 1e81 long and the normals of triangles about 1e162. The square of such a
  // normal, about 1e324, is beyond the largest double, near 1.8e308.
  const auto huge = support::MakeMesh(support::Scaled(support::RandomTerrain(10, 10, 8, 1), 1e80));
  const auto edges = VRKPolyRidgeValleyOperator::CreateInstance(*huge, VRKGetDefaultTolerance());
  EXPECT_EQ(edges->Run(), E_FAIL);
  EXPECT_EQ(edges->Run(), E_FAIL);
}

TEST(TerrainOperatorThreads, InterruptionLeavesNothingHalfDone) {
  const auto mesh = support::MakeMesh(support::RandomTerrain(20, 10, 5, 3));
  // Results of runs that nobody interrupts, in the order of MakeOperators, as a measure for all
  // those below.
  std::vector<Results> expected;
  for (const Operator& operation : MakeOperators(*mesh)) {
    operation.run();
    expected.push_back(operation.getResults());
  }
  // The terrain has 21² = 441 vertices and 2 · 20² = 800 triangles. The numbers range from the
  // first question to far beyond both counts, and 440 and 799 are one less than each.
  for (const int n : {0, 1, 99, 440, 499, 799, 899, 1599, 4999}) {
    const std::vector<Operator> operators = MakeOperators(*mesh);
    for (std::size_t i = 0; i < operators.size(); ++i) {
      SCOPED_TRACE(operators[i].name + " at question " + std::to_string(n));
      Interrupter interrupter(n);
      operators[i].setObserver(&interrupter);
      // An interruption is not a failure: the run still returns S_OK, and only IsComputed tells
      // that there are no results.
      EXPECT_EQ(operators[i].run(), S_OK);
      EXPECT_EQ(operators[i].isComputed(), !interrupter.HasInterrupted());
      EXPECT_EQ(operators[i].getResults(), interrupter.HasInterrupted() ? Results{} : expected[i]);
      // The interrupter dies at the end of this pass of the loop while the operator lives on, so
      // it has to be taken off. The run after it must start from nothing and still reach the full
      // results.
      operators[i].setObserver(nullptr);
      EXPECT_EQ(operators[i].run(), S_OK);
      EXPECT_EQ(operators[i].getResults(), expected[i]);
    }
  }
}

// The tilter stops between two passes, gives the terrain back as it was, and starts afresh.
TEST(TerrainOperators, TilterStartsAfreshAfterAnInterruption) {
  const support::Shape shape = support::PlateauTerrain(20, 10, 6, 1, 3);
  const auto other = support::MakeMesh(shape);
  // The same terrain tilted without a break, to compare the final heights with.
  VRKPolyFlatAreaTilter::CreateInstance(*other, VRKGetDefaultTolerance())->Run();
  for (const bool throws : {false, true}) {
    Interrupter observer(0, throws);
    const auto mesh = support::MakeMesh(shape);
    const auto tilter = VRKPolyFlatAreaTilter::CreateInstance(*mesh, VRKGetDefaultTolerance());
    tilter->SetObserver(&observer);
    // The observer can stop the run by its answer or by throwing. An exception passes through Run
    // to the caller, and the terrain must be restored on that way too.
    if (throws)
      EXPECT_THROW(tilter->Run(), std::runtime_error);
    else
      EXPECT_EQ(tilter->Run(), S_OK);
    EXPECT_FALSE(tilter->HasResults());
    ASSERT_EQ(mesh->GetNbVertices(), static_cast<int>(shape.points.size()));
    for (const int v : mesh->GetVertexIterator()) ASSERT_EQ(mesh->GetVertexPosition(v), shape.points[v - 1]);
    // The observer is still in place, but it stops a run only once, so this one goes through to
    // the end.
    EXPECT_EQ(tilter->Run(), S_OK);
    EXPECT_TRUE(tilter->HasResults());
    for (const int v : other->GetVertexIterator())
      ASSERT_EQ(mesh->GetVertexPosition(v), other->GetVertexPosition(v));
  }
}

TEST(TerrainOperatorThreads, AreTheSameOnOneThreadAndOnSeveral) {
  const auto getResults = [] {
    const auto mesh = support::MakeMesh(support::PlateauTerrain(50, 10, 30, 1, 3));
    std::vector<Results> results;
    // The same mesh is used level first and then tilted. The operators are made anew for each
    // round, because one that has computed its results would not look at the changed heights.
    for (const bool isTilted : {false, true}) {
      if (isTilted) VRKPolyFlatAreaTilter::CreateInstance(*mesh, VRKGetDefaultTolerance())->Run();
      for (const Operator& operation : MakeOperators(*mesh)) {
        operation.run();
        results.push_back(operation.getResults());
      }
    }
    return results;
  };
  const std::vector<Results> several = getResults();
  // Holds until the end of the test, so the runs on several threads have to come first. The
  // results are compared to the last bit: they may not depend on how the work is shared out.
  const tbb::global_control oneThread(tbb::global_control::max_allowed_parallelism, 1);
  EXPECT_EQ(getResults(), several);
}

// An application that shows the standard output in a window of its own puts a buffer there that knows no
// lock.
TEST(TerrainOperatorThreads, WriteOneLineAtATime) {
  struct Window final : std::stringbuf {
    std::streamsize xsputn(const char* text, std::streamsize size) override {
      // The count before the increment is above 0 when another thread is still inside this
      // function. Both counters are atomic so that the check itself holds even if the writers do
      // overlap.
      nbAtOnce += nbWriters++ > 0;
      const std::streamsize written = std::stringbuf::xsputn(text, size);
      --nbWriters;
      return written;
    }
    std::atomic<int> nbWriters{0}, nbAtOnce{0};
  } window;
  std::streambuf* const former = std::cout.rdbuf(&window);
  VRKParallelFor(0, 10000, [](int i) { WriteToStandardOutput(std::to_string(i)); });
  // Must happen before window goes out of scope, or std::cout would be left with a buffer that no
  // longer exists.
  std::cout.rdbuf(former);
  EXPECT_EQ(window.nbAtOnce, 0);
  std::istringstream lines(window.str());
  std::set<int> numbers;
  // Lines that ran into each other would join or break up numbers, and fewer than 10000 different
  // ones would be read.
  for (int number; lines >> number;) numbers.insert(number);
  EXPECT_EQ(numbers.size(), 10000u);
}

TEST(TerrainOperators, WriteTheirTimes) {
  const auto mesh = support::MakeMesh(support::RandomTerrain(4, 10, 5, 3));
  // Reads two channels: what goes to the output target ends up in messages, what goes to standard
  // output is returned. The operator is new each time, since one with results would skip its work.
  const auto runAndRead = [&](auto operation, std::string& messages) {
    std::ostringstream text;
    std::ostream* const former = VRKHVMOutput::SetTarget(&text);
    testing::internal::CaptureStdout();
    operation->Run();
    VRKHVMOutput::SetTarget(former);
    messages = text.str();
    return testing::internal::GetCapturedStdout();
  };
  const auto makeSlopes = [&] {
    return VRKPolySteepestSlopeOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
  };
  std::string messages;
  std::string output = runAndRead(makeSlopes(), messages);
  // The time itself varies, so only the text before and after it is compared.
  EXPECT_TRUE(output.starts_with("elapsed time (SlopeOpe: ") && output.ends_with("s (K_PPL)\n")) << output;
  EXPECT_EQ(messages, "");

  // The environment belongs to the whole process. The variable is set just for this run and
  // removed right after it, so that later tests do not see it.
  setenv("WATERSHED_ENABLE_TIMER", "1", 1);
  runAndRead(makeSlopes(), messages);
  unsetenv("WATERSHED_ENABLE_TIMER");
  const std::string label = "VRKPolySteepestSlopeOperatorImpl::RunImpl";
  EXPECT_TRUE(messages.starts_with(label + " -- Start\n" + label + " -- End --> ")) << messages;

  setenv("WATERSHED_DISABLE_MT", "1", 1);  // the loops of some operators run on this thread then
  output = runAndRead(VRKPolyRingOperator::CreateInstance(*mesh), messages);
  unsetenv("WATERSHED_DISABLE_MT");
  EXPECT_EQ(output, "");
}

TEST(TerrainOperators, TakeOddMeshes) {
  const std::vector<VRKMathPoint> points{{0, 0, 0},   {10, 0, 1}, {0, 10, 2},
                                         {10, 10, 5}, {5, 5, 9},  {99, 99, 99}};
  // Without triangles; one triangle; three on the edge from 1 to 2; two that touch in vertex 1
  // only. A mesh without any points is added below, and point 6 belongs to no triangle in any of
  // them.
  const std::vector<std::vector<std::array<int, 3>>> meshes{
      {}, {{1, 2, 3}}, {{1, 2, 3}, {1, 2, 4}, {1, 2, 5}}, {{1, 2, 3}, {1, 4, 5}}};
  std::vector<VRKPolyPtr<VRKIPolyMesh>> all{VRKIPolyMesh::New()};
  for (const auto& triangles : meshes) all.push_back(VRKIPolyMesh::New(points, triangles));
  for (const auto& mesh : all) {
    for (const Operator& operation : MakeOperators(*mesh)) {
      const HRESULT status = operation.run();
      // Only the operator for inner vertices may refuse such a mesh; the others have to cope.
      EXPECT_TRUE(status == S_OK || operation.name == "VRKPolyCriticalMorseIndexOperatorImpl");
      EXPECT_EQ(operation.run(), status);  // a failed run stays failed
    }
    const auto gradients = VRKPolyVertexGradientOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
    // Point 6 has no triangle from which a gradient could be formed, so only the mesh without
    // points succeeds.
    EXPECT_EQ(gradients->Run(), mesh->GetNbVertices() == 0 ? S_OK : E_FAIL);  // vertices without triangles
    std::vector<int> overhanging;
    EXPECT_EQ(VRKPolyTerrainChecker(*mesh).GetOverhangingTriangles(overhanging), S_OK);

    VRKPolyFiltrationOperator::Simplices_t simplices;
    // These steps build on each other: the filtration fills the simplices, the pairing turns them
    // into the tree, and the simplification takes the tree.
    EXPECT_EQ(VRKPolyFiltrationOperator::CreateInstance(*mesh)->RunFiltration(simplices), S_OK);
    VRKPolyPairingOperator::Tree_t tree(VRKPolyPairingOperator::Tree_t::AllMerges);
    EXPECT_EQ(VRKPolyPairingOperator::CreateTotalPairingInstance(*mesh, simplices)->Run(tree), S_OK);
    const auto simplification =
        VRKPolySimplificationOperator::CreateInstance(*mesh, VRKGetDefaultTolerance());
    EXPECT_EQ(simplification->Simplification(1, tree), S_OK);
    // Comes last because it may change the mesh that the operators above refer to.
    EXPECT_EQ(VRKPolyFlatAreaTilter::CreateInstance(*mesh, VRKGetDefaultTolerance())->Run(), S_OK);
  }
}

}  // namespace
