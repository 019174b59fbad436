#pragma once

#include <cstdint>

// Result of an operation: 0 or positive is success, negative is failure. Always 32 bits wide: in a 64-bit
// long the failure values would be positive and every test for failure would pass.
using HRESULT = std::int32_t;
inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT E_FAIL = static_cast<HRESULT>(0x80004005);
inline constexpr HRESULT E_POINTER = static_cast<HRESULT>(0x80004003);
inline constexpr HRESULT E_NOTIMPL = static_cast<HRESULT>(0x80004001);

// Versioning context of an application; handed on by pointer, may be null.
class VRKSoftwareConfiguration {};
