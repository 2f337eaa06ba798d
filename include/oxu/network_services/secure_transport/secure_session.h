// One end of an authenticated, encrypted connection. It touches no socket: its owner moves the
// bytes.
//
//   for (;;) {
//     const result_t result = session->DoHandshake();
//     ... send all that GetNetworkData gives, also after a failure ...
//     if (result != sMoreDataNeeded) break;
//     ... receive, and PutNetworkData ...
//   }
//
// A server, too, begins with DoHandshake, before it has received anything.
// Then Encrypt and GetNetworkData are the way out, PutNetworkData and Decrypt the way in.
#pragma once

#include <cstdint>

#include <oxu/network_services/secure_transport/record_ref.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/ip_address.h>
#include <oxu/runtime/value/range.h>

namespace oxu::remoting {

// A success: put more of the peer's bytes and call again.
inline constexpr result_t sMoreDataNeeded = 0x20010001;
inline constexpr result_t eSessionClosed = static_cast<result_t>(0x80020223);  // by the peer
inline constexpr result_t eTlsFailure = static_cast<result_t>(0x80020227);
inline constexpr result_t ePeerNotVerified = static_cast<result_t>(0x80020228);

// What the owner of a connection tells about it, for the host's own callbacks.
struct TcpClientInfo {
  static constexpr serid_t SerId = 0xC4E290E2;

  ip_endpoint_t remoteEndpoint;
  ip_endpoint_t localEndpoint;
};

// Several threads may drive one session, a reader and a writer for instance.
struct ISecureSession : Interface<0x096A94D7> {
  virtual result_t PutNetworkData(byte_range_t networkIn) = 0;
  // Fills the range with bytes to send and shrinks it to them; empty when there are none.
  virtual result_t GetNetworkData(range_t<>* networkOut) = 0;
  // sOk when the session is established. Data that came with the peer's last handshake message is
  // then waiting for Decrypt.
  virtual result_t DoHandshake() = 0;
  // Takes all of the data, which must not be empty. Some kinds of session encrypt it in place.
  // With sMoreDataNeeded the handshake isn't over, and nothing was taken.
  virtual result_t Encrypt(range_t<> data) = 0;
  // Fills the range with received data and shrinks it to that. All has been taken when the range
  // comes back empty, with sOk or sMoreDataNeeded.
  virtual result_t Decrypt(range_t<>* data) = 0;
  // sMoreDataNeeded while the peer's own notice of the close is still to come.
  virtual result_t Shutdown() = 0;
  // Takes a TcpClientInfo, before the handshake.
  virtual result_t SetClientInfo(RecordRef info) = 0;
};

// Sessions by Kerberos, NTLM or Negotiate have three more interfaces.

// Who the client is, once the session is established.
struct ISecurityContextInfo : Interface<0x3BB3BA8F> {
  virtual result_t GetAuthorityName(wstring_t* name) = 0;  // the realm or domain that vouched
  virtual result_t GetUserName(wstring_t* name) = 0;       // "AUTHORITY\user"
  // Refers to the session's TcpClientInfo, which lives as long as the session.
  virtual result_t GetClientInfo(RecordRef* info) = 0;
};

// Both act on the calling thread; eNotSupported in a client's session.
struct ISecurityContextImpersonation : Interface<0xE4B9137D> {
  // The thread's file accesses are the client's from now on. eUnspecified when the client has no
  // account on this machine, or the process may not act for that account. A thread that the host
  // starts meanwhile from this one acts for the client as well, and for ever: start none.
  virtual result_t ImpersonateClient() = 0;
  virtual result_t RevertImpersonation() = 0;
};

struct IImpersonationProvider : Interface<0x4A3B0BE1> {
  // Without a new reference; null in a client's session.
  virtual ISecurityContextImpersonation* GetImpersonation() = 0;
};

}  // namespace oxu::remoting
