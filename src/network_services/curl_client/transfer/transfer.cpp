#include "network_services/curl_client/transfer/transfer.h"

#include <algorithm>
#include <ranges>

#include <oxu/runtime/text/ascii.h>

#include "network_services/curl_client/engine/transfer_result.h"
#include "network_services/curl_client/transfer/debug_trace.h"
#include "network_services/curl_client/transfer/transfer_options.h"
#include "network_services/http/printers.h"
#include "network_services/http/result_codes.h"
#include "network_services/tls/settings/context_setup.h"
#include "openssl/binding.h"
#include "oxu/runtime/value/socket_address.h"

namespace network_services::http_client {

using oxu::Guarded;
using oxu::kTraceDebug;
using oxu::kTraceError;
using oxu::kTraceInfo;
using oxu::ObjectPtr;
using oxu::result_t;

namespace {

constexpr std::size_t kMostHeaderBytes = 300 * 1024;

oxu::ip_endpoint_t ToEndpoint(TextRange address_text, long port) {
  oxu::ip_t address;
  if (oxu::Failed(oxu::ParseIpAddress(address_text, address)) || address.empty()) return {};
  return {address, static_cast<std::uint16_t>(port)};
}

bool UsesIdentity(const PlainCredentials& credentials) {
  return credentials.type == kProxyAuthNtlm || credentials.type == kProxyAuthNegotiate;
}

// Of decoded bytes at a time.
constexpr std::size_t kPieceSize = CURL_MAX_WRITE_SIZE;

// Of codings on top of each other. More would only fill the memory.
constexpr std::size_t kMostCodings = 5;

// What libcurl ends with when the connection goes while it is in use: over HTTP/2 with
// CURLE_PARTIAL_FILE, since CURLE_HTTP2_STREAM is the server's word on this request alone.
bool IsBrokenConnection(int code) {
  return code == CURLE_SEND_ERROR || code == CURLE_RECV_ERROR || code == CURLE_GOT_NOTHING ||
         code == CURLE_HTTP2 || code == CURLE_PARTIAL_FILE;
}

// libcurl waits for winbind, and so perhaps for its domain, on the thread that drives the
// transfers.
ObjectPtr<HttpProcessorFacade> ChooseProcessor(const Request& request,
                                               const CurlProxyRecord& proxy) {
  const ObjectPtr<HttpProcessorFacade>& ordinary = request.context.facades.transfers;
  const bool waits = AsksWinbind(request.credentials) || AsksWinbind(proxy.credentials);
  return waits ? ordinary->GetForWaiting() : ordinary;
}

}  // namespace

ConnectionInfo MakeConnectionInfo(const Request& request, const CurlProxyRecord& proxy,
                                  const TransferOutcome& outcome) {
  ConnectionInfo info{request.url.host, outcome.endpoint, {}, outcome.local_endpoint};
  if (!proxy.host.empty()) info.proxy = ConnectionInfo::Proxy{proxy.host, proxy.port};
  return info;
}

Transfer::Transfer(Request& request, const CurlProxyRecord& proxy, ProgressCounter& progress)
    : request_(request),
      log_(request.log),
      proxy_(proxy),
      progress_(progress),
      processor_(ChooseProcessor(request, proxy)) {
  PrepareCurlRequest(handles_, request, proxy);
  SetCallbacks();
  if (request.url.https) tls_.emplace(static_cast<TlsHook::Owner&>(*this), handles_, request);
}

// No exception may pass through libcurl.
template <class Answer, class Member>
Answer Transfer::Call(void* transfer, Answer on_exception, Member member) noexcept {
  auto& self = *static_cast<Transfer*>(transfer);
  Answer answer = on_exception;
  const result_t result = Guarded(self.log_.tracer(), kTag, [&] { answer = member(self); });
  if (oxu::Failed(result)) self.callback_failure_ = result;
  return answer;
}

void Transfer::SetCallbacks() {
  using Size = std::size_t;
  const auto set = [&](CURLoption function, CURLoption data, auto callback) {
    handles_.Set(function, +callback);
    handles_.Set(data, this);
  };
  set(CURLOPT_READFUNCTION, CURLOPT_READDATA, [](char* buffer, Size, Size count, void* self) {
    return Call(self, Size{CURL_READFUNC_ABORT}, [&](Transfer& t) {
      return t.ReadFromIO({buffer, count});
    });
  });
  // OnPrerequestCallback rewinds the body, if the request may be sent again.
  handles_.Set(
      CURLOPT_SEEKFUNCTION, +[](void*, curl_off_t, int) { return CURL_SEEKFUNC_OK; });
  set(CURLOPT_HEADERFUNCTION, CURLOPT_HEADERDATA, [](char* line, Size, Size count, void* self) {
    return Call(self, Size{0}, [&](Transfer& t) { return t.WriteHeader({line, count}); });
  });
  set(CURLOPT_WRITEFUNCTION, CURLOPT_WRITEDATA, [](char* data, Size, Size count, void* self) {
    return Call(self, Size{0}, [&](Transfer& t) { return t.WriteToIO({data, count}); });
  });
  set(CURLOPT_XFERINFOFUNCTION, CURLOPT_XFERINFODATA,
      [](void* self, curl_off_t to_receive, curl_off_t received, curl_off_t to_send,
         curl_off_t sent) {
        using Bytes = std::uint64_t;
        const HttpProgressInfo progress{Bytes(to_send), Bytes(sent), Bytes(to_receive),
                                        Bytes(received)};
        return static_cast<Transfer*>(self)->OnProgress(progress) ? 0 : 1;
      });
  handles_.Set(CURLOPT_NOPROGRESS, false);
  set(CURLOPT_OPENSOCKETFUNCTION, CURLOPT_OPENSOCKETDATA,
      [](void* self, curlsocktype, curl_sockaddr* address) {
        return Call(self, CURL_SOCKET_BAD,
                    [&](Transfer& t) { return t.OnCurlOpenSocket(*address); });
      });
  // A connection outlives its transfer.
  handles_.Set(
      CURLOPT_CLOSESOCKETFUNCTION, +[](void* sockets, curl_socket_t socket) {
        static_cast<ConnectionSockets*>(sockets)->Close(socket);
        return 0;
      });
  handles_.Set(CURLOPT_CLOSESOCKETDATA, &processor().sockets());
  set(CURLOPT_PREREQFUNCTION, CURLOPT_PREREQDATA,
      [](void* self, char* remote, char* local, int remote_port, int local_port) {
        return Call(self, CURL_PREREQFUNC_ABORT, [&](Transfer& t) {
          return t.OnPrerequestCallback(remote, local, remote_port, local_port);
        });
      });

  // Being verbose costs libcurl more than all the rest of a small transfer.
  if (!log_.Wants(kTraceInfo)) return;
  set(CURLOPT_DEBUGFUNCTION, CURLOPT_DEBUGDATA,
      [](CURL*, curl_infotype type, char* data, Size size, void* self) {
        return Call(self, 0, [&](Transfer& t) {
          CurlDebugTrace(t.log_, t.request_.services.can_trace_protected, type, {data, size});
          return 0;
        });
      });
  handles_.Set(CURLOPT_VERBOSE, true);
}

void Transfer::Start(std::function<void()> completed) {
  request_.timings.OnStart(RequestPhase::kTransfer);
  SetTimeouts(handles_, request_);
  completed_ = std::move(completed);
  try {
    processor().RegisterRequest(shared_from_this());
  } catch (...) {
    completed_ = nullptr;
    throw;
  }
}

bool Transfer::NeedImpersonation() const {
  if (UsesIdentity(proxy_.credentials)) {
    log_(kTraceInfo) << " NeedImpersonation because of NTLM/Negotiate";
    return true;
  }
  if (!UsesIdentity(request_.credentials)) return false;
  log_(kTraceInfo) << " NeedImpersonation because of m_httpAuthSettings "
                   << request_.credentials.type;
  return true;
}

int Transfer::Resume() noexcept {
  return Call(this, CURLE_FAILED_INIT, [](Transfer& self) { return self.tls_->Resume(); });
}

std::function<void()> Transfer::MakeResumer() {
  return [facade = processor_, weak = weak_from_this()] {
    if (const auto self = weak.lock()) facade->processor().ResumeRequest(self);
  };
}

void Transfer::OnTlsHandshakeDone() {
  Report(ConnectionEvent::kTlsHandshakeDone, "TlsHandshakeDone");
}

// What a callback answers while the server is refused, or its verdict pending.
std::optional<std::size_t> Transfer::HoldBack(const char* callback, std::size_t abort) const {
  static_assert(CURL_READFUNC_PAUSE == CURL_WRITEFUNC_PAUSE);
  if (!tls_) return std::nullopt;
  if (tls_->refused()) {
    log_(kTraceError) << " " << callback << ": break because of verification error ";
    return abort;
  }
  if (!tls_->paused()) return std::nullopt;
  log_(kTraceInfo) << ": " << callback << ": paused";
  return CURL_WRITEFUNC_PAUSE;
}

std::size_t Transfer::ReadFromIO(std::span<char> buffer) {
  if (const auto answer = HoldBack("ReadFromIO", CURL_READFUNC_ABORT)) return *answer;
  return request_.bodies.Read(buffer).value_or(CURL_READFUNC_ABORT);
}

std::size_t Transfer::WriteHeader(std::string_view line) {
  if (const auto answer = HoldBack("WriteHeader", 0)) return *answer;
  if (sent_) sent_->partly_unread = false;  // who answers hasn't ended the connection unread
  if ((header_bytes_ += line.size()) > kMostHeaderBytes) {
    log_(kTraceError) << " WriteHeader: too many headers";
    callback_failure_ = eUnexpectedNetworkError;
    return 0;
  }
  const std::size_t count = ParseHeaderBlock(line, outcome_.response.HeaderFields);
  log_(kTraceDebug) << " WriteHeader: 1 x " << line.size() << " : '" << MaskedHeaders{line}
                    << "' : " << count;
  if (line.starts_with("HTTP/")) head_ended_ = false;
  if (line.find_first_not_of("\r\n") == line.npos && !std::exchange(head_ended_, true)) {
    OnHeadEnded();
  }
  return end_reason_ == CURLE_OK ? line.size() : 0;
}

void Transfer::OnHeadEnded() {
  const long status = handles_.GetNumber(CURLINFO_RESPONSE_CODE);
  // A proxy that asks for credentials may have left the body unread, and would take the rest of it
  // for the next request.
  if (request_.bodies.announced() > 0 && status == kProxyAuthenticationRequired) {
    handles_.TrySet(CURLOPT_FORBID_REUSE, true);
  }
  // NTLM begins with a request without the body, which is taken for the whole one where nobody asks
  // for the log-on. A server that fails may ask yet.
  constexpr long kNtlm = CURLAUTH_NTLM | CURLAUTH_NTLM_WB;
  const bool server_offers = handles_.GetNumber(CURLINFO_HTTPAUTH_AVAIL) & kNtlm;
  const bool proxy_offers = handles_.GetNumber(CURLINFO_PROXYAUTH_AVAIL) & kNtlm;
  const bool to_server = request_.LogsOnByNtlm();
  // In a tunnel the proxy's log-on is over.
  const bool to_proxy = proxy_.credentials.type == kProxyAuthNtlm && !request_.url.https;
  outcome_.server_asks = status == 401 && server_offers;
  const bool may_ask = status < 200 || outcome_.server_asks ||
                       status == kProxyAuthenticationRequired || status >= 500;
  outcome_.lacks_body = (to_server || to_proxy) && !may_ask && request_.bodies.IsWhole() &&
                        handles_.GetNumber(CURLINFO_CONTENT_LENGTH_UPLOAD_T) <= 0;
  // A proxy asks once on each connection, and so perhaps before this transfer.
  const bool only_proxy_asks = !server_offers && (proxy_offers || request_.proxy_ntlm.asked_late);
  outcome_.needless_at_server = to_server && (!to_proxy || only_proxy_asks);
  // libcurl would now send the body by itself, but without the proxy's log-on.
  if (outcome_.lacks_body && to_server && to_proxy) End(CURLE_WRITE_ERROR);
  ChooseDecoders();
}

void Transfer::ChooseDecoders() {
  decoders_.clear();
  if (request_.accept_encoding.empty()) return;
  for (const auto& [name, value] : outcome_.response.HeaderFields) {
    if (!oxu::text::EqualsIgnoreCaseAscii(name, "Content-Encoding")) continue;
    for (const auto part : std::views::split(std::string_view(value), ',')) {
      std::string_view coding =
          oxu::text::Trim(std::string_view(part.begin(), part.end()), oxu::text::IsSpace);
      if (coding.empty() || oxu::text::EqualsIgnoreCaseAscii(coding, "identity")) continue;
      if (oxu::text::EqualsIgnoreCaseAscii(coding, "x-gzip")) coding = "gzip";
      auto decoder =
          ContentDecoder::Create(log_.tracer(), kDecodeGzip | kDecodeDeflate, coding, kPieceSize);
      if (!decoder || decoders_.size() == kMostCodings) return decoders_.clear();
      decoders_.push_back(std::move(decoder));
    }
  }
}

std::size_t Transfer::WriteToIO(std::span<const char> data) {
  if (const auto answer = HoldBack("WriteToIO", 0)) return *answer;
  const long status = handles_.GetNumber(CURLINFO_RESPONSE_CODE);
  log_(kTraceDebug) << " WriteToIO " << data.size() << " bytes; connect code "
                    << handles_.GetNumber(CURLINFO_HTTP_CONNECTCODE) << "; responsecode " << status;
  if (IsFollowedRedirect(request_, status, outcome_.response.HeaderFields)) {
    log_(kTraceInfo) << " WriteToIO: Ignoring redirect server response";
    return data.size();
  }
  if (outcome_.lacks_body) return data.size();
  const auto bytes = std::span(reinterpret_cast<const std::uint8_t*>(data.data()), data.size());
  WriteDecoded(bytes, decoders_.size());
  return data.size();
}

// What was coded last is undone first: `count` codings are left.
void Transfer::WriteDecoded(oxu::byte_range_t data, std::size_t count) {
  if (count == 0) {
    return request_.bodies.Write({reinterpret_cast<const char*>(data.data()), data.size()});
  }
  for (;;) {
    const oxu::byte_range_t piece = decoders_[count - 1]->Decode(data);
    if (piece.empty()) return;
    WriteDecoded(piece, count - 1);
  }
}

curl_socket_t Transfer::OnCurlOpenSocket(const curl_sockaddr& address) {
  log_(kTraceInfo) << " OnCurlOpenSocket";
  if (IsRepeatedByLibcurl()) return CURL_SOCKET_BAD;
  sent_.reset();
  latest_movement_ = SentRequest::Clock::now();
  const oxu::ip_endpoint_t remote = oxu::network::ToEndpoint(address.addr);
  if (!remote.empty()) outcome_.endpoint = {remote.address(), request_.url.port};
  Report(ConnectionEvent::kConnecting, "Connecting");
  return processor().sockets().Open(address.family, address.socktype, address.protocol, remote);
}

int Transfer::OnPrerequestCallback(const char* remote, const char* local, int remote_port,
                                   int local_port) {
  log_(kTraceInfo) << " OnPrerequestCallback primaryIp " << remote << ":" << remote_port
                   << " localIp " << local << ":" << local_port;
  if ((tls_ && tls_->refused()) || IsRepeatedByLibcurl()) return CURL_PREREQFUNC_ABORT;
  const long connections = handles_.GetNumber(CURLINFO_NUM_CONNECTS);
  const bool kept = connections == std::exchange(connections_, connections);
  socket_ = processor().sockets().Find(ToEndpoint(remote, remote_port),
                                       static_cast<std::uint16_t>(local_port));
  sent_ = SentRequest{.may_be_done_twice = request_.type != RequestType::kPost,
                      .on_idle_connection = kept};
  header_bytes_ = 0;
  // Then libcurl itself sends the body, without the server's log-on.
  if (std::exchange(outcome_.lacks_body, false)) request_.server_ntlm.left_out = true;
  if (kept && IsSpoilt()) {
    log_(oxu::kTraceWarning) << " the kept connection has ended, or brought what nobody asked for";
    sent_->untouched = true;
    End(CURLE_GOT_NOTHING);
    return CURL_PREREQFUNC_ABORT;
  }
  // After the first step of a log-on libcurl rewinds a body only if some of it was sent: what it
  // had merely read would be missing.
  if (!request_.bodies.Rewind()) return CURL_PREREQFUNC_ABORT;
  latest_movement_ = sent_->sent;
  outcome_.endpoint = ToEndpoint(remote, request_.url.port);
  if (const auto own = ToEndpoint(local, local_port); !own.empty()) outcome_.local_endpoint = own;
  Report(ConnectionEvent::kConnected, "Connected!");
  return CURL_PREREQFUNC_OK;
}

// libcurl sends again by itself what met the end of a kept connection, even a POST that the server
// has worked on by then. With a body, or after a while, that is for the controller to decide. Else
// libcurl also goes over to HTTP/1.1 where a server wants that.
bool Transfer::IsRepeatedByLibcurl() {
  if (!sent_ || header_bytes_ > 0 || (!request_.SendsBody() && sent_->IsRecent())) return false;
  end_reason_ = CURLE_GOT_NOTHING;
  return true;
}

bool Transfer::UsesHttp2() const {
  const SSL* const connection = handles_.GetTlsConnection();
  return connection && IsHttp2Selected(connection);
}

// Of a kept connection: whether its path may be lost, or something has come that nobody has asked
// for, if only its end. Over HTTP/1.1 that would be taken for the answer. HTTP/2 has frames that
// come at any time, and knows what belongs to whom. Of UNIX sockets libcurl itself notices the end.
bool Transfer::IsSpoilt() const {
  if (!socket_) return false;
  if (oxu::platform::GetPeerSigns(socket_->number).last_heard < socket_->in_vain_since) return true;
  if (UsesHttp2()) return false;
  const SSL* const connection = handles_.GetTlsConnection();
  return (connection && SSL_pending(connection) > 0) || oxu::platform::IsReadable(socket_->number);
}

// By itself libcurl would keep a connection of HTTP/2.
void Transfer::End(CURLcode reason) {
  end_reason_ = reason;
  handles_.TrySet(CURLOPT_FORBID_REUSE, true);
}

// False when the exchange has stood still for too long. libcurl's own limit is for an average over
// seconds.
bool Transfer::OnProgress(const HttpProgressInfo& progress) {
  progress_.Update(progress);
  if (!sent_) return true;
  if (header_bytes_ == 0) LookAtSocket();
  const auto now = SentRequest::Clock::now();
  const std::uint64_t moved =
      progress.UploadProcessedSize + progress.DownloadCurrentSize + header_bytes_;
  if (moved != std::exchange(moved_bytes_, moved) || (tls_ && tls_->paused())) {
    latest_movement_ = now;
  }
  if (now - latest_movement_ < request_.StandstillLimit()) return true;
  End(CURLE_OPERATION_TIMEDOUT);
  return false;
}

void Transfer::LookAtSocket() {
  if (!socket_ || socket_->number < 0) return;
  if (sent_->on_idle_connection) {
    sent_->partly_unread = oxu::platform::GetPeerSigns(socket_->number).has_lost_bytes;
  } else if (tls_) {
    // Many servers hold their first answer back until their session tickets are confirmed.
    oxu::platform::Acknowledge(socket_->number);
  }
}

void Transfer::Report(ConnectionEvent event, const char* name) const {
  const ConnectionObserver& observer = request_.settings.observer;
  if (!observer) return;
  const ConnectionInfo info = MakeConnectionInfo(request_, proxy_, outcome_);
  log_(kTraceInfo) << " <- HandleConnectionEvent " << name << " " << info;
  Guarded(log_.tracer(), kTag, [&] { return observer.HandleConnectionEvent(event, info); });
}

void Transfer::SubRequestCompleted(int code) noexcept {
  request_.timings.OnStop(RequestPhase::kTransfer);
  if (const result_t failure = Guarded(log_.tracer(), kTag, [&] { CollectOutcome(code); });
      oxu::Failed(failure)) {
    outcome_.result = failure;
  }
  // The handle may die after the request, and must not call it then.
  handles_.TrySet(CURLOPT_VERBOSE, false);
  tls_.reset();
  std::exchange(completed_, nullptr)();
}

void Transfer::CollectOutcome(int code) {
  if (end_reason_ != CURLE_OK) code = end_reason_;
  outcome_.code = code;
  outcome_.result = Judge(code);
  if (tls_) outcome_.result = tls_->Finish(outcome_.result);
  const bool lost_handshake = outcome_.result == eSslConnectError;
  if (lost_handshake && !sent_) sent_ = SentRequest{.sent = latest_movement_, .untouched = true};
  if (sent_) {
    if (!socket_ && header_bytes_ == 0) {
      sent_->partly_unread = oxu::platform::IsReset(handles_.GetNumber(CURLINFO_OS_ERRNO));
    }
    outcome_.may_be_carried_out = !sent_->may_be_done_twice;
    const bool answered = header_bytes_ > 0 && handles_.GetNumber(CURLINFO_RESPONSE_CODE) >= 200;
    // What a server refuses over HTTP/2, libcurl has tried on several connections by itself.
    outcome_.met_ending_connection = !answered && connections_ < 2 &&
                                     (lost_handshake || IsBrokenConnection(code)) &&
                                     sent_->MayBeSentAgain(request_.vain_attempts);
    if (socket_ && sent_->HasWaitedInVain(outcome_.result, latest_movement_)) {
      processor().sockets().OnVainWait(socket_->peer, sent_->sent);
    }
  }
  outcome_.http2 = handles_.GetNumber(CURLINFO_HTTP_VERSION) == CURL_HTTP_VERSION_2_0 ||
                   (tls_ && tls_->http2_selected());

  const std::string_view address = handles_.GetText(CURLINFO_PRIMARY_IP);
  log_(kTraceDebug) << ": server IP address: " << address;
  if (oxu::Failed(outcome_.result)) {
    log_(kTraceInfo) << " curl returned: " << code << ": '"
                     << curl_easy_strerror(static_cast<CURLcode>(code)) << "' os error "
                     << handles_.GetNumber(CURLINFO_OS_ERRNO);
    return;
  }

  HttpResponseParams& response = outcome_.response;
  response.StatusCode = static_cast<std::uint16_t>(handles_.GetNumber(CURLINFO_RESPONSE_CODE));
  response.DataContentType = handles_.GetText(CURLINFO_CONTENT_TYPE);
  if (proxy_.host.empty()) response.ServerAddress = address;
  outcome_.redirect_url = handles_.GetText(CURLINFO_REDIRECT_URL);
  // libcurl completes a relative location with the name and password that it was given.
  if (!request_.credentials.userName.empty() || UsesIdentity(request_.credentials)) {
    outcome_.redirect_url = WithoutUserInfo(std::move(outcome_.redirect_url));
  }
  log_(kTraceInfo) << " curl returned Ok: " << response.StatusCode;
  for (const auto& decoder : decoders_) decoder->Finish();
}

result_t Transfer::Judge(int code) const {
  if (code == CURLE_OK && !head_ended_) return eUnexpectedNetworkError;
  if (code != CURLE_OK && oxu::Failed(callback_failure_)) return callback_failure_;
  // It has asked for credentials and closed, with the body unread.
  if ((code == CURLE_SEND_ERROR || code == CURLE_RECV_ERROR) && head_ended_ &&
      handles_.GetNumber(CURLINFO_RESPONSE_CODE) == kProxyAuthenticationRequired) {
    return eProxyConnectNoAuth;
  }
  // Winbind doesn't know the process's user.
  if (code == CURLE_REMOTE_ACCESS_DENIED && AsksWinbind(proxy_.credentials)) {
    return eProxyConnectNoAuth;
  }
  return TransferCodeToResult(code, handles_.GetNumber(CURLINFO_HTTP_CONNECTCODE));
}

}  // namespace network_services::http_client
