#include "platform/security/security_package.h"

#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <utility>

#include <gssapi/gssapi.h>
#include <gssapi/gssapi_ext.h>

#include <oxu/runtime/text/ascii.h>

namespace oxu::platform {
namespace {

gss_OID MechanismOf(SecurityPackage package) {
  static constinit char ntlm[] = "\x2b\x06\x01\x04\x01\x82\x37\x02\x02\x0a";
  static constinit char kerberos[] = "\x2a\x86\x48\x86\xf7\x12\x01\x02\x02";
  static constinit char spnego[] = "\x2b\x06\x01\x05\x05\x02";
  static constinit gss_OID_desc mechanisms[] = {
      {sizeof ntlm - 1, ntlm}, {sizeof kerberos - 1, kerberos}, {sizeof spnego - 1, spnego}};
  return &mechanisms[static_cast<int>(package)];
}

SecurityStatus StatusOf(OM_uint32 major) {
  if (!GSS_ERROR(major)) return major & GSS_S_CONTINUE_NEEDED ? kContinueNeeded : kSecurityOk;
  switch (GSS_ROUTINE_ERROR(major)) {
    case GSS_S_BAD_MECH:
      return kPackageNotFound;
    case GSS_S_BAD_NAME:
    case GSS_S_BAD_NAMETYPE:
      return kTargetUnknown;
    case GSS_S_NO_CRED:
    case GSS_S_CREDENTIALS_EXPIRED:
      return kNoCredentials;
    case GSS_S_DEFECTIVE_CREDENTIAL:
      return kUnknownCredentials;
    case GSS_S_DEFECTIVE_TOKEN:
      return kInvalidToken;
    case GSS_S_BAD_SIG:
      return kMessageAltered;
    // The mechanisms say no more of a wrong password or an unknown user.
    case GSS_S_FAILURE:
      return kLogonDenied;
  }
  return static_cast<SecurityStatus>(major);
}

// Bytes that GSSAPI only reads.
gss_buffer_desc View(const void* data, std::size_t size) { return {size, const_cast<void*>(data)}; }

// Bytes that it gives.
struct Buffer : gss_buffer_desc {
  Buffer() : gss_buffer_desc{} {}
  Buffer(const Buffer&) = delete;
  ~Buffer() {
    OM_uint32 minor;
    gss_release_buffer(&minor, this);
  }

  const std::uint8_t* begin() const { return static_cast<const std::uint8_t*>(value); }
  const std::uint8_t* end() const { return begin() + length; }

  // Some mechanisms count a terminator.
  std::string text() const { return {begin(), length != 0 && end()[-1] == 0 ? end() - 1 : end()}; }
};

class Name {
 public:
  Name() = default;
  Name(const Name&) = delete;
  ~Name() {
    OM_uint32 minor;
    gss_release_name(&minor, &name_);
  }

  OM_uint32 Import(std::string_view text, gss_OID type) {
    // What follows a NUL would be dropped, and another name be meant.
    if (text.find('\0') != text.npos) return GSS_S_BAD_NAME;
    OM_uint32 minor;
    gss_buffer_desc buffer = View(text.data(), text.size());
    return gss_import_name(&minor, &buffer, type, &name_);
  }

  OM_uint32 TakeClientOf(gss_ctx_id_t context, gss_OID* mechanism) {
    OM_uint32 minor;
    return gss_inquire_context(&minor, context, &name_, nullptr, nullptr, mechanism, nullptr,
                               nullptr, nullptr);
  }

  gss_name_t get() const { return name_; }

 private:
  gss_name_t name_ = GSS_C_NO_NAME;
};

// New tickets are written to a file that its owner may have replaced with a link to any other.
class ActAsOwner {
 public:
  explicit ActAsOwner(const std::optional<UserIdentity>& owner)
      : former_(ImpersonatedUser()), failed_(owner && ImpersonateUser(*owner)) {}
  ActAsOwner(const ActAsOwner&) = delete;
  ~ActAsOwner() {
    if (ImpersonatedUser() == former_) return;
    if (former_ ? ImpersonateUser(*former_) : RevertToProcess()) std::abort();
  }

  bool failed() const { return failed_; }

 private:
  const std::optional<UserIdentity> former_;
  const bool failed_;
};

// Kerberos knows a domain as a realm, in capitals; NTLM understands that form too.
std::string FullName(SecurityPackage package, const ExplicitUser& user) {
  if (user.domain.empty()) return user.name;
  if (package == SecurityPackage::kNtlm) return user.domain + "\\" + user.name;
  std::string realm = user.domain;
  for (char& letter : realm) letter = text::ToUpperAscii(letter);
  return user.name + "@" + realm;
}

// GSSAPI wants one even where the mechanism has no use for it.
std::string HostBasedName(std::string_view target) {
  std::string name(target.empty() ? "host/localhost" : target);
  if (const std::size_t slash = name.find('/'); slash != name.npos) name[slash] = '@';
  return name;
}

std::optional<UserIdentity> FindAccount(const std::string& name) {
  if (name.find('\0') != name.npos) return std::nullopt;
  passwd entry;
  passwd* found = nullptr;
  std::vector<char> texts(1024);
  while (getpwnam_r(name.c_str(), &entry, texts.data(), texts.size(), &found) == ERANGE) {
    texts.resize(texts.size() * 2);
  }
  if (!found) return std::nullopt;
  UserIdentity account{entry.pw_uid, entry.pw_gid, {}};
  int count = 16;
  do {
    account.groups.resize(static_cast<std::size_t>(count));
  } while (getgrouplist(entry.pw_name, entry.pw_gid, account.groups.data(), &count) < 0);
  account.groups.resize(static_cast<std::size_t>(count));
  return account;
}

}  // namespace

SecurityCredentials& SecurityCredentials::operator=(SecurityCredentials&& other) noexcept {
  std::swap(package_, other.package_);
  std::swap(user_, other.user_);
  std::swap(owner_, other.owner_);
  std::swap(handle_, other.handle_);
  return *this;
}

SecurityCredentials::~SecurityCredentials() {
  OM_uint32 minor;
  if (handle_) gss_release_cred(&minor, &handle_);
}

SecurityStatus SecurityCredentials::AcquireForCurrentUser(SecurityPackage package) {
  *this = {};
  package_ = package;
  OM_uint32 minor;
  gss_OID_set_desc mechanisms{1, MechanismOf(package)};
  const std::optional<UserIdentity>& user = ImpersonatedUser();
  if (!user || user->user == geteuid()) {
    const OM_uint32 major = gss_acquire_cred(&minor, GSS_C_NO_NAME, GSS_C_INDEFINITE, &mechanisms,
                                             GSS_C_INITIATE, &handle_, nullptr, nullptr);
    return major == GSS_S_FAILURE ? kNoCredentials : StatusOf(major);
  }

  // GSSAPI's defaults are the process's. Of another user it can be given only the tickets, in the
  // place where the system keeps them.
  if (package == SecurityPackage::kNtlm) return kNoCredentials;
  owner_ = user;
  const std::string tickets = "FILE:/tmp/krb5cc_" + std::to_string(user->user);
  gss_key_value_element_desc places[] = {
      {"ccache", tickets.c_str()}, {"client_keytab", "MEMORY:"}, {"ntlmssp_keyfile", "/dev/null"}};
  const gss_key_value_set_desc store{std::size(places), places};
  const OM_uint32 major =
      gss_acquire_cred_from(&minor, GSS_C_NO_NAME, GSS_C_INDEFINITE, &mechanisms, GSS_C_INITIATE,
                            &store, &handle_, nullptr, nullptr);
  return major == GSS_S_FAILURE ? kNoCredentials : StatusOf(major);
}

SecurityStatus SecurityCredentials::AcquireForServer(SecurityPackage package) {
  *this = {};
  package_ = package;
  OM_uint32 minor;
  gss_OID_set_desc mechanisms{1, MechanismOf(package)};
  const OM_uint32 major = gss_acquire_cred(&minor, GSS_C_NO_NAME, GSS_C_INDEFINITE, &mechanisms,
                                           GSS_C_ACCEPT, &handle_, nullptr, nullptr);
  return major == GSS_S_FAILURE ? kNoCredentials : StatusOf(major);
}

SecurityStatus SecurityCredentials::LogOn() {
  if (handle_) return kSecurityOk;
  if (!user_) return kNoCredentials;
  Name name;
  if (GSS_ERROR(name.Import(FullName(package_, *user_), GSS_C_NT_USER_NAME))) {
    return kUnknownCredentials;
  }
  OM_uint32 minor;
  gss_OID_set_desc mechanisms{1, MechanismOf(package_)};
  gss_buffer_desc password = View(user_->password.data(), user_->password.size());
  const OM_uint32 major =
      gss_acquire_cred_with_password(&minor, name.get(), &password, GSS_C_INDEFINITE, &mechanisms,
                                     GSS_C_INITIATE, &handle_, nullptr, nullptr);
  if (GSS_ERROR(major)) return major == GSS_S_BAD_MECH ? kPackageNotFound : kLogonDenied;
  user_.reset();
  return kSecurityOk;
}

SecurityContext::~SecurityContext() {
  OM_uint32 minor;
  if (handle_) gss_delete_sec_context(&minor, &handle_, GSS_C_NO_BUFFER);
}

SecurityStatus SecurityContext::Initiate(SecurityCredentials& credentials, std::string_view target,
                                         Protection protection, std::span<const std::uint8_t> input,
                                         SecurityToken* output) {
  if (const SecurityStatus status = credentials.LogOn()) return status;
  Name name;
  if (GSS_ERROR(name.Import(HostBasedName(target), GSS_C_NT_HOSTBASED_SERVICE))) {
    return kTargetUnknown;
  }
  const ActAsOwner owner(credentials.owner_);
  if (owner.failed()) return kNoCredentials;
  const OM_uint32 flags =
      protection == kProtected ? GSS_C_REPLAY_FLAG | GSS_C_CONF_FLAG | GSS_C_INTEG_FLAG : 0;
  OM_uint32 minor = 0;
  gss_buffer_desc received = View(input.data(), input.size());
  Buffer token;
  const OM_uint32 major = gss_init_sec_context(
      &minor, credentials.handle_, &handle_, name.get(), MechanismOf(credentials.package_), flags,
      GSS_C_INDEFINITE, GSS_C_NO_CHANNEL_BINDINGS, &received, nullptr, &token, &granted_, nullptr);
  output->assign(token.begin(), token.end());
  return Conclude(major, minor);
}

SecurityStatus SecurityContext::Accept(const SecurityCredentials& credentials,
                                       std::span<const std::uint8_t> input, SecurityToken* output) {
  // GSSAPI would take every package that the system has.
  if (!credentials.handle_) return kNoCredentials;
  OM_uint32 minor = 0;
  gss_buffer_desc received = View(input.data(), input.size());
  Buffer token;
  const OM_uint32 major = gss_accept_sec_context(&minor, &handle_, credentials.handle_, &received,
                                                 GSS_C_NO_CHANNEL_BINDINGS, nullptr, nullptr,
                                                 &token, &granted_, nullptr, nullptr);
  output->assign(token.begin(), token.end());
  return Conclude(major, minor);
}

bool SecurityContext::is_protected() const {
  constexpr OM_uint32 kNeeded = GSS_C_CONF_FLAG | GSS_C_INTEG_FLAG;
  return established_ && (granted_ & (kNeeded | GSS_C_ANON_FLAG)) == kNeeded;
}

SecurityStatus SecurityContext::Seal(std::span<std::uint8_t> data, SecurityToken* token) {
  if (!established_) return kNotEstablished;
  OM_uint32 minor;
  int encrypted = 0;
  gss_iov_buffer_desc pieces[] = {{GSS_IOV_BUFFER_TYPE_HEADER | GSS_IOV_BUFFER_FLAG_ALLOCATE, {}},
                                  {GSS_IOV_BUFFER_TYPE_DATA, {data.size(), data.data()}}};
  OM_uint32 major =
      gss_wrap_iov(&minor, handle_, 1, GSS_C_QOP_DEFAULT, &encrypted, pieces, std::size(pieces));
  Buffer header;
  static_cast<gss_buffer_desc&>(header) = pieces[0].buffer;
  token->assign(header.begin(), header.end());

  // NTLM can't work in place, but its message has the same two pieces.
  if (major == GSS_S_UNAVAILABLE) {
    Buffer message;
    major =
        gss_wrap(&minor, handle_, 1, GSS_C_QOP_DEFAULT, &pieces[1].buffer, &encrypted, &message);
    if (major == GSS_S_COMPLETE) {
      if (message.length < data.size()) return kSecurityInternalError;
      token->assign(message.begin(), message.end() - data.size());
      std::copy(message.end() - data.size(), message.end(), data.begin());
    }
  }
  if (major == GSS_S_FAILURE) return kSecurityInternalError;
  if (GSS_ERROR(major)) return StatusOf(major);
  return encrypted ? kSecurityOk : kNotEncrypted;
}

SecurityStatus SecurityContext::Unseal(std::span<const std::uint8_t> token,
                                       std::span<const std::uint8_t> data,
                                       std::vector<std::uint8_t>* plain) {
  if (!established_) return kNotEstablished;
  // The NTLM plug-in takes this many bytes for granted, and no other package has fewer.
  constexpr std::size_t kSmallestToken = 16;
  if (token.size() < kSmallestToken) return kInvalidToken;
  std::vector<std::uint8_t> joined(token.size() + data.size());
  std::copy(data.begin(), data.end(), std::copy(token.begin(), token.end(), joined.begin()));

  OM_uint32 minor;
  int encrypted = 0;
  gss_buffer_desc message = View(joined.data(), joined.size());
  Buffer opened;
  const OM_uint32 major = gss_unwrap(&minor, handle_, &message, &opened, &encrypted, nullptr);
  if (GSS_ERROR(major)) return major == GSS_S_FAILURE ? kMessageAltered : StatusOf(major);
  // To GSSAPI a replay is no error, only worth a remark.
  if (major != GSS_S_COMPLETE) return kOutOfSequence;
  if (!encrypted) return kNotEncrypted;
  plain->assign(opened.begin(), opened.end());
  return kSecurityOk;
}

SecurityStatus SecurityContext::GetClientName(ClientName* name) const {
  if (!established_) return kNotEstablished;
  OM_uint32 minor;
  Name client;
  gss_OID mechanism = GSS_C_NO_OID;
  Buffer shown;
  if (GSS_ERROR(client.TakeClientOf(handle_, &mechanism)) ||
      GSS_ERROR(gss_display_name(&minor, client.get(), &shown, nullptr))) {
    return kSecurityInternalError;
  }
  const std::string text = shown.text();
  *name = {text, {}};
  if (gss_oid_equal(mechanism, MechanismOf(SecurityPackage::kNtlm))) {
    const std::size_t end = text.find('\\');
    if (end != text.npos) *name = {text.substr(end + 1), text.substr(0, end)};
    return kSecurityOk;
  }
  // Kerberos puts a backslash before an at sign that belongs to a name.
  for (std::size_t at = 0; at < text.size(); at += text[at] == '\\' ? 2 : 1) {
    if (text[at] == '@') *name = {text.substr(0, at), text.substr(at + 1)};
  }
  return kSecurityOk;
}

SecurityStatus SecurityContext::ImpersonateClient() const {
  if (!established_) return kNotEstablished;
  OM_uint32 minor;
  Name client;
  gss_OID mechanism = GSS_C_NO_OID;
  Buffer local;
  if (GSS_ERROR(client.TakeClientOf(handle_, &mechanism)) ||
      GSS_ERROR(gss_localname(&minor, client.get(), mechanism, &local))) {
    return kNoImpersonation;
  }
  const std::optional<UserIdentity> account = FindAccount(local.text());
  if (!account) return kNoImpersonation;
  const std::optional<UserIdentity> former = ImpersonatedUser();
  if (!(account->user == geteuid() ? RevertToProcess() : ImpersonateUser(*account))) {
    return kSecurityOk;
  }
  if (former && ImpersonateUser(*former)) std::abort();
  return kNoImpersonation;
}

SecurityStatus SecurityContext::Conclude(std::uint32_t major, std::uint32_t minor) {
  established_ = major == GSS_S_COMPLETE;
  if (GSS_ERROR(major)) {
    OM_uint32 ignored;
    OM_uint32 more = 0;
    Buffer words;
    gss_display_status(&ignored, minor != 0 ? minor : major,
                       minor != 0 ? GSS_C_MECH_CODE : GSS_C_GSS_CODE, GSS_C_NO_OID, &more, &words);
    reason_.assign(words.begin(), std::find(words.begin(), words.end(), 0));
  }
  return StatusOf(major);
}

}  // namespace oxu::platform
