/*
 * Builds proxies and stubs that talk to this object instead of a connection, all sharing one
 * marshalling context that points back to it. What a proxy sends ends in SendReceive, which
 * records the request and answers with the preset reply and result; Invoke goes the other way and
 * hands request bytes straight to a stub. Handles are computed from interface ids, so objects can
 * be marshalled and proxies made without a table of live objects.
 */
#include "support/remoting/scripted_channel.h"

#include <oxu/services/scheduler.h>

#include "oxu/remoting/framework_interfaces/framework_proxy_stub_factory.h"
#include "oxu/serialization/binary_serializer/binary_serializer.h"
#include "remote_interfaces/legacy_proxy_stub_factory.h"
#include "remote_interfaces/module_metainfo_provider.h"
#include "remote_interfaces/module_proxy_stub_factory.h"

namespace oxu::remoting {
namespace {

// The first provider to succeed wins: schedules, then values, then the base class, whose failure
// is what the caller sees for an unknown serid.
class AllRecords : public ModuleMetaInfoProvider {
 public:
  AllRecords() : ModuleMetaInfoProvider(nullptr) {}

  result_t GetMetaInfo(serid_t serid, const StructureDescriptor** out) override {
    if (Succeeded(schedules_->GetMetaInfo(serid, out))) return sOk;
    if (Succeeded(values_->GetMetaInfo(serid, out))) return sOk;
    return ModuleMetaInfoProvider::GetMetaInfo(serid, out);
  }

 private:
  const ObjectPtr<IMetaInfoProvider> schedules_ = MakeObject<ScheduleMetaInfoProvider>(nullptr);
  const ObjectPtr<IMetaInfoProvider> values_ = MakeObject<ValueMetaInfoProvider>(nullptr);
};

// No table has a proxy for it.
struct SilentReceiver : Implements<IScheduleReceiver> {
  result_t OnSchedule(std::uint32_t) override { return sOk; }
};

}  // namespace

ScriptedChannel::ScriptedChannel(std::uint32_t flags) : metainfo(MakeObject<AllRecords>()) {
  IServiceLocator* const locator = services.locator.get();
  // Registered before the serializer and the factories are made, so that it can already be found
  // through the locator they are given.
  services.locator->Set(metainfo);
  serializer = MakeObject<BinarySerializer>(locator);
  factories_ = {MakeObject<FrameworkProxyStubFactory>(locator),
                MakeObject<ModuleProxyStubFactory>(locator),
                MakeObject<LegacyProxyStubFactory>(locator)};
  // Holds plain pointers to members and to this object, so a proxy or stub must not use the
  // context after the channel is gone.
  context = {.locator = locator,
             .allocator = services.allocator.get(),
             .tracer = services.tracer.get(),
             .binary_serializer = serializer.get(),
             .channel = static_cast<IChannel*>(this),
             .marshaller = this,
             .metainfo = metainfo.get(),
             .connection_flags = flags};
}

std::vector<iid_t> ScriptedChannel::Interfaces() const {
  std::vector<iid_t> all;
  for (const auto& factory : factories_) {
    vector_t<iid_t> ids;
    // Raises if a factory can't list its interfaces. An id that two factories list appears twice
    // in the result.
    ThrowIfFailed(QueryInterfaceOrThrow<IPSFactoryProvider>(factory.get())->GetIds(&ids));
    all.insert(all.end(), ids.begin(), ids.end());
  }
  return all;
}

ObjectPtr<IObject> ScriptedChannel::MakeProxy(iid_t id) {
  if (id == IScheduleReceiver::Id) return MakeObject<SilentReceiver>();
  ObjectPtr<IObject> proxy;
  for (const auto& factory : factories_) {
    // The first factory that can make the proxy wins, so the order of factories_ matters. If none
    // can, the result is null.
    if (Succeeded(factory->CreateProxy(id, {&context}, HandleFor(id), proxy.RefVoid()))) break;
  }
  return proxy;
}

ObjectPtr<IStub> ScriptedChannel::MakeStub(iid_t id, IObject* target) {
  ObjectPtr<IStub> stub;
  for (const auto& factory : factories_) {
    // Searched in the same order as for proxies, with null again for an interface that no factory
    // knows.
    if (Succeeded(factory->CreateStub(id, {&context}, target, stub.RefVoid()))) break;
  }
  return stub;
}

result_t ScriptedChannel::Invoke(IStub& stub, std::uint32_t method, byte_range_t request,
                                 Message* answer) {
  return stub.Invoke(method, request.data(), static_cast<std::uint32_t>(request.size()), answer,
                     static_cast<ICallContext*>(this));
}

result_t ScriptedChannel::SendReceive(std::uint64_t, std::uint32_t method, std::uint32_t size,
                                      const void* request, Message* answer) {
  const auto* const first = static_cast<const std::uint8_t*>(request);
  // The bytes are copied, so they can be examined after the sender's buffer is gone. The reply is
  // handed out even when the preset result is a failure.
  requests.push_back({method, Message(first, first + size)});
  *answer = reply;
  return result;
}

result_t ScriptedChannel::MarshalObject(iid_t id, IObject*, std::uint64_t* handle) {
  *handle = HandleFor(id);
  return sOk;
}

result_t ScriptedChannel::CreateProxy(std::uint64_t handle, iid_t id, void** out) {
  // For id 5 only 0x100000005 is accepted. With another handle, out is left untouched.
  if (handle != HandleFor(id)) return eInvalidHandle;
  *out = MakeProxy(id).relinquish();
  // By now relinquish has passed the reference on to the caller, who must release it.
  return *out ? sOk : eNotFound;
}

}  // namespace oxu::remoting
