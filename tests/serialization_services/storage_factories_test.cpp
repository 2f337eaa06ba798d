/*
 * Makes XML and JSON storages through a loaded module, writes a port into each and looks for it in
 * the file or the bytes. Every interface is held inside the inner block, so that the module can be
 * asked at the end whether anything still keeps it loaded.
 */
#include <gtest/gtest.h>

#include <oxu/json_storage.h>
#include <oxu/xml_storage.h>

#include "../storage_calls.h"
#include "../temporary_folder.h"
#include "host/module.h"
#include "host/service_locator.h"
#include "oxu/io/buffer_io.h"

namespace oxu {
namespace {

TEST(StorageFactoriesTest, HostsMakeStoragesAndLeaveNothingBehind) {
  const TemporaryFolder folder;
  const host::Services services;
  const host::Module module(OXU_MODULE_PATH);
  {
    ObjectPtr<IXmlStorageFactory> xml;
    ASSERT_EQ(module.Create(services.locator.get(), kXmlStorageFactoryId, xml), sOk);
    const wstring_t path(folder.Name("settings.xml"));
    Storage root;
    ASSERT_EQ(xml->CreateFromFile(&path, false, root.Ref()), sOk);
    Set(Add(root, "server"), "port", 80);
    // Releasing root ends the first storage before the file is opened again, so the port below
    // comes from the file.
    root.reset();
    ASSERT_EQ(xml->CreateFromFile(&path, true, root.Ref()), sOk);
    EXPECT_EQ(Get<int>(Child(root, "server"), "port"), 80);

    vector_t<std::uint8_t> bytes;
    const auto stream = MakeObject<BufferIO>();
    stream->Init(bytes);
    ObjectPtr<IXmlStorageFactory2> xml2;
    ASSERT_EQ(module.Create(services.locator.get(), kXmlStorageFactory2Id, xml2), sOk);
    // The stream is still empty, so there is no document to open.
    EXPECT_EQ(xml2->OpenIO(stream.get(), false, root.Ref()), eExceptionWithoutResult);

    // The first interface is also the one that finds the second.
    ObjectPtr<IJsonStorageFactory> json;
    ObjectPtr<IJsonStorageFactory2> json2;
    ASSERT_EQ(module.Create(services.locator.get(), kJsonStorageFactoryId, json), sOk);
    ASSERT_EQ(QueryInterface(json.get(), json2), sOk);
    ASSERT_EQ(json2->CreateJsonStorage(stream.get(), nullptr, true, root.Ref()), sOk);
    Set(root, "port", 80);
    // The bytes are compared only after the storage is gone.
    root.reset();
    EXPECT_EQ(std::string(bytes.begin(), bytes.end()), "{\n  \"port\": 80\n}");
  }
  // Even the failed OpenIO must not have left an object alive.
  EXPECT_TRUE(module.CanUnload());
}

}  // namespace
}  // namespace oxu
