/*
 * Weeds out sections whose radius does not fit the others. FindLeaning only flags them, while
 * FilterRadii strikes them out by setting _Vertex to 0, which RadiusStatistics::Measure then
 * passes over. FilterRadii works in passes: a histogram and the current statistics choose what to
 * strike out, the rest is measured anew, and limits that grow with each pass decide whether to
 * accept, give up or go on. The first pass relies on the statistics passed in, so they must belong
 * to the same sections.
 */
#include "fillet_sections/radius_filter.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "kernels/median.h"

std::vector<double> GetRadii(std::span<const SectionOnVertex> sections) {
  std::vector<double> radii;
  // Struck out sections are included, so that radius i belongs to section i.
  for (const SectionOnVertex& section : sections) radii.push_back(section._Radius);
  return radii;
}

std::vector<char> FindLeaning(std::span<const SectionOnVertex> sections) {
  const std::vector<double> radii = GetRadii(sections);
  const double median = GetMedian(radii);
  const std::vector<double> deviations = GetDeviations(radii, median);
  // The 1 percent keeps tiny scatter from being flagged. Radii 10, 10.02, 9.98, 10.01 and 12 have
  // the median 10.01 and a median deviation of 0.01, so the limit is 0.1 and not 0.03, and only 12
  // leans.
  const double limit = std::max(0.01 * median, 3 * GetMedian(deviations));
  std::vector<char> isLeaning;
  for (const double deviation : deviations) isLeaning.push_back(deviation > limit);
  return isLeaning;
}

RadiusStatistics RadiusStatistics::Measure(std::span<const SectionOnVertex> sections) {
  RadiusStatistics result;
  double sum = 0, squares = 0;
  for (const SectionOnVertex& section : sections) {
    if (section._Vertex <= 0) continue;
    const double radius = section._Radius;
    result.smallest = result.count == 0 ? radius : std::min(result.smallest, radius);
    result.largest = result.count == 0 ? radius : std::max(result.largest, radius);
    sum += radius;
    squares += radius * radius;
    ++result.count;
  }
  if (result.count == 0) return result;
  result.mean = sum / result.count;
  // For equal radii rounding can make the difference slightly negative, which the root would not
  // bear.
  result.deviation = std::sqrt(std::abs(squares / result.count - result.mean * result.mean));
  return result;
}

namespace {

constexpr int kNbBins = 10;
constexpr double kGrowth = 1.1;           // of the limits, from pass to pass
constexpr double kLargestSpread = 10000;  // percent

// The radii of all sections, struck out or not, in ten equal bins.
class Histogram {
 public:
  Histogram(std::span<const SectionOnVertex> sections, const RadiusStatistics& range)
      : m_Low(range.smallest), m_Width((range.largest - range.smallest) / kNbBins) {
    for (const SectionOnVertex& section : sections) ++m_Counts[GetBin(section._Radius)];
  }
  int GetBin(double radius) const {
    // The range is that of the remaining sections, so struck out radii can lie outside and go to
    // an end bin. From 5 to 15, radius 7.5 goes to bin 2, 15 to bin 9 and 3 to bin 0. Without a
    // width all share bin 0.
    const double bin = m_Width > 0 ? (radius - m_Low) / m_Width : 0;
    return static_cast<int>(std::clamp(bin, 0.0, kNbBins - 1.0));
  }
  int GetCount(int bin) const { return m_Counts[bin]; }
  // The last bin with more sections than that; −1 without one.
  int GetLastAbove(double count) const {
    for (int bin = kNbBins - 1; bin >= 0; --bin)
      if (m_Counts[bin] > count) return bin;
    return -1;
  }
  double GetWidthOfBinsAbove(int count) const {  // from the first to the last of them
    const auto isAbove = [&](int n) { return n > count; };
    const auto first = std::find_if(m_Counts.begin(), m_Counts.end(), isAbove);
    const auto last = std::find_if(m_Counts.rbegin(), m_Counts.rend(), isAbove);
    // Counted in steps between bins: 2 and 5 give three widths, a single bin gives 0.
    return first == m_Counts.end() ? 0 : m_Width * static_cast<double>(last.base() - 1 - first);
  }

 private:
  double m_Low, m_Width;
  std::array<int, kNbBins> m_Counts{};
};

}  // namespace

bool FilterRadii(std::span<SectionOnVertex> sections, RadiusStatistics& statistics) {
  const auto total = static_cast<double>(sections.size());
  double ratio = kRadiusToError, percent = kSectionPercent;
  const auto strikeOut = [&](auto&& isBad) {
    int count = 0;
    for (SectionOnVertex& section : sections)
      if (section._Vertex > 0 && isBad(section._Radius)) {
        section._Vertex = 0;
        ++count;
      }
    return count;
  };

  // The share that must remain passes 100 percent after a few passes.
  for (int pass = 1;; ++pass) {
    // The limits grow before their first use, so the first pass works with 1.1 times the constants
    // and the second with 1.21 times.
    ratio *= kGrowth;
    percent *= kGrowth;
    // These names bind by position and must follow the order of the fields in RadiusStatistics.
    const auto [count, mean, deviation, smallest, largest] = statistics;
    const Histogram histogram(sections, statistics);
    // A whole-number tenth plus one: 57 sections give 6. The first pass counts all sections, later
    // ones those that remain.
    const int fewest = 1 + (pass == 1 ? static_cast<int>(sections.size()) : count) / 10;
    const double width = histogram.GetWidthOfBinsAbove(fewest);
    // Needs at least 40 sections, as 1 + 40 / 10 is 5. When their well-filled bins lie close
    // together compared with the mean, nothing more is struck out.
    if (fewest >= 5 && width > 0 && mean / width > ratio) return true;

    const int dominant = histogram.GetLastAbove(percent * total / 100);
    // The nearer end of the range sets the limit on both sides, which cuts the longer tail: from 9
    // to 14 with mean 10, radii above 11 go.
    const double halfWidth = std::min(mean - smallest, largest - mean);
    int nbStruckOut = 0;
    if (dominant >= 0 || halfWidth > 0.05 * mean)
      nbStruckOut = strikeOut([&](double radius) {
        const int bin = histogram.GetBin(radius);
        return std::abs(radius - mean) > halfWidth || (dominant >= 0 && bin != dominant) ||
               histogram.GetCount(bin) < fewest;
      });

    const RadiusStatistics rest = RadiusStatistics::Measure(sections);
    if (rest.count == 0) return false;
    statistics = rest;
    const double kept = rest.count * 100 / total;
    if (kept < percent || (pass > 1 && rest.GetSpreadPercent() > kLargestSpread)) return false;
    if (rest.IsWithin(ratio) && rest.GetSpreadPercent() < kLargestSpread) {
      // The last strike uses the values just measured; `statistics` keeps those from before it.
      strikeOut([&](double radius) { return std::abs(radius - rest.mean) > ratio / 2 * rest.deviation; });
      return true;
    }
    // After a pass that struck out nothing, the next would meet the same sections.
    if (nbStruckOut == 0 || kept < 100 - percent) return false;
  }
}
