// A server on loopback that does what the test says, also what no real one would.
//
//   ScriptedServer server([](ScriptedServer::Connection& peer) {
//     peer.ReadRequest();
//     peer.Send("HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nhalf");
//   });
//   ScriptedServer plain(AnswerRequests([](const ScriptedServer::Request& request) {
//     return HttpAnswer(200, request.body, "Content-Type: text/plain\r\n");
//   }));
//
// The script runs for each connection, on a thread of its own; the connection is closed when it
// returns. The server's end makes every read and write of its scripts fail, and waits for them.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "support/servers/server_process.h"

struct ssl_st;

class ScriptedServer {
 public:
  struct Request {
    std::string method, target;
    std::string head;  // as it came, with the request line and the empty line
    std::string body;  // without the framing of chunks

    // The value of the first header of that name, in any letter case.
    std::optional<std::string> Header(std::string_view name) const;
  };

  struct Tls {
    std::string certificates;  // PEM, the server's own first
    std::string key;           // PEM
    std::string alpn = {};     // the protocol to choose when the client offers it
    std::string staple = {};   // a DER OCSP answer
  };

  class Connection {
   public:
    Connection(ScriptedServer& server, int socket, std::size_t number);
    Connection(const Connection&) = delete;
    ~Connection();

    // 0 for the server's first.
    std::size_t number() const { return number_; }

    // From here on all goes through TLS. False when the handshake fails.
    bool StartTls(const Tls& tls);

    // These give less than was asked only when the connection has ended.
    std::string Read(std::size_t count);
    std::string ReadUntil(std::string_view end);  // with `end`
    std::string ReadSome();                       // what has come, at least a byte

    // An HTTP/1.1 request, which the server remembers; none when the connection has ended.
    std::optional<Request> ReadRequest();
    std::optional<Request> ReadHead();  // leaves the body unread

    // False when the connection has ended.
    bool Send(std::string_view bytes);
    void SendSessionTicket();
    bool SendWithoutTls(std::string_view bytes);

    // Stays silent until the client hangs up.
    void WaitForClose();
    // The connection will end with a reset, or without TLS's closing message. The client's system
    // hears at once that what it has sent until now has arrived.
    void Reset();
    void SkipTlsShutdown() { orderly_ = false; }
    // The connection is gone, which the client learns when it sends something. False without the
    // right to administer the network.
    bool Forget();

   private:
    bool Receive();
    std::optional<Request> ParseHead();

    ScriptedServer& server_;
    const int socket_;
    const std::size_t number_;
    ssl_st* tls_ = nullptr;
    std::optional<Tls> settings_;
    bool orderly_ = true;
    std::string received_;
  };

  using Script = std::function<void(Connection&)>;

  explicit ScriptedServer(Script script);
  // The script runs after a handshake that succeeded.
  ScriptedServer(Tls tls, Script script);
  ScriptedServer(const ScriptedServer&) = delete;
  ~ScriptedServer() { Stop(); }

  // Connections are refused afterwards.
  void Stop();
  // New connections take little at a time, so that clients must wait to send more.
  void Throttle();

  std::uint16_t port() const { return port_.number(); }
  std::string Url(std::string_view path = "/", std::string_view host = "127.0.0.1") const;

  std::size_t connections() const;  // that were accepted so far
  // The requests that scripts have read, as soon as there are `count` of them, or after some
  // seconds.
  std::vector<Request> Requests(std::size_t count = 0) const;

 private:
  struct State;

  void Accept();

  const ReservedPort port_;
  const Script script_;
  std::string scheme_ = "http";
  const std::shared_ptr<State> state_;
  std::thread acceptor_;
};

// A whole answer with its Content-Length. Each of the further header lines ends with "\r\n".
std::string HttpAnswer(int status, std::string_view body = {}, std::string_view headers = {});

// The script that sends what `answer` makes of each request, for as long as the client sends some.
ScriptedServer::Script AnswerRequests(
    std::function<std::string(const ScriptedServer::Request&)> answer);
