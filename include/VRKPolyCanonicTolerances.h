#pragma once

// Tolerances of the canonic operators; a caller sets them there. The setters take float, so 0.1 is kept as
// 0.10000000149011612; nothing is checked.
class VRKPolyCanonicTolerances {
 public:
  virtual ~VRKPolyCanonicTolerances() = default;

  int SetToleranceExact(float value) { return Set(_Exact, value); }
  int SetToleranceSag(float value) { return Set(_Sag, value); }
  int SetToleranceAlign(float value) { return Set(_Align, value); }
  int SetToleranceAlignExact(float value) { return Set(_AlignExact, value); }
  int SetToleranceSNT(float value) { return Set(_SNT, value); }

  double _Exact = 0.02;       // distance of a vertex from a form, model units
  double _Sag = 0.2;          // distance of a triangle's or edge's middle, model units
  double _Align = 5.0;        // degrees
  double _AlignExact = 0.01;  // degrees
  double _SNT = 0.1;

 private:
  static int Set(double& tolerance, float value) {
    tolerance = static_cast<double>(value);
    return 0;
  }
};
