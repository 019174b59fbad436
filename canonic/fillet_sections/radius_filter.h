#pragma once

#include <span>
#include <vector>

#include "SectionOnVertex.h"

std::vector<double> GetRadii(std::span<const SectionOnVertex> sections);

// Sections whose radius stands out from the others. They lean against the fillet, and their centres lie off
// its spine.
std::vector<char> FindLeaning(std::span<const SectionOnVertex> sections);

// Radii of the sections that still count, those whose vertex is positive.
struct RadiusStatistics {
  int count = 0;
  double mean = -1, deviation = -1, smallest = -1, largest = -1;

  static RadiusStatistics Measure(std::span<const SectionOnVertex> sections);
  // The mean is at least `ratio` times the deviation.
  bool IsWithin(double ratio) const { return mean >= ratio * deviation; }
  double GetSpreadPercent() const { return (largest - smallest) * 100 / mean; }
};

// Strikes out the sections whose radii do not agree with most others, by setting their vertex to 0: a few
// passes, each with stricter limits. True when the rest agrees; the statistics are then those of the fillet,
// else the last ones that could be made.
bool FilterRadii(std::span<SectionOnVertex> sections, RadiusStatistics& statistics);

// Largest opening of a fillet that does not go all round, radians. Fully rounded edges open by half a turn,
// and coarse ones measure up to three degrees more.
inline constexpr double kFullyRounded = 183 / VRKRadianToDegree;

// Limits of the first pass, and before it.
inline constexpr double kRadiusToError = 7.5 / 1.1;  // least ratio of a radius to its error or deviation
inline constexpr double kSectionPercent = 75 / 1.1;  // least share of vertices that have a good section
