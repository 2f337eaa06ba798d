/*
 * Checks how remoting proxies and stubs turn calls into messages, and what they make of malformed
 * ones, over a scripted channel instead of a real connection. A proxy under test gets the result
 * and reply set on the channel beforehand, and its request is recorded there; a stub under test
 * gets a request written by hand. Where the target of a stub is itself a proxy, one call passes
 * through both, and an empty request list shows that the stub stopped it. Flags, reply and
 * requests persist within a test, so the order of its steps matters.
 */
#include <algorithm>
#include <functional>
#include <thread>

#include <gtest/gtest.h>
#include <oxu/legacy/data_source.h>
#include <oxu/network_host_enumerator/port_scanner.h>
#include <oxu/network_services/network_info/wlan.h>
#include <oxu/network_services/proxy/proxy_settings_provider.h>
#include <oxu/remoting/message_sender.h>
#include <oxu/runtime/file_io.h>
#include <oxu/serialization/binary_message.h>
#include <oxu/services/scheduler.h>

#include "messages.h"
#include "oxu/remoting/calls/call_priority.h"
#include "oxu/remoting/generator/remoted.h"
#include "oxu/runtime/sync/thread_priority.h"
#include "peak_memory.h"

namespace oxu::remoting {
namespace {

// ReadAt and WriteAt succeed whatever `use` does to the range, so it is the stub that has to
// notice a bad range. An empty `use` throws when called, so methods 0 and 1 need one if the call
// is to reach the target.
struct ScriptedIO : Implements<IRandomAccessIO> {
  explicit ScriptedIO(std::function<void(ByteRange&)> use) : use(std::move(use)) {}
  result_t ReadAt(std::uint64_t, ByteRange* range) override { return use(*range), sOk; }
  result_t WriteAt(std::uint64_t, ByteRange* range) override { return use(*range), sOk; }
  result_t Flush() override { throw std::runtime_error("flush"); }
  result_t GetSize(std::uint64_t* size) override { return *size = 7, sOk; }
  result_t SetSize(std::uint64_t) override { return sOk; }
  const std::function<void(ByteRange&)> use;
};

// gtest builds a new fixture for each test, so flags and replies do not pass from one test to
// another.
class Calls : public testing::Test {
 protected:
  void SetFlags(std::uint32_t flags) { channel->context.connection_flags = flags; }
  bool Traced(std::string_view text) const { return channel->services.tracer->Contains(text); }
  result_t Serve(iid_t id, IObject* target, std::uint32_t method, const Message& request) {
    // The stub is a temporary that lives until Invoke returns; tests that need one stub over
    // several calls make it themselves.
    return channel->Invoke(*channel->MakeStub(id, target), method, request, &answer);
  }
  result_t ServeIO(std::uint32_t method, const Message& request,
                   std::function<void(ByteRange&)> use = {}) {
    return Serve(IRandomAccessIO::Id, MakeObject<ScriptedIO>(use).get(), method, request);
  }

  const ObjectPtr<ScriptedChannel> channel = MakeObject<ScriptedChannel>();
  Message answer;
};

TEST_F(Calls, AProxyAnswersWhatBecameOfTheCall) {
  // A reply is the result, then the size. Arguments puts five bytes in front, so {0, 7, 0} makes
  // eight, of which seven are used and the last is left over. With kCarriesNullFlags a four-byte
  // word of flags follows, whose top bit is refused. When the channel fails, a timeout is told as
  // eSendFailed but 0x80020001 unchanged.
  const struct {
    std::uint32_t flags;
    result_t channel_result;
    Message reply;
    result_t expected;
    const char* line;
  } cases[] = {
      {0, sOk, Arguments({{1}, {7}}), sFalse, nullptr},
      {0, sOk, Arguments({Varint(0x80000045), {7}}), eAccessDenied, nullptr},
      {0, eTimeout, {}, eSendFailed, "SendReceive failed, errCode = 0x80000221"},
      {0, static_cast<result_t>(0x80020001), {}, static_cast<result_t>(0x80020001), nullptr},
      {0,
       sOk,
       {},
       eUnreadableMessage,
       "OXU remoting, SyncMethodProxy5: Illegal reply size = 0. methodId = 3, interface = "
       "3667481084, staticAttr = 0, handle = Lc-If-7962448380"},
      {0, sOk, Arguments({{0}}), eUnreadableMessage, "Failed to deserialize output arguments"},
      {0, sOk, Arguments({{0, 7, 0}}), eUnreadableMessage,
       "consumed 7 bytes, while reply size is 8 bytes"},
      {kCarriesNullFlags, sOk, Arguments({{0, 7}, Fixed(0u)}), sOk, nullptr},
      {kCarriesNullFlags, sOk, Arguments({{0, 7}, Fixed(1u << 31)}), eSendFailed, "0x8000005b"},
  };
  for (const auto& test : cases) {
    // The distance from the first row is the index of this one, which names it when a check fails.
    SCOPED_TRACE(&test - cases);
    SetFlags(test.flags);
    channel->result = test.channel_result;
    channel->reply = test.reply;
    std::uint64_t size = 0;
    EXPECT_EQ(channel->MakeProxy<IRandomAccessIO>()->GetSize(&size), test.expected);
    EXPECT_TRUE(!test.line || Traced(test.line));
  }
}

TEST_F(Calls, AStubRefusesBadTrailers) {
  // Bit 0x8000 of the method number announces a four-byte priority trailer, which three bytes
  // cannot hold.
  EXPECT_EQ(ServeIO(3 | 0x8000, {1, 0, 0}), eInvalidSize);
  EXPECT_EQ(ServeIO(3 | 0x8000, Arguments({{64, 62, 64, 0}})), sOk);
  // Method 1000, the query for an interface, is known only without that bit.
  EXPECT_EQ(ServeIO(1000 | 0x8000, Fixed(0u)), eMethodNotFound);
  SetFlags(kCarriesNullFlags);
  EXPECT_EQ(ServeIO(3, Arguments({Fixed(1u << 31)})), eSendFailed);
  // The target is not given the null pointer that the peer asks for.
  EXPECT_EQ(ServeIO(3, Arguments({Fixed(2u)})), sOk);
}

TEST_F(Calls, AnExceptionLeavesTheStubOnlyWhereTheConnectionTakesIt) {
  // Method 2 is Flush, which throws. The stub turns that into eSendFailed unless
  // kStubsPassExceptions is set, when the same exception reaches whoever called Invoke.
  EXPECT_EQ(ServeIO(2, Arguments({})), eSendFailed);
  SetFlags(kStubsPassExceptions);
  EXPECT_THROW(ServeIO(2, Arguments({})), std::runtime_error);
}

TEST_F(Calls, ALentBufferMayOnlyShrink) {
  // Position 0, and 16 bytes wanted. The target shortens the lent buffer to 2, so the answer is
  // result 0, length 2 and two bytes, which are zero because the target wrote nothing.
  const Message request = Arguments({{0}, {16}});
  EXPECT_EQ(ServeIO(0, request, [](ByteRange& range) { range.end = range.begin + 2; }), sOk);
  EXPECT_EQ(answer, Arguments({{0}, {2, 0, 0}}));
  // Only the end may move. With another begin the stub would answer from memory that it did not
  // lend.
  EXPECT_EQ(ServeIO(0, request, [](ByteRange& range) { ++range.begin; }), eUnreadableMessage);
  EXPECT_TRUE(Traced("must not be modified to point to another storage."));
  EXPECT_EQ(ServeIO(0, Arguments({{0}, {0}}),
                    [](ByteRange& range) {
                      static std::uint8_t elsewhere;
                      range.end = &elsewhere;
                    }),
            eUnreadableMessage);
  EXPECT_TRUE(Traced("must not be resized beyond its original size."));
  // The error alone would prove little, since a throwing target gives eSendFailed as well; the
  // traced line shows that the length itself was refused.
  EXPECT_EQ(ServeIO(0, Arguments({{0}, Varint(0xFFFFFFFF)})), eSendFailed);
  EXPECT_TRUE(Traced("Cannot allocate 4294967295 elements of a vector"));

  std::uint8_t room[2];
  // The other direction: three bytes come back for a caller with room for two, and the proxy must
  // refuse them, not write past the end of `room`.
  ByteRange range{room, room + 2};
  channel->reply = Arguments({{0}, {3, 1, 2, 3}});
  EXPECT_EQ(channel->MakeProxy<IRandomAccessIO>()->ReadAt(0, &range), eUnreadableMessage);
}

// An empty record takes four bytes of a message, and a hundred times as many in memory.
TEST_F(Calls, AMessageMayNotTakeMoreMemoryThanItsBudget) {
  constexpr std::uint32_t kCount = 2'000'000;
  // The count, then four zero bytes for each record: about 8 MB of message.
  const Message records = Join({Varint(kCount), Message(4 * kCount)});
  // Checks the error and the peak together: `call` must give up before the process has grown by
  // more than the budget. What is built inside `call`, such as the request with its copy of the
  // records, counts too.
  const auto refused_within = [](auto call) {
    EXPECT_LE(MemoryTakenBy([&] { EXPECT_EQ(call(), eOutOfMemory); }), kMostMessageMemory);
  };
  refused_within([&] {
    const auto target = channel->MakeProxy(messaging::IMessageSender::Id);
    return Serve(messaging::IMessageSender::Id, target.get(), 0, Arguments({records, {0, 0, 0}}));
  });
  // The same list now arrives as a reply, so it is the proxy that has to stop.
  channel->reply = Arguments({{0}, records});
  network_services::ProxyList proxies;
  refused_within([&] {
    return channel->MakeProxy<network_services::IProxySettingsProvider>()->ResolveProxy(
        u"http://a/", 0, 1, &proxies);
  });

  // The peer's refusal is told as what it is.
  channel->result = eOutOfMemory;
  std::uint64_t size = 0;
  EXPECT_EQ(channel->MakeProxy<IRandomAccessIO>()->GetSize(&size), eOutOfMemory);
}

// The largest message holds the largest write, and leaves no room for a copy.
TEST_F(Calls, WrittenBytesAreNotCopied) {
  const Message request = Arguments({{0}, {3, 'a', 'b', 'c'}});
  const auto target = MakeObject<ScriptedIO>([&](ByteRange& range) {
    // Compares addresses, not contents: the range must point into the request itself, whose last
    // three bytes are the data.
    EXPECT_EQ(range.begin, request.end() - 3);
    EXPECT_EQ(range.end, request.end());
  });
  EXPECT_EQ(Serve(IRandomAccessIO::Id, target.get(), 1, request), sOk);

  // A request in pieces has to be joined.
  const Rope pieces[] = {Rope::Leaf({request.begin(), request.end() - 2}, stream_ids::RequestData),
                         Rope::Leaf({request.end() - 2, request.end()}, stream_ids::RequestData)};
  // The cut falls two bytes before the end, between "a" and "bc", so neither piece holds all three
  // bytes that the target must see as one range.
  const auto reader = MakeObject<ScriptedIO>(
      [&](ByteRange& range) { EXPECT_EQ(std::string(range.begin, range.end), "abc"); });
  const auto stub =
      QueryInterfaceOrThrow<IRopeStub>(channel->MakeStub(IRandomAccessIO::Id, reader.get()).get());
  Packet reply;
  EXPECT_EQ(stub->Invoke(1, Rope::Composite(pieces), &reply, static_cast<ICallContext*>(&*channel)),
            sOk);
}

TEST_F(Calls, AShortWriteIsNoSuccess) {
  // The target returns sOk but leaves one byte of two unwritten; the stub must not pass that on as
  // success.
  EXPECT_EQ(ServeIO(1, Arguments({{0}, {2, 'a', 'b'}}), [](ByteRange& range) { --range.end; }),
            eUnreadableMessage);
}

TEST_F(Calls, APeerSetsNoPropertyThatHoldsAPointer) {
  // The value is the same integer in each round, so the id of the property alone decides.
  const variant_t address = std::int64_t{0x1000};
  for (const auto& [id, is_pointer] :
       {std::pair{0x30C00001u, true}, {0x08C00001, true}, {0x30500001, false}}) {
    // The entry in question comes second, so looking at the first one only would not be enough.
    const vector_t<PropertyEntry> entries{{0x00400001, 1u}, {id, address}};
    // Serves the last request again; the target is a proxy, which would send it on.
    const auto reaches_target = [&](iid_t interface) {
      // Copied, because clearing the list destroys the element that back() refers to.
      const ScriptedChannel::Request request = channel->requests.back();
      channel->requests.clear();
      Serve(interface, channel->MakeProxy(interface).get(), request.method, request.bytes);
      return !channel->requests.empty();
    };
    // What this call returns does not matter; it makes the proxy write a request that can be
    // replayed.
    channel->MakeProxy<IIOProperties>()->SetProperty(id, &address);
    // The two flags must differ: the request arrives exactly when the property holds no pointer.
    EXPECT_NE(reaches_target(IIOProperties::Id), is_pointer);
    channel->MakeProxy<IDataSourceContent>()->CreateIO(1, entries, nullptr);
    EXPECT_NE(reaches_target(IDataSourceContent::Id), is_pointer);
    const auto factory = channel->MakeProxy<IDataSourceContentFactory>();
    factory->Create(1, entries, nullptr);
    EXPECT_NE(reaches_target(IDataSourceContentFactory::Id), is_pointer);
    factory->CreateForObject(nullptr, 1, entries, nullptr);
    EXPECT_NE(reaches_target(IDataSourceContentFactory::Id), is_pointer);
  }
}

TEST_F(Calls, NullValuesNeedTheFlags) {
  // The proxy refuses before it sends, as the empty request list shows.
  EXPECT_EQ(channel->MakeProxy<IIOProperties>()->SetProperty(5, nullptr), eSendFailed);
  EXPECT_TRUE(Traced("Passing a nullptr pointer is not supported on the given connection."));
  EXPECT_TRUE(channel->requests.empty());
  // Now the null comes back from the target, and it is the stub that has no way to pass it on.
  channel->reply = Arguments({{0}, {0}});
  EXPECT_EQ(
      Serve(IIOProperties::Id, channel->MakeProxy(IIOProperties::Id).get(), 3, Arguments({{0}})),
      eUnreadableMessage);
  EXPECT_TRUE(Traced("Returning a nullptr pointer is not supported on the given connection."));

  // Through a stub and on through a proxy, which tells what the stub gave it.
  SetFlags(kCarriesNullFlags);
  // A null still takes its place as a 0, and the word behind the arguments says which ones are
  // null. Bit n belongs to argument n, counted from one: {5, 0} with flags 4 has bit 2 set, so the
  // second argument is null. In the fourth row flags 2 mark the first argument alone, while the 9
  // and the 0 after it are plain values.
  const struct {
    iid_t id;
    std::uint32_t method;
    Message request;
    Message reply;
  } cases[] = {
      {IIOProperties::Id, 1, Arguments({{5, 0}, Fixed(4u)}), Arguments({{0}, Fixed(0u)})},
      {IIOProperties::Id, 2, Arguments({Fixed(2u)}), Arguments({{0, 0}, Fixed(0u)})},
      {IIOProperties::Id, 3, Arguments({{0}, Fixed(2u)}), Arguments({{0, 0}, Fixed(0u)})},
      {IDataSourceContentFactory::Id, 0, Arguments({{0, 9, 0}, Fixed(2u)}),
       Arguments({{0, 0}, Fixed(0u)})},
      {IDataSourceContent::Id, 2, Arguments({{0}, Fixed(0u)}), Arguments({{0, 0}, Fixed(0u)})},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    channel->reply = test.reply;
    // Has to end the test on failure, since back() below needs a recorded request.
    ASSERT_EQ(Serve(test.id, channel->MakeProxy(test.id).get(), test.method, test.request), sOk);
    // The stub read the nulls and the proxy wrote them anew, so equal bytes check both.
    EXPECT_EQ(channel->requests.back().bytes, test.request);
    EXPECT_EQ(answer, test.reply);
  }
}

TEST_F(Calls, ArgumentsThatNoProxyWouldSendAreRefused) {
  // With a proxy as the target, a call that the stub let through would show up in
  // channel->requests.
  const auto serve = [&](iid_t id, std::uint32_t method, const Message& request) {
    return Serve(id, channel->MakeProxy(id).get(), method, request);
  };
  EXPECT_EQ(serve(IDataSourceContent::Id, 2, Arguments({{1, 'a', 0}})), eSendFailed);
  EXPECT_EQ(serve(network_services::IWlanEvents::Id, 0, Arguments({{0}})), eSendFailed);
  // No proxy can be made for handle 77. The call fails as a whole; the target is not called with a
  // null in its place.
  EXPECT_EQ(serve(IDataSourceContentFactory::Id, 0, Arguments({{77, 9, 0}})), eSendFailed);
  EXPECT_TRUE(Traced("Unable to create a proxy object with iid 3667481084 for handle Lc-If-77"));
  const Message receiver = Join({{16}, Message(16)});
  // The record names serid 0xABCD, for which there is no descriptor, so its content cannot be
  // read.
  EXPECT_EQ(serve(IScheduler::Id, 6, Arguments({receiver, {1}, Varint(0xABCD)})), eSendFailed);
  EXPECT_TRUE(Traced("OXU remoting: no metainfo for serid abcd"));
  EXPECT_TRUE(channel->requests.empty());
}

TEST_F(Calls, ThirtyPositionsHaveFlags) {
  SetFlags(kCarriesNullFlags);
  ProxyBase proxy;
  proxy.Attach(channel->context, 1);
  struct Unused : Argument {
  } unused;
  // One object can stand at all 31 positions, as only their number matters.
  const std::vector<Argument*> positions(31, &unused);
  channel->reply = Arguments({Fixed(0u)});
  // One position too many for the word of flags is refused before anything is sent; thirty pass.
  EXPECT_EQ(proxy.SyncMethodProxy5({}, MethodArguments(positions)), eSendFailed);
  EXPECT_TRUE(channel->requests.empty());
  EXPECT_EQ(proxy.SyncMethodProxy5({}, MethodArguments(std::span(positions).first(30))), sOk);
}

TEST_F(Calls, LoweredPrioritiesTravelOn) {
  ProxyBase proxy;
  proxy.Attach(channel->context, 1);
  channel->reply = Arguments({});
  // `kinds` selects which of the lowered priorities the method passes on. The request is returned
  // as a copy, so later calls do not disturb it.
  const auto call = [&](std::uint16_t kinds) {
    EXPECT_EQ(proxy.SyncMethodProxy5({1, 2, kinds}, MethodArguments({})), sOk);
    return channel->requests.back();
  };
  const std::uint32_t before = GetCurrentThreadIoPriority();
  {
    const ScopedCallPriority lowered(kIoPriority | kMemoryPriority, CallPriority{63, 62, 63, 0});
    EXPECT_EQ(GetCurrentThreadIoPriority(), 0u);
    EXPECT_EQ(call(0).method, 2u);
    // A priority to pass on sets bit 0x8000, which makes 2 into 0x8002.
    EXPECT_EQ(call(kIoPriority).method, 0x8002u);
    // Of {63, 62, 63, 0} only the third byte is passed on for this kind; the two before it are
    // sent as 64.
    EXPECT_EQ(call(kMemoryPriority).bytes, Arguments({{64, 64, 63, 0}}));
  }
  EXPECT_EQ(GetCurrentThreadIoPriority(), before);
  // Past the scope nothing is lowered, so the bit stays away although the method asks for it.
  EXPECT_EQ(call(kMemoryPriority).method, 2u);
}

TEST_F(Calls, QueryInterfaceAsksThePeer) {
  const auto proxy = channel->MakeProxy(IAccessModeIO::Id);
  ObjectPtr<IObject> facet;
  // This interface is turned down without asking the peer.
  EXPECT_EQ(proxy->QueryInterface(ITracer::Id, facet.RefVoid()), eNotSupported);
  EXPECT_TRUE(channel->requests.empty());

  // Four bytes of result and eight of handle. Eleven bytes are too few, and twelve zeros claim
  // success with a null handle, which is refused too; beside an error the null handle is in order.
  const Message found = Join({Fixed(sOk), Fixed(ScriptedChannel::HandleFor(IAccessModeIO::Id))});
  const std::pair<Message, result_t> cases[] = {
      {Message(11), eUnreadableMessage},
      {Message(12), eUnreadableMessage},
      {Join({Fixed(eNotFound), Message(8)}), eNotFound},
      {found, sOk},
  };
  for (const auto& [reply, expected] : cases) {
    channel->reply = reply;
    EXPECT_EQ(proxy->QueryInterface(IAccessModeIO::Id, facet.RefVoid()), expected);
  }
  EXPECT_EQ(channel->requests.back().method, 1000u);
  // The same query from the other side: the stub asks the proxy, and answers with the same twelve
  // bytes.
  EXPECT_EQ(Serve(IAccessModeIO::Id, proxy.get(), 1000, Fixed(IAccessModeIO::Id)), sOk);
  EXPECT_EQ(answer, found);
  EXPECT_EQ(ServeIO(1000, Fixed(IAccessModeIO::Id)), eNoInterface);
  // Three bytes cannot hold the four of an interface id.
  EXPECT_EQ(ServeIO(1000, {1, 2, 3}), eSendFailed);
}

TEST_F(Calls, MethodsWithoutAResultRaise) {
  using Callback = network_host_enumerator::IPortScanCallback;
  SetFlags(kStubsPassExceptions);
  // A method without a result can only raise its failure. While kProxiesMayRaise is missing, the
  // proxy does so without sending anything.
  EXPECT_THROW(channel->MakeProxy<Callback>()->OnFinished(), CheckResultFailedException);
  EXPECT_EQ(Serve(Callback::Id, channel->MakeProxy(Callback::Id).get(), 3, Arguments({})),
            eNotSupported);
  EXPECT_TRUE(channel->requests.empty());
  SetFlags(kStubsPassExceptions | kProxiesMayRaise);
  // The exception is of the same type as before, so only the recorded request tells that this call
  // went out.
  EXPECT_THROW(channel->MakeProxy<Callback>()->OnFinished(), CheckResultFailedException);
  EXPECT_EQ(channel->requests.size(), 1u);
}

TEST_F(Calls, TheLocatorSpeaksItsOwnMessage) {
  const auto locator = channel->MakeProxy<IServiceLocator>();
  // The reply has no serializer header: four bytes of result, then eight of handle. A null handle
  // may accompany sFalse or an error, but not sOk. Handle 99 is well formed, yet yields no
  // service.
  const std::pair<Message, result_t> cases[] = {
      {Message(11), eUnreadableMessage},
      {Join({Fixed(eAccessDenied), Message(8)}), eAccessDenied},
      {Join({Fixed(sFalse), Message(8)}), sFalse},
      {Message(12), eUnreadableMessage},
      {Join({Fixed(sOk), Fixed(99ull)}), eUnreadableMessage},
  };
  for (const auto& [reply, expected] : cases) {
    channel->reply = reply;
    ObjectPtr<IDeletableIO> service;
    EXPECT_EQ(GetInterface(locator.get(), service, 5), expected);
    EXPECT_FALSE(service);
  }
  EXPECT_EQ(channel->requests[0].bytes, Join({Fixed(IDeletableIO::Id), Fixed(5u)}));
  // A handle that arrived but could not be used is given back, once; the null ones are not.
  EXPECT_EQ(channel->released, std::vector<std::uint64_t>{99});

  // The target is a real locator now. Its request is exactly eight bytes, id and number, so nine
  // are refused.
  IObject* const real = channel->services.locator.get();
  EXPECT_EQ(Serve(IServiceLocator::Id, real, 1001, Message(9)), eUnreadableMessage);
  EXPECT_EQ(Serve(IServiceLocator::Id, real, 0, Message(8)), eMethodNotFound);
  // The call succeeds as such; that nothing was found is told inside the answer.
  EXPECT_EQ(Serve(IServiceLocator::Id, real, 1001, Message(8)), sOk);
  EXPECT_EQ(answer, Join({Fixed(eNoInterface), Message(8)}));
}

TEST_F(Calls, AnObjectByValueIsKeptUntilItsStateHasArrived) {
  ObjectPtr<IObject> copy;
  channel->reply = Message(3);
  const auto proxy = channel->MakeProxy(IMarshalByValue::Id);
  EXPECT_EQ(proxy->QueryInterface(0, copy.RefVoid()), eInvalidSize);
  // Three bytes are too short for a state. No message 1002 follows, so the peer goes on keeping
  // the object.
  EXPECT_EQ(channel->requests.size(), 1u);
  channel->reply = Message(4);
  EXPECT_EQ(proxy->QueryInterface(0, copy.RefVoid()), eNoInterface);  // nobody can build it
  // Four bytes do make a state. Having received it, the proxy sends 1002, even though no object
  // can be built from it.
  EXPECT_EQ(channel->requests.back().method, 1002u);

  struct Copyable : Implements<IMarshalByValue, IMarshalledState> {
    result_t Marshal(MarshalDestination, IMarshalledState** out) override {
      // Hands out itself, with a reference added for the caller to release.
      return AddRef(), *out = this, sOk;
    }
    result_t GetState(MarshalledState* state) override { return *state = {5, {9}, {}}, sOk; }
  };
  // 1002 says that the state has been taken. A source that was asked for it earlier can still give
  // it afterwards; one that was not answers eInvalidState and leaves the state empty.
  for (const bool is_asked_before : {true, false}) {
    const auto object = MakeObject<Copyable>();
    const auto stub =
        channel->MakeStub(IMarshalByValue::Id, static_cast<IMarshalByValue*>(&*object));
    const auto source = QueryInterfaceOrThrow<IStateStub>(stub.get());
    MarshalledState state;
    if (is_asked_before) source->GetState({}, &state);
    EXPECT_EQ(channel->Invoke(*stub, 1000, {}, &answer), eNotImplemented);
    EXPECT_EQ(channel->Invoke(*stub, 1002, {}, &answer), sOk);
    EXPECT_EQ(source->GetState({}, &state), is_asked_before ? sOk : eInvalidState);
    // The number 5 as four bytes, lowest first, then the content 9.
    EXPECT_EQ(state.state, is_asked_before ? Message({5, 0, 0, 0, 9}) : Message());
  }
}

TEST_F(Calls, ASubscriptionEndsWithItsConnection) {
  using namespace network_services;
  // `before` runs inside Subscribe, ahead of the listener being stored, so a test can refuse there
  // or end the connection halfway.
  struct Events : Implements<IWlanEventsSubscription> {
    result_t Subscribe(IWlanEvents* listener) override {
      const result_t result = before();
      if (Succeeded(result)) listeners.emplace_back(listener);
      return result;
    }
    result_t Unsubscribe(IWlanEvents* listener) override {
      // Counted apart from the list, because std::erase would drop equal listeners together.
      ++unsubscriptions;
      return std::erase(listeners, ObjectPtr(listener)) ? sOk : eNotFound;
    }
    std::function<result_t()> before = [] { return sOk; };
    std::vector<ObjectPtr<IWlanEvents>> listeners;
    int unsubscriptions = 0;
  };
  const auto events = MakeObject<Events>();
  const auto stub = channel->MakeStub(Events::Id, events.get());
  const auto disconnect = [&] { return QueryInterfaceOrThrow<IRopeStub>(&*stub)->Disconnect(); };
  const auto subscribe = [&] {
    const Message request = Arguments({Varint(ScriptedChannel::HandleFor(IWlanEvents::Id))});
    // sOk even when the target refuses, since the refusal travels in the answer.
    EXPECT_EQ(channel->Invoke(*stub, 0, request, &answer), sOk);
  };
  subscribe();
  subscribe();
  events->before = [] { return eAccessDenied; };
  subscribe();
  disconnect();
  disconnect();
  // Of three subscriptions two succeeded, and just these are undone; the second disconnect finds
  // nothing more to do.
  EXPECT_EQ(events->unsubscriptions, 2);
  EXPECT_TRUE(events->listeners.empty());

  // The connection now ends while Subscribe is still running and the listener is not yet stored.
  // Disconnecting comes too early to undo this subscription, so it has to be undone once Subscribe
  // has returned.
  events->before = disconnect;
  subscribe();
  EXPECT_TRUE(events->listeners.empty());
}

}  // namespace
}  // namespace oxu::remoting
