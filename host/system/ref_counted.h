#pragma once

#include <atomic>
#include <type_traits>
#include <utility>

// Base of objects that several owners share, meshes above all. They are made by their class's New, never on
// the stack; the count belongs to the handles alone, so nothing can leak or be released twice.
class VRKPolyRefCounted {
 public:
  VRKPolyRefCounted(const VRKPolyRefCounted&) noexcept {}  // a copy starts its own count
  VRKPolyRefCounted& operator=(const VRKPolyRefCounted&) noexcept { return *this; }

 protected:
  VRKPolyRefCounted() = default;
  virtual ~VRKPolyRefCounted() = default;

 private:
  template <class T>
  friend class VRKPolyPtr;
  mutable std::atomic<int> m_Count{0};
};

// Shares ownership of an object: the first handle makes its count 1, the last one deletes it. T may be const.
template <class T>
class VRKPolyPtr {
 public:
  VRKPolyPtr() = default;
  explicit VRKPolyPtr(T* object) : m_Object(object) { Retain(); }  // also a borrowed object
  VRKPolyPtr(const VRKPolyPtr& other) : m_Object(other.m_Object) { Retain(); }
  VRKPolyPtr(VRKPolyPtr&& other) noexcept : m_Object(std::exchange(other.m_Object, nullptr)) {}
  template <class U>
  VRKPolyPtr(const VRKPolyPtr<U>& other) requires std::is_convertible_v<U*, T*> : m_Object(other.get()) {
    Retain();
  }
  VRKPolyPtr& operator=(VRKPolyPtr other) noexcept {
    std::swap(m_Object, other.m_Object);
    return *this;
  }
  ~VRKPolyPtr() { Release(); }

  T* get() const { return m_Object; }
  T& operator*() const { return *m_Object; }
  T* operator->() const { return m_Object; }
  explicit operator bool() const { return m_Object != nullptr; }
  friend bool operator==(const VRKPolyPtr& a, const VRKPolyPtr& b) { return a.m_Object == b.m_Object; }

 private:
  static const VRKPolyRefCounted& Counted(const T& object) { return object; }

  void Retain() const {
    if (m_Object) Counted(*m_Object).m_Count.fetch_add(1, std::memory_order_relaxed);
  }
  void Release() const {
    if (m_Object && Counted(*m_Object).m_Count.fetch_sub(1, std::memory_order_acq_rel) == 1)
      delete static_cast<const VRKPolyRefCounted*>(m_Object);
  }

  T* m_Object = nullptr;
};
