#pragma once

#include "cloud_primitives/cloud_detection.h"

// Each primitive takes over the neighbouring pieces that belong to it, then the neighbours of these, and so
// on. Calls neighborsOf(primitive), belongs(primitive, piece), and afterwards(primitive) when it has taken
// one. Gives the number of pieces taken.
template <class Primitive, class Piece, class NeighborsOf, class Belongs, class Afterwards>
int JoinPieces(CloudDetection& run, const NeighborsOf& neighborsOf, const Belongs& belongs,
               const Afterwards& afterwards) {
  int nbJoined = 0;
  for (Primitive* primitive : run._Primitives.GetAll<Primitive>()) {
    if (primitive->_Removed) continue;
    AbstractPrimitive::Set waiting{primitive};  // the pieces in the list below
    std::vector<Piece*> pending;
    const auto push = [&](const std::vector<AbstractPrimitive*>& neighbors) {
      for (AbstractPrimitive* neighbor : neighbors)
        if (auto* piece = As<Piece>(neighbor); piece && waiting.insert(piece).second)
          pending.push_back(piece);
    };
    push(neighborsOf(*primitive));
    while (!pending.empty()) {
      Piece* piece = pending.back();
      pending.pop_back();
      waiting.erase(piece);  // it may belong later, when the primitive has changed
      if (!belongs(*primitive, *piece)) continue;
      push(GetNeighbors(*piece));
      TakeOver(run, *primitive, std::array<AbstractPrimitive*, 1>{piece});
      afterwards(*primitive);
      ++nbJoined;
    }
  }
  return nbJoined;
}
template <class Primitive, class NeighborsOf, class Belongs>
int JoinPieces(CloudDetection& run, const NeighborsOf& neighborsOf, const Belongs& belongs) {
  return JoinPieces<Primitive, Primitive>(run, neighborsOf, belongs, [](const Primitive&) {});
}
