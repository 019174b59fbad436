/*
 * Runs the same mixed load of insertions and look-ups through both tables, so that their times can
 * be compared directly. Each round starts with an empty table, and growing it is part of the time.
 */
#include <benchmark/benchmark.h>

#include <random>
#include <unordered_map>

#include "system/hash_table.h"

// Insertions, each followed by a look-up, beside the standard library's table.

namespace {

// Draws n keys from 0 to n - 1, so some repeat: of 10,000 keys about 6,300 differ. The fixed seed
// gives both tables the same keys.
std::vector<int> MakeKeys(const benchmark::State& state) {
  std::mt19937 random(1);
  std::vector<int> keys(static_cast<std::size_t>(state.range(0)));
  for (int& key : keys) key = static_cast<int>(random() % static_cast<unsigned>(keys.size()));
  return keys;
}

void VRKTable(benchmark::State& state) {
  const std::vector<int> keys = MakeKeys(state);
  for (auto _ : state) {
    VRKMapOfIntToInt table;
    for (const int key : keys) {
      table.Insert(key, 1);
      // Half a key is again in the range of the keys, so look-ups mostly miss at first and find
      // more as the table fills.
      benchmark::DoNotOptimize(table.Locate(key / 2));
    }
  }
}
void StandardTable(benchmark::State& state) {
  const std::vector<int> keys = MakeKeys(state);
  for (auto _ : state) {
    std::unordered_map<int, int> table;
    for (const int key : keys) {
      table.emplace(key, 1);
      benchmark::DoNotOptimize(table.find(key / 2));
    }
  }
}
BENCHMARK(VRKTable)->Arg(100)->Arg(10000)->Arg(1000000)->Unit(benchmark::kMicrosecond);
BENCHMARK(StandardTable)->Arg(100)->Arg(10000)->Arg(1000000)->Unit(benchmark::kMicrosecond);

}  // namespace
