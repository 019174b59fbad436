#include <algorithm>
#include <cmath>
#include <span>

#include "VRKPolyScalarColorizer.h"
#include "system/hash_table.h"

namespace {

constexpr int kNbColors = 256;

// A channel of the colour table is straight between these rows.
struct Knot {
  int row;
  double value;
};
constexpr Knot kRed[] = {{0, 0.0},       {34, 0.0},      {35, 0.0043377}, {38, 0.077065}, {41, 0.1253},
                         {45, 0.169},    {51, 0.20974},  {59, 0.23802},   {68, 0.24714},  {73, 0.24595},
                         {77, 0.24925},  {81, 0.26659},  {84, 0.29078},   {88, 0.33186},  {102, 0.47621},
                         {126, 0.69205}, {154, 0.92701}, {160, 0.96609},  {166, 0.98504}, {190, 1.0},
                         {233, 1.0},     {237, 0.99892}, {248, 0.9942},   {255, 0.99041}};
constexpr Knot kGreen[] = {{0, 0.20387},   {8, 0.28348},   {21, 0.38291},  {32, 0.44945},  {35, 0.46367},
                           {38, 0.47652},  {41, 0.48865},  {45, 0.50452},  {51, 0.52851},  {59, 0.56114},
                           {68, 0.59856},  {77, 0.63518},  {81, 0.64926},  {84, 0.65835},  {88, 0.66896},
                           {102, 0.70177}, {126, 0.75348}, {154, 0.80456}, {156, 0.80532}, {160, 0.80097},
                           {166, 0.77928}, {191, 0.64613}, {220, 0.47605}, {237, 0.35932}, {248, 0.26642},
                           {255, 0.18903}};
constexpr Knot kBlue[] = {{0, 0.96251},    {8, 0.87405},   {21, 0.73193},   {32, 0.61575},   {35, 0.58627},
                          {38, 0.55774},   {41, 0.52971},  {45, 0.49244},   {51, 0.43577},   {59, 0.35704},
                          {68, 0.25896},   {77, 0.14299},  {81, 0.094696},  {84, 0.069753},  {88, 0.057692},
                          {102, 0.079998}, {126, 0.12338}, {154, 0.1709},   {159, 0.17399},  {160, 0.17375},
                          {166, 0.16652},  {191, 0.11244}, {220, 0.046828}, {237, 0.011916}, {247, 0.0},
                          {255, 0.0}};

double Interpolate(std::span<const Knot> knots, int row) {
  const auto next =
      std::find_if(knots.begin() + 1, knots.end(), [&](const Knot& knot) { return knot.row >= row; });
  const Knot &a = *(next - 1), &b = *next;
  return row == b.row ? b.value : a.value + (b.value - a.value) * (row - a.row) / (b.row - a.row);
}

// The largest number that tells how finely the values are rounded; they come in order. Marks for missing data
// tell nothing of that: numbers from a billion on, and one whole number from 999 on that is 1e5 to 1e12 times
// as large as all others. Beyond that the others are rounding themselves; and beside any other number, as the
// depth of a single dent.
double GetSizeOfValues(std::span<const double> values) {
  constexpr double kSmallestMark = 999'999'999;
  double largest = 0, second = 0;
  for (std::size_t i = 0; i < values.size(); ++i) {
    const double size = std::abs(values[i]);
    if (size >= kSmallestMark || (i > 0 && values[i] == values[i - 1])) continue;
    second = std::max(second, std::min(size, largest));
    largest = std::max(largest, size);
  }
  const bool isMark =
      largest >= 999 && largest == std::floor(largest) && largest >= 1e5 * second && largest <= 1e12 * second;
  return isMark ? second : largest;
}

}  // namespace

VRKPolyScalarColorizer::VRKPolyScalarColorizer(const std::map<int, double>& values) : _Values(values) {
  _ColorTable.reserve(kNbColors);
  for (int row = 0; row < kNbColors; ++row)
    _ColorTable.push_back({Interpolate(kRed, row), Interpolate(kGreen, row), Interpolate(kBlue, row)});
}

// Computed values that differ by their rounding are one: else the curvatures of a flat face, which are nearly
// 0, would give it all colours.
void VRKPolyScalarColorizer::Run() {
  constexpr double kRounding = 1e-9;
  std::vector<double> distinct;
  distinct.reserve(_Values.size());
  for (const auto& [element, value] : _Values)
    if (!std::isnan(value)) distinct.push_back(value);  // the others get the first colour
  std::sort(distinct.begin(), distinct.end());
  const double largest = GetSizeOfValues(distinct);
  const auto areOne = [&](double a, double b) {
    return a == b || (std::isfinite(b) && b - a <= kRounding * std::max(largest, std::abs(b)));
  };
  distinct.erase(std::unique(distinct.begin(), distinct.end(), areOne), distinct.end());
  for (auto& [element, value] : _Values) {
    const auto next = std::upper_bound(distinct.begin(), distinct.end(), value);
    const auto rank = std::isnan(value) ? 0 : next - distinct.begin() - 1;
    value = static_cast<double>(rank) / static_cast<double>(distinct.size());
  }
}

std::array<double, 3> VRKPolyScalarColorizer::Get(int element) const {
  const double share = VRKAt(_Values, element);
  // Before Run the caller's own values stand here: anything is clamped to the table.
  const double row = std::clamp((kNbColors - 1) * (std::isnan(share) ? 0.0 : share), 0.0, kNbColors - 1.0);
  return _ColorTable[static_cast<std::size_t>(row)];
}
