// The classes as a host gets them.

#include <algorithm>
#include <vector>

#include <gtest/gtest.h>

#include <oxu/filesystem_services/temporary_io.h>
#include <oxu/memory/memory_cache.h>
#include <oxu/runtime/file_io.h>

#include <oxu/host/host.h>
#include "support/small_disk.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"

namespace oxu {
namespace {

TEST(FilesystemServicesModule, MakesFilesAndTemporaryStorage) {
  const host::Module module(OXU_MODULE_PATH);
  const TemporaryFolder folder;
  TestServices services;
  services.environment->Set(u"TempIODirectory", folder.Name(""));
  ConstructionContext context;
  // The temporary factory finds its folder through this locator, while the file factory below is
  // made with an empty context.
  context.locator = services.locator.get();
  {
    // These holders live in a block of their own because the module can be unloaded, and the
    // allocator's balance be 0, only after they have let go.
    ObjectPtr<IObject> object;
    ObjectPtr<IFileIoFactory> files;
    ASSERT_EQ(module.CreateObject(CLSID_FileIoFactory, {}, object), sOk);
    ASSERT_EQ(QueryInterface(object.get(), files), sOk);
    ObjectPtr<IIO> file;
    const auto create = [&](const char16_t* path, std::uint32_t attributes = 0) {
      return files->CreateFileA(path, kFileRead | kFileWrite, kFileShareRead, kFileCreateNew,
                                attributes, file.Ref());
    };
    std::uint32_t written = 0;
    EXPECT_EQ(create(folder.Name("file").c_str()), sOk);
    EXPECT_EQ(file->Write("abc", 3, &written), sOk);
    EXPECT_EQ(folder.Read("file"), "abc");
    EXPECT_EQ(create(folder.Name("file").c_str()), eAlreadyExists);
    // The holder still had the first stream before this call, so a failed creation must also clear
    // it.
    EXPECT_EQ(file, nullptr);
    EXPECT_EQ(create(nullptr), eInvalidArgument);
    EXPECT_EQ(create(folder.Name("constant").c_str(), kFileReadOnly | kFileArchive), sOk);
    // The read-only attribute shows as a file without write permission; the archive attribute adds
    // nothing to the permissions.
    EXPECT_EQ(std::filesystem::status(folder.path() / "constant").permissions(),
              std::filesystem::perms::owner_read);

    ObjectPtr<ITemporaryIoFactory> temporary;
    ASSERT_EQ(module.CreateObject(CLSID_TemporaryIoFactory, context, object), sOk);
    ASSERT_EQ(QueryInterface(object.get(), temporary), sOk);
    ObjectPtr<IIO> storage;
    EXPECT_EQ(temporary->CreateTemporaryIo(storage.Ref()), sOk);
    EXPECT_EQ(storage->Write("abc", 3, &written), sOk);
    EXPECT_FALSE(module.CanUnload());
  }
  EXPECT_TRUE(module.CanUnload());
  EXPECT_EQ(services.allocator->balance(), 0);
}

// What has been taken in can be read, though the cache can put nothing aside any more.
TEST(FilesystemServicesModule, TemporaryIoLosesNothingInAFullFolder) {
  const TemporaryFolder folder;
  const SmallDisk disk(folder.path());
  if (!disk.mounted()) GTEST_SKIP() << "Takes the right to mount";
  host::Host host;
  host.environment().Set(u"TempIODirectory", folder.path().u16string());
  // 4 << 20 is 4,194,304 bytes, less than 42 of the blocks written below, so the cache alone
  // cannot take them all.
  constexpr MemoryCacheSettings3 kSmall{.absoluteCacheLimit = 4 << 20};
  ObjectPtr<IMemoryCacheManager> cache;
  ASSERT_EQ(host.Make<IMemoryCacheManagerFactory>(CLSID_MemoryCacheManagerFactory)
                ->Create(&kSmall, nullptr, cache.Ref()),
            sOk);
  // Provided before the temporary factory is requested, so the small limit is in place when the
  // stream is made.
  host.Provide(cache);
  ObjectPtr<IIO> io;
  ASSERT_EQ(host.Get<ITemporaryIoFactory>()->CreateTemporaryIo(io.Ref()), sOk);
  // 100,000 bytes, which is no multiple of the 65,536-byte sectors the factory asks the cache for,
  // so blocks cross sector borders.
  std::vector<std::uint32_t> block(25'000);
  std::uint32_t taken = 0, done = 0;
  result_t result = sOk;
  // The bound ends the loop after 100 MB if the disk does not fill up; the check for eOutOfSpace
  // then fails.
  while (result == sOk && taken < 1000) {
    // Each block carries its own number, so a lost, repeated or misplaced block is noticed on
    // reading.
    std::fill(block.begin(), block.end(), taken);
    result = io->Write(block.data(), block.size() * sizeof block[0], &done);
    // The refused block is not counted. Part of it may have been taken in, so the reading below
    // stops before it.
    taken += result == sOk;
  }
  EXPECT_EQ(result, eOutOfSpace);
  EXPECT_EQ(io->Seek(kSeekBegin, 0, nullptr), sOk);
  for (std::uint32_t number = 0; number < taken; ++number) {
    ASSERT_EQ(io->Read(block.data(), block.size() * sizeof block[0], &done), sOk) << number;
    ASSERT_EQ(done, block.size() * sizeof block[0]);
    ASSERT_EQ(std::count(block.begin(), block.end(), number), std::ptrdiff_t(block.size()));
  }

  // Deleting takes what is in the file, and reading comes to an end all the same.
  EXPECT_EQ(QueryInterfaceOrThrow<IDeletableIO>(io.get())->Delete(), sOk);
  // Takes up the room that the deletion gave back, so the cache still cannot put anything aside
  // while the blocks are read.
  disk.Fill();
  EXPECT_EQ(io->Seek(kSeekBegin, 0, nullptr), sOk);
  for (std::uint32_t number = 0; number < taken; ++number) {
    // The content is not compared, since what was in the file is gone; each read just has to
    // succeed.
    ASSERT_EQ(io->Read(block.data(), block.size() * sizeof block[0], &done), sOk) << number;
  }
}

}  // namespace
}  // namespace oxu
