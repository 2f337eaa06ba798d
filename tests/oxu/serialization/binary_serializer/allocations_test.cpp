// Counts the blocks that storing and restoring take from the heap. The sanitizers have their own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

#include <cstdlib>
#include <vector>

#include <gtest/gtest.h>

#include "oxu/serialization/binary_serializer/binary_serializer.h"
#include "support/sample_record.h"
#include "support/test_services.h"

namespace {
// constinit rules out a start-up step or a lazy first use: the loader calls malloc before
// constructors run, and the counter must work by then. Being thread_local, it ignores what other
// threads allocate meanwhile.
constinit thread_local int allocations = 0;
}

extern "C" void* __libc_malloc(std::size_t size);
// Takes the place of the C library's malloc for the whole process, which needs default visibility
// so that shared libraries bind to it as well. operator new ends here too.
extern "C" [[gnu::visibility("default")]] void* malloc(std::size_t size) noexcept {
  ++allocations;
  return __libc_malloc(size);
}

namespace oxu {
namespace {

template <class Action>
int CountAllocations(Action action) {
  const int before = allocations;
  action();
  return allocations - before;
}

TEST(BinarySerializerAllocations, AreTheRecordsOwn) {
  const TestServices services;
  services.locator->Set<IMetaInfoProvider>(MakeObject<sample::Types>());
  services.locator->Set<ITracer>(MakeObject<CollectingTracer>(kTraceAlways));
  const auto serializer = Object<BinarySerializer>::New(services.locator.get());
  const sample::Record record = sample::MakeFull();
  std::vector<std::uint8_t> bytes(1000);
  std::uint8_t* data = bytes.data();
  auto size = static_cast<std::uint32_t>(bytes.size());
  // The 1000 bytes are there beforehand and no allocator is passed, so a block counted here would
  // be the serializer's own.
  EXPECT_EQ(CountAllocations([&] {
              EXPECT_EQ(serializer->SerializeObjectToBuffer(&record, DescriptorOf<sample::Record>,
                                                            nullptr, &data, &size),
                        sOk);
            }),
            0);

  sample::Record restored;
  void* place = &restored;
  // Copying the record sets the limit: restoring builds the same strings and vectors and may take
  // no more blocks.
  const int of_copy = CountAllocations([&] { const sample::Record copy(record); });
  // Guards the limit itself, as a counter that never moved would let both checks pass.
  EXPECT_GT(of_copy, 10);
  EXPECT_LE(CountAllocations([&] {
              EXPECT_EQ(serializer->DeserializeObjectFromBuffer(data, size, &place,
                                                                DescriptorOf<sample::Record>),
                        sOk);
            }),
            of_copy);
}

}  // namespace
}  // namespace oxu

#endif
