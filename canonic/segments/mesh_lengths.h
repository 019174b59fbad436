#pragma once

#include <algorithm>
#include <cmath>

#include "VRKPolyCanonicTolerances.h"
#include "kernels/scale_limit.h"
#include "mesh/mesh.h"

// The tolerances of a caller who need not set them all. Those that depend on the unit of length, as long as
// they are not set, are meant for parts of usual size and suit that of the others.
class GivenTolerances : public VRKPolyCanonicTolerances {
 public:
  int SetToleranceExact(float value) {
    m_IsExactSet = true;
    return VRKPolyCanonicTolerances::SetToleranceExact(value);
  }
  int SetToleranceSag(float value) {
    m_IsSagSet = m_IsSagNominal = true;
    return VRKPolyCanonicTolerances::SetToleranceSag(value);
  }
  // In place of the caller, who may have given one.
  void SetOwnSag(double value) {
    m_IsSagSet = true;
    m_IsSagNominal = false;
    _Sag = value;
  }
  int SetToleranceSNT(float value) {
    m_IsSNTSet = true;
    return VRKPolyCanonicTolerances::SetToleranceSNT(value);
  }
  bool IsExactSet() const { return m_IsExactSet; }
  bool IsSagSet() const { return m_IsSagSet; }

  // With those that are not set in such units.
  VRKPolyCanonicTolerances GetIn(double exactUnit, double sagUnit) const {
    VRKPolyCanonicTolerances tolerances = *this;
    if (!m_IsExactSet) tolerances._Exact *= exactUnit;
    if (!m_IsSagSet) tolerances._Sag *= sagUnit;
    if (m_IsSagNominal) tolerances._Sag = AllowNominal(_Sag);
    if (!m_IsSNTSet) tolerances._SNT *= std::pow(exactUnit, 4);  // bounds a product of two areas
    return tolerances;
  }

 private:
  bool m_IsExactSet = false, m_IsSagSet = false, m_IsSNTSet = false;
  bool m_IsSagNominal = false;  // the chord height to which the caller's modeller was set
};

// The diagonal of a box round the largest body of a mesh, however it is turned.
double GetSizeOfLargestBody(const VRKIPolySurface& mesh);

// What counts as near, and as large, on one mesh. The steps ask here, so that none tells apart what the noise
// hides; the seeds know the tolerances alone, which it has widened. Limits are millimetres on a body that is
// 180 long from corner to corner. On smaller ones they shrink with it, so that such a part has the same faces
// in millimetres, inches and metres. Larger ones have details as small as that: there only the largest radii
// grow, and the others until they cover a slight noise and the rounding of coordinates.
struct MeshLengths {
  MeshLengths() = default;
  // With the unit and the smooth deviation of another mesh of the same surface, whose noise this one may not
  // show.
  MeshLengths(const VRKIPolySurface& mesh, const GivenTolerances& given, double leastUnit = 0,
              double leastDeviation = 0);

  // Of the vertices from their surface, standard, by noise or by the few decimals of a small part; 0 on clean
  // meshes.
  double deviation = 0;
  double smoothDeviation = 0;  // the same where the errors are smooth over several triangles, else 0
  double noise = 0;            // the largest of all such errors
  double slightDeviation = 0;  // where all limits are larger than the noise, and both are 0: its own
  double unit = 1;             // such a millimetre, of small lengths
  double largeUnit = 1;        // the same of the largest radii
  double exact = 0.02;         // Exact, before the noise widens it
  double flat = 0.05;          // of the vertices of a face from its plane, within Sag
  double wavy = 0.15;          // the same where it has slight waves, or coordinates of three digits

  VRKPolyCanonicTolerances tolerances;  // the caller's, as this mesh allows

  double areaOfBody = 0;  // the largest one

  // A distance in millimetres from which on vertices lie off a form.
  double Get(double millimetres) const { return Widen(millimetres * unit); }
  double Widen(double length) const { return std::max(length, noise); }
  // The same for a curved form: a hundredth of its radius, 0.1 at most.
  double GetTolerance(double radius) const { return Widen(std::min(radius / 100, 0.1 * unit)); }
  // Vertices so near lie on a form as well as on any other: as a largest distance, and as a standard one.
  double GetCloseFit() const { return Widen(exact / 10); }
  double GetCloseDeviation() const { return std::max(exact / 10, deviation); }
  // Mean curvatures per millimetre, and Gaussian ones per square millimetre.
  double GetMeanCurvature(double perMillimetre) const { return perMillimetre / unit; }
  double GetGaussianCurvature(double perSquare) const { return perSquare / (unit * unit); }
};
