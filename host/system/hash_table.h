#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <type_traits>
#include <utility>
#include <vector>

// Hash of numbers, pointers, pairs and arrays that mixes all bits: the vertex pairs of a grid spread evenly,
// which their exclusive or does not. −0 and 0 are one key. Serves std:: and oneTBB containers as well.
struct VRKHash {
  template <class T>
  std::size_t operator()(const T& key) const {
    return static_cast<std::size_t>(Finish(Add(0x9E3779B97F4A7C15u, key)));
  }

 private:
  static std::uint64_t Finish(std::uint64_t h) {  // the finaliser of splitmix64 (Steele, Lea and Flood 2014)
    h = (h ^ (h >> 30)) * 0xBF58476D1CE4E5B9u;
    h = (h ^ (h >> 27)) * 0x94D049BB133111EBu;
    return h ^ (h >> 31);
  }
  static std::uint64_t Combine(std::uint64_t h, std::uint64_t bits) {
    return (std::rotl(h, 23) ^ bits) * 0xD6E8FEB86659FD93u;
  }
  template <class T>
  static std::uint64_t Add(std::uint64_t h, const T& key) {
    if constexpr (std::is_pointer_v<T>) {
      return Combine(h, reinterpret_cast<std::uintptr_t>(key));
    } else if constexpr (std::is_same_v<T, float>) {
      return Combine(h, std::bit_cast<std::uint32_t>(key + 0.0f));
    } else if constexpr (std::is_same_v<T, double>) {
      return Combine(h, std::bit_cast<std::uint64_t>(key + 0.0));
    } else {
      return Combine(h, static_cast<std::uint64_t>(key));
    }
  }
  template <class A, class B>
  static std::uint64_t Add(std::uint64_t h, const std::pair<A, B>& key) {
    return Add(Add(h, key.first), key.second);
  }
  template <class T, std::size_t N>
  static std::uint64_t Add(std::uint64_t h, const std::array<T, N>& key) {
    for (const T& entry : key) h = Add(h, entry);
    return h;
  }
};

// Map that is walked in the order of insertion. The entries stand in one vector; beside it a table of their
// places, a power of two in size and at most half full, is searched linearly. Entries are never removed
// singly.
template <class K, class D, class H = VRKHash>
class VRKHTable_K_D {
 public:
  explicit VRKHTable_K_D(int expectedSize = 0) {
    if (expectedSize > 0) {
      m_Entries.reserve(static_cast<std::size_t>(expectedSize));
      Rehash(static_cast<std::size_t>(expectedSize));
    }
  }

  // False when the key is present; its value then stays.
  bool Insert(const K& key, const D& value) {
    std::uint32_t& place = PlaceForInsertion(key);
    if (place != 0) return false;
    m_Entries.emplace_back(key, value);
    place = static_cast<std::uint32_t>(m_Entries.size());
    return true;
  }
  void Update(const K& key, const D& value) {
    std::uint32_t& place = PlaceForInsertion(key);
    if (place != 0) {
      m_Entries[place - 1].second = value;
    } else {
      m_Entries.emplace_back(key, value);
      place = static_cast<std::uint32_t>(m_Entries.size());
    }
  }
  // A value-initialised D (0, null) when the key is absent.
  D Locate(const K& key) const {
    const D* found = Find(key);
    return found ? *found : D{};
  }
  const D* Find(const K& key) const {
    if (m_Places.empty()) return nullptr;
    const std::uint32_t place = m_Places[SlotOf(key)];
    return place != 0 ? &m_Entries[place - 1].second : nullptr;
  }
  int Size() const { return static_cast<int>(m_Entries.size()); }
  void RemoveAll() {
    m_Entries.clear();
    m_Places.clear();
  }
  auto begin() const { return m_Entries.begin(); }
  auto end() const { return m_Entries.end(); }

 private:
  // The slot that holds the key's place, or the empty one where it belongs.
  std::size_t SlotOf(const K& key) const {
    const std::size_t mask = m_Places.size() - 1;
    std::size_t slot = H()(key) & mask;
    while (m_Places[slot] != 0 && !(m_Entries[m_Places[slot] - 1].first == key)) slot = (slot + 1) & mask;
    return slot;
  }
  std::uint32_t& PlaceForInsertion(const K& key) {
    if (2 * (m_Entries.size() + 1) > m_Places.size()) Rehash(m_Entries.size() + 1);
    return m_Places[SlotOf(key)];
  }
  void Rehash(std::size_t size) {
    m_Places.assign(std::bit_ceil(std::size_t{4} * size + 4), 0);
    for (std::size_t i = 0; i < m_Entries.size(); ++i)
      m_Places[SlotOf(m_Entries[i].first)] = static_cast<std::uint32_t>(i + 1);
  }

  std::vector<std::pair<K, D>> m_Entries;
  std::vector<std::uint32_t> m_Places;  // place in m_Entries + 1; 0 = empty slot
};

using VRKMapOfIntToInt = VRKHTable_K_D<int, int>;
using VRKMapOfPtrToInt = VRKHTable_K_D<const void*, int>;
using VRKMapOfFloatsToInt = VRKHTable_K_D<std::array<float, 3>, int>;

// map.at(key) for the standard maps, with the message that callers know.
template <class Map>
decltype(auto) VRKAt(Map& map, const typename Map::key_type& key) {
  const auto found = map.find(key);
  if (found == map.end()) throw std::out_of_range("invalid map<K, T> key");
  return (found->second);
}
