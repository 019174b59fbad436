#pragma once

#include <functional>

#include "growth/expansion_run.h"

// First sets of triangles round a seed, alike in size and turning evenly. All begin with the seed.

// So many triangles show a form; more would only cost time, and the expansion finds them anyway.
inline constexpr int kLargestStart = 3000;
// After so many triangles grown in vain no other start is tried: whole faces lie near forms that they are
// not.
inline constexpr int kEnoughWork = 50000;

// Of the run: by the growths below, the widest rule last.
VRKRawCollint FindStart(ExpansionRun& run);

// Stops at sharp edges, large flat faces and where the mesh changes character. The stricter comparison
// refuses flat regions that are larger than what was taken so far.
enum class FlatRule { ByArea, ByMeanArea };
VRKRawCollint GrowFromSeed(ExpansionRun& run, int seed, FlatRule rule);
enum class LikeSeed { InArea, InSize };
VRKRawCollint GrowBySimilarity(ExpansionRun& run, int seed, LikeSeed measure, double minScore,
                               int maxCount = kLargestStart);
// By normals near the seed's.
VRKRawCollint RestartFromSeed(ExpansionRun& run, int seed);

// By how much the normals turn from one triangle to the next near the seed, degrees, at least 1.
double EstimateReferenceAngle(ExpansionRun& run, int seed);

// The nearest triangles that are reached over edges that turn by less, in degrees, whatever their
// size.
VRKRawCollint GrowRound(ExpansionRun& run, int seed, int count, double largestTurn = 30);
// The same over edges between triangles for which that holds.
VRKRawCollint GrowRound(const ExpansionRun& run, int seed, int count,
                        const std::function<bool(int from, int to)>& goesOn);
