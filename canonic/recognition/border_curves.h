#pragma once

#include "recognition/face_recognition.h"

// Borders of a face and their parts, as lists of vertices in order. The last vertex of a whole border repeats
// the first.

// The same border, starting and ending at its sharpest corner, so that its ends part no arc.
VRKRawCollint StartAtSharpestCorner(const FaceRecognition& state, const VRKRawCollint& border);
// A border falls into parts where it turns by more than 60 degrees.
std::vector<VRKRawCollint> CutAtCorners(const FaceRecognition& state, const VRKRawCollint& border);
std::vector<VRKMathPoint> GetPositions(const FaceRecognition& state, const VRKRawCollint& curve);
double GetLength(const FaceRecognition& state, const VRKRawCollint& curve);
void SortByLength(const FaceRecognition& state, std::vector<VRKRawCollint>& curves);  // the longest first
std::optional<InitialCircle> FindCircleOfCurve(const FaceRecognition& state, const VRKRawCollint& curve);
