// One table of cases for everything that is a stream.

#include <functional>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "fake_memory_cache.h"
#include "filesystem_services/io_factories/cached_temporary_io.h"
#include "filesystem_services/io_factories/temporary_file_io.h"
#include "oxu/runtime/io/buffer_io.h"
#include "oxu/runtime/io/file_io.h"
#include "platform/files/file.h"
#include "support/temporary_folder.h"

namespace oxu {
namespace {

using namespace std::string_literals;

// Both members lead to the same object, so a case can mix positioned access with reads and writes
// at the stream's own position.
struct Stream {
  ObjectPtr<IIO> io;
  ObjectPtr<IRandomAccessIO> random;  // null for streams without it
};
using Step = std::function<void(const Stream&)>;

// The pointer holds only while the string is neither resized nor destroyed, so the steps below
// keep their string in a local until the call is over.
std::uint8_t* Bytes(std::string& text) { return reinterpret_cast<std::uint8_t*>(text.data()); }

Step Write(std::string text) {
  // Steps capture by value because they run long after the table was built, once for each
  // implementation. The 99 is a count that no case expects, so a call that does not set it is
  // noticed.
  return [=](const Stream& stream) {
    std::uint32_t written = 99;
    EXPECT_EQ(stream.io->Write(text.data(), text.size(), &written), sOk);
    EXPECT_EQ(written, text.size());
  };
}
Step Read(std::uint32_t size, std::string expected) {
  return [=](const Stream& stream) {
    // Reaching the end is no error: the read succeeds with a smaller count. Question marks in the
    // buffer reveal bytes that were counted but not filled in.
    std::string text(size, '?');
    std::uint32_t read = 99;
    EXPECT_EQ(stream.io->Read(text.data(), size, &read), sOk);
    EXPECT_EQ(text.substr(0, read), expected);
  };
}
Step Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t expected) {
  return [=](const Stream& stream) {
    std::uint64_t position = 99;
    EXPECT_EQ(stream.io->Seek(origin, offset, &position), sOk);
    EXPECT_EQ(position, expected);
  };
}
Step RefusedSeek(SeekOrigin origin, std::int64_t offset) {
  return [=](const Stream& stream) {
    EXPECT_EQ(stream.io->Seek(origin, offset, nullptr), eInvalidArgument);
  };
}
Step Position(std::uint64_t expected) {
  return [=](const Stream& stream) {
    std::uint64_t position = 99;
    EXPECT_EQ(stream.io->GetPosition(&position), sOk);
    EXPECT_EQ(position, expected);
  };
}
Step SetSize(std::uint64_t size) {
  return [=](const Stream& stream) { EXPECT_EQ(stream.io->SetSize(size), sOk); };
}
// Moves the position to the end of the data, so it belongs at the end of a case.
Step Content(std::string expected) {
  return [=](const Stream& stream) {
    std::uint64_t size = 99;
    EXPECT_EQ(stream.io->Flush(), sOk);
    EXPECT_EQ(stream.io->GetSize(&size), sOk);
    EXPECT_EQ(size, expected.size());
    EXPECT_EQ(stream.io->Seek(kSeekBegin, 0, nullptr), sOk);
    // Asks for one byte more than expected, to show that nothing follows: for "abXYZ" it asks for
    // 6 and must get 5.
    Read(expected.size() + 1, expected)(stream);
  };
}
Step WriteAt(std::uint64_t position, std::string text) {
  return [=](const Stream& stream) {
    // The captured text is const inside the closure, while a ByteRange needs bytes that can be
    // changed, hence the copy.
    std::string bytes = text;
    ByteRange range{Bytes(bytes), Bytes(bytes) + bytes.size()};
    EXPECT_EQ(stream.random->WriteAt(position, &range), sOk);
    // An end that has not moved means that all bytes were taken.
    EXPECT_EQ(range.end, Bytes(bytes) + bytes.size());
  };
}
Step ReadAt(std::uint64_t position, std::size_t size, std::string expected) {
  return [=](const Stream& stream) {
    std::string bytes(size, '?');
    ByteRange range{Bytes(bytes), Bytes(bytes) + size};
    EXPECT_EQ(stream.random->ReadAt(position, &range), sOk);
    EXPECT_EQ(range.begin, Bytes(bytes));
    // A short read moves the end back and leaves the begin alone. Ten bytes asked for at position
    // 8 of "0123456789" leave a range of 2, "89".
    EXPECT_EQ(bytes.substr(0, range.end - range.begin), expected);
  };
}

struct Case {
  const char* name;
  bool random = false;  // only for those that have IRandomAccessIO
  std::vector<Step> steps;
};

// Each case starts on a new stream and its steps build on one another. Texts with zero bytes need
// the s suffix: "ab\0\0c"s has 5 characters, while a plain literal would end after "ab". The
// positions ~0ULL and ~0ULL >> 1 are the largest unsigned and signed ones, where position plus
// size overflows, so an implementation must compare without adding.
const Case kCases[] = {
    {"a new stream is empty", false, {Read(4, ""), Content("")}},
    {"the end of the data",
     false,
     {Write("hello world"), Seek(kSeekEnd, -5, 6), Read(100, "world"), Read(100, ""),
      Position(11)}},
    {"short reads move the position by what was read",
     false,
     {Write("abc"), Seek(kSeekBegin, 1, 1), Read(1, "b"), Position(2), Read(0, ""), Position(2)}},
    {"overwriting across the end",
     false,
     {Write("abcd"), Seek(kSeekCurrent, -2, 2), Write("XYZ"), Position(5), Content("abXYZ")}},
    {"a write beyond the end fills the gap with zeros",
     false,
     {Write("ab"), Seek(kSeekEnd, 2, 4), Read(1, ""), Position(4), Write("c"),
      Content("ab\0\0c"s)}},
    {"a position beyond the end changes nothing",
     false,
     {Write("ab"), Seek(kSeekBegin, 1LL << 40, 1ULL << 40), Read(1, ""), Content("ab")}},
    {"cutting keeps the position and forgets the rest",
     false,
     {Write("abcd"), SetSize(1), Position(4), Read(1, ""), SetSize(3), Position(4),
      Content("a\0\0"s)}},
    {"refused seeks",
     false,
     {Write("abc"), RefusedSeek(kSeekEnd, -4), RefusedSeek(kSeekCurrent, -4), Position(3)}},
    {"writing nothing", false, {Write("ab"), Seek(kSeekBegin, 9, 9), Write(""), Content("ab")}},

    {"positioned access leaves the position alone",
     true,
     {Write("0123456789"), Seek(kSeekBegin, 2, 2), ReadAt(8, 10, "89"), WriteAt(12, "xy"),
      Position(2), Read(3, "234"), Content("0123456789\0\0xy"s)}},
    {"nothing can be read beyond the end",
     true,
     {WriteAt(0, "abc"), ReadAt(3, 1, ""), ReadAt(1ULL << 40, 1, ""), ReadAt(~0ULL, 1, ""),
      ReadAt(~0ULL >> 1, 4, ""), ReadAt(2, 4, "c")}},
    {"empty ranges", true, {ReadAt(0, 4, ""), WriteAt(100, ""), ReadAt(0, 0, ""), Content("")}},
};

struct Implementation {
  const char* name;
  ObjectPtr<IIO> (*make)(const TemporaryFolder& folder);
};

const Implementation kImplementations[] = {
    {"BufferIO",
     [](const TemporaryFolder&) -> ObjectPtr<IIO> {
       // BufferIO works on a vector handed to it, so this type keeps the two together. Init is
       // called in the constructor's body, when bytes already exists.
       struct Owning : BufferIO {
         Owning() { Init(bytes); }
         vector_t<std::uint8_t> bytes;
       };
       return MakeObject<Owning>();
     }},
    {"FileIo",
     [](const TemporaryFolder& folder) {
       ObjectPtr<IIO> io;
       // Every case opens the same name, so the file has to be emptied each time or a case would
       // see the data of the one before.
       EXPECT_EQ(OpenFileAsIo(folder.Name("file"), platform::kAccessRead | platform::kAccessWrite,
                              platform::kCreateAlways, io),
                 sOk);
       return io;
     }},
    {"TemporaryFileIo",
     [](const TemporaryFolder& folder) -> ObjectPtr<IIO> {
       return MakeObject<TemporaryFileIo>(folder.Name(""));
     }},
    {"CachedTemporaryIo",
     [](const TemporaryFolder& folder) -> ObjectPtr<IIO> {
       auto file = MakeObject<TemporaryFileIo>(folder.Name(""));
       const CacheSourceSettings settings;
       ObjectPtr<IRandomAccessIO> cache;
       // The fake ignores the file given as backing, so the data of these cases stays in memory.
       // The cache does not need its manager, which is gone after this statement.
       MakeObject<FakeMemoryCache>()->CreateCache(&settings, file.get(), cache.Ref());
       return MakeObject<CachedTemporaryIo>(std::move(file), std::move(cache));
     }},
};

class StreamTest : public testing::TestWithParam<Implementation> {
 protected:
  Stream Make() {
    Stream stream{GetParam().make(folder_), {}};
    // The result is not checked: a stream without the interface leaves random null, and the tests
    // look at that.
    QueryInterface(stream.io.get(), stream.random);
    return stream;
  }

  TemporaryFolder folder_;
};

TEST_P(StreamTest, BehavesAsAllOthers) {
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    const Stream stream = Make();
    // Skips the case without a failure, so an implementation lacking positioned access still has
    // to pass the others.
    if (c.random && !stream.random) continue;
    for (std::size_t step = 0; step < c.steps.size(); ++step) {
      // Steps are plain functions without names, so a failure is found by the case's name and this
      // index, counted from 0.
      SCOPED_TRACE(step);
      c.steps[step](stream);
    }
  }
}

// Threads meet already at the first write, which brings a temporary file into being.
TEST_P(StreamTest, ThreadsReadAndWriteAtTheirPositions) {
  const Stream stream = Make();
  if (!stream.random) GTEST_SKIP() << "has no positioned access";
  constexpr std::uint64_t kBlock = 100;
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&stream, thread] {
      for (std::uint64_t round = 0; round < 100; ++round) {
        // Gives each thread blocks of its own: thread 1 writes blocks 1, 5, 9 and so on up to 397.
        // What a thread reads back must therefore be its own letter, however the others extend the
        // data meanwhile.
        const std::uint64_t position = (round * 4 + thread) * kBlock;
        const std::string text(kBlock, static_cast<char>('a' + thread));
        WriteAt(position, text)(stream);
        ReadAt(position, kBlock, text)(stream);
      }
    });
  }
  // Destroying a jthread joins it, so all writes are done before the size is read.
  threads.clear();
  std::uint64_t size = 0;
  EXPECT_EQ(stream.random->GetSize(&size), sOk);
  // The last block is 99 * 4 + 3 = 399, so the data ends at 40,000 bytes without a gap.
  EXPECT_EQ(size, 400 * kBlock);
  Seek(kSeekBegin, 0, 0)(stream);
  // Block 0 belongs to thread 0, which writes the letter a; the plain read must see what was
  // written by position.
  Read(kBlock, std::string(kBlock, 'a'))(stream);
}

// The name becomes part of the test's name, so googletest needs it to be unique and made of
// letters and digits.
INSTANTIATE_TEST_SUITE_P(Io, StreamTest, testing::ValuesIn(kImplementations),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace oxu
