// What an application outside the tree writes: a mesh and its curvature, with the installed headers only.
#include <VRKPolyVertexCurvatureAttributeOpe.h>

#include <array>
#include <cstdio>

int main() {
  const std::array<VRKMathPoint, 4> points{{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
  const std::array<std::array<int, 3>, 4> triangles{{{1, 3, 2}, {1, 2, 4}, {2, 3, 4}, {1, 4, 3}}};
  const auto mesh = VRKIPolyMesh::New(points, triangles);
  VRKPolyVertexCurvatureAttributeOpe curvature(*mesh, VRKGetDefaultTolerance(), true);
  if (curvature.Run() < 0 || !(curvature.ToDouble(1) > 0)) return 1;
  std::printf("curvature at a corner: %g\n", curvature.ToDouble(1) / 2);
}
