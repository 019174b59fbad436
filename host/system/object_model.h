#pragma once

#include <memory>

#include "export.h"

// Base of what an application creates by name.
class VRK_EXPORT VRKBaseUnknown {
 public:
  virtual ~VRKBaseUnknown() = default;
  virtual const char* IsA() const = 0;                 // class name
  virtual bool IsAKindOf(const char* name) const = 0;  // the class or an interface it implements
};

// Class dictionary. A static object is an entry for as long as it lives, so that a library's classes come and
// go with it; entries may be made in any order at load.
class VRK_EXPORT VRKFillDictionary {
 public:
  using Factory = std::unique_ptr<VRKBaseUnknown> (*)();
  VRKFillDictionary(const char* lateType, const char* interfaceName, Factory make);
  ~VRKFillDictionary();
  VRKFillDictionary(const VRKFillDictionary&) = delete;
  VRKFillDictionary& operator=(const VRKFillDictionary&) = delete;

  static std::unique_ptr<VRKBaseUnknown> Create(const char* lateType,
                                                const char* interfaceName);  // null = no entry
};
