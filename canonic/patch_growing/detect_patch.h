#pragma once

#include "VRKPolyCanonicTolerances.h"
#include "VRKPolyDetectPatch.h"
#include "VRKPolyDetectPrimitivesInCloud.h"
#include "VRKPolyPointsOctreeOper.h"
#include "part_surface/plain_mesh.h"
#include "part_surface/touching_bodies.h"
#include "patch_growing/expansion.h"

// What a caller has set. Copied as a whole.
struct PatchSettings {
  explicit PatchSettings(const VRKTolerance& tolerance) : _Tolerance(tolerance) { _Tolerances._Align = 0.5; }

  VRKTolerance _Tolerance;
  VRKPolyCanonicTolerances _Tolerances;
  bool _NewVersion = true;

  // Of scans.
  double _ToleranceDigit = 0.5;
  bool _ToleranceDigitChanged = false;  // by the last SetToleranceDigit
  int _DigitMaxNbTriangles = 100;
  int _LastLevel = 1;
  const VRKMapOfIntToInt* _TrianglesNotToVisit = nullptr;

  // Imposed values. All forms share them; the flags tell on which forms they are imposed.
  VRKMathVector _FixedAxis;  // unit vector or zero
  double _FixedRadius1 = 0, _FixedRadius2 = 0;
  VRKMathPoint _FixedPoint;
  bool _PlaneConstraint = false, _CylinderConstraint = false, _ConeConstraint = false,
       _SphereConstraint = false, _TorusConstraint = false, _PointConstraint = false;

  ExpansionSettings GetExpansionSettings(int type) const;  // only what is imposed on this form
  ExpansionSettings::Scan GetScanSettings() const { return {_DigitMaxNbTriangles, _ToleranceDigit}; }
};

// Of the last pick in a cloud.
struct PatchErrors {
  double _MaxDeviation = 0, _AverageDeviation = 0, _PercentInTolerance = 0;
  int _IndexOfMaxDeviation = 1;
  VRKMathPoint _PointWithMaxDeviation;
};

// Over the points of the last cloud that a click was made in.
struct KeptOctree {
  std::unique_ptr<VRKPolyPointsOctreeOper> tree;
  std::span<const VRKMathPoint> points;
  std::size_t fingerprint = 0;  // of their coordinates
  int leafSize = 0;             // points
};

// Of the last part that a click was made on. Patches grow on the clicked body, whose size tells what is
// small.
struct KeptPart {
  struct Body : MeshBody {
    double noise = 0;  // the standard deviation of its vertices; 0 when hardly more than rounding
    std::unique_ptr<PlainMesh> plain;  // null until a form other than a plane is asked for
  };
  std::uint64_t stamp = 0;  // of the mesh as given
  std::vector<Body> bodies;
};

struct VRKPolyDetectPatch::State {
  explicit State(const PatchSettings& given) : settings(given) {}
  // What belongs to a search is made anew.
  State(const State& other) : settings(other.settings), points(other.points), errors(other.errors) {}

  PatchSettings settings;
  std::span<const VRKMathPoint> points;
  PatchErrors errors;
  std::unique_ptr<VRKPolyDetectPrimitivesInCloud> cloudDetector;  // made by the first pick
  KeptOctree octree;
  KeptPart part;
};

// Fits leave the point of a cylinder's axis anywhere along it; this puts it beside the middle of the points.
// Other forms stay.
void MoveToMiddle(std::span<const VRKMathPoint> points, CanonicForm& form);

VRKPolyGeometricForm MakeRecord(const FilletRegion& fillet);
