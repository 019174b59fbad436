#pragma once

#include <unordered_map>

#include "geometric_form.h"

// The form of each patch by its number. Runs never clear it, so forms of vanished patches stay: go by the
// partition for which patches there are.
class VRKPolySegmentLayer {
 public:
  void SetGeometricForm(int id, const VRKPolyGeometricForm& form) { m_Forms[id] = form; }
  VRKPolyGeometricForm GetGeometricForm(int id) const {  // untyped when there is none
    const auto found = m_Forms.find(id);
    return found == m_Forms.end() ? VRKPolyGeometricForm() : found->second;
  }

 private:
  std::unordered_map<int, VRKPolyGeometricForm> m_Forms;
};
