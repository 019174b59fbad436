#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <random>
#include <span>

#include "VRKPolyKDTree.h"
#include "VRKPolyNeighborsGraph.h"
#include "cloud_primitives/primitives.h"

// What the steps of one detection share. A step is a free function that takes this record; the headers beside
// this one list them. Points count from 0 here, and lengths are in the unit of the points.

// Distances of a primitive's points to its form.
struct PrimitiveStatistics {
  double largest = 0, mean = 0;
  double within = 0;  // percentage within the tolerance
};

// A plane of the initial segmentation, as the next run with the same settings takes it up again.
struct PlaneBackup {
  PlaneValues plane;
  std::vector<int> content;
  bool isLeftOver = false;
};

// What a caller imposes on the form that is picked.
struct PickConstraints {
  std::optional<VRKMathVector> planeNormal, cylinderAxis;
  std::optional<double> cylinderRadius, sphereRadius;
  std::optional<VRKMathPoint> point;  // on the cylinder's axis, or the sphere's centre
};

// How far the points of a picked form lie from it.
struct PickStatistics {
  PrimitiveStatistics distances;
  int farthest = 1;  // place of the farthest point among those looked at, from 1
  VRKMathPoint farthestPoint;
};

struct CloudDetection {
  enum SearchBits { PLANES = 1, TUBES = 2, JUNCTIONS = 4, TUBES_AND_JUNCTIONS = 8, SPHERES = 16, CONES = 32 };
  enum Tags : std::uint8_t {
    TAG_VISITED = 1,   // in the region that GrowForm grows
    TAG_SEEDED = 2,    // taken by a seed patch: never a seed again
    TAG_ASSIGNED = 4,  // belongs to a primitive: never grown into
    TAG_CLOSED = 8     // in that region, and no neighbour can join it any more
  };

  CloudDetection(std::span<const VRKMathPoint> points, const VRKTolerance& tolerance)
      : _Points(points), _Tolerance(tolerance) {}

  int NbOfVertices() const { return static_cast<int>(_Points.size()); }

  const std::span<const VRKMathPoint> _Points;
  const VRKTolerance _Tolerance;

  // What the caller set.
  int _SearchMode = TUBES | JUNCTIONS;
  int _ParamSizeOfNeighborhood = 20;
  int _MinPrimitiveNbrPoints = 1000;
  double _ParamToleranceOnVertices = 5;
  double _ToleranceOnNormals = 25 / VRKRadianToDegree;
  double _CosToleranceOnNormals = std::cos(_ToleranceOnNormals);
  double _ParamMinRadius = 50, _ParamMaxRadius = 1000;
  bool _ParamRPBNEnabled = false;  // planes are removed by their normal
  VRKMathVector _RemovalDirection{1, 0, 0};
  double _RemovalAngle = 10 / VRKRadianToDegree;
  int _RemovalMode = 0;
  bool _HorizontalOrVerticalOnly = false;
  int _Version = 2;
  int _Option = -1;
  bool _OldMethod = false;
  bool _Coverage = false;
  bool _FreeForm = false;
  double _FreeFormAngle = 30;  // degrees
  double _CosFreeFormAngle = std::cos(_FreeFormAngle / VRKRadianToDegree);
  bool _ComputeOnlyNormals = false;
  bool _NormalsGiven = false;

  // Search structures; both there or none.
  std::unique_ptr<VRKPolyKDTree> _Tree;
  std::unique_ptr<VRKPolyNeighborsGraph> _Graph;
  bool _RebuildGraph = true;

  // One entry a point.
  std::vector<VRKMathVector> _Normals;  // unit vectors of either sign, or zero
  std::vector<std::uint8_t> _Tags;
  std::vector<AbstractPrimitive*> _PrimitivesInv;  // the owner, null = none
  std::vector<double> _AverageDistances;           // to the graph neighbours

  PrimitiveList _Primitives;
  std::vector<AbstractPrimitive*> _PrimitivesTable;  // the results, in their public order
  std::vector<PrimitiveStatistics> _Statistics;      // of the results

  // The planes before any other form is looked for; the _Index of each is its place here.
  std::vector<PlanePrimitive*> _TabOfFirstPrimitives;
  std::vector<AbstractPrimitive*> _FirstOwners;  // one entry a point: its owner then
  bool _IsReadyForPicks = false;                 // these planes are there for picks, not for a run
  std::vector<PlaneBackup> _Backup;
  bool _BackupIsStale = false;  // a setting has changed that the backup depends on

  PickConstraints _Constraints;
  PickStatistics _Pick;  // of the last pick

  std::mt19937 _Random{5489};  // put back to 0 by every run, so that equal clouds give equal primitives
};

// detection_basics.cpp

// The primitive takes these points; their former owners keep them in their contents.
void SetContent(CloudDetection& run, AbstractPrimitive& primitive, std::vector<int> content);
void Link(AbstractPrimitive& a, AbstractPrimitive& b);  // as neighbours, both ways
// Frees the points of the primitive and takes it out of the list and out of the sets of its neighbours, save
// those being absorbed.
void RemovePrimitive(CloudDetection& run, AbstractPrimitive& primitive);
// The primitive takes the points and neighbours of others, which are removed. Its form stays.
void TakeOver(CloudDetection& run, AbstractPrimitive& primitive, std::span<AbstractPrimitive* const> others);
// The neighbours that still live.
std::vector<AbstractPrimitive*> GetNeighbors(const AbstractPrimitive& primitive);

void BuildKDTree(CloudDetection& run);
void BuildGraph(CloudDetection& run);
void ClearGraph(CloudDetection& run);
void ClearPrimitivesDetection(CloudDetection& run);  // all but settings, search structures and backup
