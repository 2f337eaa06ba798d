/*
 * Follows temporary streams from the factory to the file behind them, using replaceable services
 * and a folder of its own for each test. The fixture's helpers make a factory from the services as
 * they stand, so a test changes the environment or the locator first and creates the stream
 * afterwards. Creating a stream succeeds even where its folder is unusable; the trouble shows in
 * the first write, which makes the file. With a cache manager in the locator, data can stay in
 * memory and no file appears.
 */
#include <oxu/filesystem_services/temporary_io.h>

#include <string>
#include <thread>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <oxu/runtime/file_io.h>

#include "fake_memory_cache.h"
#include "filesystem_services/io_factories/temporary_io_factory.h"
#include "oxu/runtime/process/live_objects.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"

namespace oxu {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::StartsWith;

// As the system tells of one that has been deleted.
constexpr char kFileName[] =
    "VL[0-9A-F]{8}-[0-9A-F]{4}-[0-9A-F]{4}-[0-9A-F]{4}-[0-9A-F]{12} \\(deleted\\)";

class TemporaryIoTest : public testing::Test {
 protected:
  TemporaryIoTest() { services_.environment->Set(u"TempIODirectory", folder_.Name("")); }
  // The locals of the test body are gone by now, so a count above 0 means that an object was not
  // released.
  ~TemporaryIoTest() { EXPECT_EQ(ModuleObjectCounter.load(), 0); }

  ObjectPtr<ITemporaryIoFactory> Factory() {
    ConstructionContext context;
    context.locator = services_.locator.get();
    const auto object = ObjectPtr<IObject>::Adopt(CreateTemporaryIoFactory(context));
    ObjectPtr<ITemporaryIoFactory> factory;
    EXPECT_EQ(QueryInterface(object.get(), factory), sOk);
    return factory;
  }
  // The factory is dropped at the end of the statement, so the stream returned has to work without
  // it.
  ObjectPtr<IIO> Create() {
    ObjectPtr<IIO> io;
    EXPECT_EQ(Factory()->CreateTemporaryIo(io.Ref()), sOk);
    return io;
  }
  // Hands the result back unchecked, since several tests expect the write to fail.
  static result_t Write(const ObjectPtr<IIO>& io, std::string_view text = "secret") {
    std::uint32_t written;
    return io->Write(text.data(), text.size(), &written);
  }

  // Goes by the files the process holds open, because a temporary file has no entry in its folder.
  std::vector<std::string> Files() const {
    std::vector<std::string> names;
    for (const auto& file : folder_.OpenFiles()) {
      // The links lead to resolved paths, so the folder has to be resolved as well; otherwise a
      // link on the way to it would spoil the relative name.
      names.push_back(read_symlink(file).lexically_relative(canonical(folder_.path())));
    }
    return names;
  }
  std::vector<std::string> Errors() const {
    std::vector<std::string> texts;
    for (const auto& line : services_.tracer->lines()) {
      if (line.level == kTraceError) texts.push_back(line.text);
    }
    return texts;
  }

  TemporaryFolder folder_;
  TestServices services_;
};

TEST_F(TemporaryIoTest, FileComesWithTheFirstWriteAndGoesWithTheStream) {
  ObjectPtr<IIO> io = Create();
  std::uint64_t position;
  EXPECT_EQ(io->GetPosition(&position), eNotReady);
  EXPECT_THAT(Files(), IsEmpty());

  EXPECT_EQ(Write(io), sOk);
  const std::vector<std::string> files = Files();
  ASSERT_EQ(files.size(), 1u);
  EXPECT_THAT(files[0], MatchesRegex(kFileName));
  // Only the owner may read or write the file. The status is taken through the open file, as its
  // name no longer leads anywhere.
  EXPECT_EQ(status(folder_.OpenFiles()[0]).permissions(), std::filesystem::perms(0600));
  EXPECT_TRUE(is_empty(folder_.path())) << "a killed process would leave it";

  io.reset();
  EXPECT_THAT(Files(), IsEmpty());
}

TEST_F(TemporaryIoTest, DeletedStreamStartsAnew) {
  const ObjectPtr<IIO> io = Create();
  ObjectPtr<IDeletableIO> deletable;
  ASSERT_EQ(QueryInterface(io.get(), deletable), sOk);
  EXPECT_EQ(Write(io), sOk);
  const std::vector<std::string> first = Files();
  EXPECT_EQ(deletable->Delete(), sOk);
  EXPECT_THAT(Files(), IsEmpty());
  std::uint64_t size = 9;
  // With the file gone the size is still answered, as 0, whereas a position was refused before the
  // first write.
  EXPECT_EQ(io->GetSize(&size), sOk);
  EXPECT_EQ(size, 0u);
  EXPECT_EQ(Write(io), sOk);
  // The next write makes a file with a new name; the old one is not reused.
  EXPECT_NE(Files(), first);
}

// As the calls of a peer can.
TEST_F(TemporaryIoTest, IsNotDeletedUnderAWrite) {
  const ObjectPtr<IIO> io = Create();
  ObjectPtr<IDeletableIO> deletable;
  ASSERT_EQ(QueryInterface(io.get(), deletable), sOk);
  // Declared after the two holders and so destroyed first: its destructor asks the loop to stop
  // and joins it while the stream still exists. This also holds when the ASSERT below leaves the
  // test early.
  const std::jthread deleting([&](std::stop_token stop) {
    for (; !stop.stop_requested(); std::this_thread::yield()) deletable->Delete();
  });
  for (int round = 0; round < 2000; ++round) ASSERT_EQ(Write(io), sOk);
}

TEST_F(TemporaryIoTest, FoldersThatCannotBeUsed) {
  folder_.Write("file", "");
  std::filesystem::create_directory(folder_.path() / "folder");
  // The target is relative to the place of the link, so it leads to the folder made above.
  std::filesystem::create_directory_symlink("folder", folder_.path() / "link");
  const struct {
    std::u16string folder;
    result_t result;
  } cases[] = {
      {folder_.Name("folder"), sOk},
      {folder_.Name("folder/"), sOk},
      {folder_.Name("file"), ePathNotFound},
      {folder_.Name("absent"), ePathNotFound},
      {folder_.Name("link"), ePathNotFound},
      {folder_.Name("link/"), ePathNotFound},
      {folder_.Name("folder" + std::string(250, '/')), eBufferTooSmall},
  };
  for (const auto& [folder, result] : cases) {
    services_.environment->Set(u"TempIODirectory", folder);
    // Create itself expects success, so the refusal must come from the write. A link is refused
    // even with a slash behind it, which would normally make the system follow it. The 250 slashes
    // still name the usable folder; there it is the length that is refused.
    EXPECT_EQ(Write(Create()), result) << std::filesystem::path(folder);
  }
}

TEST_F(TemporaryIoTest, DataStaysInTheCacheWhileThatHasRoom) {
  const auto cache = MakeObject<FakeMemoryCache>();
  // Has to be in the locator before the factory is made, or the streams would go straight to
  // files.
  services_.locator->Set(ObjectPtr<IMemoryCacheManager>(cache));
  const auto factory = Factory();
  ObjectPtr<IPriorityTemporaryIoFactory> prioritized;
  ASSERT_EQ(QueryInterface(factory.get(), prioritized), sOk);

  ObjectPtr<IIO> io;
  EXPECT_EQ(factory->CreateTemporaryIo(io.Ref()), sOk);
  EXPECT_EQ(Write(io), sOk);
  EXPECT_EQ(prioritized->CreateTemporaryIo(7, io.Ref()), sOk);
  EXPECT_EQ(Write(io), sOk);
  EXPECT_THAT(Files(), IsEmpty());
  // One request for each stream, so index 1 is the one made with priority 7.
  ASSERT_EQ(cache->asked.size(), 2u);
  EXPECT_EQ(cache->asked[1].priority, 7u);
  EXPECT_EQ(cache->asked[1].sector_size, 65'536u);
  EXPECT_EQ(cache->asked[1].private_sectors, 2u);
  EXPECT_EQ(cache->asked[1].flags, 3u);
  EXPECT_THAT(Errors(), IsEmpty());

  cache->result = eOutOfMemory;
  // A refused cache does not fail the creation: the stream falls back to a file, and one error
  // line tells of it.
  EXPECT_EQ(prioritized->CreateTemporaryIo(7, io.Ref()), sOk);
  EXPECT_EQ(Write(io), sOk);
  EXPECT_EQ(Files().size(), 1u);
  EXPECT_THAT(Errors(), ElementsAre("TemporaryIoFactory\tFailed CreateCacheWithPriority: " +
                                    std::to_string(eOutOfMemory)));
}

TEST_F(TemporaryIoTest, CachedStreamSeeksInItsOwnWay) {
  services_.locator->Set(ObjectPtr<IMemoryCacheManager>(MakeObject<FakeMemoryCache>()));
  const ObjectPtr<IIO> io = Create();
  std::uint64_t position = 9;
  EXPECT_EQ(Write(io), sOk);
  EXPECT_EQ(io->Seek(static_cast<SeekOrigin>(7), 3, &position), sOk);
  // An unknown origin is accepted and leads to 0, neither to the offset 3 nor to the 6 reached by
  // writing "secret".
  EXPECT_EQ(position, 0u);
  EXPECT_EQ(io->Seek(kSeekBegin, -1, &position), sOk);
  // The offset -1 is taken as an unsigned number, the largest position there is. Six more bytes
  // from there would overflow, so the write is refused.
  EXPECT_EQ(position, ~0ULL);
  EXPECT_EQ(Write(io), eInvalidArgument);
}

TEST_F(TemporaryIoTest, WithoutServicesTheSystemsFolderIsUsed) {
  const std::string no_cache =
      "TemporaryIoFactory\tCannot get cache manager: " + std::to_string(eNoInterface) +
      " - temporary files will not be cached";
  const std::string no_variable =
      "TemporaryIoFactory\tCannot ExpandEnvironmentVar %TempIODirectory%: 0 - will use the common "
      "temporary directory of the operating system";
  const std::string no_environment =
      "TemporaryIoFactory\tCannot get oxu::IEnvironment: " + std::to_string(eNoInterface) +
      " - can't generate names for temp files";

  // Reached through a link, as on systems where /tmp is one.
  std::filesystem::create_directory(folder_.path() / "real");
  std::filesystem::create_directory_symlink("real", folder_.path() / "link");
  const char* const former = getenv("TMPDIR");
  // Copied because setenv may invalidate what getenv returned. Afterwards former only tells
  // whether the variable was set at all.
  const std::string kept = former ? former : "";
  setenv("TMPDIR", (folder_.path() / "link").c_str(), 1);

  services_.environment->Set(u"TempIODirectory", u"%Other%");
  ObjectPtr<IIO> io = Create();
  EXPECT_EQ(Write(io), sOk);
  // The file is reported under the link's target. A link is followed here, unlike one named by
  // TempIODirectory.
  EXPECT_THAT(Files(), ElementsAre(StartsWith("real/")));
  EXPECT_THAT(Errors(), ElementsAre(no_cache, no_variable));

  // Create makes a new factory, which reports the missing cache again, so the lines of the first
  // round have to go.
  services_.tracer->Clear();
  services_.locator->Set(IEnvironment::Id, 0, nullptr);
  setenv("TMPDIR", (folder_.path() / "absent").c_str(), 1);
  io = Create();
  EXPECT_THAT(Errors(), ElementsAre(no_cache, no_environment,
                                    "TemporaryIoFactory\tCannot oxu::filesystem::GetTempPath: " +
                                        std::to_string(ePathNotFound)));
  EXPECT_EQ(Write(io), ePathNotFound);
  std::filesystem::create_directory(folder_.path() / "absent");
  // The same stream recovers, because the failed write did not settle the folder for good.
  EXPECT_EQ(Write(io), sOk) << "the folder is looked up again";

  // The variable belongs to the whole process, and later tests would otherwise inherit a path in a
  // folder that is removed. The checks above use EXPECT, as an ASSERT would leave before this
  // point.
  if (former) {
    setenv("TMPDIR", kept.c_str(), 1);
  } else {
    unsetenv("TMPDIR");
  }
}

}  // namespace
}  // namespace oxu
