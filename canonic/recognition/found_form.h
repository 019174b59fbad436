#pragma once

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "kernels/form_record.h"

// What a recogniser has found, as a value; nothing for fillets and free surfaces.
inline CanonicForm GetFoundForm(VRKPolyCanonicRecognizePolyFace& recogniser) {
  VRKPolyGeometricForm record;
  recogniser.GetType(record);
  return ReadRecord(record);
}
