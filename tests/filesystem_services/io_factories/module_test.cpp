// The classes as a host gets them.

#include <gtest/gtest.h>

#include <oxu/filesystem_services/temporary_io.h>
#include <oxu/runtime/file_io.h>

#include <oxu/host/module.h>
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
  context.locator = services.locator.get();
  {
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
    EXPECT_EQ(file, nullptr);
    EXPECT_EQ(create(nullptr), eInvalidArgument);
    EXPECT_EQ(create(folder.Name("constant").c_str(), kFileReadOnly | kFileArchive), sOk);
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

}  // namespace
}  // namespace oxu
