// Finds planes, pipes, their junctions and balls in a scan: cloud_primitives [CLOUD.xyz [OUT.ply [UNIT
// [RADIUS]]]]
#include <VRKPolyDetectPrimitivesInCloud.h>

#include <algorithm>
#include <chrono>
#include <iostream>
#include <sstream>

#include "support/plants.h"
#include "support/ply_writer.h"
#include "support/program.h"
#include "support/xyz_reader.h"

namespace {

using Detector = VRKPolyDetectPrimitivesInCloud;

// The line to print for a primitive and the numbers of its points, which count from 1.
struct Primitive {
  std::string description;
  VRKRawCollint points;
};

// A hall with a column, a pipe that bends twice, one with a branch and one with a coupler, scanned from two
// places.
std::vector<VRKMathPoint> Sample() {
  using support::Bend, support::Pipe, support::Wall;
  // Both bends turn by a quarter and must meet the pipes. The first has its centre at (1000, 3300,
  // 1900) and a bend radius of 300, so it leads from (700, 3300, 1900), where the upright pipe
  // ends, to (1000, 3300, 2200), where the next one starts.
  const double quarter = VRKPI / 2;
  // The pipe at height 700 is open from x = 2300 to 2660, and the branch stands at 2480, the
  // middle of this gap. The one at height 1400 is open from 2600 to 2700, the place of the
  // coupler.
  const std::vector<support::PlantPart> hall{
      Wall{{0, 0, 0}, {6000, 0, 0}, {0, 4000, 0}},
      Wall{{0, 4000, 0}, {6000, 0, 0}, {0, 0, 3000}},
      Pipe{{5300, 3000, 0}, {5300, 3000, 3000}, 250},
      Pipe{{700, 3300, 0}, {700, 3300, 1900}, 150},
      Bend{{{1000, 3300, 1900}, {-1, 0, 0}, {0, 0, 1}, {0, 1, 0}}, 150, 300, quarter},
      Pipe{{1000, 3300, 2200}, {3700, 3300, 2200}, 150},
      Bend{{{3700, 3000, 2200}, {0, 1, 0}, {1, 0, 0}, {0, 0, -1}}, 150, 300, quarter},
      Pipe{{4000, 3000, 2200}, {4000, 800, 2200}, 150},
      Pipe{{1300, 2700, 700}, {2300, 2700, 700}, 120},
      Pipe{{2660, 2700, 700}, {3800, 2700, 700}, 120},
      Pipe{{2480, 2480, 700}, {2480, 1400, 700}, 100},
      Pipe{{1300, 3600, 1400}, {2600, 3600, 1400}, 120},
      Pipe{{2700, 3600, 1400}, {4300, 3600, 1400}, 120}};
  const std::vector<VRKMathPoint> scanners{{1700, 1700, 1700}, {4900, 1500, 1600}};
  return support::ScanPlant(hall, scanners, 0.25, 1, 1).points;
}

// Prints lengths in the unit of the file.
class Printer {
 public:
  // The unit is the number of millimetres in one unit of the file. Lengths are divided by it, so
  // it must not be 0; Run checks that.
  explicit Printer(double unit) : m_Unit(unit) {}

  // Primitives count from 1. Only lengths and positions are converted: normals and axis directions
  // have no unit. A type without a case gives an empty text.
  std::string Describe(const Detector& detector, int i) const {
    std::ostringstream out;
    VRKMathPoint p, q, foot;
    VRKMathVector d;
    VRKMathAxis axis;
    double r = 0, s = 0, angle = 0;
    switch (detector.GetPrimitiveType(i)) {
      case Detector::Plane:
        detector.GetPlanePrimitive(i, p, d);
        out << "plane normal " << d << " point " << Scale(p);
        break;
      case Detector::Tube:
        detector.GetTubePrimitive(i, p, q, r);
        out << "tube radius " << r / m_Unit << " length " << p.DistanceTo(q) / m_Unit << " axis "
            << (q - p).Normalized() << " from " << Scale(p);
        break;
      case Detector::Sphere:
        detector.GetSpherePrimitive(i, p, r);
        out << "sphere radius " << r / m_Unit << " centre " << Scale(p);
        break;
      case Detector::Elbow:
        detector.GetElbowPrimitive(i, axis, r, s, angle);
        // The detector gives radians.
        out << "elbow radius " << r / m_Unit << " bend radius " << s / m_Unit << " angle "
            << angle * VRKRadianToDegree << " centre " << Scale(axis.origin);
        break;
      case Detector::Coupler:
        detector.GetCouplerPrimitive(i, p, q, r);
        out << "coupler radius " << r / m_Unit << " length " << p.DistanceTo(q) / m_Unit << " from "
            << Scale(p);
        break;
      case Detector::Tee:
        // Only the radii and the foot are printed, so p may receive two of the points, one over
        // the other.
        detector.GetTeePrimitive(i, p, q, r, p, s, foot);
        out << "tee radius " << r / m_Unit << " branch radius " << s / m_Unit << " at " << Scale(foot);
        break;
      default:
        break;
    }
    return out.str();
  }

 private:
  VRKMathPoint Scale(const VRKMathPoint& p) const { return {p.x / m_Unit, p.y / m_Unit, p.z / m_Unit}; }

  double m_Unit;
};

// Appends to the list, so the results of several detectors can be gathered in one.
template <class IsWanted>
void Collect(const Detector& detector, const Printer& printer, const IsWanted& isWanted,
             std::vector<Primitive>& primitives) {
  for (int i = 1; i <= detector.GetNbPrimitives(); ++i) {
    if (!isWanted(detector.GetPrimitiveType(i))) continue;
    Primitive primitive{printer.Describe(detector, i), {}};
    detector.GetPrimitiveContent(i, primitive.points);
    primitives.push_back(std::move(primitive));
  }
}

// Runs two detectors over the same points and merges what they find. The first must have run
// before the second is set up, because it supplies the normals.
std::vector<Primitive> Detect(std::span<const VRKMathPoint> points, double minRadius,
                              const Printer& printer) {
  std::vector<Primitive> primitives;
  Detector detector(points);
  detector.SetSearchMode(Detector::Planes | Detector::Tubes | Detector::Spheres);
  detector.SetMinRadius(minRadius);
  if (detector.Run() != S_OK) throw std::runtime_error("the cloud has too few points");
  Collect(
      detector, printer, [](Detector::PrimitiveType) { return true; }, primitives);

  // Only the old method looks for junctions. Those without points count as well.
  Detector junctions(points);
  junctions.SetSearchMode(Detector::Tubes | Detector::Junctions);
  junctions.SetMinRadius(minRadius);
  junctions.Setversion(0, 0);
  junctions.SetMinPrimitiveNbrPoints(0);
  // The normals fit because both detectors were given the same points in the same order.
  junctions.SetNormals(detector.GetNormals());
  junctions.Run();
  // Tubes are left out, since the first detector has reported its own already and they would be
  // listed twice.
  Collect(
      junctions, printer, [](Detector::PrimitiveType type) { return type != Detector::Tube; }, primitives);
  // Largest first, which also decides the numbers and colours in the written file. Being stable,
  // the sort keeps primitives of equal size in the order found; junctions without points end up
  // last.
  std::stable_sort(primitives.begin(), primitives.end(),
                   [](const Primitive& a, const Primitive& b) { return a.points.Size() > b.points.Size(); });
  return primitives;
}

void Write(const std::string& path, std::span<const VRKMathPoint> points,
           std::span<const Primitive> primitives) {
  support::PlyColumns columns;
  // Points that belong to no primitive stay grey and keep the value 0.
  columns.colours.assign(points.size(), {0.8, 0.8, 0.8});
  columns.properties = {{"primitive", std::vector<double>(points.size())}};
  // A point in several primitives takes the colour and number of the last, which is the one with
  // the fewest points, as the list is sorted by falling size.
  for (std::size_t i = 0; i < primitives.size(); ++i)
    for (const int point : primitives[i].points) {
      columns.colours[point - 1] = support::GetDistinctColour(static_cast<int>(i));
      // Counts from 1, so the value is also the position of the primitive among the printed lines.
      columns.properties[0].values[point - 1] = static_cast<double>(i + 1);
    }
  support::WritePly(path, points, columns);
}

void Run(const support::Arguments& arguments) {
  const double unit = arguments.GetNumber(2, "UNIT", 1);
  // Written as a negation so that NaN is refused too.
  if (!(unit > 0)) throw std::runtime_error("UNIT is the number of millimetres in one unit of the file");
  // RADIUS is in the unit of the file, the detector works in millimetres. For a file in metres
  // UNIT is 1000, and a RADIUS of 0.03 becomes 30. The default comes to 50 millimetres in any
  // unit.
  const double minRadius = arguments.GetNumber(3, "RADIUS", 50 / unit) * unit;
  const std::vector<VRKMathPoint> points = arguments.Has(0) ? support::ReadXyz(arguments.Get(0)) : Sample();
  // Detection works on a scaled copy; the original points are kept for the output, which stays in
  // the unit of the file. Both have the same order, so point numbers hold for either.
  std::vector<VRKMathPoint> millimetres = points;
  for (VRKMathPoint& p : millimetres) p = {p.x * unit, p.y * unit, p.z * unit};

  // Times the detection alone, without reading, scaling or writing.
  const auto start = std::chrono::steady_clock::now();
  const std::vector<Primitive> primitives = Detect(millimetres, minRadius, Printer(unit));
  const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
  for (const auto& [description, content] : primitives)
    std::cout << description << " points " << content.Size() << "\n";
  std::cout << "points: " << points.size() << "\nseconds: " << seconds.count() << "\n";
  Write(arguments.Get(1, "cloud_primitives.ply"), points, primitives);
}

}  // namespace

int main(int argc, char** argv) {
  return support::RunProgram(
      argc, argv,
      "cloud_primitives [CLOUD.xyz [OUT.ply [UNIT [RADIUS]]]]   UNIT: millimetres in one unit of the file, "
      "RADIUS: of the thinnest pipe wanted, in that unit",
      4, Run);
}
