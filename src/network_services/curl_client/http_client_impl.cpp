/*
 * Starts HTTP requests on libcurl and keeps the settings they run with. The settings are an
 * unchanging snapshot behind a shared pointer: a setter copies it, alters the copy and swaps that
 * in under the mutex, and a request uses the snapshot it took at its start. Changes to the TLS
 * options pass through a second layer, which rebuilds the TLS settings and puts the trusted roots
 * back in. The send methods check their arguments, gather them into a description, make a
 * controller from it and start that. The blocking one then waits on the controller, while the
 * others can hand an operation to the caller.
 */
#include "network_services/curl_client/http_client_impl.h"

#include <oxu/network_services/http/http_client_factory.h>

#include "network_services/curl_client/http_async_operation_controller.h"
#include "network_services/http/argument_conversions.h"
#include "network_services/http/configuration.h"
#include "network_services/http/printers.h"
#include "network_services/tls/features.h"
#include "network_services/tls/settings/policy_digest.h"

namespace network_services::http_client {

using oxu::eInvalidArgument;
using oxu::eInvalidState;
using oxu::Failed;
using oxu::Guarded;
using oxu::IIO;
using oxu::kTraceDebug;
using oxu::kTraceInfo;
using oxu::kTraceNotable;
using oxu::ObjectPtr;
using oxu::range_t;
using oxu::result_t;
using oxu::sOk;
using oxu::Trace;

namespace revocation = certificate_revocation_checker;

namespace {

// All of them but the CA certificates.
TlsOptions OptionsOf(const TlsSettings& settings, bool allows_tls10) {
  // The values are read back from finished settings, so a setter that changes one option carries
  // the others over. UpdateTls adds the parsed roots from ca_ afterwards. The TLS 1.0 choice comes
  // from the caller, not from the settings.
  return {.config = settings.config,
          .strategy = settings.strategy,
          .skip_host_name_check = settings.skip_host_name_check,
          .allows_tls10 = allows_tls10,
          .purpose_oid = settings.purpose_oid,
          .client_certificate = settings.client_certificate};
}

// Gives 0 when neither handler is set, and otherwise a new id on each call, even if the same
// handler is set again. Clearing one slot while the other is still filled gives a new id, not 0.
std::uint64_t HandlerId(const ClientSettings& settings) {
  // The conditional binds more loosely than the "or", so the test covers both handlers.
  return settings.certificate_handler || settings.older_certificate_handler ? NewPolicyId() : 0;
}

// The operation is made first, so that a failure means that nothing was started.
template <class Operation>
void Start(HttpAsyncOperationController& controller, Operation** out,
           ObjectPtr<Operation> (*make)(IAsyncOperationWithProgress*)) {
  // A caller that passes no out gets no operation, and the request runs on the controller alone.
  // If make throws, out has not been written yet.
  ObjectPtr<Operation> operation = out ? make(&controller) : nullptr;
  if (out) *out = operation.get();  // the callback may look for it before this returns
  try {
    controller.StartRequest();
  } catch (...) {
    // The pointer stored above has no reference of its own yet, and the local one is dropped as
    // the exception leaves, so the caller must not be left holding it.
    if (out) *out = nullptr;
    throw;
  }
  // From here the reference belongs to the caller, through the pointer already in *out. Without
  // this step the local would release it on return. When out is null there is nothing to give up.
  static_cast<void>(operation.relinquish());
}

}  // namespace

// The base is initialised first, which the flag lookup among the initialisers relies on for
// tracer(). The body completes its own copy of the settings before publishing them as const. No
// roots have been given yet, so ca_ starts empty.
HttpClientImpl::HttpClientImpl(oxu::IServiceLocator* locator, oxu::IObject* factory,
                               Facades facades, ClientSettings settings,
                               dns_client::IHostResolver2* dns_resolver)
    : ObjectBase(locator),
      factory_(factory),
      facades_(std::move(facades)),
      allows_tls10_(IsFeatureTrue(locator, tracer(), kAllowTls10Flag)) {
  Trace(tracer(), kTraceInfo) << kTag << "HttpClientImpl " << this << " factory " << factory;
  settings.resolvers.SetDnsResolver(dns_resolver, IsFeatureTrue(locator, tracer(), kAsyncDnsFlag));
  // Replaces whatever TLS settings came in with the argument. It must not stay null, because
  // UpdateTls reads the present options through this pointer.
  settings.tls = std::make_shared<TlsSettings>(tracer(), TlsOptions{.allows_tls10 = allows_tls10_});
  settings_ = std::make_shared<ClientSettings>(std::move(settings));
}

HttpClientImpl::~HttpClientImpl() {
  Trace(tracer(), kTraceInfo) << kTag << "~HttpClientImpl " << this;
}

// The lock covers just the copy of the pointer. The result can be read without it, since a
// published snapshot is not altered. Take one snapshot for one task: two calls may return
// different ones.
HttpClientImpl::Settings HttpClientImpl::GetSettings() const {
  const std::lock_guard lock(mutex_);
  return settings_;
}

// Changes a copy, so that running requests keep theirs and a failure changes nothing.
template <class Change>
result_t HttpClientImpl::Update(Change change) {
  // The change runs with mutex_ held, and std::mutex is not recursive, so it must not call
  // GetSettings, Update or UpdateTls.
  return Guarded(tracer(), kTag, [&] {
    // Locals are destroyed in reverse order, so standing before the lock makes this one outlive
    // it. With the two lines swapped, a handler whose last reference ends here would be destroyed
    // under mutex_, and a call from its destructor back into this client would deadlock.
    Settings former;  // what it holds of the caller's is released without the lock
    const std::lock_guard lock(mutex_);
    // The copy is taken inside the lock, so two setters on different threads cannot start from the
    // same snapshot and lose one of the changes.
    auto changed = std::make_shared<ClientSettings>(*settings_);
    change(*changed);
    former = std::exchange(settings_, std::move(changed));
  });
}

// Builds new TLS settings from the present options as edited by the change. The change also gets
// the other settings, so that a setter touching both publishes them in one swap.
template <class Change>
result_t HttpClientImpl::UpdateTls(Change change) {
  return Update([&](ClientSettings& settings) {
    TlsOptions options = OptionsOf(*settings.tls, allows_tls10_);
    // This has to come before ca_ is read below: SetCaCertificateInfo replaces ca_ inside its
    // change, and the new roots must reach the settings built here.
    change(options, settings);
    const auto tls = std::make_shared<TlsSettings>(tracer(), options);
    // Copies the pointers, not the certificates, so successive TLS settings share the parsed
    // roots.
    tls->ca_certificates = ca_.certificates;
    // The digest was made from options without roots. Unless the part for the roots is appended,
    // two policies that differ just in their roots would have the same digest.
    tls->digest += ca_.digest;
    settings.tls = tls;
  });
}

// The state is checked before the argument, so without a holder even a null proxy gives
// eInvalidState. Null is refused and does not clear the proxy.
result_t HttpClientImpl::SetProxySettings(const HttpProxySettings* proxy) {
  if (!GetSettings()->holder) return eInvalidState;
  if (!proxy) return eInvalidArgument;
  Trace(tracer(), kTraceDebug) << kTag << "-> SetProxySettings";
  return Update([&](ClientSettings& settings) { settings.proxy = *proxy; });
}

// One snapshot serves the check, the value and the result code, so a setter running meanwhile
// cannot mix old and new.
result_t HttpClientImpl::GetProxySettings(HttpProxySettings* proxy) {
  const Settings settings = GetSettings();
  if (!settings->holder) return eInvalidState;
  if (!proxy) return eInvalidArgument;
  return Guarded(tracer(), kTag, [&] {
    *proxy = settings->GetProxy();
    // The output is filled in both cases. sFalse tells the caller that the proxy field is unset,
    // so the value does not come from there.
    return settings->proxy ? sOk : oxu::sFalse;
  });
}

// A null handler clears the one set before.
result_t HttpClientImpl::SetErrorHandler(IHttpErrorHandler* handler) {
  if (!GetSettings()->holder) return eInvalidState;
  return Update([&](ClientSettings& settings) { settings.error_handler = ObjectPtr(handler); });
}

result_t HttpClientImpl::SetKeepAlive(bool enable, std::uint32_t idle_ms) {
  Trace(tracer(), kTraceInfo) << kTag << "-> SetKeepAlive " << enable << " : " << idle_ms;
  // drops_idle_connections is turned on whether keep-alive is being enabled or disabled. No setter
  // here turns it off again, so it stays on in later snapshots.
  return Update([&](ClientSettings& settings) {
    settings.keep_alive = enable;
    settings.keep_alive_ms = idle_ms;
    settings.drops_idle_connections = true;
  });
}

// Null is refused, but an empty vector is passed on as an empty range.
result_t HttpClientImpl::SetEncryptionInfo(const oxu::vector_t<CypherSuite>* suites) {
  if (!suites) return eInvalidArgument;
  return SetEncryptionInfo(range_t<const CypherSuite*>(*suites));
}

result_t HttpClientImpl::SetEncryptionInfo(range_t<const CypherSuite*> suites) {
  Trace(tracer(), kTraceDebug) << kTag << "-> SetEncryptionInfo " << suites.size();
  const result_t result = UpdateTls([&](TlsOptions& options, ClientSettings&) {
    // The suites are copied, so the caller's range need last no longer than this call.
    options.config.cypherSuites = {suites.begin(), suites.end()};
  });
  if (Failed(result)) return result;
  // Read back because the lists below are worked out by TlsSettings and not given by the caller.
  // If another thread changed the policy in between, its later lists are logged.
  const auto tls = GetSettings()->tls;
  Trace(tracer(), kTraceNotable) << kTag << "Cipher list is set: " << tls->cipher_list;
  Trace(tracer(), kTraceNotable) << kTag << "Supported curves: "
                                 << (tls->curves_list.empty() ? "any curves are supported"
                                                              : "supported curves: ")
                                 << tls->curves_list;
  return sOk;
}

result_t HttpClientImpl::SetSupportedServerCertificateSignatures(
    range_t<const CertificateSignatureAlgorithm*> algorithms) {
  Trace(tracer(), kTraceDebug) << kTag << "-> SetSupportedServerCertificateSignatures "
                               << algorithms.size();
  for (const CertificateSignatureAlgorithm& algorithm : algorithms) {
    Trace(tracer(), kTraceInfo) << kTag << "Set CertificateSignatureAlgorithm "
                                << SignatureAlgorithmText{algorithm};
  }
  // The new list replaces the former one as a whole.
  return UpdateTls([&](TlsOptions& options, ClientSettings&) {
    options.config.serverCertificateSignatureAlgorithms = {algorithms.begin(), algorithms.end()};
  });
}

result_t HttpClientImpl::SetSupportedServerCertificateMinimumPublicKeySize(std::uint8_t key_type,
                                                                           std::uint32_t bytes) {
  Trace(tracer(), kTraceDebug) << kTag << "-> SetSupportedServerCertificateMinimumPublicKeySize "
                               << key_type << " " << bytes << " bytes";
  // Each key type has its own minimum: 256 for RSA and then 32 for ECDSA leaves both in force.
  // Another key type changes neither, and is not reported as an error.
  return UpdateTls([&](TlsOptions& options, ClientSettings&) {
    if (key_type == kPublicKeyRsa) options.config.certificateRsaPublicKeySize = bytes;
    if (key_type == kPublicKeyEcdsa) options.config.certificateECDSAPublicKeySize = bytes;
  });
}

result_t HttpClientImpl::SetOidForLeafCertificate(oxu::byte_range_t oid) {
  Trace(tracer(), kTraceDebug) << kTag << "-> SetOidForLeafCertificate " << oid.size();
  return UpdateTls([&](TlsOptions& options, ClientSettings&) { options.purpose_oid = oid; });
}

void HttpClientImpl::DisableCertificateSubjectCheck() {
  Trace(tracer(), kTraceDebug) << kTag << "-> DisableCertificateSubjectCheck";
  // No method here sets this back to false, and OptionsOf carries it into each later rebuild. As
  // nothing is returned, the caller does not learn of a failed update, after which the former
  // settings stay.
  UpdateTls([](TlsOptions& options, ClientSettings&) { options.skip_host_name_check = true; });
}

void HttpClientImpl::SetCertificateRevocationPolicy(std::uint32_t policy) {
  Trace(tracer(), kTraceDebug) << kTag << "-> SetCertificateRevocationPolicy " << policy;
  // The policy lies outside the TLS settings, so nothing has to be rebuilt for it.
  Update([&](ClientSettings& settings) { settings.revocation_policy = policy; });
}

// This handler has a slot of its own beside the one that SetRequestObjects fills, and setting one
// leaves the other in place. Null clears it, which the trace calls "reset".
result_t HttpClientImpl::SetCertificateHandler(IHttpCertificateHandler* handler) {
  Trace(tracer(), kTraceNotable) << kTag << "Certificate handler is " << (handler ? "" : "re")
                                 << "set";
  return Update([&](ClientSettings& settings) {
    settings.older_certificate_handler = ObjectPtr(handler);
    // Must follow the assignment, since the id depends on which slots are filled now.
    settings.handler_id = HandlerId(settings);
  });
}

// Marks each certificate as DER and leaves the work to the other overload. The outer guard is
// there for a failure while the vector is being filled.
result_t HttpClientImpl::SetCaCertificateInfo(range_t<const oxu::byte_range_t*> der_certificates) {
  return Guarded(tracer(), kTag, [&] {
    std::vector<CertificateBlob> blobs;
    for (const oxu::byte_range_t der : der_certificates) blobs.push_back({der, kCertificateDer});
    return SetCaCertificateInfo(range_t<const CertificateBlob*>(blobs));
  });
}

// The certificates replace the former roots and are not added to them. Checking and parsing work
// on locals first, so a failure there leaves ca_ and the settings untouched.
result_t HttpClientImpl::SetCaCertificateInfo(range_t<const CertificateBlob*> certificates) {
  Trace(tracer(), kTraceNotable) << kTag << "-> SetCaCertificateInfo " << certificates.size();
  return Guarded(tracer(), kTag, [&] {
    std::vector<CertificateBlob> blobs;
    for (const CertificateBlob& blob : certificates) {
      // The number is the count stored so far, so the first certificate is # 0. It is written
      // before the type check: if the second of three has an unknown type, the last one traced is
      // # 1 and the whole call fails, the first certificate included.
      Trace(tracer(), kTraceNotable)
          << kTag << "Converting # " << blobs.size() << " certificate of size " << blob.data.size()
          << " and type " << blob.type;
      if (blob.type != kCertificateDer && blob.type != kCertificatePem) {
        oxu::ThrowCheckResultFailedWithMessage(eInvalidArgument,
                                               "unknown cert type " + std::to_string(blob.type));
      }
      blobs.push_back(blob);
    }
    // These join any list the caller gives, even an empty one. The local keeps their bytes alive
    // until the blobs have been parsed below.
    const auto test_roots = GetTestRootCertificates(GetServiceLocator(), tracer());
    for (const auto& root : test_roots) blobs.push_back({root, kCertificateDer});

    // Settings made from the certificates alone serve to parse them and to get their digest. This
    // happens before mutex_ is taken, so requests that are starting need not wait for the parsing.
    TlsSettings parsed(tracer(), {.ca_certificates = blobs});
    Trace(tracer(), kTraceNotable)
        << kTag << parsed.ca_certificates.size() << " CA certificate(s) are set";
    return UpdateTls([&](TlsOptions&, ClientSettings&) {
      // Runs inside UpdateTls, under the lock that guards ca_, and the TLS settings are then
      // rebuilt with these roots.
      ca_ = {std::move(parsed.ca_certificates), std::move(parsed.digest)};
    });
  });
}

// The certificate is carried through later TLS changes by OptionsOf. StartDownload builds its TLS
// options afresh and does not pass it on.
void HttpClientImpl::SetClientAuth(const ClientCertificateAuth& certificate) {
  Trace(tracer(), kTraceNotable) << kTag << "-> SetClientAuth ";
  UpdateTls(
      [&](TlsOptions& options, ClientSettings&) { options.client_certificate = certificate; });
}

// This belongs to the client as a whole. The newer send methods also put an encoding of their own
// into the request's description.
result_t HttpClientImpl::SetAcceptEncoding(const oxu::string_t& encodings) {
  Trace(tracer(), kTraceNotable) << kTag << "AcceptEncoding header has been set: " << encodings;
  return Update([&](ClientSettings& settings) { settings.accept_encoding = ToView(encodings); });
}

result_t HttpClientImpl::SetRedirectProtocols(std::uint32_t protocols) {
  Trace(tracer(), kTraceNotable) << kTag
                                 << "Allowed redirect protocols have been set: " << protocols;
  return Update([&](ClientSettings& settings) { settings.redirect_protocols = protocols; });
}

result_t HttpClientImpl::SetSupportedTlsVersion(std::uint8_t lowest) {
  Trace(tracer(), kTraceDebug) << kTag << "-> SetSupportedTlsVersion " << lowest;
  // The TLS 1.0 choice is passed beside this value from allows_tls10_, so a low version here does
  // not alter that choice.
  return UpdateTls(
      [&](TlsOptions& options, ClientSettings&) { options.config.supportedTlsVersion = lowest; });
}

void HttpClientImpl::SetRequestObjects(IHttpConnectionObserver* observer,
                                       ICustomDnsResolver* resolver, ICertificateHandler* handler,
                                       bool check_revocation, std::uint32_t http_version,
                                       std::uint32_t proxy_auth_flags,
                                       bool bound_connection_cache) {
  // One swap publishes all of these, so a request sees either the whole set or none of it. A null
  // resolver or handler clears the former one.
  UpdateTls([&](TlsOptions& options, ClientSettings& settings) {
    settings.observer = ConnectionObserver(observer);
    settings.resolvers.custom = ObjectPtr(resolver);
    settings.certificate_handler = ObjectPtr(handler);
    // Computed after the new handler is in place. The slot of SetCertificateHandler counts too, so
    // the id can be nonzero although handler is null.
    settings.handler_id = HandlerId(settings);
    options.config.checkCertificateRevocation = check_revocation;
    settings.http_version = http_version;
    settings.proxy_auth_flags = proxy_auth_flags;
    // Cleared first, so that false also turns off a bit left by an earlier call. The other flags
    // keep their values.
    settings.flags &= ~kHttpClientBoundConnectionCache;
    if (bound_connection_cache) settings.flags |= kHttpClientBoundConnectionCache;
  });
}

// Just logs the call: the TLS settings stay as they are, with or without CA certificates.
void HttpClientImpl::DisableServerCertificateCheckOnEmptyCaCertificates() {
  Trace(tracer(), kTraceDebug) << kTag << "-> DisableServerCertificateCheckOnEmptyCaCertificates";
}

// The two Zev strategies get a checker, whose last argument tells them apart. Any other value ends
// up as kUseCaCertificates and removes a checker set earlier.
result_t HttpClientImpl::SetServerAuthenticationStrategy(std::uint32_t strategy) {
  return Guarded(tracer(), kTag, [&] {
    std::shared_ptr<const ZevCertificatesChecker> checker;
    if (strategy == kUseZevTrust || strategy == kUseZevTrustSecondMode) {
      Trace(tracer(), kTraceInfo) << kTag << "m_serverAuthenticationStrategy is UseZevTrust";
      checker = std::make_shared<ZevCertificatesChecker>(GetServiceLocator(), tracer(),
                                                         "httpcli\tzev", strategy == kUseZevTrust);
    }
    // Strategy and checker change in one swap, so no snapshot pairs a newly set Zev strategy with
    // a missing checker. A failed update is thrown to the enclosing guard and so skips the result
    // below.
    oxu::ThrowIfFailed(UpdateTls([&](TlsOptions& options, ClientSettings& settings) {
      // Never kDontUseCaCertificates, which without CA certificates would accept every server.
      options.strategy = checker ? strategy : kUseCaCertificates;
      settings.trust_checker = checker;
    }));
    // A checker without a verifier gives eNotSupported, but the strategy is already in force by
    // then, and requests started later use it.
    return !checker || checker->HasVerifier() ? sOk : oxu::eNotSupported;
  });
}

// The context holds a reference to this client. That keeps factory_ alive too, so the raw factory
// pointer stays valid as long as the context does.
HttpClientImpl::Controller HttpClientImpl::MakeController(Settings settings,
                                                          RequestDescription description) {
  return oxu::Object<HttpAsyncOperationController>::New(
      tracer(),
      ClientContext{ObjectPtr<IHttpClient>(this), *GetServiceLocator(), facades_, caches_,
                    factory_.get(), std::move(settings)},
      std::move(description));
}

// Reports a refused URL scheme by throwing, so it has to be called inside Guarded, as both callers
// do.
HttpClientImpl::Controller HttpClientImpl::MakeController(const oxu::wstring_t& url,
                                                          const HttpRequestParams& params,
                                                          RequestType type, IIO* request_body,
                                                          IIO* response_body,
                                                          IHttpClientRequestCallback* callback) {
  if (!CheckUrlScheme(tracer(), oxu::wstring_view_t(url))) {
    oxu::ThrowCheckResultFailed(eInvalidArgument);
  }
  // The snapshot is fixed here, so setters called later do not reach this request.
  return MakeController(GetSettings(), {.url = std::string(oxu::text::ToUtf8(url)),
                                        .type = ToRequestType(type),
                                        .params = CopyParams(params),
                                        .credentials = ToCredentials(params.AuthorizationSettings),
                                        .input = ObjectPtr(request_body),
                                        .output = ObjectPtr(response_body),
                                        .callback = WrapCallback(tracer(), callback)});
}

// Runs the same controller as the asynchronous path, without a callback, and blocks until it has
// ended.
result_t HttpClientImpl::SendRequest(const oxu::wstring_t& url, const HttpRequestParams& params,
                                     RequestType type, IIO* request_body, IIO* response_body,
                                     HttpResponseParams* response) {
  return Guarded(tracer(), kTag, [&] {
    const Controller controller =
        MakeController(url, params, type, request_body, response_body, nullptr);
    controller->StartRequest();
    // Widened before adding, so the sum cannot wrap. 5000 and 30000 give a limit of 35000, while
    // 0xFFFFFFFF and 1 give 0x100000000, which the next test treats as no limit. A 32-bit sum
    // would have become 0. Two zeros also mean no limit.
    const std::uint64_t limit = std::uint64_t{params.ConnectionTimeOut} + params.RequestTimeOut;
    const bool timed_out = limit != 0 && limit <= 0xFFFFFFFF &&
                           Failed(controller->TimedWait(static_cast<std::uint32_t>(limit)));
    if (timed_out) {
      RequestLine(tracer(), kTraceNotable, controller.get()) << " timed out";
      // Cancelling does not replace the wait below, which has no limit, so the call may last
      // longer than the two timeouts together.
      controller->Cancel();
    }
    controller->Wait();  // after which the IO objects are the caller's alone
    // Returned even if the request managed to finish after the timed wait gave up. The caller's
    // response is left unwritten then.
    if (timed_out) return oxu::eTimeout;
    // Filled whatever the result is, so the caller can also look at the response of a request that
    // failed.
    if (response) *response = controller->TakeResponse();
    return controller->result();
  });
}

result_t HttpClientImpl::SendRequestAsync(const oxu::wstring_t& url,
                                          const HttpRequestParams& params, RequestType type,
                                          IIO* request_body, IIO* response_body,
                                          IHttpClientRequestCallback* callback,
                                          IAsyncOperationController** operation) {
  const ObjectPtr<IHttpClient> self(this);  // the callback may release it before this returns
  return Guarded(tracer(), kTag, [&] {
    // The reference from MakeController ends with this statement, so this method keeps no hold on
    // the started request.
    Start(*MakeController(url, params, type, request_body, response_body, callback), operation,
          MakeOperationController);
  });
}

// The common path of the newer overloads, which differ in the callback type and in which optional
// parts they supply.
template <class Callback>
result_t HttpClientImpl::Send(const Call& call, const HttpRequestParamsBase& params,
                              const oxu::optional_t<oxu::ip_t>& address, Callback* callback,
                              std::uint32_t options) {
  const ObjectPtr<IHttpClient> self(this);  // the callback may release it before this returns
  return Guarded(tracer(), kTag, [&] {
    if (!CheckUrlScheme(tracer(), oxu::string_view_t(ToView(call.url)))) return eInvalidArgument;
    // No address at all is allowed, but one that is present and empty is refused.
    if (address && address->empty()) return eInvalidArgument;
    Settings settings = GetSettings();
    // The bit test binds tighter than the "and". Without an address the option has no effect here.
    if (address && options & kConnectDirectly) {
      auto direct = std::make_shared<ClientSettings>(*settings);
      // Puts a default-made proxy into a copy that belongs to this request, so the client's own
      // settings and other requests keep theirs.
      direct->custom_proxy.emplace();
      settings = std::move(direct);
    }
    const Controller controller = MakeController(
        std::move(settings), {.url = std::string(ToView(call.url)),
                              .type = ToRequestType(call.type),
                              .params = ToRequestParams(params),
                              .credentials = ToCredentials(params.authorization),
                              .accept_encoding = std::string(ToView(params.acceptEncoding)),
                              .address = address,
                              .sni = std::string(ToView(call.sni)),
                              .input = ObjectPtr(call.request_body),
                              .output = ObjectPtr(call.response_body),
                              .callback = WrapCallback(tracer(), callback)});
    Start(*controller, call.operation, MakeOperation2);
    return sOk;
  });
}

result_t HttpClientImpl::SendRequestAsync(TextRange url, const HttpRequestParamsBase& params,
                                          RequestType type, IIO* request_body, IIO* response_body,
                                          IHttpRequestCallbackA* callback,
                                          IHttpAsyncOperation2** operation) {
  return Send({url, type, request_body, response_body, operation}, params, {}, callback);
}

// The one overload that passes a server name of its own for SNI; the others leave it empty.
result_t HttpClientImpl::SendRequestAsync(const oxu::string_t& url, const oxu::string_t& sni,
                                          const HttpRequestParamsBase& params, RequestType type,
                                          IIO* request_body, IIO* response_body,
                                          IHttpRequestCallbackA* callback,
                                          IHttpAsyncOperation2** operation) {
  return Send({url, type, request_body, response_body, operation, sni}, params, {}, callback);
}

result_t HttpClientImpl::SendRequestAsync(TextRange url, const oxu::optional_t<oxu::ip_t>& address,
                                          const HttpRequestParamsBase& params, RequestType type,
                                          IIO* request_body, IIO* response_body,
                                          IHttpRequestCallbackA* callback,
                                          IHttpAsyncOperation2** operation) {
  return Send({url, type, request_body, response_body, operation}, params, address, callback);
}

result_t HttpClientImpl::SendRequestAsync(TextRange url, const oxu::optional_t<oxu::ip_t>& address,
                                          const HttpRequestParamsBase& params, RequestType type,
                                          IIO* request_body, IIO* response_body,
                                          IHttpRequestCallbackB* callback,
                                          IHttpAsyncOperation2** operation) {
  return Send({url, type, request_body, response_body, operation}, params, address, callback);
}

// Null is an error here, whereas the overloads with an optional address accept a missing one.
result_t HttpClientImpl::SendRequestAsync(TextRange url, const oxu::ip_t* address,
                                          const HttpRequestParamsBase& params, RequestType type,
                                          IIO* request_body, IIO* response_body,
                                          IHttpRequestCallbackA* callback,
                                          IHttpAsyncOperation2** operation) {
  if (!address) return eInvalidArgument;
  return Send({url, type, request_body, response_body, operation}, params, *address, callback);
}

result_t HttpClientImpl::SendRequestAsync(TextRange url, const oxu::optional_t<oxu::ip_t>& address,
                                          const HttpRequestParamsBase& params, RequestType type,
                                          IIO* request_body, IIO* response_body,
                                          IHttpRequestCallbackC* callback,
                                          IHttpAsyncOperation2** operation) {
  return Send({url, type, request_body, response_body, operation}, params, address, callback);
}

// The one overload that passes options on, so kConnectDirectly can take effect just through this
// one.
result_t HttpClientImpl::SendRequestAsync(TextRange url, const HttpRequestParamsView& params,
                                          RequestType type, IIO* request_body, IIO* response_body,
                                          IHttpRequestCallbackC* callback,
                                          IHttpAsyncOperation2** operation) {
  oxu::optional_t<oxu::ip_t> address;
  // Of the endpoint, only the address is handed on.
  if (params.endpoint) address = params.endpoint->address();
  return Send({url, type, request_body, response_body, operation}, params, address, callback,
              params.options);
}

// The URL comes from a certificate, which must not name one of this machine's sockets.
result_t HttpClientImpl::StartDownload(const revocation::StatusDownload& download,
                                       oxu::ITaskHandle** request) {
  return Guarded(tracer(), kTag, [&] {
    std::string url(download.url);
    // TakeUnixSocketPath works on the local copy of the URL, and that same copy is sent further
    // down. A socket path that is not empty makes the call fail before anything is started.
    if (!CheckUrlScheme(tracer(), download.url) || !TakeUnixSocketPath(url).empty()) {
      oxu::ThrowCheckResultFailed(eInvalidArgument);
    }
    const revocation::RevocationRequestSettings& options = download.settings;
    // A private copy of the snapshot: the changes below hold for this download and leave the
    // client's settings alone.
    const auto settings = std::make_shared<ClientSettings>(*GetSettings());
    ResolverSet& resolvers = settings->resolvers;
    if (options.dnsResolver) resolvers.custom = options.dnsResolver;
    // These two can be switched on by the download but not off: true in the client's settings and
    // false in the download's stays true. The resolver and the proxy are likewise replaced only
    // when the download brings its own.
    resolvers.use_dns_client_for_proxy |= options.useDnsClientForProxy;
    resolvers.disable_fallback |= options.disableFallbackToSystemDnsResolver;
    if (options.proxySettings) settings->custom_proxy = options.proxySettings;
    // What is downloaded carries its own signature, so any server may send it.
    settings->tls =
        std::make_shared<TlsSettings>(tracer(), TlsOptions{.strategy = kDontUseCaCertificates});
    settings->http_version = kHttp11;  // where libcurl ends the connection with the download's time
    // The local settings go in directly instead of a new snapshot, which would lack the changes
    // made above.
    Start(*MakeController(settings, {.url = std::move(url),
                                     .type = download.type,
                                     .params = download.params,
                                     .input = ObjectPtr(download.body),
                                     .output = ObjectPtr(download.answer),
                                     .callback = WrapCallback(tracer(), download.handler),
                                     .longest_time = download.longest_time}),
          request, MakeOperationController);
  });
}

}  // namespace network_services::http_client
