/*
 * Turns result codes and exceptions into words for a user. ThrowIfFailedOn attaches the name of
 * the thing concerned to the exception as a property, and Explain for exceptions reads it back and
 * puts it in front of the words for the code. Those come from a table here, or else from
 * HttpsErrorText.
 */
#include <oxu/host/explain.h>

#include <cstdio>
#include <utility>

#include <oxu/host/remoting/connection.h>
#include <oxu/network_services/http/http_errors.h>

namespace oxu::host {
namespace {

// The property's key, under which ThrowIfFailedOn writes and Explain reads; both must use the same
// one.
constexpr char kNameOfThing[] = "oxu.name";

}  // namespace

std::string Explain(result_t result) {
  using namespace network_services;
  // These three texts serve two codes each. They are static because a constexpr table can only
  // hold addresses of objects with static storage.
  static constexpr char kAnswerNotYetValid[] =
      "the answer on the certificate's revocation is not valid yet";
  static constexpr char kAnswerExpired[] =
      "the answer on the certificate's revocation is out of date";
  static constexpr char kRevocationUnknown[] =
      "nobody could say whether the certificate has been revoked";
  constexpr std::pair<result_t, const char*> kWords[] = {
      {eInvalidSslCertificatesPath, "the trusted certificates could not be read"},
      {eInvalidUrl, "the address is not valid"},
      {eCouldntResolveHost, "the server's name is not known"},
      {eCouldntResolveProxy, "the proxy's name is not known"},
      {eCouldntConnect, "no connection could be made"},
      {eTooManyRedirects, "the server redirects too often"},
      {eSslConnectError, "the TLS handshake has failed"},
      {eInvalidPeerCertificate, "the certificate could not be verified"},
      {eProxyConnectForbidden, "the proxy does not allow this connection"},
      {eProxyConnectNoAuth, "the proxy wants other credentials"},
      {eProxyConnectOther, "the proxy could not make the connection"},
      {eUnsupportedProtocol, "addresses of this kind are not supported"},
      {eUnexpectedTlsProtocol, "the server's version of TLS is not allowed"},
      {eUnexpectedSignatureAlgorithm, "a certificate is signed in a way that is not allowed"},
      {eUnexpectedCypherSuite, "the server's encryption is not allowed"},
      {eUnexpectedKeySize, "a certificate's key is too short"},
      {eUntrustedOscpSignature,
       "the answer on the certificate's revocation is not signed as it must be"},
      {eUntrustedCrlSignature, "the list of revoked certificates is not signed as it must be"},
      {eCertificateUntrustedByOscpStappling, "the certificate has been revoked"},
      {eCertificateUntrustedByOscp, "the certificate has been revoked"},
      {eServerCertificateIsRevoked, "the certificate has been revoked"},
      {eServerCertificateIsNotYetValid, "the certificate is not valid yet"},
      {eServerCertificateHasExpired, "the certificate has expired"},
      {eCrlIsNotYetValid, "the list of revoked certificates is not valid yet"},
      {eCrlHasExpired, "the list of revoked certificates is out of date"},
      {eOcspResponseIsNotYetValid, kAnswerNotYetValid},
      {eOcspResponseHasExpired, kAnswerExpired},
      {eOcspStapplingResponseIsNotYetValid, kAnswerNotYetValid},
      {eOcspStapplingResponseHasExpired, kAnswerExpired},
      {eUnexpectedNetworkErrorOnCertificateRevocation, kRevocationUnknown},
      {eCertificateRevocationRequestLimitExceeded, kRevocationUnknown},
      {eUnexpectedNetworkError, "the connection has broken"},
      {remoting::eSessionClosed, "the connection to the other process has ended"},
      {remoting::eSendFailed, "the call could not be sent to the other process"},
      {remoting::eUnreadableMessage, "the other process has sent an unreadable message"},
      {remoting::eTlsFailure, "the TLS session with the other process has failed"},
      {remoting::ePeerNotVerified, "the other process could not be verified"},
      {eTooManyCalls, "the other process serves too many calls"}};
  // The first match wins, so a second entry for the same code would have no effect.
  for (const auto& [code, words] : kWords) {
    if (code == result) return words;
  }
  std::string text(HttpsErrorText(result));
  // Only this exact text counts as no answer. The number is then added, so that the code can still
  // be looked up: 0x80004005 gives "Unknown result code 0x80004005". That ending takes 11
  // characters and a NUL, which fit into 16.
  if (text == "Unknown result code") {
    char number[16];
    std::snprintf(number, sizeof number, " 0x%08X", static_cast<unsigned>(result));
    text += number;
  }
  return text;
}

std::string Explain(const std::exception& error) {
  const auto* const own = dynamic_cast<const exception*>(&error);
  // Exceptions of other types carry no result code, so their own text has to do.
  if (!own) return error.what();
  const auto name = own->GetProperty<string_t>(kNameOfThing);
  // With the name "a.txt" the answer is "a.txt: " and then the words; an exception raised without
  // a name gives the words alone.
  return (name ? name->c_str() + std::string(": ") : "") + Explain(own->GetResultCode());
}

// Does nothing on success. The name is copied into a string_t that goes with the exception, so the
// caller's view need not outlive the throw.
void ThrowIfFailedOn(std::string_view name, result_t result, SourcePosition at) {
  if (Succeeded(result)) return;
  ResultCodeException error(result, at);
  error.SetProperty(kNameOfThing, string_t(name));
  throw error;
}

}  // namespace oxu::host
