#pragma once

#include <memory>
#include <set>
#include <span>
#include <vector>

#include "kernels/form_fits.h"
#include "math/plane.h"

// A part of a cloud that was found to have one form. Points count from 0.
struct AbstractPrimitive {
  enum Kind { PLANE, TUBE, COUPLER, ELBOW, TEE, SPHERE, CONE, FREE_FORM };  // no detector makes cones
  // What the version-2 pipeline made of it.
  enum State { FIRST_PLANE = 0, TUBE_OF_PLANES = 1, PICKED_SPHERE = 5, EXCLUDED = 7 };
  struct ByNumber {
    bool operator()(const AbstractPrimitive* a, const AbstractPrimitive* b) const {
      return a->_Number < b->_Number;
    }
  };
  using Set = std::set<AbstractPrimitive*, ByNumber>;

  virtual ~AbstractPrimitive() = default;
  virtual Kind GetType() const = 0;

  int _Number = 0;  // counts the primitives as they are made: equal clouds walk their sets in equal order
  std::vector<int> _Content;
  Set _Neighbors;        // may hold removed primitives, and primitives that do not list this one
  bool _Changed = true;  // its points, since update_topology last looked
  bool _Absorbed = false;
  bool _Removed = false;  // out of the list; its memory stays until the next detection
  int _Index = 0;         // place among the first primitives of the version-2 pipeline
  int _Result = 0;        // its number for the caller, from 1; 0 = none
  double _Score = 0;
  int _State = FIRST_PLANE;
};

struct PlanePrimitive final : AbstractPrimitive {
  static constexpr Kind kKind = PLANE;
  Kind GetType() const override { return kKind; }
  PlaneValues _Plane;
  bool _IsLeftOver = false;  // made of points that the first plane detection left over
};

struct TubePrimitive final : AbstractPrimitive {
  static constexpr Kind kKind = TUBE;
  Kind GetType() const override { return kKind; }
  CylinderValues _Cylinder;
  VRKMathPoint _End1, _End2;  // on the axis
};

struct CouplerPrimitive final : AbstractPrimitive {
  static constexpr Kind kKind = COUPLER;
  Kind GetType() const override { return kKind; }
  VRKMathPoint _End1, _End2;  // the tube ends that it joins
  VRKMathVector _Direction;
  double _Radius = 0;
};

// A ring piece between two tube ends.
struct ElbowBetweenCylinderExtremities {
  VRKMathAxis axis;  // at the centre of the bend; first direction to one end, third across the bend
  double tubeRadius = 0, bendRadius = 0;
  double angle = 0;  // radians, from the first direction towards the second

  TorusValues GetTorus() const { return {axis.origin, axis.third, tubeRadius, bendRadius}; }
  double GetAngleOf(const VRKMathPoint& point) const;  // about the third direction, 0 … 2π
};

struct ElbowPrimitive final : AbstractPrimitive {
  static constexpr Kind kKind = ELBOW;
  Kind GetType() const override { return kKind; }
  ElbowBetweenCylinderExtremities _Elbow;
};

struct TeePrimitive final : AbstractPrimitive {
  static constexpr Kind kKind = TEE;
  Kind GetType() const override { return kKind; }
  VRKMathPoint _MainEnd1, _MainEnd2;
  double _MainRadius = 0;
  VRKMathPoint _BranchEnd;
  double _BranchRadius = 0;
  VRKMathPoint _BranchFoot;  // where the branch meets the main axis
};

struct SpherePrimitive final : AbstractPrimitive {
  static constexpr Kind kKind = SPHERE;
  Kind GetType() const override { return kKind; }
  SphereValues _Sphere;
};

struct FreeFormPrimitive final : AbstractPrimitive {
  static constexpr Kind kKind = FREE_FORM;
  Kind GetType() const override { return kKind; }
};

// The primitive as one of a kind, null when it is of another kind or null itself.
template <class Primitive>
Primitive* As(AbstractPrimitive* primitive) {
  return primitive && primitive->GetType() == Primitive::kKind ? static_cast<Primitive*>(primitive) : nullptr;
}
template <class Primitive>
const Primitive* As(const AbstractPrimitive* primitive) {
  return As<Primitive>(const_cast<AbstractPrimitive*>(primitive));
}

// Those of one kind, in their order.
template <class Primitive>
std::vector<Primitive*> Select(std::span<AbstractPrimitive* const> primitives) {
  std::vector<Primitive*> selected;
  for (AbstractPrimitive* primitive : primitives)
    if (auto* found = As<Primitive>(primitive)) selected.push_back(found);
  return selected;
}

// The primitives of one detection, in an order that the sorts change.
class PrimitiveList {
 public:
  template <class Primitive>
  Primitive& Insert(std::unique_ptr<Primitive> primitive) {
    Primitive& inserted = *primitive;
    inserted._Number = static_cast<int>(m_Storage.size());
    m_Order.push_back(&inserted);
    m_Storage.push_back(std::move(primitive));
    return inserted;
  }
  // The living primitives in list order: a snapshot, so steps may insert and remove while they walk it.
  std::vector<AbstractPrimitive*> Get() const;
  template <class Primitive>
  std::vector<Primitive*> GetAll() const {
    return Select<Primitive>(Get());
  }
  void Clear();

  // Ties go to the smaller _Index, then to the former order.
  void SortPrimitivesByDecreasingSize();
  // Tubes, elbows, couplers, tees, spheres, cones, planes; in each the best score first.
  void SortPrimitivesByTypeAndScore();

 private:
  std::vector<std::unique_ptr<AbstractPrimitive>> m_Storage;  // by number
  std::vector<AbstractPrimitive*> m_Order;                    // also those removed, which may come back
};
