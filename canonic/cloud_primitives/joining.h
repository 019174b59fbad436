#pragma once

#include "cloud_primitives/region_fits.h"

// Each primitive takes over the neighbouring pieces that belong to it, then the neighbours of these, and so
// on. Calls neighborsOf(primitive), belongs(primitive, piece), and afterwards(primitive, piece, points) when
// it has taken a piece with these points. Gives the number of pieces taken.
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
      const std::size_t formerSize = primitive->_Content.size();
      TakeOver(run, *primitive, std::array<AbstractPrimitive*, 1>{piece});
      afterwards(*primitive, *piece, std::span(primitive->_Content).subspan(formerSize));
      ++nbJoined;
    }
  }
  return nbJoined;
}

// Pieces of one pipe: the first keeps its cylinder and reaches as far as all of them.
template <class NeighborsOf, class Belongs>
void JoinTubes(CloudDetection& run, const NeighborsOf& neighborsOf, const Belongs& belongs) {
  JoinPieces<TubePrimitive, TubePrimitive>(
      run, neighborsOf, belongs, [&](TubePrimitive& tube, const TubePrimitive&, std::span<const int> points) {
        Lengthen(run, tube, points);
      });
}

// tube_joining.cpp

// Each pipe that is still there several times becomes one tube, the largest of them: others lie on its
// cylinder, or along it about the same axis.
void JoinPiecesOfPipes(CloudDetection& run);
// Tubes take the points of neighbouring planes of which most lie on them; the others become free. Gives the
// number of planes taken.
int MergeCylindersWithPlanesBqv(CloudDetection& run);
