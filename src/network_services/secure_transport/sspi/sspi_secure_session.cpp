/*
 * Runs one side of an SSPI connection over byte queues: PutNetworkData adds what has arrived,
 * GetNetworkData takes what is to be sent, and the caller moves both over the network. DoHandshake
 * exchanges tokens until the context is established and the callback, if there is one, has agreed.
 * Its final result stays in handshake_, and only sOk opens Encrypt and Decrypt. needed_ is how
 * many received bytes must be there before the next frame is tried. mutex_ guards this state and
 * is released in mid-call just while the callback runs.
 */
#include "network_services/secure_transport/sspi/sspi_secure_session.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "network_services/secure_transport/sspi/credentials.h"

namespace oxu::secure_transport {
namespace {

// Nothing vouches for a frame's header, and its message can't be judged before all of it is there:
// this much anybody on the way can make a session hold.
constexpr std::size_t kLargestMessage = 256 << 20;
// With room for the token and what is around both.
constexpr std::uint32_t kLargestPayload = kLargestMessage + (64 << 10);

}  // namespace

// InfoOf raises for an unknown package before any credentials are acquired. credentials_ is made
// from package_, which must therefore stay declared before it.
SspiSecureSession::SspiSecureSession(IServiceLocator* locator, const SspiServerSettings& settings)
    : ObjectBase(locator),
      package_(InfoOf(settings.package)),
      is_server_(true),
      callback_(settings.callback),
      credentials_(AcquireServerCredentials(tracer(), package_)) {}

// callback_ stays null, so a client's handshake ends with the token exchange.
SspiSecureSession::SspiSecureSession(IServiceLocator* locator, const SspiClientSettings& settings)
    : ObjectBase(locator),
      package_(InfoOf(settings.package)),
      is_server_(false),
      target_(text::ToUtf8(settings.targetName)),
      credentials_(AcquireClientCredentials(locator, tracer(), package_, settings.credentials)) {}

result_t SspiSecureSession::PutNetworkData(byte_range_t networkIn) {
  const Lock lock(mutex_);
  // Append adds all bytes or none, so after eOutOfMemory the queue is as it was before the call.
  if (Succeeded(Guarded([&] { received_.Append(networkIn); }))) return sOk;
  return Refuse(tracer(), "m_inBuffer.try_append_range(networkIn)", eOutOfMemory);
}

result_t SspiSecureSession::GetNetworkData(range_t<>* networkOut) {
  const Lock lock(mutex_);
  // The range comes in as the room available and goes out cut to the bytes taken; it is empty when
  // nothing is waiting.
  output_.TakeInto(networkOut);
  return sOk;
}

result_t SspiSecureSession::DoHandshake() {
  Lock lock(mutex_);
  if (!context_) return eInvalidState;
  // A final result, good or bad, is repeated without touching the queues.
  if (handshake_) return *handshake_;
  // Once the header of a 186-byte frame has been read, needed_ is 186, and calls with fewer bytes
  // end here without reading it again.
  if (received_.size() < needed_) {
    Trace(tracer(), kTraceDebug) << "Secure session: handshake is waiting for data, "
                                 << received_.size() << " of " << needed_
                                 << " bytes are received already";
    return sMoreDataNeeded;
  }
  const result_t result = Guarded(tracer(), nullptr, [&] { return Step(lock); });
  // A callback that raised has left the mutex unlocked, and handshake_ must not be written without
  // it.
  if (!lock) lock.lock();
  // Every result but sMoreDataNeeded is final, also one that Guarded made from an exception.
  if (result != sMoreDataNeeded) handshake_ = result;
  return result;
}

result_t SspiSecureSession::Step(Lock& lock) {
  FrameContent frame;
  // A client starts with an empty token, since it has nothing to answer yet. A server's first call
  // just asks for a header and answers sMoreDataNeeded, even when bytes are queued already.
  if (!std::exchange(first_step_, false)) {
    // The limit follows the package: for NTLM it is 16 + 2888 = 2904 bytes of payload.
    const result_t result = TakeFrame(PayloadForToken(package_.largest_token), &frame);
    if (result != sOk) return result;
  } else if (is_server_) {
    needed_ = kFrameHeaderSize;
    return sMoreDataNeeded;
  }
  const result_t result = ExchangeTokens(frame.token);
  return result == sOk && callback_ ? AskCallback(lock) : result;
}

result_t SspiSecureSession::ExchangeTokens(byte_range_t received) {
  platform::SecurityToken token;
  const platform::SecurityStatus status =
      is_server_ ? context_->Accept(credentials_, received, &token)
                 : context_->Initiate(credentials_, {target_.data(), target_.size()},
                                      platform::SecurityContext::kProtected, received, &token);
  if (status == platform::kLogonDenied || status == platform::kUnknownCredentials) {
    Trace(tracer(), kTraceDebug)
        << "Secure session: credentials are not accepted, please check 'Event Log' -> "
           "'Windows Logs' -> 'Security' for audit events";
  }
  const bool established = status == platform::kSecurityOk;
  // kContinueNeeded means that the peer has to answer first; other statuses end the handshake for
  // good.
  if (!established && status != platform::kContinueNeeded) {
    if (!context_->reason().empty()) {
      Trace(tracer(), kTraceDebug) << "Secure session: " << context_->reason();
    }
    return Fail(", sspi token process error ", status);
  }
  // The peer can talk the package out of what was asked of it.
  if (established && !context_->is_protected()) {
    // Drops the refused context, so that nothing later can draw a client's name or keys from it.
    context_.emplace();
    return Fail(", the context is anonymous or not protected ", platform::kNotEncrypted);
  }

  // Done for an established context too, as the peer may need this last token to finish. An empty
  // token writes no frame and gives 0.
  const std::size_t sent = WriteFrame(package_.id, {.token = token}, output_);
  if (Trace line(tracer(), kTraceDebug); TraceStream* stream = line.stream()) {
    *stream << "Secure session: SSPI " << (established ? "session established" : "in process");
    if (sent != 0) *stream << ", send " << sent << " bytes";
  }
  if (established) return sOk;
  needed_ = kFrameHeaderSize;
  // A token may be waiting in output_ at this point, so the caller has to send before it waits for
  // more.
  return sMoreDataNeeded;
}

// Leaves the lock open when the callback raises.
result_t SspiSecureSession::AskCallback(Lock& lock) {
  handshake_ = eInvalidState;  // for those who ask meanwhile
  // Made before the impersonation, so that it brings back the thread's earlier identity on each
  // way out, also when the callback raises.
  const ThreadUserRestorer restorer;
  // Most clients have no account on the server's machine, and may connect all the same.
  if (context_->ImpersonateClient()) {
    Trace(tracer(), kTraceDebug) << "Secure session: the client is checked without impersonation";
  }
  // The callback is given this session and may call methods that take the mutex themselves.
  lock.unlock();
  const result_t verdict = callback_->CheckConnection(this);
  lock.lock();
  if (Failed(verdict)) {
    Trace(tracer(), kTraceNotable)
        << "Secure session: establishing SSPI connection is rejected by callback with code "
        << ResultCodeWithText{verdict};
    return verdict;
  }
  // The callback or another thread may have called Shutdown while the mutex was free.
  return context_ ? sOk
                  : Fail(", cannot get message sizes from context ", platform::kNotEstablished);
}

// Seals the caller's bytes in place, so the buffer holds ciphertext afterwards, and queues them as
// frames. If a later piece fails, the frames of the earlier ones remain queued.
result_t SspiSecureSession::Encrypt(range_t<> data) {
  const Lock lock(mutex_);
  if (const result_t result = CheckDataMayFlow(); Failed(result)) return result;
  return Guarded(tracer(), nullptr, [&] {
    result_t result;
    // The body runs once even for empty data, which thus makes a message too. 600 MiB go out as
    // messages of 256, 256 and 88 MiB.
    do {
      const range_t<> message = data.first(std::min(data.size(), kLargestMessage));
      data.remove_prefix(message.size());
      result = SealMessage(message);
    } while (result == sOk && !data.empty());
    return result;
  });
}

result_t SspiSecureSession::SealMessage(range_t<> data) {
  Trace(tracer(), kTraceDetail) << "Secure session: encrypt message of " << data.size() << " bytes";
  platform::SecurityToken token;
  if (const platform::SecurityStatus status = context_->Seal(data, &token)) {
    return Fail(", cannot encrypt message ", status);
  }
  const std::size_t sent = WriteFrame(SspiEncryptedData, {token, byte_range_t(data)}, output_);
  Trace(tracer(), kTraceDetail) << "Secure session: send encrypted message of " << sent << " bytes";
  return sOk;
}

result_t SspiSecureSession::Decrypt(range_t<>* data) {
  const Lock lock(mutex_);
  // While a frame is incomplete this answers sMoreDataNeeded without looking at the context or the
  // handshake.
  result_t result = received_.size() < needed_ ? sMoreDataNeeded : CheckDataMayFlow();
  // Plaintext left from an earlier call is served before another frame is opened: a message of 25
  // bytes read through a 10-byte range comes as 10, 10 and 5. Frames that yield no plaintext keep
  // the loop going.
  while (result == sOk && plaintext_.empty()) {
    result = Guarded(tracer(), nullptr, [&] { return OpenNextMessage(); });
  }
  // With any other result the caller's range comes back empty.
  if (result == sOk) {
    plaintext_.TakeInto(data);
  } else {
    *data = {};
  }
  return result;
}

result_t SspiSecureSession::OpenNextMessage() {
  // Ends Decrypt's loop once all queued frames are used up.
  if (received_.empty()) return sMoreDataNeeded;
  FrameContent frame;
  if (const result_t result = TakeFrame(kLargestPayload, &frame); result != sOk) return result;
  std::vector<std::uint8_t> plain;
  if (const platform::SecurityStatus status =
          context_->Unseal(frame.token, frame.data.value_or(byte_range_t()), &plain)) {
    return Fail(", cannot decrypt message ", status);
  }
  if (!plain.empty()) {
    Trace(tracer(), kTraceDetail) << "Secure session: decrypted message of " << plain.size()
                                  << " bytes";
    // Copies, since `plain` ends with this call while the caller may fetch the text in several
    // pieces.
    plaintext_.Append(plain);
  } else if (frame.data) {
    Trace(tracer(), kTraceWarning) << "Secure session: decrypted message has no data - skip";
  }
  return sOk;
}

result_t SspiSecureSession::Shutdown() {
  const Lock lock(mutex_);
  // Only the context goes. The queues stay, so frames that were already written can still be
  // fetched with GetNetworkData.
  if (HasContext()) context_.reset();
  return sOk;
}

result_t SspiSecureSession::SetClientInfo(RecordRef info) {
  // A record of another type is refused and leaves the earlier information in place.
  return CopyClientInfo(tracer(), info, &client_info_);
}

result_t SspiSecureSession::GetAuthorityName(wstring_t* name) {
  return Guarded(tracer(), nullptr, [&] {
    platform::ClientName client;
    if (const platform::SecurityStatus status = GetClientName(&client)) {
      return Fail(", cannot get authority name from context, ", status);
    }
    *name = text::ToWide(client.authority);
    return sOk;
  });
}

// Joins both parts, as in "corp\bob", or gives "bob" alone when the context names no authority.
result_t SspiSecureSession::GetUserName(wstring_t* name) {
  return Guarded(tracer(), nullptr, [&] {
    platform::ClientName client;
    if (const platform::SecurityStatus status = GetClientName(&client)) {
      return Fail(", cannot get user name from context, ", status);
    }
    *name = text::ToWide(client.authority.empty() ? client.user
                                                  : client.authority + '\\' + client.user);
    return sOk;
  });
}

result_t SspiSecureSession::GetClientInfo(RecordRef* info) {
  *info = client_info_;
  return sOk;
}

ISecurityContextImpersonation* SspiSecureSession::GetImpersonation() {
  // Null on a client, where ImpersonateClient and RevertImpersonation would answer eNotSupported.
  return is_server_ ? this : nullptr;
}

result_t SspiSecureSession::ImpersonateClient() {
  if (const result_t result = CheckServer(); Failed(result)) return result;
  const Lock lock(mutex_);
  if (!HasContext()) return Refuse(tracer(), "m_contextHandle", eInvalidState);
  return Guarded(tracer(), nullptr, [&] {
    // Changes the identity of the calling thread, so RevertImpersonation has to be called on that
    // same thread.
    const platform::SecurityStatus status = context_->ImpersonateClient();
    return status ? Fail(", cannot impersonate with the remote security context, ", status) : sOk;
  });
}

result_t SspiSecureSession::RevertImpersonation() {
  if (const result_t result = CheckServer(); Failed(result)) return result;
  const Lock lock(mutex_);
  // Goes on without a context, as the thread may still act for a client whose context Shutdown has
  // dropped.
  if (!HasContext()) {
    Trace(tracer(), kTraceInfo) << "rmt\tfallback to the generic thread deimpersonation";
  }
  // Goes back to the process's own identity, not to a user the thread acted for earlier, unlike
  // ThreadUserRestorer.
  const platform::Error error = platform::RevertToProcess();
  if (!error) return sOk;
  if (HasContext()) {
    return Fail(", cannot revert impersonation with the remote security context, ",
                platform::kNoImpersonation);
  }
  Trace(tracer(), kTraceError) << FailedCheck{"RevertToSelf()"} << ", cannot revert impersonation, "
                               << std::uint32_t{error};
  return eUnspecified;
}

result_t SspiSecureSession::TakeFrame(std::uint32_t largest_payload, FrameContent* content) {
  const result_t result =
      ReadFrame(tracer(), received_.bytes(), largest_payload, content, &needed_);
  // `content` still points into the queue after the drop. That works because Drop only moves an
  // offset; the bytes stay put until the queue grows, so the views must be used before the mutex
  // is released.
  if (result == sOk) received_.Drop(std::exchange(needed_, 0));
  return result;
}

// A client that the host has rejected keeps its context, and with it its name, but gets no further.
result_t SspiSecureSession::CheckDataMayFlow() {
  if (!HasContext()) return Refuse(tracer(), "m_contextHandle", eInvalidState);
  // handshake_ has no value before the handshake ends and so differs from sOk; data is refused
  // then as well as after a failure.
  return handshake_ == sOk ? sOk : Refuse(tracer(), "handshake_ == sOk", eUnspecified);
}

result_t SspiSecureSession::CheckServer() {
  if (is_server_) return sOk;
  return Refuse(tracer(), "m_serverSecurity.package != oxu::remoting::sspi_package::Nothing",
                eNotSupported);
}

platform::SecurityStatus SspiSecureSession::GetClientName(platform::ClientName* name) {
  // Takes the mutex itself, so callers must not hold it.
  const Lock lock(mutex_);
  // Does not look at handshake_, so the callback can ask for the name while it is still deciding.
  return context_ ? context_->GetClientName(name) : platform::kNotEstablished;
}

// The status goes to the trace alone; callers get eUnspecified whatever it was.
result_t SspiSecureSession::Fail(const char* text, platform::SecurityStatus status,
                                 SourcePosition at) {
  Trace(tracer(), kTraceError) << FailedCheck{"status == ((HRESULT)0x00000000L)", at} << text
                               << "0x" << Hex(status);
  return eUnspecified;
}

}  // namespace oxu::secure_transport
