#pragma once

#include "recognition/face_recognition.h"

// What the fits with imposed values share.

// An axis is imposed when it is longer than 0.001 and finite.
bool IsImposed(const VRKMathVector& axis);
// Writes the best of several fits to the forms. 0, or 1 when there is none.
int KeepFit(FaceRecognition& state, const BestFit& best);
