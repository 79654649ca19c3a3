// What it costs to turn an application's reference into the object, however many objects there are.
// PointerCall is the peer: the same virtual call without a look-up.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

#include "utility/OpaqueObject.h"

namespace {

struct Player : TOpaqueObject<struct OpaquePlayer*, Player> {
  void PrintObject(FILE*) override {}
};

/// In an order that the processor cannot guess.
struct Players {
  std::vector<std::unique_ptr<Player>> objects;
  std::vector<OpaquePlayer*> references;

  explicit Players(int64_t count) {
    for (int64_t i = 0; i < count; ++i) objects.push_back(std::make_unique<Player>());
    std::shuffle(objects.begin(), objects.end(), std::minstd_rand());
    for (const auto& object : objects) references.push_back(object->GetRef());
  }
};

void PointerCall(benchmark::State& state) {
  const Players players(state.range(0));
  size_t index = 0;
  for (auto _ : state) {
    if (++index == players.objects.size()) index = 0;
    OpaqueObject* object = players.objects[index].get();
    benchmark::DoNotOptimize(object);  // so that its class is not known here
    benchmark::DoNotOptimize(object->As(nullptr));
  }
}

void LookUp(benchmark::State& state) {
  const Players players(state.range(0));
  size_t index = 0;
  for (auto _ : state) {
    if (++index == players.references.size()) index = 0;
    benchmark::DoNotOptimize(Player::FromRef(players.references[index]));
  }
}

BENCHMARK(PointerCall)->Arg(10)->Arg(10'000)->Arg(100'000);
BENCHMARK(LookUp)->Arg(10)->Arg(10'000)->Arg(100'000);
BENCHMARK(LookUp)->Arg(10'000)->Threads(4);

}  // namespace
