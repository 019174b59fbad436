#pragma once

#include <cstdint>

#include "VRKPolyCriticalMorseIndexOperator.h"
#include "blocks/ring_operator.h"

// What both implementations share: the kinds by vertex and the ring operator.
class CriticalIndexBase : public VRKPolyCriticalMorseIndexOperator {
 public:
  CriticalIndexBase(const VRKIPolyMesh& mesh, const char* name)
      : m_Mesh(mesh), m_RingOpe(mesh), m_Run(name) {}

  HRESULT Run() override {
    m_Run.Announce();
    return RunImpl();
  }
  virtual HRESULT RunImpl() = 0;  // without announcing
  HRESULT GetIndex(int vertex, int& kind) override;
  void SetObserver(VRKIPolyOperatorObserver* observer) override;
  bool IsComputed() const override { return m_Run.IsComputed(); }

 protected:
  static constexpr std::int8_t kNone = -1;

  const VRKIPolyMesh& m_Mesh;
  VRKPolyRingOperatorImpl m_RingOpe;
  OperatorRun m_Run;
  std::vector<std::int8_t> m_Kinds;  // by vertex
};

// Counts the changes between lower and higher neighbours around the ordered ring; the border has no kinds.
class VRKPolyCriticalMorseIndexOperatorImpl final : public CriticalIndexBase {
 public:
  explicit VRKPolyCriticalMorseIndexOperatorImpl(const VRKIPolyMesh& mesh)
      : CriticalIndexBase(mesh, "VRKPolyCriticalMorseIndexOperatorImpl") {}
  HRESULT RunImpl() override;

 private:
  static int Classify(int nbLower, int nbHigher);  // runs of neighbours round an inner vertex
};

// Counts lower and higher wedges; the border has kinds of its own.
class VRKPolyCriticalMorseIndexOperatorImplGen final : public CriticalIndexBase {
 public:
  explicit VRKPolyCriticalMorseIndexOperatorImplGen(
      const VRKIPolyMesh& mesh, const char* name = "VRKPolyCriticalMorseIndexOperatorImplGen")
      : CriticalIndexBase(mesh, name) {}
  HRESULT RunImpl() override;

 private:
  int Classify(int vertex);
};
