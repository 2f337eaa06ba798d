/*
 * Checks that events and handles answer in result codes: eInvalidHandle without a handle, sFalse
 * when a wait runs out of time.
 */
#include "oxu/runtime/sync/event.h"

#include <gtest/gtest.h>

#include "oxu/runtime/sync/scoped_handle.h"

namespace oxu {
namespace {

TEST(Event, AnswersInResultCodes) {
  Event event;
  EXPECT_EQ(event.Set(), eInvalidHandle);
  EXPECT_EQ(event.Reset(), eInvalidHandle);
  EXPECT_EQ(event.Wait(0), eInvalidHandle);

  ASSERT_EQ(event.Create(true), sOk);
  // Created with true, the event is reset by each successful wait; created with false, it stays
  // set until Reset.
  EXPECT_EQ(event.Wait(0), sFalse);
  EXPECT_EQ(event.Set(), sOk);
  EXPECT_EQ(event.Wait(), sOk);
  EXPECT_EQ(event.Wait(0), sFalse);

  ASSERT_EQ(event.Create(false), sOk);
  event.Set();
  EXPECT_EQ(event.Wait(), sOk);
  EXPECT_EQ(event.Wait(), sOk);
  EXPECT_EQ(event.Reset(), sOk);
  EXPECT_EQ(event.Wait(0), sFalse);
}

TEST(ScopedHandle, KeepsWhatItWaitsFor) {
  Event event;
  event.Create(false);
  event.Set();
  ScopedHandle handle(event.get());
  // Gives the event a new, unset handle. The wait below succeeds because the guard still has the
  // first one.
  event.Create(false);
  EXPECT_EQ(handle.Wait(), sOk);
  EXPECT_EQ(handle.Close(), sOk);
  EXPECT_EQ(handle.Close(), sOk);
  EXPECT_EQ(handle.Wait(), eInvalidHandle);
}

}  // namespace
}  // namespace oxu
