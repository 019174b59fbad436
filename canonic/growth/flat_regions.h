#pragma once

#include "system/raw_coll.h"

struct ExpansionRun;

// Connected triangles that lie in one plane.
struct FlatRegion {
  VRKRawCollint triangles;
  int nbBorders = 1;
  double area = 0;
};
// The triangles round this one that lie in its plane to a tenth of a degree.
const FlatRegion& GetFlatRegion(ExpansionRun& run, int triangle);

// Twice its area by the length of its border: of a long strip its breadth, of a disc the radius.
double GetWidth(const ExpansionRun& run, const FlatRegion& flat);

// What of a flat region lies beyond a growing one.
struct FlatRest {
  int count = 0;
  double area = 0;
};
// There a flat face begins that is no facet of the growing region: it has a hole, or is more than a fifth as
// large as all that was taken. One as large as that may be the second facet of a coarse form.
bool OpensWidely(const FlatRegion& flat, const FlatRest& beyond, double areaTaken);
// Of more triangles than a strip of a round has in one plane.
bool IsOfFlatFace(ExpansionRun& run, int triangle);
