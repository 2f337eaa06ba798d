/*
 * These tests cover mutexes, shared mutexes, condition variables and cancellation sources, all
 * made by one factory object that the fixture queries for four interfaces. Whether a lock is held
 * is asked from another thread. Lost wake-ups show up as a join that never returns. The
 * cancellation tests follow a stop from the source through its token to callbacks and waiting
 * threads. The last test makes a source through the loaded module instead, and checks that living
 * objects keep the module from being unloaded.
 */
#include <oxu/threading/sync_objects.h>

#include <atomic>
#include <deque>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include <oxu/host/module.h>
#include "oxu/runtime/process/live_objects.h"
#include "oxu/threading/sync_objects/sync_primitives_factory.h"
#include "support/wait_for.h"

namespace oxu {
namespace {

class SyncObjects : public testing::Test {
 protected:
  SyncObjects() {
    // This pointer ends with the constructor. From then on the references held by the four members
    // keep the factory alive.
    const auto factory =
        ObjectPtr<IObject>::Adopt(CreateSyncPrimitivesFactory(ConstructionContext()));
    EXPECT_EQ(QueryInterface(factory.get(), mutexes_), sOk);
    EXPECT_EQ(QueryInterface(factory.get(), shared_mutexes_), sOk);
    EXPECT_EQ(QueryInterface(factory.get(), conditions_), sOk);
    EXPECT_EQ(QueryInterface(factory.get(), sources_), sOk);
  }

  ObjectPtr<ICancellationSource> NewSource() {
    ObjectPtr<ICancellationSource> source;
    EXPECT_EQ(sources_->CreateCancellationSource(source), sOk);
    return source;
  }
  static ObjectPtr<ICancellationToken> TokenOf(const ObjectPtr<ICancellationSource>& source) {
    ObjectPtr<ICancellationToken> token;
    EXPECT_EQ(source->GetToken(token), sOk);
    return token;
  }

  ObjectPtr<IMutexFactory> mutexes_;
  ObjectPtr<ISharedMutexFactory> shared_mutexes_;
  ObjectPtr<IConditionVariableFactory> conditions_;
  ObjectPtr<ICancellationSourceFactory> sources_;
};

TEST_F(SyncObjects, EachAnswersItsOwnIdOnly) {
  // Counted after the fixture has made its factory, so that only the objects of this test make a
  // difference.
  const std::int32_t living = ModuleObjectCounter;
  ObjectPtr<IMutex> mutex;
  ObjectPtr<ISharedMutex> shared;
  ASSERT_EQ(mutexes_->CreateSlimMutex(mutex), sOk);
  ASSERT_EQ(mutexes_->CreateSlimMutex(mutex), sOk);  // drops the first
  ASSERT_EQ(shared_mutexes_->CreateSharedMutex(shared), sOk);
  // Three objects were made and two are left, since storing the second mutex released the first.
  EXPECT_EQ(ModuleObjectCounter, living + 2);

  void* out = nullptr;
  EXPECT_EQ(mutex->QueryInterface(ISharedMutex::Id, &out), eNoInterface);
  // ISharedMutex converts to IMutex in C++, but the object doesn't answer to the id of that base.
  EXPECT_EQ(shared->QueryInterface(IMutex::Id, &out), eNoInterface);
  EXPECT_EQ(out, nullptr);
}

TEST_F(SyncObjects, MutexesExclude) {
  ObjectPtr<IMutex> mutex;
  ObjectPtr<ISharedMutex> shared;
  mutexes_->CreateSlimMutex(mutex);
  shared_mutexes_->CreateSharedMutex(shared);
  // Asks on a new thread, so that the one asking never is the one holding the lock. The join makes
  // the answer complete before it is read.
  const auto elsewhere = [](auto ask) {
    bool answer = false;
    std::thread([&] { answer = ask(); }).join();
    return answer;
  };
  const auto try_shared = [&] {
    const bool taken = shared->TryLockShared();
    // Given back at once and on the same thread. A share left behind would block the writer below
    // for good.
    if (taken) shared->UnlockShared();
    return taken;
  };

  mutex->Lock();
  EXPECT_FALSE(elsewhere([&] { return mutex->TryLock(); }));
  mutex->Unlock();
  EXPECT_TRUE(mutex->TryLock());
  mutex->Unlock();

  shared->LockShared();
  EXPECT_FALSE(elsewhere([&] { return shared->TryLock(); }));
  EXPECT_TRUE(elsewhere(try_shared));
  // The writer blocks in Lock for as long as this thread has its share. That new readers are
  // refused, though only a reader holds the lock, shows that he has queued up.
  std::thread writer([&] {
    shared->Lock();
    shared->Unlock();
  });
  // Readers who keep coming don't keep him out.
  WaitFor([&] { return !elsewhere(try_shared); });
  // Must come before the join, as the writer can't finish while this share is held.
  shared->UnlockShared();
  writer.join();
  shared->Lock();
  EXPECT_FALSE(elsewhere(try_shared));
  shared->Unlock();
}

// Many producers and consumers over one queue: a lost notification would leave one waiting.
TEST_F(SyncObjects, NoNotificationIsLost) {
  ObjectPtr<IMutex> mutex;
  ObjectPtr<ISharedMutex> shared;
  mutexes_->CreateSlimMutex(mutex);
  shared_mutexes_->CreateSharedMutex(shared);
  // Runs the same load with both kinds of mutex, since the condition takes either through IMutex.
  for (IMutex* lock : {mutex.get(), static_cast<IMutex*>(shared.get())}) {
    ObjectPtr<IConditionVariable> condition;
    ASSERT_EQ(conditions_->CreateConditionVariable(condition), sOk);
    const ObjectPtr<ICancellationSource> source = NewSource();
    const ObjectPtr<ICancellationToken> token = TokenOf(source);
    // 3 producers add 2000 items each and 3 consumers take 2000 each, so 6000 come and go and the
    // queue has to end empty.
    constexpr int kPairs = 3;
    constexpr int kItems = 2'000;
    std::deque<int> queue;
    std::vector<std::thread> threads;
    for (int i = 0; i < kPairs; ++i) {
      threads.emplace_back([&] {
        for (int item = 0; item < kItems; ++item) {
          lock->Lock();
          queue.push_back(item);
          lock->Unlock();
          condition->NotifyOne();
        }
      });
      // The first consumer waits with a token and the others without, which mixes both ways of
      // waiting on one condition. No stop is requested here, so only notifications can wake them.
      threads.emplace_back([&, awaited = i == 0 ? token.get() : nullptr] {
        for (int item = 0; item < kItems; ++item) {
          // The queue is looked at and changed under the lock alone. The wait sits in a loop
          // because another consumer may have taken the item before this one has the lock again.
          lock->Lock();
          while (queue.empty()) condition->Wait(lock, awaited);
          queue.pop_front();
          lock->Unlock();
        }
      });
    }
    // If a notification were lost, a consumer could sleep on while items are queued, and the test
    // would hang here.
    for (std::thread& thread : threads) thread.join();
    EXPECT_TRUE(queue.empty());
  }
}

TEST_F(SyncObjects, StopWakesAllWhoWait) {
  ObjectPtr<IMutex> mutex;
  ObjectPtr<IConditionVariable> condition;
  mutexes_->CreateSlimMutex(mutex);
  conditions_->CreateConditionVariable(condition);
  const ObjectPtr<ICancellationSource> source = NewSource();
  const ObjectPtr<ICancellationToken> token = TokenOf(source);
  int waiting = 0;
  const auto wait = [&](ICancellationToken* awaited) {
    mutex->Lock();
    // Counted under the mutex, which this thread next gives up inside Wait. Whoever reads 2 under
    // the mutex therefore knows that both threads are waiting.
    ++waiting;
    while (!token->IsStopRequested()) condition->Wait(mutex.get(), awaited);
    mutex->Unlock();
  };
  std::thread first(wait, token.get());
  // This one waits without a token. Nothing here notifies the condition, so the stop itself must
  // wake it too.
  std::thread second(wait, nullptr);
  for (bool both = false; !both;) {
    mutex->Lock();
    both = waiting == 2;
    mutex->Unlock();
  }
  EXPECT_TRUE(source->RequestStop());
  first.join();
  second.join();

  mutex->Lock();
  condition->Wait(mutex.get(), token.get());  // returns at once, with the lock held
  // Another thread fails to take the mutex, which proves that Wait came back holding it.
  std::thread([&] { EXPECT_FALSE(mutex->TryLock()); }).join();
  mutex->Unlock();
}

struct Callback : CancellationCallbackRecord {
  // The record is the base of Callback, so the cast leads back to the counter. It holds only for
  // records that are part of a Callback.
  static void Call(CancellationCallbackRecord* record) { ++static_cast<Callback*>(record)->calls; }
  int calls = 0;
};

TEST_F(SyncObjects, SourceStopsItsTokenOnce) {
  const ObjectPtr<ICancellationSource> source = NewSource();
  const ObjectPtr<ICancellationToken> token = TokenOf(source);
  // Asking again gives the same token, not a new one.
  EXPECT_EQ(token, TokenOf(source));
  Callback called, removed, late;
  EXPECT_TRUE(token->AddCallback(&called, Callback::Call));
  EXPECT_TRUE(token->AddCallback(&removed, Callback::Call));
  token->RemoveCallback(&removed);
  token->RemoveCallback(&removed);  // returns

  EXPECT_FALSE(token->IsStopRequested());
  EXPECT_TRUE(source->RequestStop());
  // Only the first request reports that it caused the stop.
  EXPECT_FALSE(source->RequestStop());
  EXPECT_TRUE(source->IsStopRequested());
  EXPECT_TRUE(token->IsStopRequested());
  // After the stop a callback isn't registered, but is called at once within AddCallback. That is
  // why it answers false and yet late.calls is 1 below.
  EXPECT_FALSE(token->AddCallback(&late, Callback::Call));
  // Removing is allowed for a callback that has been called, and for one that was never
  // registered.
  token->RemoveCallback(&called);
  token->RemoveCallback(&late);
  EXPECT_EQ(called.calls, 1);
  EXPECT_EQ(removed.calls, 0);
  EXPECT_EQ(late.calls, 1);
}

TEST_F(SyncObjects, TokenOutlivesItsSource) {
  ObjectPtr<ICancellationSource> source = NewSource();
  const ObjectPtr<ICancellationToken> token = TokenOf(source);
  EXPECT_TRUE(source->IsStopPossible());
  EXPECT_TRUE(token->IsStopPossible());
  source.reset();
  // With the source gone nobody can request a stop any more. That isn't a stop, so the next line
  // still finds none.
  EXPECT_FALSE(token->IsStopPossible());
  EXPECT_FALSE(token->IsStopRequested());
  Callback callback;
  // False here means that the callback never runs, unlike the false after a stop, where it has
  // already run.
  EXPECT_FALSE(token->AddCallback(&callback, Callback::Call));
  token->RemoveCallback(&callback);
  EXPECT_EQ(callback.calls, 0);
}

TEST(SyncObjectsInTheModule, WorkForAHost) {
  // Declared before the pointers, so it is destroyed after them: releasing an object needs the
  // module's code.
  const host::Module module(OXU_MODULE_PATH);
  ObjectPtr<IObject> factory;
  ASSERT_EQ(module.CreateObject(CLSID_SyncPrimitivesFactory, ConstructionContext(), factory), sOk);
  ObjectPtr<ICancellationSourceFactory> sources;
  ASSERT_EQ(QueryInterface(factory.get(), sources), sOk);
  ObjectPtr<ICancellationSource> source;
  ASSERT_EQ(sources->CreateCancellationSource(source), sOk);
  EXPECT_TRUE(source->RequestStop());
  EXPECT_FALSE(module.CanUnload());
  // The factory is held through two interfaces and the source by itself. All three references must
  // go before the module can be unloaded.
  factory.reset();
  sources.reset();
  source.reset();
  EXPECT_TRUE(module.CanUnload());
}

}  // namespace
}  // namespace oxu
