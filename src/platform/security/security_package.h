// The system's ways to prove who one is: NTLM, Kerberos, and Negotiate, which chooses between them.
//
// All three are GSSAPI's; NTLM needs its plug-in gss-ntlmssp, which finds the users that it accepts
// in the file that NTLM_USER_FILE names. Operations may wait for a Kerberos server.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <oxu/runtime/text/secure_string.h>

#include "platform/process/identity.h"

struct gss_cred_id_struct;
struct gss_ctx_id_struct;

namespace oxu::platform {

enum class SecurityPackage { kNtlm, kKerberos, kNegotiate };

// A failure that has no name here keeps GSSAPI's major status.
enum [[nodiscard]] SecurityStatus : std::uint32_t{
    kSecurityOk = 0,
    kContinueNeeded = 0x00090312,
    kTargetUnknown = 0x80090303,
    kSecurityInternalError = 0x80090304,
    kPackageNotFound = 0x80090305,
    kInvalidToken = 0x80090308,
    kNoImpersonation = 0x8009030B,
    kLogonDenied = 0x8009030C,
    kUnknownCredentials = 0x8009030D,
    kNoCredentials = 0x8009030E,
    kMessageAltered = 0x8009030F,
    kOutOfSequence = 0x80090310,
    kNotEstablished = 0x80090301,
    kNotEncrypted = 0x80090329,
};

// All in UTF-8. The domain may be empty.
struct ExplicitUser {
  std::string name;
  std::string domain;
  secure_string_t password;
};

// Who began an exchange, in UTF-8.
struct ClientName {
  std::string user;
  std::string authority;  // the realm or domain; NTLM may have none
};

using SecurityToken = std::vector<std::uint8_t>;

class SecurityCredentials {
 public:
  SecurityCredentials() = default;
  SecurityCredentials(SecurityCredentials&& other) noexcept { *this = std::move(other); }
  SecurityCredentials& operator=(SecurityCredentials&& other) noexcept;
  ~SecurityCredentials();

  // A client's, for a named user. Nothing is tried yet: a wrong password shows in the exchange.
  SecurityCredentials(SecurityPackage package, ExplicitUser user)
      : package_(package), user_(std::move(user)) {}

  // A client's, of the user that the calling thread acts for: their Kerberos tickets. The system
  // keeps no secret with which NTLM could do the same, so that fails unless the plug-in has been
  // given one for the process's own user.
  SecurityStatus AcquireForCurrentUser(SecurityPackage package);

  // A server's: the keys of the process.
  SecurityStatus AcquireForServer(SecurityPackage package);

  bool is_valid() const { return handle_ || user_; }

 private:
  friend class SecurityContext;

  SecurityStatus LogOn();

  SecurityPackage package_ = SecurityPackage::kNegotiate;
  std::optional<ExplicitUser> user_;   // until it is logged on
  std::optional<UserIdentity> owner_;  // of the file of tickets, when that is another user
  gss_cred_id_struct* handle_ = nullptr;
};

// One side of one exchange, for one thread at a time. A step takes the peer's latest token, none at
// first, and gives the one to send, which may be empty. It answers kContinueNeeded while it awaits
// another.
class SecurityContext {
 public:
  enum Protection { kUnprotected, kProtected };  // whether messages shall be sealed afterwards

  SecurityContext() = default;
  SecurityContext(const SecurityContext&) = delete;
  SecurityContext& operator=(const SecurityContext&) = delete;
  ~SecurityContext();

  // `target` is "service/host"; only NTLM can do without.
  SecurityStatus Initiate(SecurityCredentials& credentials, std::string_view target,
                          Protection protection, std::span<const std::uint8_t> input,
                          SecurityToken* output);

  SecurityStatus Accept(const SecurityCredentials& credentials, std::span<const std::uint8_t> input,
                        SecurityToken* output);

  // Whether a step has succeeded.
  bool is_begun() const { return handle_ != nullptr; }

  // Whether the exchange has succeeded, messages can be sealed, and the client has a name.
  bool is_protected() const;

  // Encrypts `data` in place. The token travels with it.
  SecurityStatus Seal(std::span<std::uint8_t> data, SecurityToken* token);
  // Fails for a message that was changed, not encrypted, or opened before.
  SecurityStatus Unseal(std::span<const std::uint8_t> token, std::span<const std::uint8_t> data,
                        std::vector<std::uint8_t>* plain);

  SecurityStatus GetClientName(ClientName* name) const;

  // The calling thread acts for the account that the package maps the client to, as after
  // ImpersonateUser. kNoImpersonation when there is none or the process may not; the thread then
  // acts as before.
  SecurityStatus ImpersonateClient() const;

  // GSSAPI's own words for the latest failure.
  const std::string& reason() const { return reason_; }

 private:
  SecurityStatus Conclude(std::uint32_t major, std::uint32_t minor);

  gss_ctx_id_struct* handle_ = nullptr;
  bool established_ = false;
  std::uint32_t granted_ = 0;  // GSSAPI's flags
  std::string reason_;
};

}  // namespace oxu::platform
