/*
 * Accepts loopback connections on one thread and runs the test's script for each of them on
 * another. What a connection receives, plain or decrypted, gathers in one buffer; the reading
 * methods cut off what was asked for and leave the rest to the next call. Sockets, script threads
 * and requests lie in the shared state, where the test's thread counts them or waits for more. The
 * end has a fixed order: first the acceptor stops, then the open sockets are shut down so that
 * blocked scripts wake, and then their threads are joined.
 */
#include "support/servers/scripted_server.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <signal.h>
#include <strings.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <set>
#include <sstream>
#include <stdexcept>

#include <openssl/pem.h>
#include <openssl/ssl.h>

// Shared by the acceptor, the scripts and the test's thread. The mutex guards the three
// containers; the listener is set before the acceptor starts and is read without the lock.
struct ScriptedServer::State {
  int listener = -1;
  std::mutex mutex;
  std::condition_variable changed;
  std::set<int> sockets;  // that are open
  std::vector<std::thread> scripts;
  std::vector<Request> requests;

  // Wakes all waiters, since each may wait for a different count.
  void Remember(const Request& request) {
    const std::lock_guard lock(mutex);
    requests.push_back(request);
    changed.notify_all();
  }
};

namespace {

using Tls = ScriptedServer::Tls;

// Ownership differs between the calls: the context takes its own reference to the certificate and
// the key, so ours are freed, but it takes over each issuer, which must not be freed here.
void UseIdentity(SSL_CTX* context, const Tls& tls) {
  BIO* pem = BIO_new_mem_buf(tls.certificates.data(), static_cast<int>(tls.certificates.size()));
  X509* const own = PEM_read_bio_X509(pem, nullptr, nullptr, nullptr);
  SSL_CTX_use_certificate(context, own);
  X509_free(own);
  while (X509* issuer = PEM_read_bio_X509(pem, nullptr, nullptr, nullptr)) {
    SSL_CTX_add_extra_chain_cert(context, issuer);
  }
  BIO_free(pem);

  pem = BIO_new_mem_buf(tls.key.data(), static_cast<int>(tls.key.size()));
  EVP_PKEY* const key = PEM_read_bio_PrivateKey(pem, nullptr, nullptr, nullptr);
  SSL_CTX_use_PrivateKey(context, key);
  EVP_PKEY_free(key);
  BIO_free(pem);
}

// The offer is a row of names, each after a byte with its length. In "\x02h2\x08http/1.1" the
// names start at 1 and 4, and `at` goes from 0 to 3 to 12, the end. Without a match the handshake
// goes on with no protocol chosen.
int ChooseProtocol(SSL*, const unsigned char** chosen, unsigned char* length,
                   const unsigned char* offered, unsigned size, void* settings) {
  for (unsigned at = 0; at < size; at += 1 + offered[at]) {
    const std::string_view name(reinterpret_cast<const char*>(offered + at + 1), offered[at]);
    if (name != static_cast<const Tls*>(settings)->alpn) continue;
    *chosen = offered + at + 1;
    *length = offered[at];
    return SSL_TLSEXT_ERR_OK;
  }
  return SSL_TLSEXT_ERR_NOACK;
}

int Staple(SSL* tls, void* settings) {
  const std::string& staple = static_cast<const Tls*>(settings)->staple;
  if (staple.empty()) return SSL_TLSEXT_ERR_NOACK;
  // OpenSSL takes over this buffer and frees it with its own allocator, so it must get a copy and
  // not the string's memory.
  SSL_set_tlsext_status_ocsp_resp(tls, OPENSSL_memdup(staple.data(), staple.size()), staple.size());
  return SSL_TLSEXT_ERR_OK;
}

}  // namespace

std::optional<std::string> ScriptedServer::Request::Header(std::string_view name) const {
  // The line break in front keeps the name from matching in the request line or at the end of a
  // longer name. "Host:  a" gives "a", and a header without a value gives an empty string, because
  // the search for the first non-space stops at the '\r'.
  const std::string start = "\r\n" + std::string(name) + ":";
  const char* const found = strcasestr(head.c_str(), start.c_str());
  if (!found) return std::nullopt;
  const std::size_t first = head.find_first_not_of(' ', found - head.c_str() + start.size());
  return head.substr(first, head.find('\r', first) - first);
}

ScriptedServer::Connection::Connection(ScriptedServer& server, int socket, std::size_t number)
    : server_(server), socket_(socket), number_(number) {
  const int on = 1;
  // Otherwise the system may hold a small write back until the one before is confirmed, and pieces
  // that a script sends apart could arrive late or joined.
  setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

// TLS's closing message goes out only after a finished handshake. The socket is erased and closed
// under one lock, and in this order: once closed, its number can be given to a new connection,
// which Stop() or the erasing would then hit instead.
ScriptedServer::Connection::~Connection() {
  if (tls_ && orderly_ && SSL_is_init_finished(tls_)) SSL_shutdown(tls_);
  SSL_free(tls_);
  const std::lock_guard lock(server_.state_->mutex);
  server_.state_->sockets.erase(socket_);
  close(socket_);
}

bool ScriptedServer::Connection::StartTls(const Tls& tls) {
  // The callbacks keep a pointer to these settings, so they point to the connection's own copy and
  // not to the caller's.
  settings_ = tls;
  SSL_CTX* const context = SSL_CTX_new(TLS_server_method());
  SSL_CTX_set_security_level(context, 0);  // weak keys are for the client to refuse
  UseIdentity(context, tls);
  SSL_CTX_set_alpn_select_cb(context, ChooseProtocol, &*settings_);
  SSL_CTX_set_tlsext_status_cb(context, Staple);
  SSL_CTX_set_tlsext_status_arg(context, &*settings_);
  tls_ = SSL_new(context);
  // The connection holds its own reference to the context, which therefore lives until SSL_free().
  SSL_CTX_free(context);
  SSL_set_fd(tls_, socket_);
  return SSL_accept(tls_) == 1;
}

// Waits for a single read and appends what it gives. The end of the connection and an error both
// give false.
bool ScriptedServer::Connection::Receive() {
  char buffer[16384];
  const ssize_t count =
      tls_ ? SSL_read(tls_, buffer, sizeof buffer) : read(socket_, buffer, sizeof buffer);
  if (count > 0) received_.append(buffer, count);
  return count > 0;
}

std::string ScriptedServer::Connection::Read(std::size_t count) {
  while (received_.size() < count && Receive()) continue;
  std::string bytes = received_.substr(0, count);
  received_.erase(0, count);
  return bytes;
}

// Each round searches the whole buffer, so an end that is split between two reads is found: "ab\r"
// and then "\n" give "ab\r\n". If the connection ends first, everything left is returned without
// `end`, by which ParseHead() recognizes a head that was cut short.
std::string ScriptedServer::Connection::ReadUntil(std::string_view end) {
  std::size_t at;
  while ((at = received_.find(end)) == std::string::npos && Receive()) continue;
  return Read(at == std::string::npos ? received_.size() : at + end.size());
}

std::string ScriptedServer::Connection::ReadSome() {
  if (received_.empty()) Receive();
  return Read(received_.size());
}

std::optional<ScriptedServer::Request> ScriptedServer::Connection::ParseHead() {
  Request request;
  request.head = ReadUntil("\r\n\r\n");
  if (!request.head.ends_with("\r\n\r\n")) return std::nullopt;
  std::istringstream(request.head) >> request.method >> request.target;
  return request;
}

// The request is remembered with an empty body; body bytes that came along with the head stay in
// the buffer for the script's next read.
std::optional<ScriptedServer::Request> ScriptedServer::Connection::ReadHead() {
  std::optional<Request> request = ParseHead();
  if (request) server_.state_->Remember(*request);
  return request;
}

std::optional<ScriptedServer::Request> ScriptedServer::Connection::ReadRequest() {
  std::optional<Request> request = ParseHead();
  if (!request) return std::nullopt;
  // The client may hold the body back until it sees this, so it has to go out before the body is
  // read.
  if (request->Header("Expect") == "100-continue") Send("HTTP/1.1 100 Continue\r\n\r\n");
  if (request->Header("Transfer-Encoding") == "chunked") {
    // For "5\r\nHello\r\n0\r\n\r\n" the size is 5, Read(2) drops the line break after "Hello", and
    // size 0 ends the loop. An ended connection gives an empty line, which also counts as 0.
    while (const std::size_t size = std::strtoull(ReadUntil("\r\n").c_str(), nullptr, 16)) {
      request->body += Read(size);
      Read(2);
    }
    while (ReadUntil("\r\n").size() > 2) continue;  // trailers
  } else if (const std::optional<std::string> length = request->Header("Content-Length")) {
    request->body = Read(std::stoull(*length));
  }
  // Only now, so that whoever waits in Requests() sees the body too.
  server_.state_->Remember(*request);
  return request;
}

bool ScriptedServer::Connection::Send(std::string_view bytes) {
  while (!bytes.empty()) {
    // SSL_write() takes an int, so long input goes in pieces of at most 1 MiB: 2,500,000 bytes
    // become 1,048,576 twice and then 402,848. A plain write may take less than its piece, and the
    // loop sends the rest.
    const int size = static_cast<int>(std::min<std::size_t>(bytes.size(), 1 << 20));
    const ssize_t count =
        tls_ ? SSL_write(tls_, bytes.data(), size) : write(socket_, bytes.data(), size);
    if (count <= 0) return false;
    bytes.remove_prefix(count);
  }
  return true;
}

void ScriptedServer::Connection::SendSessionTicket() {
  // This only queues a ticket; the handshake call below writes it without waiting for other data.
  // It needs a finished TLS 1.3 handshake.
  SSL_new_session_ticket(tls_);
  SSL_do_handshake(tls_);
}

bool ScriptedServer::Connection::SendWithoutTls(std::string_view bytes) {
  return write(socket_, bytes.data(), bytes.size()) == static_cast<ssize_t>(bytes.size());
}

void ScriptedServer::Connection::WaitForClose() {
  while (Receive()) received_.clear();
}

void ScriptedServer::Connection::Reset() {
  // With a linger time of zero it is the later close() that sends the reset, and it drops what is
  // still unsent. Nothing ends before the script returns.
  const linger at_once{.l_onoff = 1, .l_linger = 0};
  setsockopt(socket_, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
  const int on = 1;
  setsockopt(socket_, IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
  orderly_ = false;
}

bool ScriptedServer::Connection::Forget() {
  orderly_ = false;
  // A confirmation that comes afterwards would be answered with a reset.
  for (int unconfirmed = 1; unconfirmed > 0; std::this_thread::yield()) {
    ioctl(socket_, TIOCOUTQ, &unconfirmed);
  }
  const int on = 1;
  const sockaddr nobody{.sa_family = AF_UNSPEC, .sa_data = {}};
  // In repair mode the disconnecting connect() drops the connection without a word to the client,
  // which goes on believing in it.
  return setsockopt(socket_, IPPROTO_TCP, TCP_REPAIR, &on, sizeof on) == 0 &&
         connect(socket_, &nobody, sizeof nobody) == 0;
}

ScriptedServer::ScriptedServer(Script script)
    : script_(std::move(script)), state_(std::make_shared<State>()) {
  const int listener = state_->listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const int on = 1;
  // ReservedPort keeps its own socket bound to this port, so the bind below works only with this
  // option.
  setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port());
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
      listen(listener, SOMAXCONN) != 0) {
    // The destructor doesn't run when a constructor throws.
    close(listener);
    throw std::runtime_error("Can't listen on port " + port_.text());
  }
  acceptor_ = std::thread([this] { Accept(); });
}

ScriptedServer::ScriptedServer(Tls tls, Script script)
    : ScriptedServer([tls = std::move(tls), script = std::move(script)](Connection& connection) {
        if (connection.StartTls(tls)) script(connection);
      }) {
  scheme_ = "https";
}

void ScriptedServer::Accept() {
  // For these threads alone: the process's own handling of the signal is part of what is tested.
  sigset_t broken_pipe;
  sigemptyset(&broken_pipe);
  sigaddset(&broken_pipe, SIGPIPE);
  // Script threads inherit this mask from the acceptor. Writing to a closed connection then fails,
  // and Send() returns false, instead of a signal ending the process.
  pthread_sigmask(SIG_BLOCK, &broken_pipe, nullptr);

  for (;;) {
    const int socket = accept4(state_->listener, nullptr, nullptr, SOCK_CLOEXEC);
    if (socket < 0 && (errno == EINTR || errno == ECONNABORTED)) continue;
    if (socket < 0) return;
    const std::lock_guard lock(state_->mutex);
    state_->sockets.insert(socket);
    // Finished threads stay in the list until the end, so its size before the insertion is the
    // connection's number, 0 for the first.
    state_->scripts.emplace_back([this, socket, number = state_->scripts.size()] {
      Connection connection(*this, socket, number);
      script_(connection);
    });
  }
}

void ScriptedServer::Stop() {
  if (!acceptor_.joinable()) return;
  // This wakes the blocked accept4(), whose error ends the loop. The listener is closed only after
  // the join, so that the acceptor can't meet a reused number.
  shutdown(state_->listener, SHUT_RDWR);
  acceptor_.join();
  close(state_->listener);
  {
    const std::lock_guard lock(state_->mutex);
    for (const int socket : state_->sockets) shutdown(socket, SHUT_RDWR);
  }
  // Without the lock, which scripts still need to remember requests and to close. The list no
  // longer grows, as the acceptor has ended.
  for (std::thread& script : state_->scripts) script.join();
}

void ScriptedServer::Throttle() {
  const int segment = 1400, buffer = 2048;
  // Accepted sockets inherit both options from the listener; connections that exist already keep
  // theirs.
  setsockopt(state_->listener, IPPROTO_TCP, TCP_MAXSEG, &segment, sizeof segment);
  setsockopt(state_->listener, SOL_SOCKET, SO_RCVBUF, &buffer, sizeof buffer);
}

std::string ScriptedServer::Url(std::string_view path, std::string_view host) const {
  return scheme_ + "://" + std::string(host) + ":" + port_.text() + std::string(path);
}

std::size_t ScriptedServer::connections() const {
  const std::lock_guard lock(state_->mutex);
  return state_->scripts.size();
}

std::vector<ScriptedServer::Request> ScriptedServer::Requests(std::size_t count) const {
  std::unique_lock lock(state_->mutex);
  // Running out of time is no error: the caller gets what there is, so it must check the size
  // itself.
  state_->changed.wait_for(lock, std::chrono::seconds(10),
                           [&] { return state_->requests.size() >= count; });
  return state_->requests;
}

// HttpAnswer(200, "Hi") gives "HTTP/1.1 200 Status\r\nContent-Length: 2\r\n\r\nHi".
std::string HttpAnswer(int status, std::string_view body, std::string_view headers) {
  return "HTTP/1.1 " + std::to_string(status) + " Status\r\n" + std::string(headers) +
         "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + std::string(body);
}

ScriptedServer::Script AnswerRequests(
    std::function<std::string(const ScriptedServer::Request&)> answer) {
  // All connections call the same `answer`, possibly at the same time from several threads, so it
  // must guard any state that it changes.
  return [answer = std::move(answer)](ScriptedServer::Connection& connection) {
    while (const auto request = connection.ReadRequest()) {
      if (!connection.Send(answer(*request))) return;
    }
  };
}
