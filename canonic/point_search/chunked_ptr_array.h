#pragma once

#include <bit>
#include <memory>
#include <vector>

// A growing array whose elements never move: they stand in blocks of a fixed size, so that pointers to them
// stay good. Counts from 1.
template <class T, unsigned P>
class VRKPolyChunkedPtrArray {
 public:
  // The bit width of P, not the next power of two: P = 64 gives blocks of 128.
  static constexpr unsigned _Shift = std::bit_width(P), _BlockSize = 1u << _Shift, _Mask = _BlockSize - 1;

  VRKPolyChunkedPtrArray() = default;
  VRKPolyChunkedPtrArray(const VRKPolyChunkedPtrArray&) = delete;
  VRKPolyChunkedPtrArray& operator=(const VRKPolyChunkedPtrArray&) = delete;

  unsigned Append(const T& element) {  // gives the new count
    if (_Count >> _Shift == _Blocks.size()) _Blocks.push_back(std::make_unique<T[]>(_BlockSize));
    _Blocks[_Count >> _Shift][_Count & _Mask] = element;
    return ++_Count;
  }
  unsigned Size() const { return _Count; }
  T& operator[](unsigned i) { return _Blocks[(i - 1) >> _Shift][(i - 1) & _Mask]; }
  const T& operator[](unsigned i) const { return _Blocks[(i - 1) >> _Shift][(i - 1) & _Mask]; }

 private:
  std::vector<std::unique_ptr<T[]>> _Blocks;
  unsigned _Count = 0;
};
