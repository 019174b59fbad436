/*
 * Exercises what the system layer shares between threads or across the process: reference counts,
 * line output, parallel loops, the fatal error handler, temporary files and the object dictionary.
 * Where a test starts its own threads, it checks the totals after they have been joined, as the
 * end of a jthread's scope ensures. Tests that change process-wide state, such as the output
 * target, the handler or environment variables, first save the former value and put it back
 * afterwards, so that later tests are not disturbed.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <stdexcept>
#include <thread>

#include "system/environment.h"
#include "system/error.h"
#include "system/object_model.h"
#include "system/output.h"
#include "system/parallel.h"
#include "system/ref_counted.h"

namespace {

class Counted : public VRKPolyRefCounted {
 public:
  explicit Counted(int& nbDeleted) : m_NbDeleted(nbDeleted) {}

 private:
  // Private: code outside cannot delete an instance or put it on the stack, which leaves its end
  // to the handles.
  ~Counted() override { ++m_NbDeleted; }
  int& m_NbDeleted;
};

TEST(SharedThreads, DeleteAnObjectOnceAtTheEnd) {
  int nbDeleted = 0;
  VRKPolyPtr<Counted> first(new Counted(nbDeleted));
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([handle = first] {
        for (int k = 0; k < 2000; ++k) {
          VRKPolyPtr<const Counted> copy = handle;
          const VRKPolyPtr<const Counted> moved = std::move(copy);
          ASSERT_TRUE(moved);
        }
      });
  }
  EXPECT_EQ(nbDeleted, 0);
  // The count belongs to the object, so a handle made from a raw pointer shares it and keeps the
  // object alive when first lets go.
  const VRKPolyPtr<Counted> borrowed(first.get());
  first = {};
  EXPECT_EQ(nbDeleted, 0);
  const_cast<VRKPolyPtr<Counted>&>(borrowed) = {};
  EXPECT_EQ(nbDeleted, 1);
}

TEST(OutputThreads, WriteWholeLinesInOrder) {
  std::ostringstream target;
  std::ostream* const former = VRKHVMOutput::SetTarget(&target);
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([i] {
        for (int k = 0; k < 500; ++k) VRKHVMOutput::GetOut() << i << ' ' << k << " end" << '\n';
        VRKHVMOutput::GetOut() << i << " 500 end";  // unfinished: written with the end of the thread
      });
  }
  VRKHVMOutput::SetTarget(nullptr);
  VRKHVMOutput::GetOut() << "nobody reads this\n";
  VRKHVMOutput::SetTarget(former);

  std::istringstream lines(target.str());
  std::map<int, int> next;
  int thread = 0, number = 0;
  std::string end;
  while (lines >> thread >> number >> end) {
    ASSERT_EQ(number, next[thread]++);
    ASSERT_EQ(end.substr(0, 3), "end");
    // Text like "3 500 end5 17 end" yields "end5": the 5 is the next line's thread and 17 its
    // number. This is a loop, since that line may be an unfinished one too.
    while (number == 500 && end.size() > 3) {  // the next line begins here without a break
      thread = std::stoi(end.substr(3));
      ASSERT_TRUE(lines >> number >> end);
      ASSERT_EQ(number, next[thread]++);
    }
  }
  for (int i = 0; i < 8; ++i) EXPECT_GE(next[i], 500);
}

TEST(ParallelThreads, CoverARangeOnceAndPassErrorsOn) {
  for (const int size : {0, 1, 2, 5000}) {
    std::vector<int> counts(static_cast<std::size_t>(size));
    // Plain ints suffice only because no two calls get the same index.
    VRKParallelFor(0, size, [&](int i) { ++counts[i]; });
    EXPECT_EQ(std::count(counts.begin(), counts.end(), 1), size);
  }
  VRKParallelFor(3, -3, [](int) { FAIL(); });
  try {
    VRKParallelFor(0, 1000, [](int i) {
      if (i == 500) throw VRKInternalError("broken", "SomeClass");
    });
    FAIL();
  } catch (const VRKError& error) {
    EXPECT_STREQ(error.what(), "broken");
    EXPECT_EQ(error.GetClassName(), "SomeClass");
  }
}

// A loop that returns has done all its work, also when an error ends the loop round it meanwhile.
TEST(ParallelThreads, FinishLoopsInsideOneThatFails) {
  std::atomic<int> nbHalfDone = 0;
  for (int trial = 0; trial < 50; ++trial)
    EXPECT_THROW(VRKParallelFor(0, 64,
                                [&](int i) {
                                  if (i % 8 == 5) throw std::bad_alloc();
                                  std::atomic<int> nbDone = 0;
                                  VRKParallelFor(0, 2000, [&](int) { ++nbDone; });
                                  // An inner loop may be cut short by throwing, but if it returns,
                                  // all 2000 calls must have run.
                                  if (nbDone != 2000) ++nbHalfDone;
                                }),
                 std::bad_alloc);
  EXPECT_EQ(nbHalfDone, 0);
}

TEST(Error, LetsAHandlerTakeFatalOnes) {
  const VRKFatalHandler former = VRKSetFatalHandler(
      [](const char* text, const char*, int line) { throw std::runtime_error(text + std::to_string(line)); });
  try {
    VRKFatalError("AssertionFailed:x", "file", 12);
  } catch (const std::runtime_error& error) {
    EXPECT_STREQ(error.what(), "AssertionFailed:x12");
  }
  // The former handler has to be back before the death test, which expects the process to end.
  VRKSetFatalHandler(former);
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_DEATH(VRKFatalError("AssertionFailed:y", "file", 12), "AssertionFailed:y.*file.*12");
}

TEST(TempFile, DoesNotFollowAPreparedLink) {
  const std::filesystem::path path = VRKTempFile("vrk_test_dump.txt");
  ASSERT_FALSE(path.empty());
  const std::filesystem::path victim = path.string() + ".victim";
  std::ofstream(victim) << "precious";
  std::filesystem::create_symlink(victim, path);
  EXPECT_EQ(VRKTempFile("vrk_test_dump.txt"), path.string());
  // symlink_status looks at the link itself, so false means that the link is gone, whatever it
  // pointed to.
  EXPECT_FALSE(std::filesystem::exists(std::filesystem::symlink_status(path)));
  std::string text;
  std::ifstream(victim) >> text;
  EXPECT_EQ(text, "precious");
  std::filesystem::remove(victim);
}

TEST(TempFile, MakesItsFolderAndLeavesItThere) {
  const char* variables[] = {"TMPDIR", "TMP"};
  std::map<std::string, std::string> former;
  for (const char* variable : variables)
    if (const char* value = VRKGetEnv(variable)) former[variable] = value;
  // Only a path so far: the folder comes into being when the next call finds TMP naming it.
  const std::filesystem::path folder = VRKTempFile("vrk_test_folder");
  unsetenv("TMPDIR");
  setenv("TMP", folder.c_str(), 1);
  EXPECT_EQ(VRKTempFile("dump.txt"), (folder / "dump.txt").string());
  EXPECT_EQ(VRKTempFile(""), "");
  EXPECT_TRUE(std::filesystem::is_directory(folder));
  // remove throws on a folder that is not empty, so this also shows that no dump.txt was created.
  std::filesystem::remove(folder);
  // Unset first, so that a variable missing before is missing again.
  unsetenv("TMP");
  for (const auto& [variable, value] : former) setenv(variable.c_str(), value.c_str(), 1);
}

class Thing final : public VRKBaseUnknown {
 public:
  const char* IsA() const override { return "Thing"; }
  bool IsAKindOf(const char* name) const override { return std::string_view(name) == "Thing"; }
};

TEST(Dictionary, ForgetsAnEntryWithItsObject) {
  EXPECT_EQ(VRKFillDictionary::Create("TestType", "TestInterface"), nullptr);
  {
    // The constructor registers the creator and the destructor withdraws it, so the inner scope
    // sets how long Create finds it.
    const VRKFillDictionary entry("TestType", "TestInterface", []() -> std::unique_ptr<VRKBaseUnknown> {
      return std::make_unique<Thing>();
    });
    const auto thing = VRKFillDictionary::Create("TestType", "TestInterface");
    ASSERT_TRUE(thing);
    EXPECT_TRUE(thing->IsAKindOf("Thing"));
    EXPECT_EQ(VRKFillDictionary::Create("TestType", "Other"), nullptr);
  }
  EXPECT_EQ(VRKFillDictionary::Create("TestType", "TestInterface"), nullptr);
}

}  // namespace
