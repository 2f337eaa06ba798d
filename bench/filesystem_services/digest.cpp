// SHA-256 of a file of 1 GB in the page cache, beside the openssl command.
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include <benchmark/benchmark.h>
#include <oxu/filesystem_services/hash_calculator.h>
#include <oxu/filesystem_services/packed_io.h>
#include <oxu/host/host.h>

namespace {

// Hashes one file of 1,073,741,824 bytes through IHashCalculator and then with the openssl
// command, in each iteration. Subject writes the file once, before the loop. Only the calculator's
// time is reported as the benchmark's time, while the sums of both give the counter at the end.
constexpr std::int64_t kSize = 1 << 30;

struct Subject {
  Subject() {
    // The stream is local to the constructor, so the file is flushed and closed before anyone
    // opens it for reading.
    std::ofstream out(path, std::ios::binary);
    const std::string piece(1 << 20, 'x');
    // 1024 pieces of 1 MiB give kSize exactly; a size that is no multiple of a piece would be
    // overshot.
    for (std::int64_t size = 0; size < kSize; size += piece.size()) out << piece;
  }

  // The path lies in the host's data folder, so the host has to come first.
  const oxu::host::Host host;
  const std::filesystem::path path = host.data_folder() / "subject";
};

void Sha256(benchmark::State& state) {
  using Clock = std::chrono::steady_clock;
  const Subject subject;
  const auto calculator = subject.host.Make<oxu::IHashCalculator>(oxu::CLSID_HashCalculator);
  oxu::ObjectPtr<oxu::IIO> file;
  oxu::ThrowIfFailed(subject.host.Make<oxu::IPackedIo>(oxu::CLSID_PackedIo)
                         ->OpenFile(subject.path.u16string().c_str(), 1, 4, file.Ref()));
  const std::string command = "openssl dgst -sha256 '" + subject.path.string() + "' >/dev/null";

  // In turns, so that both meet the same load of the machine.
  std::chrono::duration<double> ours{}, theirs{};
  for (auto _ : state) {
    const auto start = Clock::now();
    oxu::Sha256Digest digest;
    oxu::ThrowIfFailed(calculator->CalculateSha256(file.get(), &digest));
    const auto middle = Clock::now();
    if (std::system(command.c_str()) != 0) state.SkipWithError("openssl has failed");
    state.SetIterationTime(std::chrono::duration<double>(middle - start).count());
    ours += middle - start;
    theirs += Clock::now() - middle;
  }
  state.SetBytesProcessed(state.iterations() * kSize);
  // 2 means that openssl took twice as long. Its time includes starting a shell and the process.
  state.counters["of_openssl_dgst"] = theirs / ours;
}
BENCHMARK(Sha256)->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
