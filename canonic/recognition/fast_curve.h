#pragma once

#include "VRKPolyCanonicFastRecognizeOper.h"

// True when the whole curve is the form, which is then written.
bool RecognizeLine(const VRKIPolyCurve& curve, const VRKPolyFastRecognizeTolerances& tolerances,
                   VRKPolyGeometricForm& form);
bool RecognizeCircle(const VRKIPolyCurve& curve, const VRKPolyFastRecognizeTolerances& tolerances,
                     VRKPolyGeometricForm& form);
