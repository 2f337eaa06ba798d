/*
 * Passes the calls of the wireless interfaces on to a service object from the locator, and gets
 * that object anew when a call fails with a remoting error. The public methods go through Forward,
 * which takes the matching pointer from targets_, makes the call and lets RecreateIfLost decide on
 * another attempt. The mutex guards targets_ only while it is copied or swapped, so calls from
 * several threads can run at once. Where the platform has no wireless part in the work service,
 * the main host's object is used and nothing is repeated.
 */
#include "network_services/wlan/wlan_info_provider_proxy.h"

#include <mutex>
#include <tuple>

#include <oxu/network_services/network_info/wlan.h>
#include <oxu/runtime/host_services.h>

#include "oxu/runtime/object/object.h"
#include "platform/network/network_capabilities.h"
#include "platform/threads/thread.h"

namespace network_services {

using namespace oxu;

namespace {

// A call that keeps failing sleeps 99 times, about 4.95 s in all, besides the time its 100
// attempts take.
constexpr int kAttempts = 100;
constexpr std::uint32_t kPauseMs = 50;

// The cast comes before the shift because a negative result would drag its sign along: 0x80020005
// has to give 0x8002, not 0xFFFF8002.
bool IsRemotingError(result_t result) { return static_cast<std::uint32_t>(result) >> 16 == 0x8002; }

// Empty when there is none.
string_t ReadFeatureFlag(IServiceLocator* locator, TracerRef tracer, string_view_t name) {
  ObjectPtr<IFeatureFlags> flags;
  if (Failed(GetInterface(locator, flags))) {
    Trace(tracer, kTraceDebug) << "wlan\tIFeatureFlags was not found";
    return {};
  }
  Trace(tracer, kTraceDebug) << "wlan\tIFeatureFlags found";
  if (Failed(flags->IsEnabled(name.data(), name.size()))) {
    Trace(tracer, kTraceInfo) << "wlan\tFeature " << name << " is disabled";
    return {};
  }
  string_t value;
  if (Failed(flags->GetValue(name.data(), name.size(), &value))) {
    Trace(tracer, kTraceInfo) << "wlan\tCant get feature value for " << name;
    return {};
  }
  Trace(tracer, kTraceInfo) << "wlan\tFeature " << name << ": value " << value;
  return value;
}

class WlanInfoProviderProxy : public Implements<IWlanInfoProvider, IWlanAccessPointsProvider,
                                                IWlanAdaptersInfo, IWlanInfoWorkService> {
 public:
  explicit WlanInfoProviderProxy(IServiceLocator* locator)
      : tracer_(GetInterfaceOrThrow<ITracer>(locator)), locator_(locator) {
    Trace(tracer_, kTraceDebug) << "WlanInfoProviderProxy " << this;
    Trace(tracer_, kTraceInfo) << "WlanInfoProviderProxy: using "
                               << (use_main_host_ ? "main" : "remote") << " host";
    // Done in the body, when locator_ and use_main_host_ have their values. If the service can't
    // be had, the exception ends the construction.
    targets_ = FindTargets();
  }
  ~WlanInfoProviderProxy() { Trace(tracer_, kTraceDebug) << "~WlanInfoProviderProxy " << this; }

  result_t GetAvailableNetworks(std::uint32_t status_mask, vector_t<WlanNetwork>* out) override {
    return Forward(&IWlanInfoProvider::GetAvailableNetworks, status_mask, out);
  }
  result_t GetAvailableAccessPoints(vector_t<WlanNetwork>* out) override {
    return Forward(&IWlanAccessPointsProvider::GetAvailableAccessPoints, out);
  }
  result_t GetWlanAdapters(vector_t<WlanAdapter>* out) override {
    return Forward(&IWlanAdaptersInfo::GetWlanAdapters, out);
  }
  result_t GetAccessPointsAvailableForAdapter(const guid_t& adapter_id,
                                              vector_t<WlanAccessPoint>* out) override {
    return Forward(&IWlanAdaptersInfo::GetAccessPointsAvailableForAdapter, adapter_id, out);
  }
  result_t GetAccessPointsAvailableForAdapterWithIes(
      const guid_t& adapter_id, vector_t<WlanAccessPointWithIes>* out) override {
    return Forward(&IWlanAdaptersInfo::GetAccessPointsAvailableForAdapterWithIes, adapter_id, out);
  }
  result_t Reserved() override { return Forward(&IWlanInfoWorkService::Reserved); }

 private:
  using Targets = std::tuple<ObjectPtr<IWlanInfoWorkService>, ObjectPtr<IWlanInfoProvider>,
                             ObjectPtr<IWlanAccessPointsProvider>, ObjectPtr<IWlanAdaptersInfo>>;

  // The four pointers come from one service object. If an interface is missing this throws before
  // anything is stored, so targets_ keeps its former contents.
  Targets FindTargets() const {
    const auto service = GetInterfaceOrThrow<IWlanInfoWorkService>(
        locator_.get(), use_main_host_ ? CLSID_WlanInfoProvider : CLSID_WlanInfoWorkService);
    return {service, QueryInterfaceOrThrow<IWlanInfoProvider>(service.get()),
            QueryInterfaceOrThrow<IWlanAccessPointsProvider>(service.get()),
            QueryInterfaceOrThrow<IWlanAdaptersInfo>(service.get())};
  }

  template <class Target>
  ObjectPtr<Target> GetTarget() {
    // The copy made under the lock keeps the object alive for the length of the call, even if
    // another thread swaps targets_ meanwhile.
    const std::lock_guard lock(mutex_);
    return std::get<ObjectPtr<Target>>(targets_);
  }

  // Target is deduced from the method pointer alone and selects the tuple's element;
  // type_identity_t keeps the arguments out of the deduction. They are passed on without being
  // moved, since a later attempt needs them again.
  template <class Target, class... Parameters>
  result_t Forward(result_t (Target::*operation)(Parameters...),
                   std::type_identity_t<Parameters>... arguments) {
    return Guarded(tracer_, "wlan proxy", [&] {
      for (int attempt = 1;; ++attempt) {
        const result_t result = (GetTarget<Target>().get()->*operation)(arguments...);
        // RecreateIfLost comes first, so even the hundredth failure renews the targets for later
        // calls before its result is returned.
        if (!RecreateIfLost(result) || attempt == kAttempts) return result;
        platform::SleepFor(kPauseMs);
      }
    });
  }

  bool RecreateIfLost(result_t result) {
    // The flag is read only after a remoting error from the work service. An unreadable flag comes
    // back empty, which differs from "True" and so leaves the repeating on.
    if (!IsRemotingError(result) || use_main_host_ ||
        ReadFeatureFlag(locator_.get(), tracer_, "WlanInfo.IsAiVktHostLostFixDisabled") == "True") {
      return false;
    }
    Trace(tracer_, kTraceError) << "WlanInfoProvider got remoting error "
                                << ResultCodeWithText{result} << " trying to recreate work service";
    // The lookup also stays outside the lock, so other callers aren't held up by it. If it throws,
    // the exception leaves Forward's loop and ends the attempts.
    Targets targets = FindTargets();  // the old ones are released outside the lock
    const std::lock_guard lock(mutex_);
    targets_.swap(targets);
    return true;
  }

  const ObjectPtr<ITracer> tracer_;
  const ObjectPtr<IServiceLocator> locator_;
  const bool use_main_host_ = !platform::network_capabilities.wlan_in_work_service;
  std::mutex mutex_;
  Targets targets_;
};

}  // namespace

IObject* CreateWlanInfoProviderProxy(const ConstructionContext& context) {
  // The cast settles which interface supplies the IObject, and the caller takes over the
  // reference.
  return static_cast<IWlanInfoProvider*>(
      Object<WlanInfoProviderProxy>::New(context.locator).relinquish());
}

}  // namespace network_services
