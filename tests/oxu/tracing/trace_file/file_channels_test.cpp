// What both channels to single files promise, and each by itself.
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "oxu/runtime/object/factory.h"
#include "oxu/tracing/trace_file/file_channel_ex.h"
#include "oxu/tracing/trace_file/file_channel_factory.h"
#include "oxu/tracing/trace_file/mapped_file_channel.h"
#include "support/processes.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"
#include "trace_lines.h"

namespace oxu {
namespace {

using testing::ElementsAre;

// Each test runs once per channel class, with the channel made by its factory. As the base class
// depends on the parameter, the tests have to reach its members through this.
template <class Channel>
class FileChannelTest : public testing::Test {
 protected:
  // This runs before the members are destroyed, so the count has to be 0 while the factory still
  // exists. By then the pointers local to the test are gone.
  ~FileChannelTest() { EXPECT_EQ(ModuleObjectCounter.load(), 0); }

  // A failure is recorded but doesn't end the test. The false asks for a file that isn't shared;
  // see SharedFileFollowsNoLink for the other case.
  ObjectPtr<ITraceChannel> Open(const std::u16string& path, const char* header = nullptr) {
    ObjectPtr<ITraceChannel> channel;
    EXPECT_EQ(factory_->Create(path.c_str(), header, false, channel.Ref()), sOk);
    return channel;
  }
  // Meant for a file whose channel is closed: an open mapped file still has zeros behind its last
  // line.
  std::vector<std::string> Messages() const { return MessagesIn(folder_.Read("a.log")); }

  // The order matters: path_ is made from folder_, and factory_ from services_.
  TemporaryFolder folder_;
  const std::u16string path_ = folder_.Name("a.log");
  TestServices services_;
  const ObjectPtr<FileChannelFactory<Channel>> factory_ =
      MakeObject<FileChannelFactory<Channel>>(services_.locator.get());
};
using Channels = testing::Types<MappedFileChannel, FileChannelEx>;
TYPED_TEST_SUITE(FileChannelTest, Channels);

// While the object lives, no file of the process can grow beyond a size.
class FileSizeLimit {
 public:
  // Lowers only the soft limit. The hard one stays, as without privileges the destructor could not
  // raise it again. The limit counts for all threads, and a write beyond it fails with EFBIG.
  explicit FileSizeLimit(rlim_t size) {
    getrlimit(RLIMIT_FSIZE, &former_);
    const rlimit limit{size, former_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FileSizeLimit() { setrlimit(RLIMIT_FSIZE, &former_); }

 private:
  rlimit former_;
};

TYPED_TEST(FileChannelTest, FileHasHeaderLinesAndFooter) {
  auto channel = this->Open(this->path_, "Host 1.2");
  const TraceChannelRecord record = Line("dnsclnt\ttext");
  EXPECT_EQ(channel->Write(&record), sOk);
  // Closing the channel writes the footer, so it has to come before the file is read. The
  // expression must match the whole content, so nothing may follow the footer.
  channel.reset();
  const std::string time = "[0-9]{4}-[0-9]{2}-[0-9]{2} [0-9]{2}:[0-9]{2}:[0-9]{2}";
  EXPECT_THAT(this->folder_.Read("a.log"),
              testing::MatchesRegex("OBR TRACE FILE\t Tracer version: [0-9.]+  UTC time: " + time +
                                    "  Local time: " + time +
                                    "(Z|[+-][0-9]{2}:[0-9]{2})  PID: [0-9]+\\(0x[0-9a-f]+\\)\r\n"
                                    "Host 1.2\r\n\r\nINF\tdnsclnt\ttext\r\n"
                                    "End of trace file, local time: " +
                                    time + "\r\n"));
}

// The second round opens the file that the first has left and adds to it. While a channel is open,
// another Create for the same path is refused and the reason goes to the tracer. A missing folder
// is an error too and isn't made.
TYPED_TEST(FileChannelTest, ContinuesAndKeepsOtherWritersOut) {
  for (const char* message : {"one", "two"}) {
    auto channel = this->Open(this->path_);
    const TraceChannelRecord record = Line(message);
    EXPECT_EQ(channel->Write(&record), sOk);
    ObjectPtr<ITraceChannel> second;
    EXPECT_EQ(this->factory_->Create(this->path_.c_str(), second.Ref()), eSharingViolation);
    EXPECT_TRUE(this->services_.tracer->Contains("Can't create trace channel: "));
  }
  EXPECT_THAT(this->Messages(), ElementsAre("one", "two"));

  ObjectPtr<ITraceChannel> channel;
  EXPECT_EQ(this->factory_->Create(nullptr, channel.Ref()), eInvalidArgument);
  EXPECT_EQ(this->factory_->Create(this->folder_.Name("none/a.log").c_str(), channel.Ref()),
            ePathNotFound);
}

// A program that is started again finds its file free, though a child of the former one lives on.
TYPED_TEST(FileChannelTest, AForkedChildKeepsNobodyOut) {
  auto channel = this->Open(this->path_);
  int open_until_the_end[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, open_until_the_end), 0);
  char byte = 0;
  const pid_t child = fork();
  if (child == 0) {
    // The child must close its copy of the parent's end, or its last read would not see the end of
    // the stream when the parent closes.
    close(open_until_the_end[1]);
    if (write(open_until_the_end[0], &byte, 1) != 1) _exit(1);
    _exit(static_cast<int>(read(open_until_the_end[0], &byte, 1)));
  }
  ASSERT_EQ(read(open_until_the_end[1], &byte, 1), 1);  // by now the child has let go
  ObjectPtr<ITraceChannel> second;
  // The child has given up its copy, but that must not free the file for others while the parent's
  // channel is open.
  EXPECT_EQ(this->factory_->Create(this->path_.c_str(), second.Ref()), eSharingViolation);
  channel.reset();
  // Opens at once, although the child still lives and waits in its read. Closing both ends
  // afterwards lets that read return 0, and the child ends.
  channel = this->Open(this->path_);
  for (const int end : open_until_the_end) close(end);
  waitpid(child, nullptr, 0);
}

// Which by then may have the numbers of its parent's.
TYPED_TEST(FileChannelTest, AForkedChildThatEndsItsCopyKeepsItsOwnFiles) {
  auto channel = this->Open(this->path_);
  const TraceChannelRecord record = Line("one");
  EXPECT_EQ(channel->Write(&record), sOk);
  const pid_t child = fork();
  if (child == 0) {
    constexpr off_t kSize = 4 << 20;
    // Closes the channel's descriptors behind its back. The child then takes their numbers for a
    // file of its own, as dup hands out the lowest free one until 100 is reached.
    closefrom(3);
    const int first = open((this->folder_.path() / "own").c_str(), O_RDWR | O_CREAT, 0600);
    if (ftruncate(first, kSize) != 0) _exit(1);
    int last = first;
    while (last < 100) last = dup(first);
    // Must neither close nor cut a file by a number the channel remembers from the parent. The
    // loop checks this for each number: still open, and still 4 MiB long.
    channel.reset();
    struct stat status;
    for (int file = first; file <= last; ++file) {
      if (fstat(file, &status) != 0 || status.st_size != kSize) _exit(2);
    }
    _exit(0);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  // The child's reset must not have ended the file for the parent either, which goes on writing to
  // it.
  EXPECT_EQ(channel->Write(&record), sOk);
  channel.reset();
  EXPECT_THAT(this->Messages(), ElementsAre("one", "one"));
}

// The same link is refused with the shared flag and accepted without it.
TYPED_TEST(FileChannelTest, SharedFileFollowsNoLink) {
  ASSERT_EQ(symlink("elsewhere", (this->folder_.path() / "link.log").c_str()), 0);
  ObjectPtr<ITraceChannel> channel;
  const std::u16string path = this->folder_.Name("link.log");
  EXPECT_EQ(this->factory_->Create(path.c_str(), nullptr, true, channel.Ref()), eAccessDenied);
  EXPECT_EQ(this->factory_->Create(path.c_str(), nullptr, false, channel.Ref()), sOk);
}

TYPED_TEST(FileChannelTest, ThreadsWriteWholeLinesInTheirOrder) {
  constexpr int kThreads = 8;
  constexpr int kLines = 10'000;
  auto channel = this->Open(this->path_);
  std::vector<std::thread> writers;
  for (int thread = 0; thread < kThreads; ++thread) {
    writers.emplace_back([&, thread] {
      for (int i = 0; i < kLines; ++i) {
        // A few lines are longer than queue and view.
        const std::size_t length = i == 5000 ? 3'000'000 : i % 100;
        // Thread 3 writes for i = 250 the text "3 250 " and 50 times the letter d. Number, length
        // and letter can thus all be checked from the line alone.
        const std::string message = std::to_string(thread) + " " + std::to_string(i) + " " +
                                    std::string(length, static_cast<char>('a' + thread));
        const TraceChannelRecord record = Line(message);
        ASSERT_EQ(channel->Write(&record), sOk);
      }
    });
  }
  for (std::thread& writer : writers) writer.join();
  channel.reset();

  std::vector<int> next(kThreads);
  for (const std::string& message : this->Messages()) {
    int thread = -1, number = -1, text = 0;
    // %n stores how far the scan has come and doesn't count as a result, hence 2. The filling
    // starts at that place.
    ASSERT_EQ(std::sscanf(message.c_str(), "%d %d %n", &thread, &number, &text), 2) << message;
    // Lines of different threads may mix, but those of one thread have to come without a gap, a
    // repetition or a change of order.
    ASSERT_EQ(number, next.at(thread)++);
    ASSERT_EQ(message.size() - text, number == 5000 ? 3'000'000u : number % 100u);
    ASSERT_EQ(message.find_first_not_of(static_cast<char>('a' + thread), text), message.npos);
  }
  EXPECT_THAT(next, testing::Each(kLines));
}

TYPED_TEST(FileChannelTest, FullDiskIsAnErrorAndLeavesWholeLines) {
  auto channel = this->Open(this->path_);
  const std::string text(1000, 'x');
  const TraceChannelRecord record = Line(text);
  std::atomic<std::size_t> written = 0;
  ObjectPtr<ITraceChannelFlush> flush;
  ASSERT_EQ(QueryInterface(channel.get(), flush), sOk);
  {
    // 2.5 MiB, or 2,621,440 bytes, have room for at most 2,621 of these texts. The limit ends with
    // this block, so the lines after it can be written again.
    const FileSizeLimit limit((5 << 20) / 2);
    std::vector<std::thread> writers;
    for (int thread = 0; thread < 4; ++thread) {
      writers.emplace_back([&] {
        result_t result;
        while ((result = channel->Write(&record)) == sOk) ++written;
        // Each of the four threads leaves its loop only on an error, so the failure has to reach
        // all of them and not just the first.
        EXPECT_EQ(result, Win32ErrorToResult(platform::kFileTooLarge));
      });
    }
    for (std::thread& writer : writers) writer.join();
  }
  const TraceChannelRecord after = Line("after");
  // This answer is left open, but the line itself must arrive: both "after" lines are expected at
  // the end of the file.
  channel->Write(&after);
  EXPECT_EQ(flush->Flush(), sOk);
  EXPECT_EQ(channel->Write(&after), sOk);
  // This pointer holds the channel too. Both have to go before the file is closed and can be read.
  flush.reset();
  channel.reset();
  const std::vector<std::string> messages = this->Messages();
  EXPECT_GT(written, 1500u);
  // The other one answers for what it has queued.
  if (std::is_same_v<TypeParam, MappedFileChannel>) {
    // Here sOk means that the line is in the file, so the count is exact: all granted lines and
    // the two behind them.
    EXPECT_EQ(messages.size(), written + 2);
  }
  EXPECT_THAT(std::vector(messages.end() - 2, messages.end()), ElementsAre("after", "after"));
  // No line may be cut where the room ended; each one has its full 1000 characters.
  EXPECT_THAT(std::vector(messages.begin(), messages.end() - 2), testing::Each(text));
}

TYPED_TEST(FileChannelTest, FileWithoutRoomStaysAsItIs) {
  constexpr std::size_t kLimit = 1 << 20;
  const FileSizeLimit limit(kLimit);
  // The first content leaves no room at all, the second 60 bytes, which is less than the header
  // needs. A header that fits only in part must not stay in the file.
  for (const std::string& content : {std::string(kLimit, 'x'), std::string(kLimit - 60, '\n')}) {
    this->folder_.Write("a.log", content);
    ObjectPtr<ITraceChannel> channel;
    EXPECT_EQ(this->factory_->Create(this->path_.c_str(), channel.Ref()),
              Win32ErrorToResult(platform::kFileTooLarge));
    // Compared as a bool, so a failure doesn't print a mebibyte of text.
    EXPECT_TRUE(this->folder_.Read("a.log") == content);
  }
}

TYPED_TEST(FileChannelTest, GoesOnWhenSomeoneEmptiesTheFile) {
  auto channel = this->Open(this->path_);
  ObjectPtr<ITraceChannelFlush> flush;
  ASSERT_EQ(QueryInterface(channel.get(), flush), sOk);
  for (const char* message : {"one", "two", "three", "four"}) {
    const TraceChannelRecord record = Line(message);
    ASSERT_EQ(channel->Write(&record), sOk);
    // The line has to be in the file before it is emptied. One still in a queue would be written
    // afterwards and turn up in the result.
    ASSERT_EQ(flush->Flush(), sOk);
    if (message == std::string_view("one") || message == std::string_view("two")) {
      // A mapped page behind the new end raises SIGBUS when touched, so the mapped channel has to
      // cope with a file that shrinks. It happens twice, as one recovery must not be the last.
      ASSERT_EQ(truncate((this->folder_.path() / "a.log").c_str(), 0), 0);
    }
  }
  flush.reset();
  channel.reset();
  EXPECT_THAT(this->Messages(), ElementsAre("three", "four"));
}

// Threads of another process write until it is killed. Whatever Write has answered is in the file.
TEST(MappedFileChannelTest, LinesOutliveTheirProcess) {
  constexpr int kThreads = 4;
  using Counts = std::array<std::atomic<int>, kThreads>;
  // Memory shared with the child process, so its counts can still be read after it was killed.
  void* const shared =
      mmap(nullptr, sizeof(Counts), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(shared, MAP_FAILED);
  Counts& answered = *new (shared) Counts();

  TemporaryFolder folder;
  const std::u16string path = folder.Name("a.log");
  for (int round = 0; round < 10; ++round) {
    // All rounds use the same file. Round 2 counts from 2,000,000, which tells its lines from
    // those of earlier rounds.
    const int first = round * 1'000'000;
    for (std::atomic<int>& count : answered) count = first;
    ChildProcess process([&](auto report) {
      const auto channel = MakeObject<MappedFileChannel>(path, "", false);
      std::vector<std::thread> writers;
      for (int thread = 0; thread < kThreads; ++thread) {
        writers.emplace_back([&, thread] {
          for (int i = first;; ++i) {
            const std::string message = std::to_string(thread) + " " + std::to_string(i) + " end";
            const TraceChannelRecord record = Line(message);
            if (channel->Write(&record) != sOk) std::abort();
            // Set only after Write has answered, so the count never promises a line that isn't yet
            // written.
            answered[thread] = i + 1;
          }
        });
      }
      while (answered[0] < first + 1000 * (round + 1)) std::this_thread::yield();
      // Comes after 1000 lines of thread 0 in the first round and 10,000 in the last, so the
      // process is killed at different sizes of the file. The writers never stop by themselves.
      report(sOk);
    });
    process.Kill();

    MakeObject<MappedFileChannel>(path, "", false);  // puts the file in order
    const std::string content = folder.Read("a.log");
    EXPECT_EQ(content.find('\0'), std::string::npos);
    std::vector<int> found(kThreads, first);
    for (const std::string& message : MessagesIn(content)) {
      int thread = 0, number = 0;
      char end[4] = {};
      // The kill can cut a line that was being written. Such a line lacks its "end" and is passed
      // over; whole ones must be numbered without a gap.
      const bool is_whole = std::sscanf(message.c_str(), "%d %d %3s", &thread, &number, end) == 3 &&
                            std::string_view(end) == "end";
      if (is_whole && number >= first) {
        ASSERT_EQ(number, found[thread]++);
      }
    }
    // More may be found than was answered, as a thread can be killed between its Write and the
    // count.
    for (int thread = 0; thread < kThreads; ++thread) EXPECT_GE(found[thread], answered[thread]);
  }
  munmap(shared, sizeof(Counts));
}

TEST(MappedFileChannelTest, LinesAreInTheFileAtOnce) {
  TemporaryFolder folder;
  const auto channel = MakeObject<MappedFileChannel>(folder.Name("a.log"), "", false);
  channel->SetLevel(kTraceInfo);
  const TraceChannelRecord record = Line("line");
  const TraceChannelRecord detail = Line("detail", {}, kTraceDetail);
  EXPECT_EQ(channel->Write(&record), sOk);
  EXPECT_EQ(channel->Write(&detail), sFalse);
  // Read while the channel is open and without a flush. The file already has its full 1 MiB, with
  // zeros behind the text, so only the part before the first zero is looked at.
  const std::string content = folder.Read("a.log");
  EXPECT_EQ(content.size(), 1u << 20);
  EXPECT_THAT(MessagesIn(content.substr(0, content.find('\0'))), ElementsAre("line"));
}

}  // namespace
}  // namespace oxu
