/*
 * Keeps one list, shared by the process, of factories under pairs of names. Constructing an entry
 * object adds to it, destroying the object takes that out again, and a mutex guards each access.
 */
#include "system/object_model.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

namespace {

struct Entry {
  const VRKFillDictionary* owner;
  std::string lateType, interfaceName;
  VRKFillDictionary::Factory make;
};

struct Dictionary {
  std::mutex mutex;
  std::vector<Entry> entries;
};

Dictionary& TheDictionary() {
  // Built on first use, so static entry objects can register in any order and it outlives them.
  static Dictionary dictionary;
  return dictionary;
}

}  // namespace

VRKFillDictionary::VRKFillDictionary(const char* lateType, const char* interfaceName, Factory make) {
  Dictionary& dictionary = TheDictionary();
  const std::lock_guard lock(dictionary.mutex);
  dictionary.entries.push_back({this, lateType, interfaceName, make});
}

VRKFillDictionary::~VRKFillDictionary() {
  Dictionary& dictionary = TheDictionary();
  const std::lock_guard lock(dictionary.mutex);
  std::erase_if(dictionary.entries, [&](const Entry& entry) { return entry.owner == this; });
}

std::unique_ptr<VRKBaseUnknown> VRKFillDictionary::Create(const char* lateType, const char* interfaceName) {
  Factory make = nullptr;
  {
    Dictionary& dictionary = TheDictionary();
    const std::lock_guard lock(dictionary.mutex);
    // The search runs to the end, so of several matching entries the latest wins.
    for (const Entry& entry : dictionary.entries)
      if (entry.lateType == lateType && entry.interfaceName == interfaceName) make = entry.make;
  }
  // Called after the lock is released, so a factory may itself use the dictionary without
  // deadlock.
  return make ? make() : nullptr;
}
