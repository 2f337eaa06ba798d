// Our vectors beside the standard ones. The number behind a name is a count of elements.
#include <cstdint>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>

#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/vector.h>

namespace {

// Times growing, copying, resizing and inserting in front for oxu::vector_t and std::vector, with
// bytes, 64-bit numbers and strings as elements. Element supplies a value that suits the type, and
// Filled builds the starting vector from it before the loop. BESIDE registers each template for
// all the vector types with the same counts.
template <class Vector>
typename Vector::value_type Element() {
  // The choice has to be made at compile time: no element type here could be returned from both
  // branches.
  if constexpr (std::is_arithmetic_v<typename Vector::value_type>) {
    return 7;
  } else {
    return "element";
  }
}

template <class Vector>
Vector Filled(std::int64_t count) {
  Vector vector;
  while (count-- > 0) vector.push_back(Element<Vector>());
  return vector;
}

template <class Vector>
void PushBack(benchmark::State& state) {
  // Made once, so that the loop pays for copying the element and not for making it from a literal.
  const auto element = Element<Vector>();
  for (auto _ : state) {
    // Starts empty and without reserve, so the growing of its memory is part of the price.
    Vector vector;
    for (int i = 0; i < state.range(0); ++i) vector.push_back(element);
    benchmark::DoNotOptimize(vector);
  }
}

template <class Vector>
void Copy(benchmark::State& state) {
  const Vector vector = Filled<Vector>(state.range(0));
  for (auto _ : state) {
    Vector copy(vector);
    benchmark::DoNotOptimize(copy);
  }
}

template <class Vector>
void Resize(benchmark::State& state) {
  for (auto _ : state) {
    Vector vector;
    vector.resize(state.range(0));
    // The first resize fills an empty vector; this one has to keep what is there while growing,
    // for example from 10 to 20.
    vector.resize(2 * state.range(0));
    benchmark::DoNotOptimize(vector);
  }
}

template <class Vector>
void InsertAndEraseInFront(benchmark::State& state) {
  Vector vector = Filled<Vector>(state.range(0));
  // Room for the one extra element, so that insert never has to reallocate and the time goes into
  // shifting.
  vector.reserve(state.range(0) + 1);
  const auto element = Element<Vector>();
  for (auto _ : state) {
    vector.insert(vector.begin(), element);
    // Brings the vector back to its size, so each run shifts the same number of elements.
    vector.erase(vector.begin());
    benchmark::DoNotOptimize(vector);
  }
}

// The strings inside are the standard ones in both, so that only the vectors differ.
#define BESIDE(function, ...)                                             \
  BENCHMARK_TEMPLATE(function, std::vector<std::uint8_t>) __VA_ARGS__;    \
  BENCHMARK_TEMPLATE(function, oxu::vector_t<std::uint8_t>) __VA_ARGS__;  \
  BENCHMARK_TEMPLATE(function, std::vector<std::uint64_t>) __VA_ARGS__;   \
  BENCHMARK_TEMPLATE(function, oxu::vector_t<std::uint64_t>) __VA_ARGS__; \
  BENCHMARK_TEMPLATE(function, std::vector<std::string>) __VA_ARGS__;     \
  BENCHMARK_TEMPLATE(function, oxu::vector_t<std::string>) __VA_ARGS__;   \
  BENCHMARK_TEMPLATE(function, oxu::vector_t<oxu::string_t>) __VA_ARGS__

BESIDE(PushBack, ->Arg(10)->Arg(1000)->Arg(100000));
BESIDE(Copy, ->Arg(10)->Arg(1000));
BESIDE(Resize, ->Arg(10)->Arg(1000));
BESIDE(InsertAndEraseInFront, ->Arg(10)->Arg(1000));

}  // namespace
