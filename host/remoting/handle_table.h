// The objects that the two ends of a connection know of each other.
//
// Every sending of a handle is one reference to its stub. The receiver gives them back together,
// when its proxy ends; so a handle that is on its way while that happens stays good.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include <oxu/remoting/connection.h>
#include <oxu/services/registries.h>

namespace oxu::host {

// For any thread. No reference is dropped under its lock. Its operations may raise std::bad_alloc.
class HandleTable {
 public:
  // The context outlives the table.
  HandleTable(const MarshallingContext& context, bool is_client);

  // The first handle of either side is that of its services, which is never given back.
  std::uint64_t PeerServicesHandle() const { return kFirstNumber | (side_ ^ kSideBit); }
  bool IsOwn(std::uint64_t handle) const { return (handle & kSideBit) == side_; }

  // An object that travels by value gets a new handle each time.
  result_t Export(iid_t id, IObject* object, std::uint64_t* handle);
  // Null for a handle that is none of ours, or no more.
  ObjectPtr<remoting::IRopeStub> FindStub(std::uint64_t handle);
  ObjectPtr<IObject> FindObject(std::uint64_t handle, iid_t id);
  void Retain(std::uint64_t handle);
  void Release(std::uint64_t handle, std::uint32_t count);
  // Nothing is exported from now on.
  std::vector<ObjectPtr<remoting::IRopeStub>> Close();
  bool IsClosed();

  result_t Import(std::uint64_t handle, iid_t id, void** out);
  // 0 unless the object is a proxy of this connection for that interface.
  std::uint64_t HandleOfProxy(IObject* object, iid_t id);
  // How many references to give back; none when the proxy has been handed out again.
  std::optional<std::uint64_t> ForgetProxy(std::uint64_t handle);

 private:
  static constexpr std::uint64_t kSideBit = remoting::kHandleOfClient;
  static constexpr std::uint64_t kFirstNumber = 1;

  using Identity = std::pair<IObject*, iid_t>;

  struct Exported {
    Identity identity;  // the stub keeps the object alive, unless that travels by value
    ObjectPtr<remoting::IRopeStub> stub;
    std::uint64_t references;
  };
  struct Imported {
    Identity identity;  // without a reference
    std::uint64_t references = 1;
    // How often it was handed out at a count of 0: so many notices of its end are out of date.
    std::uint64_t revivals = 0;
  };

  result_t FindFactory(iid_t id, ObjectPtr<IProxyStubCreator>& out) const;

  const MarshallingContext& context_;
  const ObjectPtr<IPSFactoryRegistry> factories_;
  const std::uint64_t side_;

  std::mutex mutex_;
  bool is_closed_ = false;
  std::uint64_t next_number_ = kFirstNumber;
  std::map<std::uint64_t, Exported> exported_;
  std::map<std::uint64_t, Imported> imported_;
  std::map<Identity, std::uint64_t> handles_;  // of objects and of proxies
};

}  // namespace oxu::host
