/*
 * Asks one host for legacy classes before and after it gets a root provider, then opens a fake
 * disk through it. The order matters, because the refusal of a class that needs a root can only be
 * seen while the provider is absent.
 */
#include <gtest/gtest.h>

#include <oxu/host/host.h>
#include <oxu/legacy/data_source.h>
#include <oxu/legacy/disk_opener.h>
#include <oxu/runtime/value/metainfo.h>

#include "support/varnel/fake_io.h"

namespace oxu {
namespace {

TEST(LegacyModule, MakesItsClassesForAHostWithARoot) {
  const auto root = MakeObject<varnel::FakeRoot>();
  varnel::AddIoPlugins(*root);
  host::Host host;
  vector_t<serid_t> serids;
  host.Make<IMetaInfoCatalog>(CLSID_LegacyMetaInfoProvider)->GetSerIds(&serids);
  EXPECT_TRUE(serids == vector_t<serid_t>{0xB67E5683});
  EXPECT_THROW(host.Make<IObject>(CLSID_VarnelIoProxy), exception);

  host.Provide<IGRootProvider>(root);
  for (const clsid_t id :
       {0x621F0CF0u, 0x311E10A1u, 0xD008F851u, 0x75DBFB2Au, 0x20318C3Du, 0x119EE611u, 0x2077B2FDu,
        0x025856DEu, 0x0AFAF352u, 0x605DC840u, 0xD4B48789u, 0x3655F989u}) {
    EXPECT_NO_THROW(host.Make<IObject>(FactoryClass{id})) << std::hex << id;
  }

  ObjectPtr<IIO> disk;
  ASSERT_EQ(
      host.Make<IDiskOpener>(CLSID_VarnelDiskOpener)->OpenDiskByName(u"sda", kFileRead, disk.Ref()),
      sOk);
  EXPECT_NO_THROW(QueryInterfaceOrThrow<IDiskIO>(disk.get()));
  disk.reset();
  // Dropping the last reference has to close the disk, so the root is left with no child.
  EXPECT_TRUE(root->children.empty());
}

}  // namespace
}  // namespace oxu
