// A million trace lines from 8 threads: into the mapped file channel, and into one std::ofstream
// behind a lock. The last one is the whole road of a line, from the component to the file.
#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <string>

#include <benchmark/benchmark.h>

#include "oxu/trace/prefix_tracer.h"
#include "oxu/trace/trace_stream.h"
#include "oxu/trace_channel/formatting_channel.h"
#include "oxu/trace_channel/root_tracer.h"
#include "oxu/trace_file/mapped_file_channel.h"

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

template <class T, class Make, class Write>
void WriteLines(benchmark::State& state, Make make, Write write) {
  if (state.thread_index() == 0) {
    std::filesystem::remove(FilePath());
    shared<T> = make();
  }
  for (auto _ : state) write(*shared<T>);
  if (state.thread_index() == 0) {
    shared<T>.reset();
    std::filesystem::remove(FilePath());
  }
}

struct Channel {
  oxu::ObjectPtr<oxu::MappedFileChannel> file =
      oxu::MakeObject<oxu::MappedFileChannel>(FilePath().u16string(), "", false);
};

void TraceFileMapped(benchmark::State& state) {
  oxu::TraceChannelRecord record;
  record.prefix = kPrefix;
  record.message = record.line = kMessage;
  WriteLines<Channel>(
      state, [] { return std::make_unique<Channel>(); },
      [&](Channel& channel) { channel.file->Write(&record); });
}

struct LockedStream {
  std::mutex mutex;
  std::ofstream file{FilePath(), std::ios::binary};
};

void TraceFileLockedStream(benchmark::State& state) {
  WriteLines<LockedStream>(
      state, [] { return std::make_unique<LockedStream>(); },
      [](LockedStream& stream) {
        const std::lock_guard guard(stream.mutex);
        stream.file << kPrefix << kMessage << "\r\n";
      });
}

struct Road {
  Road() {
    formatting->SetNext(channel.file.get());
    root->SetSink(formatting.get());
  }

  Channel channel;
  oxu::ObjectPtr<oxu::FormattingChannel> formatting = oxu::MakeObject<oxu::FormattingChannel>();
  oxu::ObjectPtr<oxu::RootTracer> root = oxu::MakeObject<oxu::RootTracer>();
  oxu::ObjectPtr<oxu::ITracer> tracer = oxu::MakePrefixTracer("dnsclnt", root);
};

void TraceFileWholeRoad(benchmark::State& state) {
  WriteLines<Road>(
      state, [] { return std::make_unique<Road>(); },
      [](Road& road) {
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
BENCHMARK(TraceFileLockedStream)->MILLION_LINES;
BENCHMARK(TraceFileMapped)->MILLION_LINES;
BENCHMARK(TraceFileWholeRoad)->MILLION_LINES;

}  // namespace
