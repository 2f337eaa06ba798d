/*
 * Makes XML and JSON storages through the loaded module, writes a value with each and checks the
 * result. Releasing a storage comes before its output is looked at, and the inner block ends all
 * objects of the module before the unload check.
 */
#include <gtest/gtest.h>

#include <oxu/serialization/json_storage.h>
#include <oxu/serialization/xml_storage.h>

#include <oxu/host/module.h>
#include "../storage_calls.h"
#include "oxu/runtime/io/buffer_io.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"

namespace oxu {
namespace {

TEST(StorageFactoriesTest, HostsMakeStoragesAndLeaveNothingBehind) {
  const TemporaryFolder folder;
  const TestServices services;
  const host::Module module(OXU_MODULE_PATH);
  {
    ObjectPtr<IXmlStorageFactory> xml;
    ASSERT_EQ(module.Create(services.locator.get(), CLSID_XmlStorageFactory, xml), sOk);
    const wstring_t path(folder.Name("settings.xml"));
    Storage root;
    ASSERT_EQ(xml->CreateFromFile(&path, false, root.Ref()), sOk);
    Set(Add(root, "server"), "port", 80);
    // The file is opened again below, so the storage that wrote it has to be finished and gone
    // first.
    root.reset();
    ASSERT_EQ(xml->CreateFromFile(&path, true, root.Ref()), sOk);
    EXPECT_EQ(Get<int>(Child(root, "server"), "port"), 80);

    vector_t<std::uint8_t> bytes;
    const auto stream = MakeObject<BufferIO>();
    stream->Init(bytes);
    ObjectPtr<IXmlStorageFactory2> xml2;
    ASSERT_EQ(module.Create(services.locator.get(), CLSID_XmlStorageFactory2, xml2), sOk);
    // The stream is still empty and holds no XML to open. The failure must arrive as a result
    // code, not as an exception.
    EXPECT_EQ(xml2->OpenIO(stream.get(), false, root.Ref()), eExceptionWithoutResult);

    // The first interface is also the one that finds the second.
    ObjectPtr<IJsonStorageFactory> json;
    ObjectPtr<IJsonStorageFactory2> json2;
    ASSERT_EQ(module.Create(services.locator.get(), CLSID_JsonStorageFactory, json), sOk);
    ASSERT_EQ(QueryInterface(json.get(), json2), sOk);
    ASSERT_EQ(json2->CreateJsonStorage(stream.get(), nullptr, true, root.Ref()), sOk);
    Set(root, "port", 80);
    // The buffer is compared only after this release, when the text must be complete.
    root.reset();
    EXPECT_EQ(std::string(bytes.begin(), bytes.end()), "{\n  \"port\": 80\n}");
  }
  EXPECT_TRUE(module.CanUnload());
}

}  // namespace
}  // namespace oxu
