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

void WriteRow(std::ostream& out, const PlyColumns& columns, std::size_t row) {
  if (!columns.colours.empty())
    for (const double channel : columns.colours[row])
      out << ' ' << std::lround(255 * std::clamp(channel, 0.0, 1.0));
  for (const auto& property : columns.properties) out << ' ' << property.values[row];
}

}  // namespace

void WritePly(const std::string& path, const VRKIPolyMesh& mesh, const PlyColumns& perVertex,
              const PlyColumns& perFace) {
  std::ofstream out(path);
  out.precision(17);
  out << "ply\nformat ascii 1.0\nelement vertex " << mesh.GetNbVertices()
      << "\nproperty double x\nproperty double y\nproperty double z\n";
  WriteHeader(out, perVertex);
  out << "element face " << mesh.GetNbTriangles() << "\nproperty list uchar int vertex_indices\n";
  WriteHeader(out, perFace);
  out << "end_header\n";
  for (const int vertex : mesh.GetVertexIterator()) {
    out << mesh.GetVertexPosition(vertex);
    WriteRow(out, perVertex, static_cast<std::size_t>(vertex) - 1);
    out << '\n';
  }
  std::size_t row = 0;
  for (const int triangle : mesh.GetTriangleIterator()) {
    const auto [a, b, c] = mesh.GetTriangle(triangle);
    out << "3 " << a - 1 << ' ' << b - 1 << ' ' << c - 1;
    WriteRow(out, perFace, row++);
    out << '\n';
  }
  out.close();
  if (!out) throw std::runtime_error(path + ": cannot be written");
}

}  // namespace support
