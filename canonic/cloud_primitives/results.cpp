/*
 * Turns the primitives that a detection has found into its final results: it drops those not
 * wanted, scores and sorts the rest, numbers them in a table and measures how well their points
 * fit. CloseDetection runs these steps, and each relies on the ones before it. The table is the
 * shared outcome: entries count from 1 in `_Result`, `_PrimitivesInv` leads from a point to its
 * primitive, and `_Statistics` runs parallel to the table. GetForm supplies the geometry against
 * which distances are measured.
 */
#include "cloud_primitives/results.h"

#include <algorithm>
#include <numeric>

#include "cloud_primitives/plane_detection.h"
#include "cloud_primitives/region_fits.h"
#include "mesh_tools/facet_sets.h"
#include "system/output.h"
#include "system/parallel.h"

double EstimateMeanDistanceBetweenNeighbors(const CloudDetection& run) {
  std::vector<double> lengths(run._Points.size());
  std::vector<int> counts(run._Points.size());
  // Each point adds to its own slots only, so the parallel tasks share no sums; these are added up
  // afterwards.
  VRKParallelFor(0, run.NbOfVertices(), [&](int point) {
    for (const int neighbor : run._Graph->GetNeighbors(point)) {
      // A point listed as its own neighbour would add a length of 0 and pull the mean down.
      if (neighbor == point) continue;
      lengths[point] += run._Points[point].DistanceTo(run._Points[neighbor]);
      ++counts[point];
    }
  });
  const double count = std::accumulate(counts.begin(), counts.end(), 0.0);
  return count == 0 ? 0.0 : std::accumulate(lengths.begin(), lengths.end(), 0.0) / count;
}

namespace {

// The points of a plane in the frame, and their smallest rectangle there, which always holds the origin.
struct PlaneExtent {
  // Starting from 0 instead of from the first point is what keeps the origin inside, and it gives
  // an area of 0 when there are no points.
  double lowU = 0, highU = 0, lowV = 0, highV = 0;
  double GetArea() const { return (highU - lowU) * (highV - lowV); }
};

PlaneExtent GetExtent(const VRKMathPlane& frame, std::span<const VRKMathPoint> points) {
  PlaneExtent extent;
  for (const VRKMathPoint& p : points) {
    double u = 0, v = 0;
    frame.Project(p, u, v);
    extent.lowU = std::min(extent.lowU, u), extent.highU = std::max(extent.highU, u);
    extent.lowV = std::min(extent.lowV, v), extent.highV = std::max(extent.highV, v);
  }
  return extent;
}

// The frame in the plane, to 3.6 degrees, whose rectangle round the points is smallest.
VRKMathPlane FindSmallestFrame(const PlaneValues& plane, std::span<const VRKMathPoint> points) {
  // A quarter turn merely swaps the sides of a rectangle, so 25 steps of 3.6 degrees, from 0 to
  // 86.4, cover all directions.
  constexpr int kDirections = 25;
  const VRKMathVector& n = plane.normal;
  VRKMathVector axis{1, 0, 0};
  // The coordinate axis least aligned with the normal is chosen, so that its projection into the
  // plane is far from zero length. For a normal of (0.1, 0.2, 0.97) that is the x axis.
  double smallest = std::abs(n.x);
  if (smallest > std::abs(n.y)) axis = {0, 1, 0}, smallest = std::abs(n.y);
  if (smallest > std::abs(n.z)) axis = {0, 0, 1};
  // Taking away the part along the normal leaves a vector in the plane; this holds only for a
  // normal of unit length.
  const VRKMathVector first = (axis - Dot(n, axis) * n).Normalized(), second = Cross(n, first);

  VRKMathPlane best;
  double smallestArea = VRKMathInfinite;
  for (int k = 0; k < kDirections; ++k) {
    const double angle = k * (VRKPI / 2) / kDirections;
    const VRKMathVector u = std::cos(angle) * first + std::sin(angle) * second;
    const VRKMathPlane frame(plane.origin, u, Cross(n, u));
    const double area = GetExtent(frame, points).GetArea();
    if (area < smallestArea) {
      smallestArea = area;
      best = frame;
    }
  }
  return best;
}

// Area of the rectangle round the points times the squared share of its cells that hold one. 0 when it is
// less than three cells wide.
double GetPlaneScore(const PlaneValues& plane, std::span<const VRKMathPoint> points, double cellSize) {
  constexpr double kMostCells = 1e6;
  constexpr double kFewestAcross = 3;
  // Written as a negation so that a NaN is turned away too. A cloud without neighbours arrives
  // here with 0.
  if (!(cellSize > 0)) return 0;
  const VRKMathPlane frame = FindSmallestFrame(plane, points);
  const PlaneExtent extent = GetExtent(frame, points);
  const double lengthU = extent.highU - extent.lowU, lengthV = extent.highV - extent.lowV;
  // Rounding down makes the cells at least `cellSize` wide, as the length is later divided by the
  // whole number of cells.
  double cellsU = std::floor(lengthU / cellSize), cellsV = std::floor(lengthV / cellSize);
  if (cellsU * cellsV > kMostCells) {
    // The root spreads the cut evenly over both sides: 4000 by 1000 cells are 4 million, the
    // factor is 0.5, and 2000 by 500 remain.
    const double factor = std::sqrt(kMostCells / (cellsU * cellsV));
    cellsU = std::floor(cellsU * factor);
    cellsV = std::floor(cellsV * factor);
  }
  // Tested after the scaling, which can shrink a side further. Past this point both lengths and
  // cell counts are above zero, so the divisions below are defined.
  if (!(cellsU >= kFewestAcross && cellsV >= kFewestAcross)) return 0;

  const auto columns = static_cast<std::size_t>(cellsU), rows = static_cast<std::size_t>(cellsV);
  std::vector<char> isOccupied(columns * rows);
  for (const VRKMathPoint& p : points) {
    double u = 0, v = 0;
    frame.Project(p, u, v);
    // Positions are rounded to whole units first.
    const double column = std::floor(u - extent.lowU + 0.5) * cellsU / lengthU;
    // With a length of 100 in 10 cells, an offset of 34.6 is rounded to 35 and falls at 3.5, hence
    // in cell 3.
    const double row = std::floor(v - extent.lowV + 0.5) * cellsV / lengthV;
    // An offset equal to the full length gives an index of 10 in a side of 10 cells, so this check
    // keeps the write inside the grid.
    if (column < cellsU && row < cellsV)
      isOccupied[static_cast<std::size_t>(column) * rows + static_cast<std::size_t>(row)] = true;
  }
  const double share = static_cast<double>(std::count(isOccupied.begin(), isOccupied.end(), true)) /
                       static_cast<double>(isOccupied.size());
  // Squaring the share makes gaps cost more than their area: a rectangle of 100 that is half
  // filled scores 25, not 50.
  return lengthU * lengthV * share * share;
}

}  // namespace

void ComputeScores(CloudDetection& run) {
  // With cells twice as wide as the mean spacing, an evenly scanned surface leaves few of them
  // empty, so empty cells point to real gaps.
  const double cellSize = 2 * EstimateMeanDistanceBetweenNeighbors(run);
  const auto primitives = run._Primitives.Get();
  VRKParallelFor(0, static_cast<int>(primitives.size()), [&](int i) {
    AbstractPrimitive& primitive = *primitives[i];
    const auto* plane = As<PlanePrimitive>(&primitive);
    // An area and a number of points cannot be compared, so scores rank primitives only within
    // planes or within the other kinds. Each task writes to its own primitive alone.
    primitive._Score = plane ? GetPlaneScore(plane->_Plane, GetPositions(run, plane->_Content), cellSize)
                             : static_cast<double>(primitive._Content.size());
  });
}

void BuildPrimitiveTable(CloudDetection& run) {
  run._PrimitivesTable.clear();
  // All owners are cleared first; points of primitives that do not enter the table therefore end
  // up without one.
  run._PrimitivesInv.assign(run._Points.size(), nullptr);
  const bool wantsPipes = run._SearchMode & (CloudDetection::TUBES | CloudDetection::TUBES_AND_JUNCTIONS);
  const auto isWanted = [&](const AbstractPrimitive& primitive) {
    switch (primitive.GetType()) {
      case AbstractPrimitive::PLANE:
        return (run._SearchMode & CloudDetection::PLANES) != 0;
      case AbstractPrimitive::SPHERE:
        return (run._SearchMode & CloudDetection::SPHERES) != 0;
      case AbstractPrimitive::CONE:
        return (run._SearchMode & CloudDetection::CONES) != 0;
      case AbstractPrimitive::FREE_FORM:
        return true;
      // Every type not named above counts as part of a pipe and is kept when either of the two
      // pipe modes is set.
      default:
        return wantsPipes;
    }
  };
  for (AbstractPrimitive* primitive : run._Primitives.Get()) {
    primitive->_Result = 0;
    if (!isWanted(*primitive) || std::ssize(primitive->_Content) < run._MinPrimitiveNbrPoints) continue;
    run._PrimitivesTable.push_back(primitive);
    // The size after the insertion is the entry's number counted from 1, which leaves 0 to mean
    // that the primitive is not in the table.
    primitive->_Result = static_cast<int>(run._PrimitivesTable.size());
    // When two entries hold the same point, the later one becomes its owner.
    for (const int point : primitive->_Content) run._PrimitivesInv[point] = primitive;
  }
}

namespace {

PrimitiveStatistics MeasureDistances(const CloudDetection& run, const AbstractPrimitive& primitive) {
  PrimitiveStatistics statistics;
  const CanonicForm form = GetForm(primitive);
  // Statistics keep their initial values where there is no form to measure against, or no points;
  // the latter would also lead to a division by zero below.
  if (IsNothing(form) || primitive._Content.empty()) return statistics;
  std::size_t nbWithin = 0;
  std::visit(
      [&](const auto& values) {
        for (const int point : primitive._Content) {
          const double distance = GetDistance(values, run._Points[point]);
          statistics.largest = std::max(statistics.largest, distance);
          statistics.mean += distance;
          // The comparison counts as 0 or 1. Three points of four within the tolerance give 75, as
          // the share is stored in percent.
          nbWithin += distance <= run._ParamToleranceOnVertices;
        }
      },
      form);
  const double count = static_cast<double>(primitive._Content.size());
  statistics.mean /= count;
  statistics.within = 100 * static_cast<double>(nbWithin) / count;
  return statistics;
}

}  // namespace

void ComputeDistancesToPrimitives(CloudDetection& run) {
  // Sized before the parallel loop, so that each task only writes to its own element. Element i
  // belongs to table entry i, whose `_Result` is i + 1.
  run._Statistics.resize(run._PrimitivesTable.size());
  VRKParallelFor(0, static_cast<int>(run._PrimitivesTable.size()),
                 [&](int i) { run._Statistics[i] = MeasureDistances(run, *run._PrimitivesTable[i]); });
}

namespace {

// Merges leave primitives behind that have given away all their points. Only couplers and tees never had any.
void RemoveEmptied(CloudDetection& run) {
  for (AbstractPrimitive* primitive : run._Primitives.Get())
    if (primitive->_Content.empty() && primitive->GetType() != AbstractPrimitive::COUPLER &&
        primitive->GetType() != AbstractPrimitive::TEE)
      RemovePrimitive(run, *primitive);
}

// Not before: pipes and balls are made of planes that face anywhere, and later steps make planes of what
// others have left over.
void RemoveUnwantedPlanes(CloudDetection& run) {
  for (PlanePrimitive* plane : run._Primitives.GetAll<PlanePrimitive>())
    if (FacesUnwantedWay(run, plane->_Plane)) RemovePrimitive(run, *plane);
  if (!run._HorizontalOrVerticalOnly) return;
  for (PlanePrimitive* plane : run._Primitives.GetAll<PlanePrimitive>()) {
    // The origin is moved to the middle of the points before the direction is adjusted: turning a
    // plane about a distant origin would carry it away from them.
    plane->_Plane.origin = GetMeanPoint(GetPositions(run, plane->_Content));
    if (!MakeHorizontalOrVertical(plane->_Plane)) RemovePrimitive(run, *plane);
  }
}

}  // namespace

// The order matters. Emptied primitives go first, so that no mean is taken of a plane without
// points. Planes are adjusted before the scores, which are measured in the plane. The table takes
// over the sorted order, and the distances are stored by table entry.
void CloseDetection(CloudDetection& run) {
  RemoveEmptied(run);
  RemoveUnwantedPlanes(run);
  ComputeScores(run);
  run._Primitives.SortPrimitivesByTypeAndScore();
  BuildPrimitiveTable(run);
  ComputeDistancesToPrimitives(run);
}

void check_output_points(const CloudDetection& run) {
  const auto sizeOf = [&](int entry) { return run._PrimitivesTable[entry - 1]->_Content.size(); };
  // Holds for each point the first entry found to contain it, with 0 for none. Later holders are
  // reported against that first one and do not replace it: a point in entries 2 and 5 is reported
  // at 5 with 2 as the known one.
  std::vector<int> entries(run._Points.size());
  for (int entry = 1; entry <= std::ssize(run._PrimitivesTable); ++entry) {
    // Counted anew for each entry, and only for points shared with another entry, not for repeats
    // within the same one.
    int nbDuplicates = 0;
    for (const int point : run._PrimitivesTable[entry - 1]->_Content) {
      const int known = entries[point];
      if (known == 0)
        entries[point] = entry;
      else if (known != entry)
        VRKHVMOutput::GetOut() << "pt appartenant a 2 patches ij = " << entry
                               << "        locate_v = " << known << "       nb_duplic = " << ++nbDuplicates
                               << "        oContent.Size() = " << sizeOf(entry) << "        " << sizeOf(known)
                               << "\n";
      else
        VRKHVMOutput::GetOut() << "pt appartenant a meme patche ij = " << entry
                               << "        locate_v = " << entry << "\n";
    }
  }
}

CanonicForm GetForm(const AbstractPrimitive& primitive) {
  if (const auto* plane = As<PlanePrimitive>(&primitive)) return plane->_Plane;
  // Position and direction come from the two ends of the tube, and only the radius from its
  // cylinder, so the form follows the ends if these were moved.
  if (const auto* tube = As<TubePrimitive>(&primitive))
    return CylinderValues{Lerp(tube->_End1, tube->_End2, 0.5), (tube->_End2 - tube->_End1).Normalized(),
                          tube->_Cylinder.radius};
  if (const auto* elbow = As<ElbowPrimitive>(&primitive)) return elbow->_Elbow.GetTorus();
  if (const auto* sphere = As<SpherePrimitive>(&primitive)) return sphere->_Sphere;
  // Any other type yields an empty form, and MeasureDistances then leaves its statistics at their
  // initial values.
  return {};
}
