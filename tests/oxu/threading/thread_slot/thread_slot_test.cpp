/*
 * Checks that ThreadSlotFactory shares one slot among its holders until the last lets go, that
 * threads see separate values in it, and that exhaustion is reported.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "oxu/threading/thread_slot/thread_slot_factory.h"
#include "platform/errors/error.h"
#include "support/test_services.h"

namespace oxu {
namespace {

class ThreadSlotTest : public testing::Test {
 protected:
  ThreadSlotTest() {
    EXPECT_EQ(Object<ThreadSlotFactory>::CreateInstance(services_.locator.get(), factory_), sOk);
  }
  ~ThreadSlotTest() {
    // The factory must go before the balance is read, as its own memory would count.
    factory_.reset();
    EXPECT_EQ(services_.allocator->balance(), 0);
  }

  static void* Get(ThreadLocalSlot* slot) {
    // Starts as something other than null, so a null result proves that GetValue wrote it.
    void* value = slot;
    EXPECT_EQ(slot->GetValue(&value), sOk);
    return value;
  }

  TestServices services_;
  ObjectPtr<ThreadSlotFactory> factory_;
};

TEST_F(ThreadSlotTest, LivesUntilTheLastOneLetsGo) {
  ThreadLocalSlot* slot = nullptr;
  ASSERT_EQ(factory_->AcquireSlot(&slot), sOk);
  // A second hold on the slot, so the first release below must leave the value intact.
  ASSERT_EQ(factory_->AcquireSlot(&slot), sOk);
  EXPECT_EQ(slot->SetValue(this), sOk);
  std::thread([&] {
    EXPECT_EQ(Get(slot), nullptr);
    EXPECT_EQ(slot->SetValue(&slot), sOk);
  }).join();
  ASSERT_EQ(factory_->ReleaseSlot(&slot), sOk);
  EXPECT_EQ(Get(slot), this);
  ASSERT_EQ(factory_->ReleaseSlot(&slot), sOk);
  EXPECT_EQ(slot, nullptr);
  EXPECT_TRUE(Failed(factory_->ReleaseSlot(&slot)));

  ASSERT_EQ(factory_->AcquireSlot(&slot), sOk);
  EXPECT_EQ(Get(slot), nullptr) << "a new slot";
  EXPECT_EQ(factory_->ReleaseSlot(&slot), sOk);
}

TEST_F(ThreadSlotTest, SlotsOfTheSystemRunOut) {
  std::vector<ThreadLocalSlot*> slots;
  result_t result;
  do {
    // The failing call must leave null in the last element. The bound on the size ends the loop if
    // slots never run out.
    result = factory_->AcquireSlot(&slots.emplace_back());
  } while (Succeeded(result) && slots.size() < 100000);
  EXPECT_EQ(result, Win32ErrorToResult(platform::kNoMoreItems));
  EXPECT_EQ(slots.back(), nullptr);
  slots.pop_back();
  for (ThreadLocalSlot*& slot : slots) EXPECT_EQ(factory_->ReleaseSlot(&slot), sOk);
}

}  // namespace
}  // namespace oxu
