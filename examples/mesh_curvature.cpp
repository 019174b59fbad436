// Colours a mesh by its mean curvature: mesh_curvature [MESH.obj [OUT.ply]]
#include <VRKPolyScalarColorizer.h>
#include <VRKPolyVertexCurvatureAttributeOpe.h>

#include <algorithm>
#include <iostream>
#include <string>

#include "support/obj_reader.h"
#include "support/ply_writer.h"
#include "support/program.h"

namespace {

// A vase: bulges, a neck and a foot.
support::Shape Sample() {
  // The profile starts on the axis. The first point of the loop has z = 0 too, at radius 9 + 4
  // sin(-0.6), about 6.74, so the two span a flat foot.
  std::vector<VRKMathPoint2D> profile{{0, 0}};
  for (int i = 0; i <= 160; ++i) {
    const double z = 0.25 * i;
    // The sines take away at most 4.9, so the radius stays above 4 and the wall does not reach the
    // axis.
    profile.push_back({9 + 4 * std::sin(0.19 * z - 0.6) + 0.9 * std::sin(0.9 * z), z});
  }
  return support::Revolved(profile, false, 160);
}

// Prints the least, the middle and the largest value. The vector is taken by value, so sorting
// leaves the caller's order alone; of four values the third counts as the middle.
void PrintRange(const char* name, std::vector<double> values) {
  std::sort(values.begin(), values.end());
  std::cout << name << ": ";
  if (values.empty())
    std::cout << "none\n";
  else
    std::cout << values.front() << ' ' << values[values.size() / 2] << ' ' << values.back() << "\n";
}

void Run(const support::Shape& shape, const std::string& output) {
  const VRKPolyPtr<VRKIPolyMesh> mesh = support::MakeMesh(shape);
  // Files hold unused vertices and slivers: tolerant mode leaves them out.
  VRKPolyVertexCurvatureAttributeOpe curvature(*mesh, VRKGetDefaultTolerance(), true);
  if (curvature.Run() < 0) throw std::runtime_error("the curvatures cannot be computed");

  std::vector<double> kMin, kMax, mean, gaussian;
  std::map<int, double> meanOfVertex;
  for (const int vertex : mesh->GetVertexIterator()) {
    const auto data = curvature.Get(vertex);
    kMin.push_back(data.MinCurvature);
    kMax.push_back(data.MaxCurvature);
    // Principal curvatures of 0.1 and 0.3 give a mean of 0.2 and a Gaussian curvature of 0.03.
    mean.push_back((data.MinCurvature + data.MaxCurvature) / 2);
    gaussian.push_back(data.MinCurvature * data.MaxCurvature);
    // The colorizer is asked by vertex number, hence a map beside the plain lists.
    meanOfVertex[vertex] = mean.back();
  }
  VRKPolyScalarColorizer colorizer(meanOfVertex);
  colorizer.Run();
  support::PlyColumns columns;
  // Goes through the vertices in the same order as the loop above, so that colours, k_min and
  // k_max of one row belong to the same vertex.
  for (const int vertex : mesh->GetVertexIterator()) columns.colours.push_back(colorizer.Get(vertex));
  columns.properties = {{"k_min", kMin}, {"k_max", kMax}};
  support::WritePly(output, *mesh, columns);

  std::cout << "vertices: " << mesh->GetNbVertices() << "\ntriangles: " << mesh->GetNbTriangles() << "\n";
  PrintRange("mean curvature", mean);
  PrintRange("gaussian curvature", gaussian);
}

}  // namespace

int main(int argc, char** argv) {
  return support::RunProgram(argc, argv, "mesh_curvature [MESH.obj [OUT.ply]]", 2,
                             [](const support::Arguments& arguments) {
                               Run(arguments.Has(0) ? support::ReadObj(arguments.Get(0)) : Sample(),
                                   arguments.Get(1, "mesh_curvature.ply"));
                             });
}
