// The memory cache as a host gets it, with the temporary storage that lives in it.
#include <algorithm>
#include <random>
#include <vector>

#include <gmock/gmock.h>

#include <oxu/filesystem_services/temporary_io.h>
#include <oxu/memory/memory_cache.h>

#include <oxu/host/module.h>
#include "support/temporary_folder.h"
#include "support/test_services.h"

namespace oxu {
namespace {

using Bytes = std::vector<std::uint8_t>;

TEST(MemoryCacheModule, KeepsTemporaryStorageInMemoryAsLongAsItFits) {
  const host::Module module(OXU_MODULE_PATH);
  const TemporaryFolder folder;
  // Open files in the folder tell where the bytes are: there are none as long as a storage fits in
  // memory.
  const auto count_files = [&] { return folder.OpenFiles().size(); };
  {
    // The pointers to the module's objects end with this block, because afterwards no file may be
    // left and the module must be ready to unload.
    TestServices services;
    services.environment->Set(u"TempIODirectory", folder.Name(""));
    ConstructionContext context;
    context.locator = services.locator.get();
    ObjectPtr<IObject> object;

    ObjectPtr<IMemoryCacheManagerFactory> managers;
    ASSERT_EQ(module.CreateObject(CLSID_MemoryCacheManagerFactory, context, object), sOk);
    ASSERT_EQ(QueryInterface(object.get(), managers), sOk);
    const MemoryCacheSettings3 settings{.absoluteCacheLimit = 10 * 0x10000};
    ObjectPtr<IMemoryCacheManager> manager;
    ASSERT_EQ(managers->Create(&settings, nullptr, manager.Ref()), sOk);
    // The temporary storage gets the same locator through the context and finds the manager there,
    // so this comes before its factory is made.
    services.locator->Set(manager);

    ObjectPtr<ITemporaryIoFactory> temporary;
    ASSERT_EQ(module.CreateObject(CLSID_TemporaryIoFactory, context, object), sOk);
    ASSERT_EQ(QueryInterface(object.get(), temporary), sOk);

    std::minstd_rand random;
    // Of a limit of 10 pieces of 0x10000 bytes, 9 fit and 40 don't. Each storage is gone before
    // the next round, so the second one starts with nothing in use.
    for (const std::size_t size : {9 * 0x10000, 40 * 0x10000}) {
      ObjectPtr<IIO> storage;
      ASSERT_EQ(temporary->CreateTemporaryIo(storage.Ref()), sOk);
      Bytes bytes(size);
      std::generate(bytes.begin(), bytes.end(), random);
      std::uint32_t done;
      ASSERT_EQ(storage->Write(bytes.data(), size, &done), sOk);
      EXPECT_EQ(count_files(), size > 10 * 0x10000 ? 1u : 0u);

      Bytes read(size);
      ASSERT_EQ(storage->Seek(kSeekBegin, 0, nullptr), sOk);
      ASSERT_EQ(storage->Read(read.data(), size, &done), sOk);
      EXPECT_EQ(read, bytes);
    }

    // Those for which nothing is left work in their files.
    std::vector<ObjectPtr<IIO>> many(20);
    // 70,000 bytes need a second piece of 65,536, so five storages use up the 10 pieces and the
    // other 15 get files.
    const Bytes large(70'000, 7);
    for (auto& storage : many) {
      ASSERT_EQ(temporary->CreateTemporaryIo(storage.Ref()), sOk);
      std::uint32_t done;
      ASSERT_EQ(storage->Write(large.data(), large.size(), &done), sOk);
    }
    for (auto& storage : many) {
      Bytes read(large.size());
      std::uint32_t done;
      ASSERT_EQ(storage->Seek(kSeekBegin, 0, nullptr), sOk);
      ASSERT_EQ(storage->Read(read.data(), read.size(), &done), sOk);
      EXPECT_EQ(read, large);
    }
    // Has to come before the storages are released, since only open files are counted.
    EXPECT_EQ(count_files(), 15u);
    many.clear();

    ObjectPtr<IConstructMemoryCache> unconstructed;
    EXPECT_EQ(module.Create(services.locator.get(), CLSID_MemoryCacheManager, unconstructed), sOk);
    ObjectPtr<IBlockAllocatorsFactory> allocators;
    ASSERT_EQ(module.CreateObject(CLSID_BlockAllocatorsFactory, context, object), sOk);
    EXPECT_EQ(QueryInterface(object.get(), allocators), sOk);
    // An empty pointer takes the manager's place, so that the locator no longer holds it when the
    // local pointers let go.
    services.locator->Set(ObjectPtr<IMemoryCacheManager>());
  }
  EXPECT_EQ(count_files(), 0u);
  EXPECT_TRUE(module.CanUnload());
}

}  // namespace
}  // namespace oxu
