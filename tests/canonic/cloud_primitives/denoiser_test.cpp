/*
 * Checks how the denoiser splits a cloud into inliers and outliers, which it lists by indices that
 * count from 0. The clouds are built so that the stray points have known indices, and Locate tells
 * whether a list holds one, with 0 for absent. Too small an input must fail and leave both lists
 * empty.
 */
#include "VRKPolyDenoisingCloud.h"

#include <gtest/gtest.h>

#include <limits>

#include "support/messages.h"
#include "support/plants.h"

namespace {

using Denoiser = VRKPolyDenoisingCloud;

// A noisy plane with 500 copies of one of its points, a point far above it and one that is missing; then the
// plane's points on a regular grid.
std::vector<VRKMathPoint> MakeCloud() {
  const support::Wall floor{{0, 0, 0}, {2000, 0, 0}, {0, 2000, 0}};
  std::vector<VRKMathPoint> points = support::SamplePart(floor, 20000, 0.5, 1).points;
  points.insert(points.end(), 500, points.front());
  points.push_back({1000, 1000, 500});
  points.push_back({std::numeric_limits<double>::quiet_NaN(), 0, 0});
  return points;
}

TEST(Denoiser, PutsPointsFarFromAllOthersAside) {
  const std::vector<VRKMathPoint> points = MakeCloud();
  // After 20000 samples and 500 copies, the two extra points have the indices 20500 and 20501.
  const int far = 20500, missing = 20501;
  for (const auto method : {Denoiser::ModelBased, Denoiser::Statistical, Denoiser::NeighSphere}) {
    Denoiser denoiser(points);
    denoiser.SetCoeff(3);
    ASSERT_EQ(denoiser.Run(method), S_OK);
    const VRKRawCollint &inliers = denoiser.GetInliersPoints(), &outliers = denoiser.GetOutliersPoints();
    EXPECT_EQ(inliers.Size() + outliers.Size(), std::ssize(points));
    EXPECT_NE(outliers.Locate(far), 0) << method;
    EXPECT_NE(outliers.Locate(missing), 0) << method;
    if (method == Denoiser::ModelBased) {
      EXPECT_GT(inliers.Size(), 0.97 * std::ssize(points));
    }
    // A second run adds to the lists instead of starting them anew, so together they hold twice
    // the cloud; the references taken above see the new content.
    denoiser.Run(method);
    EXPECT_EQ(inliers.Size() + outliers.Size(), 2 * std::ssize(points));
  }
}

TEST(Denoiser, CountsStraySurroundingsAsSparse) {
  // A dense square in a sparse one: the points of the dense one have more around them.
  std::vector<VRKMathPoint> points;
  for (int i = 0; i < 100; ++i)
    for (int j = 0; j < 100; ++j) points.push_back({1.0 * i, 1.0 * j, 0});
  for (int i = 0; i < 30; ++i) points.push_back({200.0 + 10 * i, 0, 0});
  Denoiser denoiser(points);
  denoiser.Run(Denoiser::NeighSphere);
  // 5050 is the grid point i = 50, j = 50, in the middle of the dense square; the strays follow
  // the 10000 grid points.
  EXPECT_EQ(denoiser.GetOutliersPoints().Locate(5050), 0);
  for (int stray = 10000; stray < 10030; ++stray) EXPECT_NE(denoiser.GetOutliersPoints().Locate(stray), 0);
}

TEST(Denoiser, RefusesFewerThanThreePoints) {
  support::Messages messages;
  const std::vector<VRKMathPoint> points(2);
  Denoiser denoiser(points);
  EXPECT_EQ(denoiser.Run(Denoiser::ModelBased), E_FAIL);
  EXPECT_EQ(denoiser.GetInliersPoints().Size() + denoiser.GetOutliersPoints().Size(), 0);
  EXPECT_EQ(messages.Take(),
            " --- Invalid Input data In RunBuildGraph --- _NbOfVertices             = 2\n"
            " ------------ Error In RunBuildGraph ------------\n");
}

}  // namespace
