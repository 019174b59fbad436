/*
 * Writes a mesh or a cloud as an ASCII PLY file, with optional colours and named numbers for
 * vertices and faces. Open starts the header, the caller completes it, rows follow in the order
 * that the header announced, and Close turns a failed write into an exception. An empty set of
 * columns adds nothing.
 */
#include "support/ply_writer.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <stdexcept>

namespace support {
namespace {

void WriteHeader(std::ostream& out, const PlyColumns& columns) {
  if (!columns.colours.empty())
    for (const char* channel : {"red", "green", "blue"}) out << "property uchar " << channel << "\n";
  for (const auto& property : columns.properties) out << "property double " << property.name << "\n";
}

// Cells must come in the order of WriteHeader, colours first and then the properties. A column
// that is present needs a value for each row written.
void WriteRow(std::ostream& out, const PlyColumns& columns, std::size_t row) {
  if (!columns.colours.empty())
    for (const double channel : columns.colours[row])
      out << ' ' << std::lround(255 * std::clamp(channel, 0.0, 1.0));
  for (const auto& property : columns.properties) out << ' ' << property.values[row];
}

std::ofstream Open(const std::string& path, std::size_t nbVertices, const PlyColumns& perVertex) {
  std::ofstream out(path);
  // Seventeen significant digits are enough for a double to be read back unchanged.
  out.precision(17);
  out << "ply\nformat ascii 1.0\nelement vertex " << nbVertices
      << "\nproperty double x\nproperty double y\nproperty double z\n";
  WriteHeader(out, perVertex);
  return out;
}

void WriteVertex(std::ostream& out, const VRKMathPoint& position, const PlyColumns& columns,
                 std::size_t row) {
  out << position;
  WriteRow(out, columns, row);
  out << '\n';
}

void Close(std::ofstream& out, const std::string& path) {
  out.close();
  // Tested after closing, since that writes out the last of the buffer. An earlier failure, even
  // to open the file, stays set in the stream and shows here too.
  if (!out) throw std::runtime_error(path + ": cannot be written");
}

}  // namespace

void WritePly(const std::string& path, const VRKIPolyMesh& mesh, const PlyColumns& perVertex,
              const PlyColumns& perFace) {
  std::ofstream out = Open(path, mesh.GetNbVertices(), perVertex);
  out << "element face " << mesh.GetNbTriangles() << "\nproperty list uchar int vertex_indices\n";
  WriteHeader(out, perFace);
  out << "end_header\n";
  for (const int vertex : mesh.GetVertexIterator())
    WriteVertex(out, mesh.GetVertexPosition(vertex), perVertex, static_cast<std::size_t>(vertex) - 1);
  // Face rows are counted as the iterator visits the triangles, so the perFace columns must follow
  // that order, not the triangle numbers.
  std::size_t row = 0;
  for (const int triangle : mesh.GetTriangleIterator()) {
    const auto [a, b, c] = mesh.GetTriangle(triangle);
    // PLY counts vertices from 0, the mesh from 1.
    out << "3 " << a - 1 << ' ' << b - 1 << ' ' << c - 1;
    WriteRow(out, perFace, row++);
    out << '\n';
  }
  Close(out, path);
}

void WritePly(const std::string& path, std::span<const VRKMathPoint> points, const PlyColumns& perPoint) {
  std::ofstream out = Open(path, points.size(), perPoint);
  out << "end_header\n";
  for (std::size_t i = 0; i < points.size(); ++i) WriteVertex(out, points[i], perPoint, i);
  Close(out, path);
}

std::array<double, 3> GetDistinctColour(int number) {
  static constexpr std::array<std::array<double, 3>, 8> kPalette{{{0.36, 0.61, 0.84},
                                                                  {0.96, 0.78, 0.36},
                                                                  {0.47, 0.75, 0.51},
                                                                  {0.89, 0.48, 0.42},
                                                                  {0.65, 0.56, 0.80},
                                                                  {0.62, 0.83, 0.85},
                                                                  {0.85, 0.66, 0.76},
                                                                  {0.71, 0.63, 0.50}}};
  const auto place = static_cast<std::size_t>(number);
  std::array<double, 3> colour = kPalette[place % kPalette.size()];
  // The quotient is a whole number, so each round of eight is darker by a fifth: number 17 takes
  // the second colour times 0.64. The number must not be negative.
  for (double& channel : colour) channel *= std::pow(0.8, place / kPalette.size());
  return colour;
}

}  // namespace support
