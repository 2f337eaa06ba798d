/*
 * Runs a single TCP connection, plain or through TLS, as coroutine steps on asio. The shared state
 * sits in State: connecting opens the socket, the upgrade lays a TLS stream over that same socket,
 * and reads and writes go through the stream whenever there is one. So the order is connect, then
 * if wanted upgrade and handshake, then read and write. Each step keeps the object alive and
 * registers a callback with its token, which marks the connection as closed at once and posts the
 * real close to the I/O context. The closed mark is never taken back, so an object serves for one
 * connection.
 */
#include "network_services/asio_client/connection/tcp_socket.h"

#include <atomic>
#include <optional>
#include <string>
#include <utility>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/write.hpp>

#include <oxu/network_services/http/http_errors.h>

#include "network_services/socket/boost_error.h"
#include "network_services/socket/endpoints.h"
#include "network_services/socket/trace_prefix.h"
#include "network_services/tls/ssl_error_exception.h"
#include "openssl/module_ref.h"
#include "oxu/runtime/trace/prefix_tracer.h"
#include "oxu/threading/io_context/await_asio.h"
#include "platform/socket/socket.h"

namespace network_casablanca {

using namespace oxu;
namespace asio = boost::asio;
using boost::system::error_code;

namespace {

// Many servers hold back what they say first until the session tickets before it are acknowledged,
// which the system would put off for 40 ms. So that is done before each read, also of those that
// TLS makes.
struct Socket : asio::ip::tcp::socket {
  static constexpr std::uint64_t kFirstAnswer = 1024;  // with what HTTP/2 says before it

  using asio::ip::tcp::socket::socket;

  // Hides the base's function instead of overriding it, so it works only where the static type is
  // Socket. The TLS stream is declared over Socket& for that reason: the reads it makes itself
  // come through here too.
  template <class Buffer, class Handler>
  decltype(auto) async_read_some(const Buffer& buffer, Handler&& handler) {
    // The count moves on only when AsyncRead ends, so all reads within one call see the same
    // number. After 1000 bytes the next read still acknowledges, after 1024 it no longer does.
    if (received < kFirstAnswer) platform::Acknowledge(native_handle());
    return asio::ip::tcp::socket::async_read_some(buffer, std::forward<Handler>(handler));
  }

  // What AsyncRead has brought, so under TLS the decrypted bytes. The handshake isn't in it.
  std::uint64_t received = 0;  // by the connection's user
};

// An operation's outcome in a trace line.
struct Outcome {
  const error_code& error;

  friend TraceStream& operator<<(TraceStream& stream, const Outcome& outcome) {
    return outcome.error ? stream << outcome.error.message() : stream << "ok";
  }
};

// An operation that ends after the stop was ended by it, whatever it says.
template <class Failure = network_services::BoostErrorCodeException>
[[noreturn]] void Fail(const error_code& error, const CancellationToken& token, const char* message,
                       result_t result, SourcePosition at = SourcePosition::Here()) {
  // The token is asked first, because closing the socket makes the operation end with an error of
  // its own, which would hide that the caller wanted it. AsyncConnect also comes here with no
  // error at all, when the connect succeeded but the stop came before it was noticed.
  if (token.IsStopRequested()) throw ResultCodeException(eCancelled, message, at);
  throw Failure(error, message, result, at);
}

// Steps call this before they register with the token. One that is given a stopped token therefore
// fails without any I/O, and leaves the connection open.
void RefuseWhenStopped(TracerRef tracer, const CancellationToken& token, const char* operation,
                       SourcePosition at = SourcePosition::Here()) {
  if (!token.IsStopRequested()) return;
  Trace(tracer, kTraceDebug) << operation << " cancelled";
  throw ResultCodeException(eCancelled, at);
}

}  // namespace

// The order of the members matters. The socket is made from `io`, and destruction runs backwards:
// first the TLS stream, then its context, then the socket the stream refers to, and only after
// them the module reference.
struct TcpSocket::State {
  // One that asio opens would be inherited by the host's child processes. After a failure it stays
  // closed: asio's connect then runs into the same error, and reports it.
  void Open(const asio::ip::tcp& protocol) {
    // Owns the descriptor for as long as asio hasn't taken it, so a failed assign closes it
    // instead of leaking it.
    asio::detail::socket_holder descriptor(
        platform::OpenSocket(protocol.family(), protocol.type(), protocol.protocol()));
    if (descriptor.get() == -1) return;
    error_code error;
    socket.assign(protocol, descriptor.get(), error);
    // Now the socket owns it. Without the release the holder would close a descriptor that the
    // socket goes on using.
    if (!error) descriptor.release();
  }

  template <class Option>
  void TurnOn(const char* name) {
    // A failure is traced and otherwise passed over, so the connect still succeeds.
    error_code error;
    socket.set_option(Option(true), error);
    if (error)
      Trace(tracer, kTraceWarning) << "set_option failed for " << name << " " << Outcome{error};
  }

  const ObjectPtr<ITracer> tracer;
  const std::shared_ptr<IIoContextProvider> io;
  std::optional<CryptoSslModuleRef> module = {};  // for the callbacks of TLS

  Socket socket{io->GetIoContext()};
  std::optional<asio::ssl::context> context = {};
  // Borrows the socket above, so there is one descriptor whether TLS is used or not. Whether this
  // holds a value decides which way the bytes go.
  std::optional<asio::ssl::stream<Socket&>> tls = {};
  std::chrono::steady_clock::time_point last_heard = {};
  bool has_lost_bytes = false;  // at the last look
  // Filled in bit by bit: the endpoint by AsyncConnect, host and type by UpgradeToSsl, the
  // partition by SetPoolPartition.
  ConnectionKey key = {};
  // Atomic because a stop may set it from another thread. Between the stop and the posted Close it
  // is true while the socket is still open.
  std::atomic<bool> closed = false;
};

TcpSocket::TcpSocket(TracerRef tracer, std::shared_ptr<IIoContextProvider> io)
    : state_(
          new State{MakePrefixTracer(network_services::MakeObjectTracePrefix("tcp", this), tracer),
                    std::move(io)}) {}

// A step under way holds a shared pointer, so none is left by now. A Close that a stop has posted
// finds the weak pointer expired and does nothing.
TcpSocket::~TcpSocket() { Close(); }

Step<> TcpSocket::AsyncConnect(ip_endpoint_t endpoint, const CancellationToken& token) {
  // Keeps the object, and with it `state`, alive while the coroutine is suspended, even when the
  // caller lets go of its last reference.
  const auto self = shared_from_this();
  State& state = *state_;
  Trace(state.tracer, kTraceInfo) << "AsyncConnect " << endpoint;
  // A closed connection is refused as well, since connecting would open the socket again. Both
  // values are read once, so the trace shows what the decision rested on.
  if (const bool stopped = token.IsStopRequested(), closed = !IsOpen(); stopped || closed) {
    Trace(state.tracer, kTraceInfo) << "AsyncConnect cancelled before start. Stop requested "
                                    << stopped << " closed " << closed;
    throw ResultCodeException(eCancelled);
  }
  // Set before the attempt, so GetRemoteEndpoint names the peer even when the connect fails.
  state.key.endpoint = endpoint;

  const auto registration = CloseOnCancel(token);
  const auto peer = network_services::ToAsioEndpoint<asio::ip::tcp>(endpoint);
  if (!state.socket.is_open()) state.Open(peer.protocol());
  const error_code error = co_await state.socket.async_connect(peer, kAwait);
  Trace(state.tracer, kTraceInfo) << "AsyncConnect done " << error.value() << " : "
                                  << Outcome{error} << "; socket " << state.socket.native_handle();
  // Success doesn't count once the token is stopped: the callback's Close is on its way and would
  // take the connection from under the caller.
  if (error || token.IsStopRequested()) {
    Fail(error, token, "connect failed", network_services::eCouldntConnect);
  }
  // Close may also have been called directly during the wait, of which the token knows nothing.
  if (!IsOpen()) {
    Trace(state.tracer, kTraceInfo) << "socket was closed";
    throw ResultCodeException(eCancelled);
  }
  state.last_heard = std::chrono::steady_clock::now();
  error_code ignored;
  state.socket.non_blocking(true, ignored);  // for IsQuiet; steps never block
  state.TurnOn<asio::socket_base::keep_alive>("keep_alive");
  state.TurnOn<asio::ip::tcp::no_delay>("no_delay");
}

void TcpSocket::UpgradeToSsl(string_view_t host,
                             const std::function<void(ssl_ctx_st*)>& setup_context,
                             const std::function<void(ssl_st*)>& setup_ssl) {
  State& state = *state_;
  Trace(state.tracer, kTraceDebug) << "UpgradeToSsl ";
  // The stream was made from the context that is about to be replaced, so it has to go first. On
  // the first upgrade there is none.
  state.tls.reset();
  if (!state.module) state.module.emplace();
  asio::ssl::context& context = state.context.emplace(asio::ssl::context::tls);
  if (setup_context) {
    setup_context(context.native_handle());
  } else {
    context.set_default_verify_paths();
    context.set_options(asio::ssl::context::default_workarounds);
    // By default OpenSSL lets a client go on with the handshake whatever the verification says.
    // With this, an untrusted chain or a certificate for another host ends it.
    context.set_verify_mode(asio::ssl::verify_peer);
    context.set_verify_callback(
        asio::ssl::host_name_verification(std::string(host.begin(), host.end())));
  }
  // Only after the context is set up: the SSL object takes its settings from the context when it
  // is created, and later changes to the context may not reach it.
  state.tls.emplace(state.socket, context);
  if (setup_ssl) setup_ssl(state.tls->native_handle());
  state.key.host = host;
  // From here on IsSsl is true, although the handshake is yet to come.
  state.key.type = ConnectionKey::kSsl;
}

Step<> TcpSocket::AsyncHandshake(const CancellationToken& token) {
  const auto self = shared_from_this();
  State& state = *state_;
  Trace(state.tracer, kTraceDebug) << "AsyncHandshake ";
  RefuseWhenStopped(state.tracer, token, "AsyncHandshake");
  if (!state.tls) ThrowCheckFailed();

  const auto registration = CloseOnCancel(token);
  const error_code error =
      co_await state.tls->async_handshake(asio::ssl::stream_base::client, kAwait);
  Trace(state.tracer, kTraceDebug) << "AsyncHandshake done: " << Outcome{error};
  // Unlike a connect, a handshake that succeeded is reported as such even if the token was stopped
  // meanwhile. IsOpen is then false.
  if (!error) co_return;

  // The error tells little more than that verification failed, while the verdict gives the cause,
  // such as an expired certificate. When the handshake failed for another reason it is X509_V_OK,
  // and this line is left out.
  if (const long verdict = SSL_get_verify_result(state.tls->native_handle());
      verdict != X509_V_OK) {
    Trace(state.tracer, kTraceError)
        << "SSL certificate problem: " << X509_verify_cert_error_string(verdict);
  }
  Fail<network_services::SslErrorException>(error, token, "async handshake failed",
                                            network_services::eSslConnectError);
}

std::string_view TcpSocket::GetSelectedProtocol() const {
  // Without TLS or an agreed protocol, this stays null with length 0, which makes an empty view.
  // Otherwise the view points into the SSL object, so it must not be used after another
  // UpgradeToSsl or the end of the connection object.
  const unsigned char* name = nullptr;
  unsigned length = 0;
  if (state_->tls) SSL_get0_alpn_selected(state_->tls->native_handle(), &name, &length);
  return {reinterpret_cast<const char*>(name), length};
}

Step<std::size_t> TcpSocket::AsyncWrite(byte_range_t bytes, const CancellationToken& token) {
  const auto self = shared_from_this();
  State& state = *state_;
  Trace(state.tracer, kTraceDebug) << "AsyncWrite " << bytes.size();
  RefuseWhenStopped(state.tracer, token, "AsyncWrite");

  const auto registration = CloseOnCancel(token);
  error_code error;
  std::size_t written = 0;
  // One call may take only a part: if 60 of 100 bytes are taken, the next round offers the 40 from
  // offset 60. An empty range never enters the loop and gives 0.
  while (!error && written < bytes.size()) {
    const asio::const_buffer rest(bytes.data() + written, bytes.size() - written);
    std::size_t count;
    if (state.tls) {
      std::tie(error, count) = co_await state.tls->async_write_some(rest, kAwait);
    } else {
      std::tie(error, count) = co_await state.socket.async_write_some(rest, kAwait);
    }
    written += count;
  }
  Trace(state.tracer, kTraceDebug) << "AsyncWrite done: " << Outcome{error} << " " << written;
  if (error) Fail(error, token, "write failed", network_services::eUnexpectedNetworkError);
  co_return written;
}

Step<std::size_t> TcpSocket::AsyncRead(std::span<std::uint8_t> buffer, std::size_t minimum,
                                       const CancellationToken& token) {
  const auto self = shared_from_this();
  State& state = *state_;
  Trace(state.tracer, kTraceDebug) << "AsyncRead condition";
  RefuseWhenStopped(state.tracer, token, "AsyncRead");

  const auto registration = CloseOnCancel(token);
  error_code error;
  std::size_t read = 0;
  // The bound is the smaller of the two, or a minimum beyond the buffer's size would lead to reads
  // without room. Each read is offered all the room that is left, so with a minimum of 1 and a
  // buffer of 4096 the first read ends the loop but may bring up to 4096 bytes.
  while (!error && read < std::min(minimum, buffer.size())) {
    const asio::mutable_buffer rest(buffer.data() + read, buffer.size() - read);
    std::size_t count;
    if (state.tls) {
      std::tie(error, count) = co_await state.tls->async_read_some(rest, kAwait);
    } else {
      std::tie(error, count) = co_await state.socket.async_read_some(rest, kAwait);
    }
    read += count;
  }
  state.socket.received += read;
  // An alert also tells that the peer is there, and so does what is no TLS.
  if (read != 0 || network_services::IsSslCategoryError(error)) {
    state.last_heard = std::chrono::steady_clock::now();
  }
  Trace(state.tracer, kTraceDebug) << "AsyncRead done: " << Outcome{error} << " " << read;
  // The count of what came before the error is not handed on. A caller that wants every byte up to
  // the end of the stream has to ask for a minimum of 1.
  if (error) Fail(error, token, "read failed", network_services::eUnexpectedNetworkError);
  co_return read;
}

// Relies on the non-blocking mode that AsyncConnect has set. Without it both ways of looking would
// wait until the peer says something.
bool TcpSocket::IsQuiet() {
  State& state = *state_;
  std::uint8_t byte;
  error_code error;
  if (state.tls) {
    // Reading takes in what is for TLS alone, like a session ticket.
    state.tls->read_some(asio::buffer(&byte, 1), error);
    // OpenSSL may have taken bytes from the socket that don't make a whole record yet. The read
    // then says would_block too, but the connection isn't quiet.
    return error == asio::error::would_block && !SSL_has_pending(state.tls->native_handle());
  }
  // Peeking leaves the byte in place. At the end of the stream the error is eof instead of
  // would_block, so the answer is false.
  state.socket.receive(asio::buffer(&byte, 1), asio::socket_base::message_peek, error);
  return error == asio::error::would_block;
}

std::chrono::steady_clock::time_point TcpSocket::last_heard() const { return state_->last_heard; }

// Asks the system while the socket is open and keeps the answer, which is what later calls get
// after Close.
bool TcpSocket::HasLostBytes() {
  State& state = *state_;
  if (state.socket.is_open()) {
    state.has_lost_bytes = platform::GetPeerSigns(state.socket.native_handle()).has_lost_bytes;
  }
  return state.has_lost_bytes;
}

// In a turn of its own on the I/O thread: the stop may come on any, and before the operation has
// begun. A connect would then open the socket anew. And the operation may succeed until then: what
// follows has to know that the connection will be closed.
CancellationRegistration TcpSocket::CloseOnCancel(const CancellationToken& token) {
  // The flag is set through `this`, as the registration lives inside a step that holds the object.
  // What is posted may run after that step has ended, hence the weak pointer.
  return {token, [this] {
            state_->closed = true;
            asio::post(state_->io->GetIoContext(), [socket = weak_from_this()] {
              if (const auto self = socket.lock()) self->Close();
            });
          }};
}

void TcpSocket::Close() {
  State& state = *state_;
  // Set even when there is no open socket, so that a later AsyncConnect refuses to start. Calling
  // Close again does nothing more than trace.
  state.closed = true;
  if (!state.socket.is_open()) {
    Trace(state.tracer, kTraceDebug) << "Close on non-opened socket";
    return;
  }
  Trace(state.tracer, kTraceInfo) << "Close " << state.socket.native_handle();
  HasLostBytes();  // which nobody can tell afterwards
  error_code ignored;
  state.socket.shutdown(asio::socket_base::shutdown_both, ignored);
  // Makes asio end the operations still waiting on the socket with an error, which wakes the steps
  // that await them.
  state.socket.close(ignored);
}

// Tells whether the connection has been given up, not whether there is a socket: it is true before
// AsyncConnect has run.
bool TcpSocket::IsOpen() const { return !state_->closed; }

bool TcpSocket::IsSsl() const { return state_->key.type == ConnectionKey::kSsl; }

ip_endpoint_t TcpSocket::GetRemoteEndpoint() const { return state_->key.endpoint; }

ip_endpoint_t TcpSocket::LocalEndpoint() const {
  return network_services::FromAsioEndpoint(state_->socket.local_endpoint());
}

void TcpSocket::SetPoolPartition(string_view_t partition) { state_->key.partition = partition; }

// A reference into the state: it shows later changes to the key and is valid only as long as this
// object.
const ConnectionKey& TcpSocket::GetPoolKey() const { return state_->key; }

}  // namespace network_casablanca
