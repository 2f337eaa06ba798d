// One end of a connection that Kerberos, NTLM or Negotiate protects.
#pragma once

#include <mutex>
#include <optional>
#include <string>

#include "network_services/secure_transport/sspi/frame.h"
#include "network_services/secure_transport/sspi/packages.h"
#include "oxu/runtime/object/object.h"

namespace oxu::secure_transport {

// The interface knows no socket: the caller moves the network bytes itself through PutNetworkData
// and GetNetworkData, and byte queues hold what has been received, opened or prepared for sending.
// Which settings the constructor gets decides between server and client, and the const is_server_
// keeps that for life. The context exists from construction until Shutdown, and handshake_ stays
// empty for as long as the handshake has no final result.
class SspiSecureSession : public ObjectBase,
                          public Implements<ISecureSession, ISecurityContextInfo,
                                            IImpersonationProvider, ISecurityContextImpersonation> {
 public:
  SspiSecureSession(IServiceLocator* locator, const SspiServerSettings& settings);
  SspiSecureSession(IServiceLocator* locator, const SspiClientSettings& settings);

  result_t PutNetworkData(byte_range_t networkIn) override;
  result_t GetNetworkData(range_t<>* networkOut) override;
  result_t DoHandshake() override;
  result_t Encrypt(range_t<> data) override;
  result_t Decrypt(range_t<>* data) override;
  result_t Shutdown() override;
  result_t SetClientInfo(RecordRef info) override;

  result_t GetAuthorityName(wstring_t* name) override;
  result_t GetUserName(wstring_t* name) override;
  result_t GetClientInfo(RecordRef* info) override;

  ISecurityContextImpersonation* GetImpersonation() override;

  result_t ImpersonateClient() override;
  result_t RevertImpersonation() override;

 private:
  using Lock = std::unique_lock<std::recursive_mutex>;

  result_t Step(Lock& lock);
  result_t ExchangeTokens(byte_range_t received);
  result_t AskCallback(Lock& lock);
  result_t SealMessage(range_t<> data);
  result_t OpenNextMessage();
  // `content` stays valid until more is received.
  result_t TakeFrame(std::uint32_t largest_payload, FrameContent* content);
  result_t CheckDataMayFlow();
  result_t CheckServer();

  // The order of the two tests matters: after Shutdown the optional is empty and must not be
  // dereferenced.
  bool HasContext() const { return context_ && context_->is_begun(); }
  platform::SecurityStatus GetClientName(platform::ClientName* name);
  // Traces a failure of the package, and answers eUnspecified.
  result_t Fail(const char* text, platform::SecurityStatus status,
                SourcePosition at = SourcePosition::Here());

  // Held by reference, so the PackageInfo has to outlive the session.
  const PackageInfo& package_;
  const bool is_server_;
  const ObjectPtr<ISspiConnectionCallback> callback_;
  const string_t target_;
  TcpClientInfo client_info_;

  std::recursive_mutex mutex_;
  // Declared before context_ because members are destroyed in reverse order: the context goes
  // first, while the credentials still exist.
  platform::SecurityCredentials credentials_;
  std::optional<platform::SecurityContext> context_{std::in_place};  // until Shutdown
  bool first_step_ = true;
  std::optional<result_t> handshake_;  // how it has ended
  std::uint64_t needed_ = 0;           // received bytes without which no step is tried
  ByteQueue received_;
  ByteQueue plaintext_;
  ByteQueue output_;
};

}  // namespace oxu::secure_transport
