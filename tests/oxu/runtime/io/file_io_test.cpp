/*
 * Checks the file streams made by OpenFileAsIo and the link rules of CreateSharedFile. A test
 * opens a file as IIO and reaches deletion, properties, access mode and random access by asking
 * the same object for further interfaces through As. Files are prepared and inspected past the
 * stream, with the standard library or another process, so that its claims can be compared with
 * the disk. The fixture finally expects the module's object count to be 0, so a test has to
 * release all its pointers by its end.
 */
#include "oxu/runtime/io/file_io.h"

#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include <oxu/runtime/file_io.h>
#include <oxu/runtime/implements.h>

#include "oxu/runtime/io/open_without_links.h"
#include "oxu/runtime/process/live_objects.h"
#include "support/processes.h"
#include "support/temporary_folder.h"

namespace oxu {
namespace {

using namespace platform;

constexpr std::uint32_t kReadWrite = kAccessRead | kAccessWrite;

class FileIoTest : public testing::Test {
 protected:
  // Runs after the locals of the test body are gone, so whatever is still counted is a reference
  // that was never released.
  ~FileIoTest() { EXPECT_EQ(ModuleObjectCounter.load(), 0); }

  ObjectPtr<IIO> Open(const std::u16string& path, std::uint32_t access = kReadWrite) {
    ObjectPtr<IIO> io;
    EXPECT_EQ(OpenFileAsIo(path, access, platform::kOpenExisting, io), sOk);
    return io;
  }
  template <class I>
  static ObjectPtr<I> As(const ObjectPtr<IIO>& io) {
    ObjectPtr<I> found;
    EXPECT_EQ(QueryInterface(io.get(), found), sOk);
    return found;
  }

  TemporaryFolder folder_;
};

// Keeps every result in order, so a test can see both what was reported and how often.
class Listener : public Implements<DeletionListener> {
 public:
  void OnDeleted(result_t result) override { heard.push_back(result); }
  std::vector<result_t> heard;
};

TEST_F(FileIoTest, MissingFileGivesNoStream) {
  ObjectPtr<IIO> io;
  EXPECT_EQ(OpenFileAsIo(folder_.Name("absent"), kAccessRead | kShareRead, kOpenExisting, io),
            eFileNotFound);
  // kCreateNew would create the file, but not the folder that it should stand in.
  EXPECT_EQ(OpenFileAsIo(folder_.Name("absent/file"), kReadWrite, kCreateNew, io), ePathNotFound);
  EXPECT_EQ(io, nullptr);
}

TEST_F(FileIoTest, ShareModesHoldBetweenProcesses) {
  constexpr std::uint32_t kReadShared = kAccessRead | kShareRead;
  // Each side has to share what the other one uses. In the second row the child shares only
  // reading, so our wish to write is refused; in the fourth it shares nothing, so even reading is.
  constexpr struct {
    std::uint32_t other;
    std::uint32_t ours;
    result_t result;
  } kCases[] = {
      {kReadShared, kReadShared, sOk},
      {kReadShared, kReadWrite | kShareRead, eSharingViolation},
      {kReadWrite | kShareRead, kReadWrite | kShareRead, eSharingViolation},
      {kReadWrite, kReadShared, eSharingViolation},
      {kReadWrite | kShareAll, kReadWrite | kShareAll, sOk},
  };
  const std::u16string path = folder_.Write("file", "kept");
  for (const auto& [other, ours, result] : kCases) {
    SCOPED_TRACE(testing::Message() << std::hex << other << " then " << ours);
    // The child holds its file open after the report, while this process tries its own access.
    ChildProcess process([&](auto report) {
      ObjectPtr<IIO> io;
      report(OpenFileAsIo(path, other, kOpenExisting, io));
    });
    EXPECT_EQ(process.result(), sOk);
    ObjectPtr<IIO> io;
    EXPECT_EQ(OpenFileAsIo(path, ours, kOpenExisting, io), result);
    process.Kill();
    // The child was killed without closing anything, and its hold on the file has to end with it.
    EXPECT_EQ(OpenFileAsIo(path, ours, kOpenExisting, io), sOk);
  }
}

TEST_F(FileIoTest, PropertiesAreThoseOfThePath) {
  const std::u16string path = folder_.Write("file", "12345");
  const ObjectPtr<IIO> io = Open(path);
  const auto properties = As<IFileProperties>(io);
  ObjectPtr<IIO> same;
  EXPECT_EQ(QueryInterface(properties.get(), same), sOk);
  // Asking back for IIO leads to the very same pointer, so the properties belong to the stream
  // object and are no separate one.
  EXPECT_EQ(same, io);

  wstring_t name;
  EXPECT_EQ(properties->GetPath(&name), sOk);
  EXPECT_EQ(name, path);

  // The path now leads to a new file of 3 bytes, while the stream still has the removed one of 5
  // bytes open. The properties answer for the path, the stream for its open file.
  std::filesystem::remove(folder_.path() / "file");
  folder_.Write("file", "123");
  std::uint64_t size = 0;
  EXPECT_EQ(properties->GetSize(&size), sOk);
  EXPECT_EQ(size, 3u);
  EXPECT_EQ(io->GetSize(&size), sOk);
  EXPECT_EQ(size, 5u);

  constexpr datetime_t kWritten{132'000'000'000'000'000};
  constexpr datetime_t kRead{133'000'000'000'000'000};
  EXPECT_EQ(properties->SetLastWriteTime(kWritten), sOk);
  EXPECT_EQ(properties->SetLastAccessTime(kRead), sOk);
  EXPECT_EQ(properties->SetCreationTime(kWritten), eNotSupported);
  datetime_t time;
  EXPECT_EQ(properties->GetLastWriteTime(&time), sOk);
  EXPECT_EQ(time, kWritten);
  EXPECT_EQ(properties->GetLastAccessTime(&time), sOk);
  EXPECT_EQ(time, kRead);
  EXPECT_EQ(properties->GetCreationTime(&time), sOk);
  // The creation time can't be set, so it remains the real one, which is later than both
  // constants.
  EXPECT_GT(time, kRead);

  // The rows build on each other: a refused change leaves the read-only state of the second row in
  // place, and 0 clears it. kFileNormal is reported only when nothing else is set.
  constexpr struct {
    std::uint32_t set;
    result_t result;
    std::uint32_t now;
  } kAttributes[] = {
      {kFileNormal, sOk, kFileNormal},
      {kFileNormal | kFileReadOnly, sOk, kFileReadOnly},
      {kFileHidden, eNotSupported, kFileReadOnly},
      {kFileArchive | kFileSystem, eNotSupported, kFileReadOnly},
      {0, sOk, kFileNormal},
  };
  for (const auto& [set, result, now] : kAttributes) {
    std::uint32_t attributes = 0;
    EXPECT_EQ(properties->SetAttributes(set), result);
    EXPECT_EQ(properties->GetAttributes(&attributes), sOk);
    EXPECT_EQ(attributes, now);
  }
}

// A listener registered before the deletion hears of it when it happens, though the stream is
// still held; one registered afterwards is told at once.
TEST_F(FileIoTest, DeletionClosesTheFileForGood) {
  const ObjectPtr<IIO> io = Open(folder_.Write("file", "12345"));
  const auto first = MakeObject<Listener>();
  const auto late = MakeObject<Listener>();
  EXPECT_EQ(As<IDeleteOnRelease>(io)->DeleteOnRelease(first.get()), sOk);
  EXPECT_EQ(first->heard, std::vector<result_t>{});
  EXPECT_EQ(As<IDeletableIO>(io)->Delete(), sOk);
  EXPECT_EQ(first->heard, std::vector{sOk});
  EXPECT_FALSE(std::filesystem::exists(folder_.path() / "file"));
  EXPECT_EQ(As<IDeleteOnRelease>(io)->DeleteOnRelease(late.get()), sOk);
  EXPECT_EQ(late->heard, std::vector{sOk});

  std::uint8_t bytes[3];
  ByteRange range{bytes, bytes + 3};
  // Three bytes are wanted and none can be had, which is an error, and the end of the range is
  // moved back to its start.
  EXPECT_EQ(As<IRandomAccessIO>(io)->ReadAt(0, &range), eUnspecified);
  EXPECT_EQ(range.end, bytes);
  // The range is empty after the call above. Nothing is asked for, so this succeeds even on the
  // deleted file.
  EXPECT_EQ(As<IRandomAccessIO>(io)->ReadAt(0, &range), sOk);
  // Widened again, since a write of an empty range would prove nothing.
  range.end = bytes + 3;
  EXPECT_EQ(As<IRandomAccessIO>(io)->WriteAt(0, &range), eOutOfSpace);
  std::uint32_t count = 9;
  EXPECT_EQ(io->Read(bytes, 3, &count), eInvalidHandle);
  EXPECT_EQ(count, 0u);
}

TEST_F(FileIoTest, DeletesOnReleaseOnlyWhatWasItsOwn) {
  const std::u16string path = folder_.Write("file", "");
  const auto listener = MakeObject<Listener>();
  // The stream lives only in temporaries, so its last reference goes at the end of this statement
  // and the deletion is done before the next line looks.
  EXPECT_EQ(As<IDeleteOnRelease>(Open(path))->DeleteOnRelease(listener.get()), sOk);
  EXPECT_EQ(listener->heard, std::vector{sOk});
  EXPECT_FALSE(std::filesystem::exists(folder_.path() / "file"));

  folder_.Write("file", "");
  {
    const ObjectPtr<IIO> io = Open(path);
    // A listener is optional.
    EXPECT_EQ(As<IDeleteOnRelease>(io)->DeleteOnRelease(nullptr), sOk);
    EXPECT_EQ(As<IDeletableIO>(io)->Delete(), sOk);
    // Another file now has the old name. Neither the second Delete nor the release at the end of
    // the block may remove it.
    folder_.Write("file", "another's");
    EXPECT_EQ(As<IDeletableIO>(io)->Delete(), eFileNotFound);
  }
  EXPECT_EQ(folder_.Read("file"), "another's");
}

TEST_F(FileIoTest, ReopensForAnotherAccess) {
  const ObjectPtr<IIO> io = Open(folder_.Write("file", "abc"), kAccessRead);
  const auto mode = As<IAccessModeIO>(io);
  const auto properties = As<IIOProperties>(io);
  std::uint32_t count;
  EXPECT_EQ(io->Seek(kSeekBegin, 2, nullptr), sOk);
  EXPECT_EQ(io->Write("x", 1, &count), eAccessDenied);

  std::uint64_t position = 0;
  EXPECT_EQ(mode->SetAccessMode(kFileRead), sOk);
  EXPECT_EQ(io->GetPosition(&position), sOk);
  EXPECT_EQ(position, 2u) << "the same access does not touch the file";

  // A different access means opening the path anew, which puts the position back to 0. So the x
  // replaces the first byte and not the third.
  EXPECT_EQ(mode->SetAccessMode(kFileRead | kFileWrite), sOk);
  EXPECT_EQ(io->Write("x", 1, &count), sOk);
  EXPECT_EQ(folder_.Read("file"), "xbc");
  std::uint32_t access = 0;
  EXPECT_EQ(mode->GetAccessMode(&access), sOk);
  EXPECT_EQ(access, std::uint32_t{kFileRead | kFileWrite});
  ObjectPtr<IIO> other;
  // The reopened stream still shares nothing.
  EXPECT_EQ(OpenFileAsIo(folder_.Name("file"), kReadWrite, kOpenExisting, other),
            eSharingViolation);

  std::filesystem::rename(folder_.path() / "file", folder_.path() / "moved");
  // The old file is closed before the path is opened again, so a failure leaves the stream without
  // a file.
  EXPECT_EQ(mode->SetAccessMode(kFileRead), eFileNotFound);
  // Has to try again instead of taking the request for the access it already has.
  EXPECT_EQ(mode->SetAccessMode(kFileRead), eFileNotFound) << "it is still closed";
  variant_t handle;
  EXPECT_EQ(properties->GetProperty(kIoPropertyOsHandle, &handle), sOk);
  // -1 stands for no open descriptor.
  EXPECT_EQ(*handle.get_if<std::int64_t>(), -1);
  std::filesystem::rename(folder_.path() / "moved", folder_.path() / "file");
  // The stream recovers as soon as its path leads to a file again.
  EXPECT_EQ(mode->SetAccessMode(kFileRead), sOk);
}

// As the calls of a peer can.
TEST_F(FileIoTest, IsNotReopenedUnderARead) {
  const ObjectPtr<IIO> io = Open(folder_.Write("file", "a"), kAccessRead);
  const auto mode = As<IAccessModeIO>(io);
  const auto file = As<IRandomAccessIO>(io);
  // Declared last, so its destructor stops and joins the thread before the stream and its
  // interfaces are released.
  const std::jthread reopening([&](std::stop_token stop) {
    for (std::uint32_t access = kFileRead; !stop.stop_requested();) {
      // Switches writing on and off while reading stays allowed, so each round is a real reopening
      // and no ReadAt may be refused for its access.
      EXPECT_EQ(mode->SetAccessMode(access ^= kFileWrite), sOk);
      std::this_thread::yield();
    }
  });
  // Many rounds, to give a read the chance to fall between closing and opening. It would then fail
  // or find nothing.
  for (int round = 0; round < 20'000; ++round) {
    // Reset each time, so an earlier value can't pass for a new one.
    std::uint8_t byte = 0;
    ByteRange range{&byte, &byte + 1};
    ASSERT_EQ(file->ReadAt(0, &range), sOk);
    ASSERT_EQ(byte, 'a');
  }
}

TEST_F(FileIoTest, TellsItsDescriptor) {
  // The stream pointer itself is gone after this line, and the properties alone keep the file open
  // for the read below.
  const auto properties = As<IIOProperties>(Open(folder_.Write("file", "abc")));
  variant_t handle;
  EXPECT_EQ(properties->GetProperty(kIoPropertyOsHandle, &handle), sOk);
  char bytes[3];
  // Reading directly from the descriptor proves that the number belongs to this open file.
  EXPECT_EQ(pread(static_cast<int>(*handle.get_if<std::int64_t>()), bytes, 3, 0), 3);
  EXPECT_EQ(properties->GetProperty(kIoPropertyOsHandle + 1, &handle), eNotSupported);
  EXPECT_EQ(properties->GetProperty(kIoPropertyOsHandle, nullptr), eInvalidArgument);
}

TEST_F(FileIoTest, SharedFilesFollowNoLinks) {
  std::filesystem::create_directory(folder_.path() / "folder");
  folder_.Write("folder/file", "kept");
  folder_.Write("folder/twin", "");
  std::filesystem::create_directory_symlink("folder", folder_.path() / "link");
  std::filesystem::create_symlink("folder/file", folder_.path() / "to_file");
  // Points to a name that doesn't exist, so following it on creation would make a file called
  // planted.
  std::filesystem::create_symlink("planted", folder_.path() / "to_nothing");
  // Gives the empty file a second name by a hard link, which unlike a symbolic one can't be seen
  // in the path.
  std::filesystem::create_hard_link(folder_.path() / "folder/twin", folder_.path() / "twin");
  // Plain paths work even with doubled separators or a dot. A symbolic link is refused wherever it
  // stands, as the last part or before it, and so is a file with more than one name. The
  // dispositions that would empty an existing file are invalid arguments here.
  constexpr struct {
    std::string_view name;
    std::uint32_t disposition;
    result_t result;
  } kCases[] = {
      {"folder/file", kOpenExisting, sOk},
      {"folder//./file", kOpenAlways, sOk},
      {"folder/new", kOpenAlways, sOk},
      {"folder/newer", kCreateNew, sOk},
      {"folder/file", kCreateNew, eAlreadyExists},
      {"folder/file", kCreateAlways, eInvalidArgument},
      {"folder/file", kTruncateExisting, eInvalidArgument},
      {"folder/absent", kOpenExisting, eFileNotFound},
      {"absent/file", kOpenAlways, ePathNotFound},
      {"link/file", kOpenExisting, eAccessDenied},
      {"link/planted", kCreateNew, eAccessDenied},
      {"to_file", kOpenExisting, eAccessDenied},
      {"to_nothing", kOpenAlways, eAccessDenied},
      {"twin", kOpenAlways, eAccessDenied},
  };
  for (const auto& [name, disposition, result] : kCases) {
    filesystem::File file;
    EXPECT_EQ(CreateSharedFile(kReadWrite, kShareRead, disposition, 0, folder_.Name(name), &file),
              result)
        << name;
    // A refused call must not leave a file open.
    EXPECT_EQ(file.IsOpen(), result == sOk) << name;
  }
  // The content survived the refused attempts to empty it, and the checks below show that nothing
  // was created through a link.
  EXPECT_EQ(folder_.Read("folder/file"), "kept");
  EXPECT_FALSE(std::filesystem::exists(folder_.path() / "planted"));
  EXPECT_FALSE(std::filesystem::exists(folder_.path() / "folder/planted"));
  filesystem::File facts;
  // Access 0 asks neither to read nor to write, yet the link is still refused.
  EXPECT_EQ(CreateSharedFile(0, kShareAll, kOpenExisting, 0, folder_.Name("to_file"), &facts),
            eAccessDenied);
}

}  // namespace
}  // namespace oxu
