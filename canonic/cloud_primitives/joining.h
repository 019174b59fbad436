#pragma once

#include "cloud_primitives/cloud_detection.h"

// The primitive takes the points and neighbours of others, which are removed. Its form stays.
void TakeOver(CloudDetection& run, AbstractPrimitive& primitive, std::span<AbstractPrimitive* const> others);

// Joins the pieces of one surface: each primitive takes over the neighbours that `belongs` accepts, then the
// neighbours of these, and so on. Calls neighborsOf(primitive) and belongs(primitive, neighbour).
template <class Primitive, class NeighborsOf, class Belongs>
void JoinPieces(CloudDetection& run, const NeighborsOf& neighborsOf, const Belongs& belongs) {
  for (Primitive* primitive : run._Primitives.GetAll<Primitive>()) {
    if (primitive->_Removed) continue;
    AbstractPrimitive::Set known{primitive};
    std::vector<Primitive*> pending;
    const auto push = [&](const std::vector<AbstractPrimitive*>& neighbors) {
      for (AbstractPrimitive* neighbor : neighbors)
        if (auto* piece = As<Primitive>(neighbor); piece && known.insert(piece).second)
          pending.push_back(piece);
    };
    push(neighborsOf(*primitive));
    while (!pending.empty()) {
      Primitive* piece = pending.back();
      pending.pop_back();
      if (!belongs(*primitive, *piece)) continue;
      push(GetNeighbors(*piece));
      TakeOver(run, *primitive, std::array<AbstractPrimitive*, 1>{piece});
    }
  }
}
