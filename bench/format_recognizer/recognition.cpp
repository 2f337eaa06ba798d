// Files of this machine, from memory, beside libmagic; and the same beginning with more and more
// behind it.
#include <magic.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>

#include "oxu/runtime/io/memory_io.h"
#include "support/recognizer/recognizer_services.h"

namespace format_recognizer {
namespace {

namespace fs = std::filesystem;
using Content = std::vector<std::uint8_t>;

// Times file recognition on contents that are already in memory, so that no disk access is
// measured. ReadMixedFiles picks the files once, and MeasureMixedFiles runs either the module's
// recognizer or libmagic over that same set. TextOfSize instead repeats one recognition on texts
// of two sizes.
constexpr std::size_t kFileCount = 10'000;
constexpr std::uintmax_t kLargestFile = 256 * 1024;

// Evenly spread over all that there is.
std::vector<Content> ReadMixedFiles() {
  std::vector<fs::path> paths;
  for (const fs::directory_entry& entry :
       fs::recursive_directory_iterator("/usr", fs::directory_options::skip_permission_denied)) {
    // is_regular_file follows links, so links are sorted out first. The size is asked for last, as
    // file_size throws for a directory.
    if (!entry.is_symlink() && entry.is_regular_file() && entry.file_size() <= kLargestFile) {
      paths.push_back(entry.path());
    }
  }
  // A directory is listed in no particular order; sorting makes the choice the same as long as
  // /usr is.
  std::ranges::sort(paths);

  std::vector<Content> files;
  for (std::size_t index = 0; index < kFileCount; ++index) {
    // Multiplying before dividing spreads the picks: of 25,000 paths it takes 0, 2, 5, 7 and so
    // on. With only 5,000 paths each would be taken twice. There has to be at least one.
    std::ifstream file(paths[index * paths.size() / kFileCount], std::ios::binary);
    // A file that cannot be opened becomes an empty content, so there are still kFileCount of
    // them, as the item count assumes.
    files.emplace_back(std::istreambuf_iterator(file), std::istreambuf_iterator<char>());
  }
  return files;
}

const std::vector<Content>& GetMixedFiles() {
  static const std::vector<Content> files = ReadMixedFiles();
  return files;
}

template <class Recognize>
void MeasureMixedFiles(benchmark::State& state, Recognize recognize) {
  const std::vector<Content>& files = GetMixedFiles();
  for (auto _ : state) {
    for (const Content& file : files) recognize(file);
  }
  state.SetItemsProcessed(state.iterations() * kFileCount);
}

void Recognize(IIORecognizer& recognizer, const Content& content) {
  RecognitionInfo info;
  // Each call wraps the content in a new MemoryIO, whose making is part of the measured time.
  recognizer.Recognize(oxu::MakeObject<oxu::MemoryIO>(content).get(), {}, &info, nullptr);
  benchmark::DoNotOptimize(info);
}

void MixedFiles(benchmark::State& state, bool exact) {
  const RecognizerServices services(oxu::kTraceWarning);
  const auto recognizer = services.MakeRecognizer(exact);
  MeasureMixedFiles(state, [&](const Content& file) { Recognize(*recognizer, file); });
}
BENCHMARK_CAPTURE(MixedFiles, non_exact, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(MixedFiles, exact, true)->Unit(benchmark::kMillisecond);

void MixedFilesByLibmagic(benchmark::State& state) {
  // The deleter closes the handle on the early return as well.
  const std::unique_ptr<magic_set, void (*)(magic_t)> magic(magic_open(MAGIC_MIME_TYPE),
                                                            magic_close);
  // A null path makes libmagic load its default database.
  if (magic_load(magic.get(), nullptr) != 0) return state.SkipWithError("no database");
  MeasureMixedFiles(state, [&](const Content& file) {
    benchmark::DoNotOptimize(magic_buffer(magic.get(), file.data(), file.size()));
  });
}
BENCHMARK(MixedFilesByLibmagic)->Unit(benchmark::kMillisecond);

void TextOfSize(benchmark::State& state) {
  const RecognizerServices services(oxu::kTraceWarning);
  const auto recognizer = services.MakeRecognizer(false);
  constexpr std::string_view kLine = "All work and no play makes a dull day.\n";
  Content text(state.range(0));
  // The line has 39 characters, so position 39 starts it again; the last one may be cut off.
  for (std::size_t at = 0; at < text.size(); ++at) text[at] = kLine[at % kLine.size()];
  for (auto _ : state) Recognize(*recognizer, text);
}
// 64 KiB and 64 MiB with the same beginning: time that grows with the size shows that more than
// the beginning is read.
BENCHMARK(TextOfSize)->Arg(1 << 16)->Arg(1 << 26)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace format_recognizer
