#pragma once

#include "math/matrix.h"
#include "recognition/face_recognition.h"

// Quadrics are fitted in the coordinates of FitPoints::Transform: in the world's the coefficients of a small
// face far from the origin have no digits.
void SetQuadricCoefficients(FaceRecognition& state, const Eigen::Matrix4d& quadric, const FitPoints& frame);
