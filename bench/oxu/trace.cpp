// What a trace line costs, above all one that nobody wants.
#include <cstdio>

#include <benchmark/benchmark.h>

#include <oxu/runtime/implements.h>

#include "oxu/runtime/trace/prefix_tracer.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace {

// Grants lines up to its level, always in the same buffer, and forgets them.
class ForgetfulTracer : public oxu::Implements<oxu::ITracer, oxu::ILevelReference> {
 public:
  // A level above level_ is refused before line is touched, so the caller gets a buffer only with
  // sOk.
  oxu::result_t GetBuffer(std::uint32_t level, oxu::TraceBuffer* line, std::uint32_t) override {
    if (level > level_) return oxu::eNotMatched;
    line->buffer = buffer_;
    return oxu::sOk;
  }
  oxu::result_t Commit(char* buffer, std::uint32_t) override {
    // Makes the finished line count as used.
    benchmark::DoNotOptimize(buffer);
    return oxu::sOk;
  }
  // Gives out the address, not the value, so the pointer is good only as long as the tracer lives.
  const std::uint32_t* GetLevel() override { return &level_; }

 private:
  std::uint32_t level_ = oxu::kTraceInfo;
  // Shared by all lines, so only one line may be open at a time.
  char buffer_[4096];
};

void WriteLines(benchmark::State& state, oxu::ITracer* tracer, std::uint32_t level) {
  int count = 0;
  // Hides from the compiler which class is behind the pointer, so the calls stay virtual.
  benchmark::DoNotOptimize(tracer);
  for (auto _ : state) {
    // ++count is evaluated even when the line is refused. The stream is a temporary and ends with
    // the statement, within the run.
    oxu::Trace(tracer, level) << "-> Start " << ++count << " of " << 1000u << " requests";
  }
}

void TraceUnwanted(benchmark::State& state) {
  // The temporary object lives until WriteLines returns, so the raw pointer stays valid for the
  // whole loop.
  WriteLines(state, oxu::MakeObject<ForgetfulTracer>().get(), oxu::kTraceDebug);
}
BENCHMARK(TraceUnwanted);

void TraceUnwantedBehindPrefix(benchmark::State& state) {
  const auto tracer = oxu::MakePrefixTracer("cache", oxu::MakeObject<ForgetfulTracer>());
  WriteLines(state, tracer.get(), oxu::kTraceDebug);
}
BENCHMARK(TraceUnwantedBehindPrefix);

// The price of one refused GetBuffer by itself, to set the unwanted lines against.
void VirtualCall(benchmark::State& state) {
  const auto tracer = oxu::MakeObject<ForgetfulTracer>();
  oxu::ITracer* called = tracer.get();
  benchmark::DoNotOptimize(called);
  oxu::TraceBuffer line;
  for (auto _ : state) benchmark::DoNotOptimize(called->GetBuffer(oxu::kTraceDebug, &line, 512));
}
BENCHMARK(VirtualCall);

void TraceWanted(benchmark::State& state) {
  WriteLines(state, oxu::MakeObject<ForgetfulTracer>().get(), oxu::kTraceInfo);
}
BENCHMARK(TraceWanted);

// Formats the same text with no tracer around it, as a measure for TraceWanted.
void StandardPrintf(benchmark::State& state) {
  char line[512];
  int count = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        std::snprintf(line, sizeof line, "-> Start %d of %u requests", ++count, 1000u));
  }
}
BENCHMARK(StandardPrintf);

}  // namespace
