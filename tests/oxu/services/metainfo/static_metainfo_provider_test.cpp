/*
 * Checks the fixed tables of descriptors behind four metainfo providers. The ids of each table are
 * compared in full and in order, so an added, dropped or moved entry shows up. A second test looks
 * single ids up and confirms that the set can't be changed through the registration methods.
 */
#include "oxu/services/metainfo/static_metainfo_provider.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace oxu {
namespace {

// Copies the ids into a standard vector, so that they compare directly with the expected lists.
template <class Provider>
std::vector<serid_t> ListOf() {
  vector_t<serid_t> ids;
  EXPECT_EQ(MakeObject<Provider>(nullptr)->GetSerIds(&ids), sOk);
  return {ids.begin(), ids.end()};
}

TEST(StaticMetaInfoProvider, ListsItsTableInOrder) {
  const std::vector<serid_t> schedules = {0xE3E842C7, 0xA27CC0F9, 0x8AFDEF28, 0x5AAF69C8,
                                          0xA8860BAE, 0x6E3FBE91, 0x874A7FAA, 0xD6426858,
                                          0x141C3D6C, 0xD5974E38, 0xFA494D3A};
  // A copy is extended because the bare list of schedules is needed again as the middle part of
  // the values below.
  auto schedules_and_disks = schedules;
  schedules_and_disks.insert(schedules_and_disks.end(), {0xA263242D, 0xB2A50D78, 0xE29CD1EB});
  EXPECT_EQ(ListOf<ScheduleMetaInfoProvider>(), schedules_and_disks);

  EXPECT_EQ(ListOf<ThreadMetaInfoProvider>(),
            (std::vector<serid_t>{0x8447E76F, 0xB169848C, 0x31752E60}));

  std::vector<serid_t> values = {0x58E5A230, 0x5B61765E, 0xB1550054, 0xFADBE59C, 0x16E07B03,
                                 0x0202D02F, 0x2549B7ED, 0x7D250E2C, 0x9ED26D30, 0xB5A0CBE9,
                                 0x5381C7B1, 0x434BF2C1, 0x300C1B62};
  values.insert(values.end(), schedules.begin(), schedules.end());
  // These two thread ids stand the other way round in the thread provider's table, so the order
  // belongs to each table and not to the ids.
  values.insert(values.end(), {0xB169848C, 0x8447E76F, 0x554BA3B3, 0x224C9325});
  EXPECT_EQ(ListOf<ValueMetaInfoProvider>(), values);

  EXPECT_EQ(ListOf<ErrorReportMetaInfoProvider>(),
            (std::vector<serid_t>{0xBEF53F3B, 0x1C75E492, 0x1E8927A6, 0x917526CD, 0x3DE0E0C0,
                                  0x2E45E966, 0x48365FB0}));
}

TEST(StaticMetaInfoProvider, FindsWhatItHasAndTakesNothingMore) {
  const auto provider = MakeObject<ErrorReportMetaInfoProvider>(nullptr);
  const StructureDescriptor* found = nullptr;
  EXPECT_EQ(provider->GetMetaInfo(0x2E45E966, &found), sOk);
  EXPECT_STREQ(found->name, "Error");
  // The id is a real one from the thread provider's table, which shows that a provider answers
  // from its own table only.
  EXPECT_EQ(provider->GetMetaInfo(0x8447E76F, &found), eNotFound);
  EXPECT_EQ(provider->RegisterMetaInfo(found), eNotImplemented);
  EXPECT_EQ(provider->UnregisterMetaInfo(0x2E45E966), eNotImplemented);

  // Starts as something other than null, so the check below proves that a refused query clears it.
  void* other = &found;
  EXPECT_EQ(provider->QueryInterface(IMetaInfoRegistry::Id, &other), eNoInterface);
  EXPECT_EQ(other, nullptr);
}

}  // namespace
}  // namespace oxu
