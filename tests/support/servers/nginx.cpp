/*
 * Runs a real nginx for a test, with its configuration, keys, content and log in one folder. The
 * constructor puts the configuration together from a fixed beginning and the options, writes it
 * and starts the process. Tests then publish files with Serve, even while the server runs, and
 * learn from Requests what clients asked for, read back from the access log.
 */
#include "support/servers/nginx.h"

#include <sstream>

namespace {

// One process that stays the test's user, with all its files in the folder.
constexpr std::string_view kGeneral = R"(
daemon off;
master_process off;
pid $folder/pid;
events { worker_connections 1000; }
http {
  types { application/pkix-crl crl; text/plain txt; text/html html; application/json json; }
  default_type application/octet-stream;
  log_format requests
      '$request_method $request_uri $server_protocol $status $connection $ssl_session_reused';
  access_log $folder/requests requests;
  client_body_temp_path $folder/body;
  proxy_temp_path $folder/proxy;
  fastcgi_temp_path $folder/fastcgi;
  uwsgi_temp_path $folder/uwsgi;
  scgi_temp_path $folder/scgi;
  client_max_body_size 0;
  keepalive_requests 1000000;
  sendfile on;
  dav_methods PUT DELETE;
  create_full_put_path on;
  root $folder/www;
  ssl_protocols TLSv1.2 TLSv1.3;
  ssl_session_cache shared:sessions:1m;
  server {
)";

std::string Url(std::string_view scheme, std::string_view host, const ReservedPort& port,
                std::string_view path) {
  // The path is appended as it is, so it has to begin with a slash.
  return std::string(scheme) + "://" + std::string(host) + ":" + port.text() + std::string(path);
}

}  // namespace

Nginx::Nginx(const Options& options) {
  const bool tls = !options.certificates.empty();
  // The fixed text ends inside the open server block, so all that is added from here on belongs to
  // that server.
  std::string text = std::string(kGeneral) + "listen 127.0.0.1:" + http_.text() + ";\n";
  if (tls) {
    folder_.Write("certificates.pem", options.certificates);
    folder_.Write("key.pem", options.key);
    text += "listen 127.0.0.1:" + https_.text() + (options.http2 ? " ssl http2;\n" : " ssl;\n");
    text += "ssl_certificate $folder/certificates.pem; ssl_certificate_key $folder/key.pem;\n";
  }
  // nginx staples this file as it is instead of asking a responder, so a test can have it send any
  // answer.
  if (!options.staple.empty()) {
    folder_.Write("staple.der", options.staple);
    text += "ssl_stapling on; ssl_stapling_file $folder/staple.der;\n";
  }
  // The two braces close the server and http blocks.
  text += options.directives + "\n}}\n";

  constexpr std::string_view kFolder = "$folder";
  const std::string folder = folder_.path();
  // Replaces the placeholder in the caller's directives too, while nginx's own variables, such as
  // $status, stay. The search restarts at the beginning each time, so the folder's path must not
  // contain the placeholder itself.
  for (std::size_t at; (at = text.find(kFolder)) != std::string::npos;) {
    text.replace(at, kFolder.size(), folder);
  }
  folder_.Write("nginx.conf", text);
  create_directory(folder_.path() / "www");

  // nginx reads its configuration, certificates and staple as it starts, so they must all be
  // written by now.
  process_.emplace(
      std::vector<std::string>{"nginx", "-e", "stderr", "-p", folder, "-c", folder + "/nginx.conf"},
      http_);
  // Without certificates nothing listens on this port, and waiting for it would be in vain.
  if (tls) process_->WaitUntilListening(https_);
}

std::string Nginx::HttpUrl(std::string_view path, std::string_view host) const {
  return Url("http", host, http_, path);
}

std::string Nginx::HttpsUrl(std::string_view path, std::string_view host) const {
  return Url("https", host, https_, path);
}

void Nginx::Serve(const std::string& name, std::string_view content) const {
  // The name may contain folders. Its extension selects the content type from the table above, so
  // "lists/a.crl" is sent as application/pkix-crl.
  create_directories((folder_.path() / "www" / name).parent_path());
  folder_.Write("www/" + name, content);
}

std::vector<Nginx::Request> Nginx::Requests(std::size_t count) const {
  std::vector<Request> requests;
  // nginx logs a request once it has been dealt with, so a client may have its answer before the
  // line is there; hence the wait.
  for (const std::string& line : WaitForLines(folder_.path() / "requests", count)) {
    Request& request = requests.emplace_back();
    std::string reused;
    // Follows the order of log_format, and the two must change together. "GET /a HTTP/1.1 200 3 r"
    // gives status 200 on connection 3 with a resumed TLS session; any last word but "r" means
    // that none was resumed.
    std::istringstream(line) >> request.method >> request.target >> request.protocol >>
        request.status >> request.connection >> reused;
    request.session_reused = reused == "r";
  }
  return requests;
}
