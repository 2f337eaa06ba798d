#include <oxu/host/remoting/handle_table.h>

#include <algorithm>

#include <oxu/network_services/secure_transport/secure_session.h>
#include <oxu/remoting/by_value.h>
#include <oxu/runtime/get_interface.h>

namespace oxu::host {

HandleTable::HandleTable(const MarshallingContext& context, bool is_client)
    : context_(context),
      factories_(GetInterfaceOrThrow<IPSFactoryRegistry>(context.locator)),
      side_(is_client ? kSideBit : 0) {}

result_t HandleTable::FindFactory(iid_t id, ObjectPtr<IProxyStubCreator>& out) const {
  ObjectPtr<IPSFactory> factory;
  const result_t result = factories_->GetFactory(id, factory.Ref());
  return Failed(result) ? result : QueryInterface(factory.get(), out);
}

result_t HandleTable::Export(iid_t id, IObject* object, std::uint64_t* handle) {
  // Made first, though perhaps in vain, so that nothing of others runs under the lock.
  ObjectPtr<IProxyStubCreator> factory;
  ObjectPtr<remoting::IStub> made;
  ObjectPtr<remoting::IRopeStub> stub;
  result_t result = FindFactory(id, factory);
  if (Succeeded(result)) result = factory->CreateStub(id, {&context_}, object, made.RefVoid());
  if (Succeeded(result)) result = QueryInterface(made.get(), stub);
  if (Failed(result)) return result;

  const Identity identity(object, id);
  const bool by_value = id == remoting::IMarshalByValue::Id;
  const std::lock_guard lock(mutex_);
  if (is_closed_) return remoting::eSessionClosed;
  if (const auto known = handles_.find(identity); known != handles_.end()) {
    *handle = known->second;
    ++exported_.at(*handle).references;
    return sOk;
  }
  *handle = next_number_++ | side_ | (by_value ? remoting::kHandleOfWholeObject : 0);
  exported_.emplace(*handle, Exported{by_value ? Identity() : identity, stub, 1});
  if (!by_value) handles_.emplace(identity, *handle);
  return sOk;
}

ObjectPtr<remoting::IRopeStub> HandleTable::FindStub(std::uint64_t handle) {
  const std::lock_guard lock(mutex_);
  const auto found = exported_.find(handle);
  return found != exported_.end() ? found->second.stub : nullptr;
}

ObjectPtr<IObject> HandleTable::FindObject(std::uint64_t handle, iid_t id) {
  const std::lock_guard lock(mutex_);
  const auto found = exported_.find(handle);
  // It will be called as that interface, whatever the peer was given it as.
  if (found == exported_.end() || found->second.identity.second != id) return nullptr;
  return ObjectPtr(found->second.identity.first);
}

void HandleTable::Retain(std::uint64_t handle) {
  const std::lock_guard lock(mutex_);
  if (const auto found = exported_.find(handle); found != exported_.end()) {
    ++found->second.references;
  }
}

void HandleTable::Release(std::uint64_t handle, std::uint32_t count) {
  ObjectPtr<remoting::IRopeStub> ended;
  const std::lock_guard lock(mutex_);
  const auto found = exported_.find(handle);
  if (found == exported_.end() || handle == (kFirstNumber | side_)) return;
  Exported& entry = found->second;
  entry.references -= std::min<std::uint64_t>(count, entry.references);
  if (entry.references != 0) return;
  ended.swap(entry.stub);
  handles_.erase(entry.identity);
  exported_.erase(found);
}

std::vector<ObjectPtr<remoting::IRopeStub>> HandleTable::Close() {
  std::vector<ObjectPtr<remoting::IRopeStub>> stubs;
  const std::lock_guard lock(mutex_);
  is_closed_ = true;
  stubs.reserve(exported_.size());
  for (auto& [handle, entry] : exported_) {
    stubs.push_back(std::move(entry.stub));
    handles_.erase(entry.identity);
  }
  exported_.clear();
  return stubs;
}

bool HandleTable::IsClosed() {
  const std::lock_guard lock(mutex_);
  return is_closed_;
}

result_t HandleTable::Import(std::uint64_t handle, iid_t id, void** out) {
  ObjectPtr<IProxyStubCreator> factory;
  result_t result = FindFactory(id, factory);
  if (Failed(result)) return result;

  const std::lock_guard lock(mutex_);
  if (const auto found = imported_.find(handle); found != imported_.end()) {
    auto& [identity, references, revivals] = found->second;
    if (identity.second != id) return eNotMatched;
    ++references;
    if (identity.first->AddRef() == 1) ++revivals;
    *out = identity.first;
    return sOk;
  }
  // The entries first: a proxy can't be released here.
  auto entry = std::map<std::uint64_t, Imported>{{handle, {}}}.extract(handle);
  auto reverse = std::map<Identity, std::uint64_t>{{{}, handle}}.extract(Identity());
  result = factory->CreateProxy(id, {&context_}, handle, out);
  if (Failed(result)) return result;
  reverse.key() = entry.mapped().identity = {static_cast<IObject*>(*out), id};
  imported_.insert(std::move(entry));
  handles_.insert(std::move(reverse));
  return sOk;
}

std::uint64_t HandleTable::HandleOfProxy(IObject* object, iid_t id) {
  const std::lock_guard lock(mutex_);
  const auto found = handles_.find({object, id});
  return found != handles_.end() && !IsOwn(found->second) ? found->second : 0;
}

std::optional<std::uint64_t> HandleTable::ForgetProxy(std::uint64_t handle) {
  const std::lock_guard lock(mutex_);
  const auto found = imported_.find(handle);
  if (found == imported_.end()) return 0;
  Imported& entry = found->second;
  if (entry.revivals != 0) {
    --entry.revivals;
    return std::nullopt;
  }
  const std::uint64_t references = entry.references;
  handles_.erase(entry.identity);
  imported_.erase(found);
  return references;
}

}  // namespace oxu::host
