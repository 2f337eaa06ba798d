// An nginx of the test's own, which serves the files that it is given and takes PUT and DELETE.
//
//   Nginx server({.certificates = leaf_and_issuers_pem, .key = key_pem,
//                 .directives = "location /moved { return 302 /hello; }"});
//   server.Serve("hello", "Hello");
//   Get(server.HttpsUrl("/hello"));
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "support/servers/server_process.h"

class Nginx {
 public:
  struct Options {
    std::string certificates = {};  // PEM, the server's own first; without them there is no TLS
    std::string key = {};           // PEM
    std::string staple = {};        // a DER OCSP answer to send with each handshake
    bool http2 = true;              // whether TLS offers "h2" beside HTTP/1.1
    std::string directives = {};    // more for the server block; "$folder" stands for folder()
  };

  Nginx() : Nginx(Options()) {}
  explicit Nginx(const Options& options);

  std::uint16_t http_port() const { return http_.number(); }
  std::uint16_t https_port() const { return https_.number(); }
  std::string HttpUrl(std::string_view path = "/", std::string_view host = "127.0.0.1") const;
  std::string HttpsUrl(std::string_view path = "/", std::string_view host = "127.0.0.1") const;

  // The file behind "/" + name. Names in ".crl" have the type of CRLs, ".txt" is text.
  void Serve(const std::string& name, std::string_view content) const;
  std::string Read(const std::string& name) const { return folder_.Read("www/" + name); }

  struct Request {
    std::string method, target, protocol;  // "GET", "/a?b", "HTTP/2.0"
    int status = 0;
    std::uint64_t connection = 0;  // the same number for requests of one connection
    bool session_reused = false;
  };
  // The requests that were answered, as soon as there are `count` of them.
  std::vector<Request> Requests(std::size_t count = 0) const;

  const TemporaryFolder& folder() const { return folder_; }
  std::string errors() const { return process_->output(); }
  void Stop() { process_->Stop(); }

 private:
  TemporaryFolder folder_;
  ReservedPort http_;
  ReservedPort https_;
  std::optional<ServerProcess> process_;
};
