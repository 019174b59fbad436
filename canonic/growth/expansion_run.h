#pragma once

#include <map>

#include "growth/expansion_settings.h"
#include "growth/flat_regions.h"
#include "growth/triangle_shape.h"
#include "growth/triangle_table.h"
#include "mesh_tools/geo_util.h"
#include "part_surface/ordered_numbers.h"
#include "patches/geometric_form.h"

// Triangles that grow, and the form on which they lie; nothing while none is known.
struct FormRegion {
  OrderedNumbers triangles;
  CanonicForm form;
};

struct CornerErrors;

// What all steps of one growth ask for. Every step is a free function that takes this record and the region
// so far, and gives the next one.
struct ExpansionRun {
  ExpansionRun(const VRKIPolySurface& surface, int type, int seed, const ExpansionSettings& settings);
  // On the same part from the same seed, nothing imposed; with more noise, if need be.
  ExpansionRun(const ExpansionRun& run, int type, double noise = 0);
  ExpansionRun(const ExpansionRun&) = delete;
  ExpansionRun& operator=(const ExpansionRun&) = delete;

  bool IsOfScan() const { return _Settings.scan.has_value(); }
  bool IsNoisy() const { return _Settings.noise > 0; }  // a part
  bool IsDeactivated(int triangle) const {
    return _Settings.deactivatedTriangles && _Settings.deactivatedTriangles->Find(triangle);
  }

  const VRKIPolyMesh& _Mesh;
  const VRKPolyGeoUtil _GeoUtil;
  const ExpansionSettings _Settings;
  const double _ModelDiagonal;  // diagonal of the mesh's box
  const double _PlaneError;     // by how much corners that stand in one plane may be off it
  const double _Deviation;      // of a part's corners from its forms, by rounding or noise; standard
  const double _CornerError;    // the tolerance that suits it
  const int _SeedTriangle;
  const int _Type;  // of VRKPolyGeometricForm

  // Imposed values, zero where free. Patches on parts grow without them.
  void Impose();
  VRKMathVector _FixedAxis;
  double _FixedRadius1 = 0, _FixedRadius2 = 0;
  bool HasConstraint() const {
    return _FixedAxis != VRKMathVector{} || _FixedRadius1 > 0 || _FixedRadius2 > 0;
  }
  // The radii to be imposed on a cone are those of a band on it.
  bool HasBand() const {
    return _Type == VRKPolyGeometricForm::Cone && (_Settings.radius1 > 0 || _Settings.radius2 > 0);
  }

  double _DigitTol = 0;  // of the vertices of a scan

  // Made at the first question by the functions that give them.
  TriangleTable<TriangleShape> _Shapes;
  TriangleTable<FaceView> _FaceViews;  // of a scan
  TriangleTable<FlatRegion> _FlatRegions;
  TriangleTable<std::optional<CylinderValues>> _StraightRounds;              // of a part
  VRKHTable_K_D<int, VRKMathVector> _VertexNormals, _SmoothedVertexNormals;  // of a scan
  NormalRule _NormalRule = NormalRule::Plain;
  std::map<int, std::optional<FormRegion>> _ExactFaces;  // round the seed, of other forms, by type

 private:
  ExpansionRun(const VRKIPolySurface& surface, int type, int seed, const ExpansionSettings& settings,
               const CornerErrors& errors);
};
