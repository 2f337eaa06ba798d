// What an object costs beyond its memory.
#include <cstdlib>
#include <memory>

#include <benchmark/benchmark.h>

#include "oxu/runtime/object/object.h"

namespace {

// Sets the cost of making and releasing a counted object beside std::make_shared and beside a bare
// malloc and free of the same size. A last benchmark times asking an existing object for an
// interface.
struct ICounter : oxu::Interface<0x1> {
  virtual int Next() = 0;
};

class Counter : public oxu::Implements<ICounter> {
 public:
  int Next() override { return ++count_; }

 private:
  int count_ = 0;
};

void CreateObject(benchmark::State& state) {
  for (auto _ : state) {
    // The object goes at the end of the iteration, so its release is timed too.
    auto object = oxu::Object<Counter>::New();
    benchmark::DoNotOptimize(object.get());
  }
}
BENCHMARK(CreateObject);

void CreateShared(benchmark::State& state) {
  for (auto _ : state) {
    auto object = std::make_shared<int>(0);
    benchmark::DoNotOptimize(object.get());
  }
}
BENCHMARK(CreateShared);

void AllocateItsMemory(benchmark::State& state) {
  for (auto _ : state) {
    void* block = std::malloc(sizeof(oxu::Object<Counter>::Type));
    // Without this the compiler could drop the malloc and the free together.
    benchmark::DoNotOptimize(block);
    std::free(block);
  }
}
BENCHMARK(AllocateItsMemory);

void QueryInterface(benchmark::State& state) {
  const auto object = oxu::Object<Counter>::New();
  for (auto _ : state) {
    // A new pointer each time, so that letting go of the interface is measured as well.
    oxu::ObjectPtr<ICounter> counter;
    oxu::QueryInterface(object.get(), counter);
    benchmark::DoNotOptimize(counter.get());
  }
}
BENCHMARK(QueryInterface);

}  // namespace
