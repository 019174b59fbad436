#pragma once

#include <cmath>

#include "kernels/normal_errors.h"
#include "math/vector.h"
#include "system/raw_coll.h"

struct ExpansionRun;

// The size of a triangle is its longest median.
struct TriangleShape {
  double area = 0, size = 0;
  double smallestAngle = 0;  // degrees
  VRKMathVector normal;      // zero for a triangle without area
};
const TriangleShape& GetShape(ExpansionRun& run, int triangle);

// Normals of a scan are smoothed over their surroundings, by one of two rules.
enum class NormalRule { Plain, OfVertices, OfTriangles };
// The mean over the vertices around this one, so that noise cancels out.
VRKMathVector GetSmoothedVertexNormal(ExpansionRun& run, int vertex);
// By how much, in degrees, the normal of a triangle of that size leans on a scan whose vertices lie within
// the tolerance.
inline double GetNormalNoise(double tolerance, double size) {
  return std::sqrt(2.0) * (tolerance / kTolerancePerDeviation) / size * VRKRadianToDegree;
}

// What a triangle of a scan sees of its face: the triangles around that look the way most of them do, so that
// faces beyond an edge do not count.
struct FaceView {
  VRKMathVector normal;
  double meanSize = 0;
  VRKRawCollint triangles;
};
const FaceView& GetFaceView(ExpansionRun& run, int triangle);
// Of the face that the triangle lies in. The smoothed normals of a scan's shapes lean over its sharp edges.
VRKMathVector GetNormalOfFace(ExpansionRun& run, int triangle);

// 20 for equal values, 20 / r when one is r times the other: the measure by which triangles are compared.
double GetSimilarity(double a, double b);
inline bool HasSimilarSize(double a, double b) {
  return GetSimilarity(a, b) >= 5;
}
inline bool HasEqualArea(double a, double b) {  // as facets of one form have
  return GetSimilarity(a, b) >= 18;
}
// How well the second triangle goes on from the first, from 0 to 20; the reference angle, in degrees, is by
// how much neighbours turn here.
double CompareTriangles(ExpansionRun& run, int triangle1, int triangle2, double referenceAngle);

struct SizeSums {
  double area = 0, size = 0;  // over all triangles
};
SizeSums AddUp(ExpansionRun& run, const VRKRawCollint& triangles);
VRKMathVector GetMeanNormal(ExpansionRun& run, const VRKRawCollint& triangles);
