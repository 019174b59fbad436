#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "mesh/operator_interfaces.h"
#include "support/terrains.h"
#include "system/environment.h"

namespace {

// An application may load the operators late, run them on several threads and unload them again.
TEST(OperatorsLibrary, LoadsAndUnloads) {
  Dl_info host;  // beside which the operators lie
  ASSERT_NE(dladdr(reinterpret_cast<const void*>(&VRKGetEnv), &host), 0);
  const std::string path = std::filesystem::path(host.dli_fname).replace_filename("libVRKPolyOperators.so");
  const auto createBuilder = [] {
    return VRKFillDictionary::Create("VRKHVMObjectBuilder", "VRKILQMQuorvexItfBldr");
  };
  const auto terrain = support::MakeMesh(support::RandomTerrain(100, 10, 5, 1));
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(createBuilder(), nullptr);
    void* const library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    ASSERT_TRUE(library) << dlerror();
    {
      const auto builder = createBuilder();
      ASSERT_TRUE(builder);
      const auto slopes = dynamic_cast<VRKILQMQuorvexItfBldr&>(*builder).CreateSteepestSlopeOperator(
          *terrain, VRKGetDefaultTolerance());
      ASSERT_EQ(slopes->Run(), S_OK);
      VRKMathVector direction;
      ASSERT_EQ(slopes->GetSlopeAtTriangle(5, direction), S_OK);
      EXPECT_NEAR(direction.Norm(), 1, 1e-12);
    }
    dlclose(library);
    EXPECT_EQ(dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);  // really gone
  }
}

// Such objects keep a library loaded as long as any thread that has one.
TEST(OperatorsLibrary, HasNoThreadLocalObjectsWithDestructors) {
  Dl_info host;
  ASSERT_NE(dladdr(reinterpret_cast<const void*>(&VRKGetEnv), &host), 0);
  std::ifstream file(std::filesystem::path(host.dli_fname).replace_filename("libVRKPolyOperators.so"),
                     std::ios::binary);
  const std::string content{std::istreambuf_iterator<char>(file), {}};
  EXPECT_NE(content.find("__cxa_atexit"), std::string::npos);  // that names are found at all
  EXPECT_EQ(content.find("__cxa_thread_atexit"), std::string::npos);
}

}  // namespace
