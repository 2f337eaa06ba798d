/*
 * Checks a registry of record descriptors that answers by serid from its own entries and from the
 * catalogues registered with it. The fixture builds a new registry for each test on the test
 * services, so the trace lines a test reads come from that test alone. Descriptors are compared by
 * address, which shows which of two with the same serid was found. The catalogue used here counts
 * its lookups and can call back into the registry in the middle of one, which brings caching and
 * re-entry into view.
 */
#include "oxu/services/metainfo/metainfo_registry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/test_services.h"

namespace oxu::services {
namespace {

using testing::ElementsAre;

constexpr StructureDescriptor Describe(serid_t serid, const char* name) {
  return {serid, name, 0, nullptr, nullptr};
}

// The serids run against the order of registration in the tests: kA (0x20) goes in before kB
// (0x10), so a sorted list differs from one in order of arrival. kOtherA repeats the serid of kA
// on purpose.
constexpr StructureDescriptor kA = Describe(0x20, "A");
constexpr StructureDescriptor kB = Describe(0x10, "B");
constexpr StructureDescriptor kOtherA = Describe(0x20, "OtherA");
constexpr StructureDescriptor kC = Describe(0x05, "C");

// Knows one descriptor, counts its lookups and may call back while it is asked.
class Provider : public Implements<IMetaInfoCatalog> {
 public:
  explicit Provider(const StructureDescriptor& descriptor) : descriptor_(descriptor) {}

  result_t GetSerIds(vector_t<serid_t>* out) override {
    // The id is written even when list_result is a failure, so a registry that leaves a failed
    // catalogue out has to drop what it already wrote.
    out->push_back(descriptor_.serid);
    return list_result;
  }
  result_t GetMetaInfo(serid_t serid, const StructureDescriptor** out) override {
    ++lookups;
    // Runs before the answer is given, so a callback that unregisters this provider still gets its
    // descriptor returned to the lookup under way.
    if (on_lookup) on_lookup();
    if (serid != descriptor_.serid) return eNotFound;
    *out = &descriptor_;
    return sOk;
  }
  result_t RegisterMetaInfo(const StructureDescriptor*) override { return eNotImplemented; }
  result_t UnregisterMetaInfo(serid_t) override { return eNotImplemented; }

  int lookups = 0;
  std::function<void()> on_lookup;
  result_t list_result = sOk;

 private:
  const StructureDescriptor& descriptor_;
};

class MetaInfoRegistry : public testing::Test {
 protected:
  MetaInfoRegistry() {
    EXPECT_EQ(Object<MetaInfoRegistryImpl>::CreateInstance(host_.locator.get(), registry_), sOk);
  }

  // Turns each failure into null. Tests that care about the code itself call GetMetaInfo directly.
  const StructureDescriptor* Get(serid_t serid) {
    const StructureDescriptor* found = nullptr;
    return registry_->GetMetaInfo(serid, &found) == sOk ? found : nullptr;
  }
  vector_t<serid_t> List() {
    vector_t<serid_t> ids;
    EXPECT_EQ(registry_->GetSerIds(&ids), sOk);
    return ids;
  }

  TestServices host_;
  ObjectPtr<MetaInfoRegistryImpl> registry_;
  ObjectPtr<Provider> provider_ = MakeObject<Provider>(kC);
};

TEST_F(MetaInfoRegistry, RefusesTheNullSerid) {
  const StructureDescriptor* found = nullptr;
  EXPECT_EQ(registry_->GetMetaInfo(0, &found), eExceptionWithoutResult);
  EXPECT_TRUE(host_.tracer->lines().empty());
}

TEST_F(MetaInfoRegistry, KeepsTheFirstOfTwoDescriptorsWithOneSerid) {
  EXPECT_EQ(registry_->RegisterMetaInfo(&kA), sOk);
  EXPECT_EQ(registry_->RegisterMetaInfo(&kOtherA), eFound);
  EXPECT_EQ(Get(0x20), &kA);
  ASSERT_EQ(host_.tracer->lines().size(), 1u);
  EXPECT_EQ(host_.tracer->lines()[0].level, kTraceError);
  EXPECT_EQ(host_.tracer->lines()[0].text,
            "Failed to register metainfo: duplicate serialization id 0x00000020 (A and OtherA)");

  // A serid given beside the descriptor has to be the descriptor's own: 0x21 is refused for kB,
  // 0x10 is taken.
  EXPECT_EQ(registry_->RegisterMetaInfo(0x21, &kB), eInvalidArgument);
  EXPECT_EQ(registry_->RegisterMetaInfo(0x10, &kB), sOk);
  EXPECT_EQ(registry_->UnregisterMetaInfo(0x20), sOk);
  EXPECT_EQ(registry_->UnregisterMetaInfo(0x20), eNotFound);
  EXPECT_EQ(Get(0x20), nullptr);
}

TEST_F(MetaInfoRegistry, ListsItsOwnFirst) {
  registry_->RegisterMetaInfo(&kA);
  registry_->RegisterMetaInfo(&kB);
  EXPECT_EQ(registry_->Register(provider_.get()), sOk);
  // Its own ids come in ascending order, 0x10 before 0x20, and the provider's 0x05 follows
  // although it is the smallest.
  EXPECT_THAT(List(), ElementsAre(0x10, 0x20, 0x05));
  // A provider that fails to list costs only its own ids; List still expects sOk from the
  // registry.
  provider_->list_result = eUnexpected;
  EXPECT_THAT(List(), ElementsAre(0x10, 0x20));
}

TEST_F(MetaInfoRegistry, RemembersWhatProvidersAnsweredWhileTheyAreThere) {
  EXPECT_EQ(registry_->Register(provider_.get()), sOk);
  EXPECT_EQ(registry_->Register(provider_.get()), eFound);
  EXPECT_EQ(Get(0x05), &kC);
  // The count is taken after the first answer, so only a lookup caused by the second Get can
  // change it.
  const int lookups = provider_->lookups;
  EXPECT_EQ(Get(0x05), &kC);
  EXPECT_EQ(provider_->lookups, lookups);

  EXPECT_EQ(registry_->Unregister(provider_.get()), sOk);
  EXPECT_EQ(registry_->Unregister(provider_.get()), eNotFound);
  // Unregistering also has to drop the remembered answer, or kC would still be found here.
  EXPECT_EQ(Get(0x05), nullptr);
}

TEST_F(MetaInfoRegistry, PrefersItsOwnAndWarns) {
  // Static, because the registry hands out this very address and the fixture that holds the
  // registry outlives the test body.
  static constexpr StructureDescriptor kOwn = Describe(0x05, "Own");
  registry_->Register(provider_.get());
  EXPECT_EQ(registry_->RegisterMetaInfo(&kOwn), sOk);
  EXPECT_EQ(Get(0x05), &kOwn);
  ASSERT_EQ(host_.tracer->lines().size(), 1u);
  EXPECT_EQ(host_.tracer->lines()[0].level, kTraceWarning);
  EXPECT_THAT(host_.tracer->lines()[0].text,
              testing::MatchesRegex("oxu::services::MetaInfoRegistryImpl::RegisterMetaInfo "
                                    "@0x[0-9a-f]+ Meta info id 5 has already registred"));

  // Empties the tracer so that the warning above can't satisfy the next check.
  host_.tracer->Clear();
  registry_->Register(MakeObject<Provider>(kC).get());
  EXPECT_TRUE(host_.tracer->Contains("MetaInfoRegistryImpl::Register @0x"));
}

// Its descriptor may go with it, so it must not be found later.
TEST_F(MetaInfoRegistry, ForgetsAProviderThatLeavesWhileItIsAsked) {
  registry_->Register(provider_.get());
  provider_->on_lookup = [&] { registry_->Unregister(provider_.get()); };
  // The lookup that was running still gets its answer, but that answer must not be remembered, as
  // the second Get shows.
  EXPECT_EQ(Get(0x05), &kC);
  EXPECT_EQ(Get(0x05), nullptr);
}

}  // namespace
}  // namespace oxu::services
