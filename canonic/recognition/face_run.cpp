/*
 * Sends a point set to RunOnCloud and prepares a face before its detection.
 */
#include "recognition/face_recognition.h"

int VRKPolyCanonicRecognizePolyFace::Run() {
  if (_State->_IsPointSet) return RunOnCloud(*_State);
  if (!PrepareFace(*_State)) return 1;
  DetectForms(*_State);
  return 0;
}
