#include "network_services/curl_client/transfer/tls_hook.h"

#include "network_services/http/certificate_handlers.h"
#include "network_services/http/result_codes.h"
#include "network_services/tls/certificates/chain_info.h"
#include "network_services/tls/certificates/parse.h"
#include "network_services/tls/certificates/trace.h"
#include "network_services/tls/features.h"
#include "network_services/tls/settings/context_setup.h"

namespace network_services::http_client {

using oxu::Failed;
using oxu::Guarded;
using oxu::kTraceDebug;
using oxu::kTraceError;
using oxu::kTraceInfo;
using oxu::kTraceWarning;
using oxu::result_t;
using oxu::sOk;

namespace {

constexpr std::uint8_t kNotRevoked = 0;

int GetSslCtxExDataIndex() {
  static const int index = SSL_CTX_get_ex_new_index(0, nullptr, nullptr, nullptr, nullptr);
  return index;
}

long TlsVersionToCurl(std::uint8_t version) {
  switch (version) {
    case kTls10:
      return CURL_SSLVERSION_TLSv1;
    case kTls12:
      return CURL_SSLVERSION_TLSv1_2;
    case kTls13:
      return CURL_SSLVERSION_TLSv1_3;
  }
  oxu::ThrowCheckResultFailedWithMessage(oxu::eNotSupported,
                                         "Unknown tls version " + std::to_string(version));
}

std::uint32_t RevocationPolicyOf(const Request& request) {
  const ClientSettings& settings = request.settings;
  if (!settings.tls->config.checkCertificateRevocation) return kRevocationNone;
  if (settings.revocation_policy) return *settings.revocation_policy;
  return GetCertRevokeCheckPolicy(&request.context.locator, request.log.tracer(),
                                  request.services.verification_policy.get());
}

// Callers that ask for nothing but a trusted chain know one code for all that may be wrong with it.
bool KnowsValidityErrors(const Request& request) {
  const ClientSettings& settings = request.settings;
  const TlsSettings& tls = *settings.tls;
  return settings.certificate_handler || settings.older_certificate_handler ||
         settings.trust_checker || !tls.signature_algorithms.empty() ||
         tls.config.certificateRsaPublicKeySize != 0 || tls.config.checkCertificateRevocation ||
         tls.skip_host_name_check || !request.host_for_cert.empty();
}

// A server that refuses a body answers and closes while we still send. libcurl gives up when a
// write fails, with the answer unread: so a write passes for done until there is no more to read.
// That is no orderly end then, though it looks like one, as the failed write has taken the reset
// from the socket: half an answer could pass for whole.
template <bool kWriteFailed = false>
long ReadBeforeGivingUp(BIO* bio, int operation, const char*, std::size_t size, int command, long,
                        int result, std::size_t* done) {
  if (kWriteFailed && operation == (BIO_CB_CTRL | BIO_CB_RETURN) && command == BIO_CTRL_EOF) {
    return 0;
  }
  if (result > 0 || BIO_should_retry(bio)) return result;
  switch (operation) {
    case BIO_CB_WRITE | BIO_CB_RETURN:
      BIO_set_callback_ex(bio, ReadBeforeGivingUp<true>);
      *done = size;
      return 1;
    case BIO_CB_READ | BIO_CB_RETURN:
      return kWriteFailed ? -1 : result;
  }
  return result;
}

bool NamesOcspResponder(X509* certificate) {
  const oxu::openssl::ErrorScope errors;
  STACK_OF(OPENSSL_STRING)* const urls = X509_get1_ocsp(certificate);
  const bool any = sk_OPENSSL_STRING_num(urls) > 0;
  X509_email_free(urls);
  return any;
}

}  // namespace

TlsHook::TlsHook(Owner& owner, CurlRequestHandles& handles, Request& request)
    : owner_(owner),
      handles_(handles),
      request_(request),
      log_(request.log),
      ca_file_(oxu::text::ToUtf8(request.params.SslCerificatesFile)),
      revocation_policy_(RevocationPolicyOf(request)) {
  const std::uint8_t version = request.settings.tls->config.supportedTlsVersion;
  log_(kTraceDebug) << " Trying to set tls " << version;
  handles.Set(CURLOPT_SSLVERSION, TlsVersionToCurl(version));
  CheckClientCertificate();

  handles.Set(CURLOPT_SSL_VERIFYPEER, false);
  handles.Set(CURLOPT_SSL_VERIFYHOST, false);
  handles.Set(CURLOPT_CAINFO, nullptr);  // by default it is the system's roots
  handles.Set(CURLOPT_CAPATH, nullptr);
  handles.Set(CURLOPT_CA_CACHE_TIMEOUT, 0);  // a cached store would carry one client's to the next
  handles.Set(CURLOPT_SSL_OPTIONS, CURLSSLOPT_NO_PARTIALCHAIN);
  handles.Set(CURLOPT_SSL_SESSIONID_CACHE, false);
  handles.Set(CURLOPT_SSL_CTX_FUNCTION, &SslCtxCallback);
  handles.Set(CURLOPT_SSL_CTX_DATA, this);

  // libcurl reuses a connection only for the same CA blob, even one that is all comment. By itself
  // it would also give one of HTTP/1.1 to a client that wants HTTP/2.
  TlsRequestPolicy policy = MakePolicy();
  const ClientSettings& settings = request.settings;
  handles.SetBlob(CURLOPT_CAINFO_BLOB,
                  "# " + MakePolicyDigest(policy) + (settings.trusted_time ? " t " : " s ") +
                      std::to_string(request.HttpVersion()) + " " + request.ServerName() + "\n");
  verification_.emplace(log_.tracer(), std::move(policy));
}

TlsHook::~TlsHook() {
  ReleaseRevocation();
  Unbind();
}

TlsRequestPolicy TlsHook::MakePolicy() {
  const ClientSettings& settings = request_.settings;
  TlsRequestPolicy policy{.trust = {settings.tls, settings.trust_checker},
                          .policy_id = settings.handler_id,
                          .revocation_policy = revocation_policy_,
                          .custom_sni = request_.given_sni,
                          .session_cache = request_.services.session_cache,
                          .cryptor = request_.services.cryptor};
  if (settings.certificate_handler || settings.older_certificate_handler) {
    policy.trust.handler = [this](auto chain) { return AskHandler(chain); };
  }
  if (!ca_file_.empty()) {
    const auto with_file = std::make_shared<TlsSettings>(*settings.tls);
    with_file->ca_certificates.clear();
    with_file->digest += " " + ca_file_;
    policy.trust.settings = with_file;
  }
  return policy;
}

bool TlsHook::AskHandler(std::span<const CertificateCheckResult> chain) const {
  const ClientSettings& settings = request_.settings;
  if (settings.older_certificate_handler) {
    bool accepted = false;
    OnHttpsValidateCertificates(*settings.older_certificate_handler, request_.context.client.get(),
                                request_.Info(request_.params), chain, &accepted);
    return accepted;
  }
  log_(kTraceInfo) << " -> ValidateCertificateChain " << chain.size();
  const result_t result = ValidateCertificateChain(*settings.certificate_handler,
                                                   {request_.url.text, request_.type}, chain);
  log_(kTraceInfo) << " <- ValidateCertificateChain returned " << HttpsResultCodeWithText(result)
                   << ": overallStatusOk " << (result == sOk);
  return result == sOk;
}

void TlsHook::CheckClientCertificate() const {
  const auto& client = request_.settings.tls->client_certificate;
  oxu::IMemoryCryptor* const cryptor = request_.services.cryptor.get();
  if (!client || !cryptor) return;
  if (client->certificate.empty() || client->encryptedPrivateKey.empty() ||
      cryptor->DecryptString(client->encryptedPrivateKey).empty()) {
    oxu::ThrowCheckResultFailedWithMessage(oxu::eInvalidArgument,
                                           "empty client certificate or key");
  }
}

CURLcode TlsHook::SslCtxCallback(CURL*, void* context, void* hook) noexcept {
  auto& self = *static_cast<TlsHook*>(hook);
  CURLcode code = CURLE_FAILED_INIT;
  const result_t result = Guarded(
      self.log_.tracer(), kTag, [&] { code = self.SetupContext(static_cast<SSL_CTX*>(context)); });
  if (result == eInvalidPeerCertificate) return CURLE_SSL_CERTPROBLEM;
  return result == oxu::eNotSupported ? CURLE_SSL_CIPHER : code;
}

CURLcode TlsHook::SetupContext(SSL_CTX* context) {
  log_(kTraceDebug) << " SslCtxCallback";
  if (paused()) {
    log_(kTraceWarning) << " paused on ssl init function call";
    ReleaseRevocation();
    Unpause();
  }
  Unbind();
  if (SSL_CTX_up_ref(context) != 1) return CURLE_FAILED_INIT;
  context_.reset(context);
  handshake_ = Handshake::kNone;
  if (SSL_CTX_set_ex_data(context, GetSslCtxExDataIndex(), this) != 1) {
    log_(kTraceError) << " SSL_CTX_set_ex_data failed ";
    return CURLE_FAILED_INIT;
  }

  verification_->SetupSslContext(context, owner_.RemoteEndpoint(), request_.ServerName(),
                                 /*offer_http2=*/false, request_.settings.trusted_time.get());
  SSL_CTX_set_info_callback(context, InfoCallback);
  SSL_CTX_set_keylog_callback(context, nullptr);  // the host may have initialised libcurl before us
  SSL_CTX_clear_options(context, SSL_OP_NO_TICKET);  // the only way that many servers resume
  // A body of known length that is cut short is still noticed.
  SSL_CTX_set_options(context, SSL_OP_IGNORE_UNEXPECTED_EOF);

  const oxu::openssl::ErrorScope errors;
  if (!ca_file_.empty() &&
      !X509_STORE_load_file(SSL_CTX_get_cert_store(context), ca_file_.c_str())) {
    log_(kTraceError) << " can't load " << ca_file_ << " " << TraceSslError{};
    return CURLE_SSL_CACERT_BADFILE;
  }
  return CURLE_OK;
}

void TlsHook::Unbind() {
  if (context_) SSL_CTX_set_ex_data(context_.get(), GetSslCtxExDataIndex(), nullptr);
  context_.reset();
}

// The start of the handshake is the first moment at which there is a connection object, and still
// early enough to change its hello. A renegotiation comes here again, and can't change the server.
void TlsHook::InfoCallback(const SSL* connection, int where, int) noexcept {
  if (!(where & (SSL_CB_HANDSHAKE_START | SSL_CB_HANDSHAKE_DONE))) return;
  auto* const self = static_cast<TlsHook*>(
      SSL_CTX_get_ex_data(SSL_get_SSL_CTX(connection), GetSslCtxExDataIndex()));
  if (!self) return;
  const result_t result = Guarded(self->log_.tracer(), kTag, [&] {
    if (self->handshake_ == Handshake::kNone) {
      self->handshake_ = Handshake::kStarted;
      self->SslInitFunction(const_cast<SSL*>(connection));
    } else if (self->handshake_ == Handshake::kStarted && where & SSL_CB_HANDSHAKE_DONE) {
      self->handshake_ = Handshake::kDone;
      self->OnHandshakeDone(connection);
    }
  });
  if (Failed(result)) {
    self->verification_error_ = result;
    self->handles_.TrySet(CURLOPT_FORBID_REUSE, true);
  }
}

void TlsHook::SslInitFunction(SSL* connection) {
  log_(kTraceDebug) << "\tSsl Handshake starting";
  verification_->SetupSsl(request_.url.port, connection, request_.ServerName());
}

void TlsHook::OnHandshakeDone(const SSL* connection) {
  log_(kTraceInfo) << "\tSsl Handshake is done! Ssl session "
                   << (SSL_session_reused(connection) ? "reused" : "not reused");
  http2_selected_ = IsHttp2Selected(connection);
  log_(kTraceInfo) << " http2 selected: " << http2_selected_;
  BIO_set_callback_ex(SSL_get_wbio(connection), ReadBeforeGivingUp<>);
  owner_.OnTlsHandshakeDone();

  if (!verification_->NeedsRevocationCheck()) {
    const bool enabled = request_.settings.tls->config.checkCertificateRevocation;
    log_(kTraceInfo) << "\tm_checkRevocation " << (enabled ? "ebabled" : "disabled")
                     << " certificateHandlerCheckedRevocation " << (enabled ? "true" : "false");
    return verification_->EndRevocationCheck(kNotRevoked, oxu::platform::kForever);
  }
  if (const std::string verdict = verification_->trust_flags();
      !verdict.empty() && request_.settings.Has(kReportZevVerdicts)) {
    handles_.AddHeader(("qv-zev: " + verdict).c_str());
  }
  CheckCertificateRevocation();
}

void TlsHook::CheckCertificateRevocation() {
  std::optional<RevocationCheckInput> input = verification_->BeginRevocationCheck();
  if (!input) return void(log_(kTraceInfo) << " no certs were found to check");
  if (input->stapled_response.empty()) {
    log_(kTraceWarning) << "\tNo OCSP response received";
    if (revocation_policy_ == kRevocationOcspStapling) return RequireStapleIfCheckable(*input);
  }
  StartRevocationCheck(std::move(*input));
}

// With stapling as the only source, a certificate passes without one if nobody could have told its
// status.
void TlsHook::RequireStapleIfCheckable(const RevocationCheckInput& input) {
  Certificates chain;
  for (const oxu::bytes_t& der : input.chain) {
    chain.push_back(ParseDerCertificate(log_.tracer(), der));
  }
  if (chain.empty()) oxu::ThrowCheckResultFailed(eInvalidPeerCertificate);
  if (!NamesOcspResponder(chain.back().get())) {
    log_(kTraceInfo) << " OcspStaplingOnlyCheck is set, but no ocsp urls were found for "
                     << TraceCertSubject{chain.back().get()};
    return verification_->EndRevocationCheck(kNotRevoked, oxu::platform::kForever);
  }
  log_(kTraceError) << " OcspStaplingOnlyCheck is set, but ocsp response was not found.";
  verification_->errors().verification.push_back(
      {.code = eCertificateUntrustedByOscpStappling,
       .host = oxu::string_t(input.host),
       .endpoint = owner_.RemoteEndpoint(),
       .chain = MakeCertificateChainInfo(chain, false),
       .depth = static_cast<std::uint8_t>(chain.size() - 1)});
  oxu::ThrowCheckResultFailed(eInvalidPeerCertificate);
}

void TlsHook::StartRevocationCheck(RevocationCheckInput input) {
  if (!request_.services.revocation) oxu::ThrowCheckFailedWithMessage("no revocation checker");
  const Facades& facades = request_.context.facades;
  const ResolverSet& resolvers = request_.resolvers;
  AsyncRevocationProxyCallback::Question question{
      .checker = request_.services.revocation,
      .settings = {.dnsResolver = resolvers.custom,
                   .useDnsClientForProxy = resolvers.use_dns_client_for_proxy,
                   .disableFallbackToSystemDnsResolver = false,
                   .impersonationStrategy = facades.transfers->GetImpersonationStrategy(),
                   .proxySettings = request_.settings.custom_proxy},
      .url = request_.url.text,
      .policy = revocation_policy_,
      .input = std::move(input)};

  handles_.Set(CURLOPT_FORBID_REUSE, true);
  request_.timings.OnStart(RequestPhase::kRevocationCheck);
  revocation_ = oxu::Object<AsyncRevocationProxyCallback>::New(log_, owner_.MakeResumer());
  // The checker reads its caches before it returns, which other transfers shall not wait for.
  facades.executor->AddThreadPoolTask([check = revocation_, question = std::move(question),
                                       proxy_passed = request_.on_proxy_passed] {
    if (proxy_passed) proxy_passed();
    check->Ask(question);
  });
  log_(kTraceInfo) << " pause request " << handles_.easy();
  if (curl_easy_pause(handles_.easy(), CURLPAUSE_ALL) != CURLE_OK) oxu::ThrowCheckFailed();
  log_(kTraceInfo) << " Wait for revocation check";
}

CURLcode TlsHook::Resume() {
  const std::optional<result_t> verdict = revocation_ ? revocation_->verdict() : std::nullopt;
  if (!verdict) return CURLE_OK;
  const oxu::duration_t fresh_for = revocation_->fresh_for();
  ReleaseRevocation();
  if (Failed(*verdict)) verification_error_ = *verdict;
  if (refused()) return CURLE_PEER_FAILED_VERIFICATION;
  verification_->EndRevocationCheck(kNotRevoked, fresh_for);
  return Unpause();
}

CURLcode TlsHook::Unpause() {
  handles_.Set(CURLOPT_FORBID_REUSE, !request_.MayKeepConnection());
  const CURLcode code = curl_easy_pause(handles_.easy(), CURLPAUSE_CONT);
  if (code != CURLE_OK) log_(kTraceInfo) << " resume failed " << int{code};
  return code;
}

void TlsHook::ReleaseRevocation() {
  const oxu::ObjectPtr<AsyncRevocationProxyCallback> check = std::move(revocation_);
  if (!check) return;
  request_.timings.OnStop(RequestPhase::kRevocationCheck);
  const oxu::ObjectPtr<oxu::ITaskHandle> operation = check->Detach();
  if (!operation) return;
  log_(kTraceWarning) << " release current revocation controller " << operation.get();
  const auto cancel = [operation] { operation->Cancel(); };
  ThreadPoolFacade& executor = *request_.context.facades.executor;
  if (Failed(Guarded([&] { executor.AddThreadPoolTask(cancel); }))) cancel();
}

result_t TlsHook::Finish(result_t result) {
  for (CertificateErrorInfo& report : verification_->errors().verification) {
    request_.https_errors.verification.push_back(std::move(report));
  }
  if (refused()) {
    log_(kTraceError) << " Certificate revocation failed "
                      << HttpsResultCodeWithText(verification_error_);
    return verification_error_;
  }
  if (paused() && !Failed(result)) return eInvalidPeerCertificate;

  const result_t fault = verification_->certificate_error();
  const bool validity =
      fault == eServerCertificateHasExpired || fault == eServerCertificateIsNotYetValid;
  if (validity && KnowsValidityErrors(request_)) return fault;
  return Failed(fault) ? eInvalidPeerCertificate : result;
}

}  // namespace network_services::http_client
