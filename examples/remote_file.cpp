// Starts a second process that opens a file, and reads that file through a proxy.
//
//   remote_file [FILE]      by default the program's own
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <filesystem>
#include <vector>

#include <oxu/host/explain.h>
#include <oxu/host/files.h>
#include <oxu/host/remoting/connection.h>
#include <oxu/runtime/implements.h>

using namespace oxu;

namespace {

// A peer can ask an object for all its interfaces, and those of a file would let it reopen that for
// writing, or delete it.
class ReadOnlyFile : public Implements<IRandomAccessIO> {
 public:
  explicit ReadOnlyFile(IIO* file) : file_(QueryInterfaceOrThrow<IRandomAccessIO>(file)) {}

  result_t ReadAt(std::uint64_t position, ByteRange* range) override {
    return file_->ReadAt(position, range);
  }
  result_t WriteAt(std::uint64_t, ByteRange*) override { return eAccessDenied; }
  result_t Flush() override { return sOk; }
  result_t GetSize(std::uint64_t* size) override { return file_->GetSize(size); }
  result_t SetSize(std::uint64_t) override { return eAccessDenied; }

 private:
  const ObjectPtr<IRandomAccessIO> file_;
};

void Serve(int socket, const std::filesystem::path& path) {
  const host::Host host;
  const auto file = host::OpenToRead(host, path);
  // The peer gets to read this file, and nothing else of the host.
  const auto services = MakeObject<host::ServiceLocator>();
  services->Set<IRandomAccessIO>(MakeObject<ReadOnlyFile>(file.get()));
  const host::Connection connection(host, socket, {.services = services});
  connection.WaitUntilClosed();
}

void Read(int socket, pid_t server) {
  const host::Host host;
  const host::Connection connection(host, socket, {.is_client = true});
  const auto file = GetInterfaceOrThrow<IRandomAccessIO>(connection.PeerServices().get());

  std::vector<std::uint8_t> buffer(256 << 10);
  std::uint64_t size = 0;
  std::uint64_t lines = 0;
  for (;;) {
    ByteRange range{buffer.data(), buffer.data() + buffer.size()};
    ThrowIfFailed(file->ReadAt(size, &range));
    if (range.begin == range.end) break;
    size += range.end - range.begin;
    lines += std::count(range.begin, range.end, '\n');
  }
  std::printf("Process %d has read us %" PRIu64 " bytes with %" PRIu64 " line ends\n", server, size,
              lines);
}

}  // namespace

int main(int argc, char** argv) try {
  const auto path = std::filesystem::canonical(argc > 1 ? argv[1] : "/proc/self/exe");
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return 1;
  const pid_t server = fork();  // before there are threads
  if (server < 0) return 1;
  close(ends[server == 0 ? 1 : 0]);
  if (server == 0) {
    Serve(ends[0], path);
    return 0;
  }
  Read(ends[1], server);
  int status = 0;
  return waitpid(server, &status, 0) == server && status == 0 ? 0 : 1;
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", host::Explain(error).c_str());
  return 1;
}
