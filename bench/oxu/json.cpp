// Documents of many small objects. The number behind the name is their size in megabytes. `memory`
// is the most that reading took, as a multiple of that size.
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <string>

#include <benchmark/benchmark.h>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/io.h>

#include "oxu/serialization/json/json_reader.h"
#include "oxu/serialization/json/json_writer.h"

namespace {

using namespace oxu;

// A text that comes from nowhere: it takes no memory itself.
class ObjectStream : public Implements<IIO> {
 public:
  // Only the pointer is kept, so the text has to outlive the stream. It must end in a comma, as
  // the objects are strung together without anything between them.
  ObjectStream(const char* object, std::uint64_t size) : object_(object), left_(size) {}

  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override {
    auto* out = static_cast<char*>(buffer);
    *read = 0;
    // Zero bytes tell the reader that the text is over.
    if (is_ended_) return sOk;
    // The array is closed as soon as less than a full buffer is left, so the text comes out a
    // little shorter than size. Its last object keeps its comma before the bracket, which the
    // reader has to accept.
    if (left_ < size) {
      is_ended_ = true;
      out[(*read)++] = ']';
      return sOk;
    }
    if (is_new_) out[(*read)++] = '[';
    is_new_ = false;
    const auto length = static_cast<std::uint32_t>(std::strlen(object_));
    // Only whole objects are copied, so no position inside one has to be remembered. A buffer of
    // 40 bytes gets the bracket and four objects of 8 bytes, 33 in all, and the next one gets
    // five. The buffer has to hold at least one object and the bracket.
    for (; size - *read >= length; *read += length) std::memcpy(out + *read, object_, length);
    left_ -= *read;
    return sOk;
  }

  result_t Write(const void*, std::uint32_t, std::uint32_t*) override { return eNotSupported; }
  result_t Seek(SeekOrigin, std::int64_t, std::uint64_t*) override { return eNotSupported; }
  result_t GetPosition(std::uint64_t*) override { return eNotSupported; }
  result_t GetSize(std::uint64_t*) override { return eNotSupported; }
  result_t SetSize(std::uint64_t) override { return eNotSupported; }
  result_t Flush() override { return sOk; }

 private:
  const char* const object_;
  std::uint64_t left_;
  bool is_new_ = true;
  bool is_ended_ = false;
};

// In bytes: the process's memory now (VmRSS) and at most since ForgetPeak (VmHWM).
std::uint64_t Memory(const std::string& name) {
  std::ifstream status("/proc/self/status");
  for (std::string word; status >> word;) {
    // The kernel gives these values in kilobytes. A name that is not found ends in 0 below.
    if (std::uint64_t kilobytes; word == name + ":" && status >> kilobytes) return kilobytes << 10;
  }
  return 0;
}
// Writing 5 to this file makes Linux set the peak back to the present use. The temporary stream is
// closed at the end of the statement, so the reset is done before the caller goes on.
void ForgetPeak() { std::ofstream("/proc/self/clear_refs") << "5"; }

void ReadJsonText(benchmark::State& state, const char* object) {
  const std::uint64_t size = state.range(0) << 20;
  std::uint64_t most = 0;
  for (auto _ : state) {
    ForgetPeak();
    // Taken after the reset and before the reading, so that only the growth counts. The value of
    // the previous iteration is already gone.
    const std::uint64_t before = Memory("VmRSS");
    JsonValue value = ReadJson(*MakeObject<ObjectStream>(object, size));
    most = std::max(most, Memory("VmHWM") - before);
    benchmark::DoNotOptimize(value);
  }
  state.SetBytesProcessed(state.iterations() * size);
  // A document of 10 MB that makes the process grow by 45 MB gives 4.5.
  state.counters["memory"] = static_cast<double>(most) / size;
}

void WriteJsonText(benchmark::State& state) {
  const std::uint64_t size = state.range(0) << 20;
  // Read once and outside the loop, so that only the writing is timed.
  const JsonValue value = ReadJson(*MakeObject<ObjectStream>(R"({"id":7,"name":"seven"},)", size));
  for (auto _ : state) {
    benchmark::DoNotOptimize(WriteJson(value, {.layout = -1, .indent = -1}));
  }
  // This is the size asked of the stream, not the length of what WriteJson returns.
  state.SetBytesProcessed(state.iterations() * size);
}

constexpr auto kMilliseconds = benchmark::kMillisecond;

BENCHMARK_CAPTURE(ReadJsonText, records,
                  R"({"id":12345,"name":"a name of some length","active":true},)")
    ->Arg(1)
    ->Arg(10)
    ->Arg(100)
    ->Unit(kMilliseconds);
BENCHMARK_CAPTURE(ReadJsonText, smallest, R"({"a":1},)")
    ->Arg(1)
    ->Arg(10)
    ->Arg(100)
    ->Unit(kMilliseconds);
BENCHMARK(WriteJsonText)->Arg(10)->Arg(100)->Unit(kMilliseconds);

}  // namespace
