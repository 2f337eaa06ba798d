// A million trace lines from 8 threads: into the mapped file channel, and into one std::ofstream
// behind a lock. First the threads do nothing but write the same line; then each line comes the
// whole way from a component, and the lock goes from thread to thread.
#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <string_view>

#include <benchmark/benchmark.h>

#include "oxu/runtime/trace/prefix_tracer.h"
#include "oxu/runtime/trace/trace_stream.h"
#include "oxu/tracing/trace_channel/formatting_channel.h"
#include "oxu/tracing/trace_channel/level_channel.h"
#include "oxu/tracing/trace_channel/root_tracer.h"
#include "oxu/tracing/trace_file/mapped_file_channel.h"

namespace {

constexpr int kThreads = 8;
constexpr int kLinesPerThread = 125'000;

constexpr std::string_view kPrefix = "12:03:04.005\t0x1a2c\tINF\t";
constexpr std::string_view kMessage = "dnsclnt\t-> Resolve example.com, 4 servers, timeout 5000 ms";

std::filesystem::path FilePath() {
  return std::filesystem::temp_directory_path() / "oxu_bench.log";
}

// What the threads of one run share, made by the first of them before the run begins.
template <class T>
std::unique_ptr<T> shared;

template <class T, class Write>
void WriteLines(benchmark::State& state, Write write) {
  if (state.thread_index() == 0) {
    std::filesystem::remove(FilePath());
    shared<T> = std::make_unique<T>();
  }
  for (auto _ : state) write(*shared<T>);
  if (state.thread_index() == 0) {
    shared<T>.reset();
    std::filesystem::remove(FilePath());
  }
}

struct MappedFile {
  oxu::ObjectPtr<oxu::MappedFileChannel> channel =
      oxu::MakeObject<oxu::MappedFileChannel>(FilePath().u16string(), "", false);
};

class StreamChannel : public oxu::LevelChannel<> {
 protected:
  oxu::result_t WriteLine(const oxu::TraceChannelRecord& record) override {
    const std::lock_guard guard(mutex_);
    stream_ << std::string_view(record.prefix) << std::string_view(record.message) << "\r\n";
    return oxu::sOk;
  }

 private:
  std::mutex mutex_;
  std::ofstream stream_{FilePath(), std::ios::binary};
};

struct LockedStream {
  oxu::ObjectPtr<StreamChannel> channel = oxu::MakeObject<StreamChannel>();
};

template <class File>
void TraceFile(benchmark::State& state) {
  oxu::TraceChannelRecord record;
  record.prefix = kPrefix;
  record.message = record.line = kMessage;
  WriteLines<File>(state, [&](File& file) { file.channel->Write(&record); });
}

template <class File>
struct Road {
  Road() {
    formatting->SetNext(file.channel.get());
    root->SetSink(formatting.get());
  }

  File file;
  oxu::ObjectPtr<oxu::FormattingChannel> formatting = oxu::MakeObject<oxu::FormattingChannel>();
  oxu::ObjectPtr<oxu::RootTracer> root = oxu::MakeObject<oxu::RootTracer>();
  oxu::ObjectPtr<oxu::ITracer> tracer = oxu::MakePrefixTracer("dnsclnt", root);
};

template <class File>
void TraceFileWholeRoad(benchmark::State& state) {
  WriteLines<Road<File>>(state, [](Road<File>& road) {
    oxu::Trace(road.tracer, oxu::kTraceInfo)
        << "-> Resolve example.com, " << 4 << " servers, timeout " << 5000 << " ms";
  });
}

// The median counts: memory that the system uses for the first time makes single runs slow.
#define MILLION_LINES               \
  Threads(kThreads)                 \
      ->Iterations(kLinesPerThread) \
      ->UseRealTime()               \
      ->Repetitions(7)              \
      ->DisplayAggregatesOnly()
BENCHMARK(TraceFile<LockedStream>)->MILLION_LINES;
BENCHMARK(TraceFile<MappedFile>)->MILLION_LINES;
BENCHMARK(TraceFileWholeRoad<LockedStream>)->MILLION_LINES;
BENCHMARK(TraceFileWholeRoad<MappedFile>)->MILLION_LINES;

}  // namespace
