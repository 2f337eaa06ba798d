/*
 * Acquires the credentials with which a session enters its handshake. A server takes those that
 * the package has for servers, and a client without a user name takes the calling thread's. With a
 * name, the client first logs the user on through the host's IUserLogon and acquires credentials
 * while the thread acts for that user; if this fails, it hands name and password to the platform.
 * ThreadUserRestorer encloses the first attempt, so the thread has its former identity back before
 * the second one starts.
 */
#include "network_services/secure_transport/sspi/credentials.h"

#include <string_view>

#include <oxu/network_services/secure_transport/user_logon.h>
#include <oxu/runtime/value/crc32.h>

#include "oxu/runtime/trace/unrecoverable_error.h"
#include "platform/process/os_info.h"

namespace oxu::secure_transport {
namespace {

// The view points into `text`, which must outlive it.
std::u16string_view UnitsOf(const secure_wstring_t& text) { return {text.data(), text.size()}; }

// Converts UTF-16 to UTF-8 straight into a secure string, so no ordinary string holds the secret
// in between. A failed conversion raises.
secure_string_t NarrowSecretly(std::u16string_view wide) {
  secure_string_t narrow;
  ThrowIfFailed(text::ConvertEx<text::Utf16CharConverter, text::Utf8CharConverter>(wide, narrow));
  return narrow;
}

// Stands for the name in the trace.
std::uint32_t ChecksumOf(const secure_wstring_t& name) {
  const auto* bytes = reinterpret_cast<const char*>(name.data());
  return Crc32Of({bytes, name.size() * sizeof(char16_t)});
}

// Splits at the first '@' or '\'. "bob@corp" gives name bob and domain corp; "corp\bob" first
// gives the halves the wrong way round, and the swap puts them right.
platform::ExplicitUser ToExplicitUser(const secure_wstring_t& name,
                                      const secure_wstring_t& password) {
  const secure_string_t narrow = NarrowSecretly(UnitsOf(name));
  const std::string_view whole(narrow.data(), narrow.size());
  platform::ExplicitUser user{{}, {}, NarrowSecretly(UnitsOf(password))};
  const std::size_t mark = whole.find_first_of("@\\");
  // Without a mark the count is npos, which takes the whole text, and the domain stays empty.
  user.name = whole.substr(0, mark);
  if (mark == whole.npos) return user;
  user.domain = whole.substr(mark + 1);
  if (whole[mark] == '\\') user.name.swap(user.domain);
  return user;
}

// Passes on one of three forms: "corp\bob" goes as bob with domain corp, "bob@corp" goes whole
// with a null domain, and "bob" goes with ".", the Windows notation for the local machine. A host
// without IUserLogon gives eNotSupported, which the caller treats like a failed logon.
result_t LogOnUser(IServiceLocator* locator, const secure_wstring_t& name,
                   const secure_wstring_t& password, LogonToken* token) {
  ObjectPtr<IUserLogon> logon;
  if (Failed(GetInterface(locator, logon))) return eNotSupported;
  const std::u16string_view whole = UnitsOf(name);
  if (const std::size_t mark = whole.find(u'\\'); mark != whole.npos) {
    // The domain ends in the middle of `name` and needs a terminated copy; the user part runs to
    // the end and is passed in place.
    const secure_wstring_t domain(name.data(), mark);
    return logon->LogOn(name.c_str() + mark + 1, domain.c_str(), password.c_str(), token);
  }
  const bool principal = whole.find(u'@') != whole.npos;
  return logon->LogOn(name.c_str(), principal ? nullptr : u".", password.c_str(), token);
}

// Whether the thread now acts for the user.
bool ActAsLoggedOnUser(IServiceLocator* locator, TracerRef tracer, const secure_wstring_t& name,
                       const secure_wstring_t& password) {
  LogonToken token;
  if (const result_t result = LogOnUser(locator, name, password, &token); Failed(result)) {
    const platform::OsInfo& system = platform::GetOsInfo();
    Trace(tracer, kTraceDebug) << "Secure session: cannot login user, 0x" << Hex(result, 0)
                               << " or incompatible OS Version(" << system.major << "."
                               << system.minor << ") - authenticate in another way";
    return false;
  }
  // One constant serves as the required type and as the lowest level, so changing it affects both
  // tests.
  if (token.type == LogonToken::kImpersonation && token.level >= LogonToken::kImpersonation) {
    const platform::Error error = platform::ImpersonateUser(
        {token.user, token.group, {token.groups.begin(), token.groups.end()}});
    if (!error) return true;
    Trace(tracer, kTraceDebug) << "Secure session: cannot get token statistics, 0x"
                               << Hex(error, 0);
    // Falls through to the next trace line, which then shows the type and level of an empty token.
    token = {};
  }
  Trace(tracer, kTraceDebug) << "Secure session: user logged in with too low impersonation level "
                             << token.type << "#" << token.level
                             << " - authenticate in another way";
  return false;
}

platform::SecurityCredentials CredentialsOfThread(const PackageInfo& package) {
  platform::SecurityCredentials credentials;
  Require(credentials.AcquireForCurrentUser(package.mechanism) == platform::kSecurityOk);
  return credentials;
}

// Empty when the logon, the impersonation or the acquisition fails; the caller then has another
// way left, so none of these needs to raise.
std::optional<platform::SecurityCredentials> CredentialsViaToken(IServiceLocator* locator,
                                                                 TracerRef tracer,
                                                                 const PackageInfo& package,
                                                                 const secure_wstring_t& name,
                                                                 const secure_wstring_t& password) {
  // Must be made before the thread changes its identity, because it remembers the identity it
  // finds. It restores that on each way out, after the result has been produced.
  const ThreadUserRestorer restorer;
  if (!ActAsLoggedOnUser(locator, tracer, name, password)) return std::nullopt;
  // A logon leaves nothing for NTLM, and not every one leaves tickets.
  platform::SecurityCredentials credentials;
  if (credentials.AcquireForCurrentUser(package.mechanism)) return std::nullopt;
  return credentials;
}

void TraceCreation(TracerRef tracer, const char* side, const PackageInfo& package,
                   const char* suffix) {
  Trace(tracer, kTraceDebug) << "Secure session: created " << side << " SSPI session with package "
                             << package.name << " - " << package.comment << ", capabilities 0x"
                             << Hex(kPackageCapabilities, 0) << suffix;
}

}  // namespace

platform::SecurityCredentials AcquireServerCredentials(TracerRef tracer,
                                                       const PackageInfo& package) {
  platform::SecurityCredentials credentials;
  // Any status but kSecurityOk raises, so the creation is traced only for credentials that were
  // really acquired.
  Require(credentials.AcquireForServer(package.mechanism) == platform::kSecurityOk);
  TraceCreation(tracer, "server", package, "");
  return credentials;
}

platform::SecurityCredentials AcquireClientCredentials(IServiceLocator* locator, TracerRef tracer,
                                                       const PackageInfo& package,
                                                       const optional_t<Credentials>& user) {
  ObjectPtr<IMemoryCryptor> cryptor;
  if (const result_t result = GetInterface(locator, cryptor); Failed(result)) {
    ThrowCheckResultFailed(result);
  }
  // No `user` and a user with an empty name are treated alike: the thread's credentials are used
  // and the password is not decrypted.
  const secure_wstring_t name = user ? cryptor->DecryptWideString(user->userName) : u"";
  if (name.empty()) {
    platform::SecurityCredentials credentials = CredentialsOfThread(package);
    TraceCreation(tracer, "client", package, "");
    return credentials;
  }

  Trace(tracer, kTraceDebug) << "Secure session: user 0x" << Hex(ChecksumOf(name), 0);
  const secure_wstring_t password = cryptor->DecryptWideString(user->password);
  if (auto credentials = CredentialsViaToken(locator, tracer, package, name, password)) {
    TraceCreation(tracer, "client", package, ", explicit credentials via token");
    return std::move(*credentials);
  }
  // Without a password there is nothing to pass on explicitly, so the calling thread's credentials
  // are taken although a name was given.
  platform::SecurityCredentials credentials =
      password.empty()
          ? CredentialsOfThread(package)
          : platform::SecurityCredentials(package.mechanism, ToExplicitUser(name, password));
  TraceCreation(tracer, "client", package, ", explicit credentials");
  return credentials;
}

ThreadUserRestorer::~ThreadUserRestorer() {
  // Also the way out when the logon failed before any impersonation: nothing has changed then.
  if (platform::ImpersonatedUser() == former_) return;
  // An empty former_ means that the thread acted as the process itself. Either call answers
  // nonzero on failure.
  if (former_ ? platform::ImpersonateUser(*former_) : platform::RevertToProcess()) {
    AbortOnUnrecoverableError();
  }
}

}  // namespace oxu::secure_transport
