#include "network_services/network_info/network_info_provider.h"

#include "network_services/network_info/category_rule.h"
#include "network_services/network_info/network_category_listener.h"
#include "network_services/network_info/system_error_text.h"
#include "network_services/network_info/vista_net_detector.h"
#include "platform/network/network_capabilities.h"

namespace network_services {

using namespace oxu;
using platform::Network;

namespace {

constexpr std::uint32_t kStartTimeoutMs = 500;
constexpr std::uint32_t kStatusTimeoutMs = 30'000;
constexpr std::uint32_t kRetryMs = 1000;  // after the list could not be read or awaited

}  // namespace

NetworkInfoProvider::NetworkInfoProvider(IServiceLocator* locator,
                                         std::unique_ptr<platform::NetworkList> list)
    : tracer_(GetInterfaceOrThrow<ITracer>(locator)),
      category_events_(GetInterfaceOrThrow<INetworkCategoryEvents>(locator)),
      list_(std::move(list)) {
  Trace(tracer_, kTraceInfo) << "NetworkInfoProvider";
  if (!platform::network_capabilities.network_list) {
    Trace(tracer_, kTraceWarning)
        << "NetworkInfoProvider: Information about network is not provided on current OS version";
    ThrowCheckResultFailed(eNotSupported);
  }
  worker_ = oxu::Thread([this] {
    Guarded(tracer_, nullptr, [this] { WorkerThread(); });
    initialized_.Set();
  });
  const bool started = initialized_.Wait(kStartTimeoutMs);
  Trace(tracer_, kTraceInfo) << (started ? "NetworkInfoProvider: WorkerThread started"
                                         : "NetworkInfoProvider: WorkerThread wait timeouted ");
}

NetworkInfoProvider::~NetworkInfoProvider() {
  quit_.Set();
  worker_.Join();
  Trace(tracer_, kTraceInfo) << "~NetworkInfoProvider";
}

void NetworkInfoProvider::WorkerThread() {
  Trace(tracer_, kTraceInfo) << "NetworkInfoProvider WorkerThread started ";
  VistaNetDetector detector(tracer_);
  std::vector<Network> networks;
  const std::optional<std::uint32_t> first = detector.Initialize(this, *list_, &networks);
  if (!first) {
    Trace(tracer_, kTraceError) << "NetworkInfoProvider Initialize failed";
    return;
  }
  NetworkCategoryListener listener(tracer_, *category_events_, networks);
  status_ = *first;
  ready_ = true;
  initialized_.Set();

  for (bool current = true;;) {
    const platform::Error error =
        list_->WaitForChange(quit_, current ? platform::kForever : kRetryMs);
    if (error == platform::kOperationAborted) break;
    if (error && error != platform::kTimeout && quit_.Wait(kRetryMs)) break;
    current = sOk == Guarded(tracer_, nullptr, [&] {
                if (!ReadNetworks(&networks, "Cannot get network connections: ")) return sFalse;
                if (const auto status = detector.Update(networks)) OnConnectionChanged(*status);
                listener.Update(networks);
                return sOk;
              });
  }
  Trace(tracer_, kTraceInfo) << "NetworkInfoProvider WorkerThread ended";
}

void NetworkInfoProvider::OnConnectionChanged(std::uint32_t status) {
  Trace(tracer_, kTraceInfo) << "NetworkInfoProvider OnConnectionChanged " << status;
  if (status_.exchange(status) == status) return;
  Trace(tracer_, kTraceInfo) << "NetworkInfoProvider: notify subscribers " << status;
  for (const auto& subscriber : subscribers_.GetSnapshot()) {
    Guarded(tracer_, nullptr, [&] { subscriber->OnNetworkStatusChanged({status}); });
  }
}

result_t NetworkInfoProvider::Subscribe(INetworkStatusEvents* subscriber) {
  if (!subscriber) return eInvalidArgument;
  return Guarded(tracer_, nullptr, [&] { subscribers_.Add(subscriber); });
}

result_t NetworkInfoProvider::Unsubscribe(INetworkStatusEvents* subscriber) {
  return Guarded(tracer_, nullptr,
                 [&] { return subscribers_.Remove(subscriber) ? sOk : eNotFound; });
}

result_t NetworkInfoProvider::GetNetworkStatus(NetworkStatus* status) {
  return GetNetworkStatus(status, kStatusTimeoutMs);
}

result_t NetworkInfoProvider::GetNetworkStatus(NetworkStatus* status, std::uint32_t timeout_ms) {
  Trace(tracer_, kTraceInfo) << "NetworkInfoProvider ->GetNetworkStatus with timeout " << timeout_ms
                             << "ms";
  if (!initialized_.Wait(timeout_ms)) {
    Trace(tracer_, kTraceInfo) << "NetworkInfoProvider: wait for init timeout";
    return eNotReady;
  }
  if (const result_t result = CheckState(); Failed(result)) {
    const SourcePosition here = SourcePosition::Here();
    Trace(tracer_, kTraceError) << CheckFailureLocation{here.file,
                                                        static_cast<std::int32_t>(here.line),
                                                        "CheckState()", "OXU_SUCCEEDED(_result)"}
                                << "result = " << ResultCodeWithText{result};
    return result;
  }
  status->status = status_;
  Trace(tracer_, kTraceInfo) << "NetworkInfoProvider: status " << status->status;
  return sOk;
}

result_t NetworkInfoProvider::CheckState() const {
  if (ready_) return sOk;
  Trace(tracer_, kTraceDebug) << "NetworkInfoProvider: CheckState: NotReady";
  return eNotReady;
}

bool NetworkInfoProvider::ReadNetworks(std::vector<Network>* networks, const char* failure) const {
  const platform::Error error = list_->GetNetworks(networks);
  if (error) Trace(tracer_, kTraceError) << failure << SystemErrorText{error};
  return !error;
}

result_t NetworkInfoProvider::GetNetworkCategory(const wstring_t& name, NetworkCategory* category) {
  Trace(tracer_, kTraceDebug) << "-> GetNetworkCategory " << name;
  return Guarded(tracer_, nullptr, [&] {
    std::vector<Network> networks;
    if (!ReadNetworks(&networks, "Cannot create instance of IEnumNetworks: ")) return eUnspecified;
    *category = NetworkCategory::kUnknown;
    const auto network = std::ranges::find(networks, std::u16string_view(name), &Network::name);
    if (network == networks.end()) {
      Trace(tracer_, kTraceError) << "GetNetworkCategory not found (no more networks)";
      return eNotFound;
    }
    const result_t result = GetCategory(tracer_, *network, category);
    if (Failed(result)) {
      Trace(tracer_, kTraceError) << "GetNetworkCategory error " << ResultCodeWithText{result};
    } else {
      Trace(tracer_, kTraceDebug) << "GetNetworkCategory for " << name << " = " << *category;
    }
    return result;
  });
}

result_t NetworkInfoProvider::GetNetworkCategoryByAdapterId(const guid_t& adapter_id,
                                                            NetworkCategory* category) {
  Trace(tracer_, kTraceDebug) << "-> GetNetworkCategoryByAdapterId " << adapter_id;
  return Guarded(tracer_, nullptr, [&] {
    std::vector<Network> networks;
    if (!ReadNetworks(&networks, "Cannot get network connections: ")) return eUnspecified;
    const auto network = std::ranges::find_if(networks, [&](const Network& candidate) {
      return std::ranges::count(candidate.adapters, SwapIdLayout(adapter_id)) != 0;
    });
    if (network == networks.end()) {
      Trace(tracer_, kTraceError) << "GetNetworkCategoryByAdapterId: info was not found";
      return eNotFound;
    }
    const result_t result = GetCategory(tracer_, *network, category);
    if (Failed(result)) {
      Trace(tracer_, kTraceError) << "GetNetworkCategoryByAdapterId " << adapter_id << "error "
                                  << ResultCodeWithText{result};
    } else {
      Trace(tracer_, kTraceInfo) << "GetNetworkCategoryByAdapterId " << adapter_id << ": "
                                 << *category;
    }
    return result;
  });
}

result_t NetworkInfoProvider::SetNetworkCategory(const wstring_t& name, NetworkCategory category) {
  return Guarded(tracer_, nullptr, [&] { list_->SetCategory(name, ToNetworkTrust(category)); });
}

IObject* CreateNetworkInfoProvider(const ConstructionContext& context) {
  return static_cast<INetworkInfoProvider*>(
      Object<NetworkInfoProvider>::New(context.locator, platform::MakeSystemNetworkList())
          .relinquish());
}

}  // namespace network_services
