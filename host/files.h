// A host's files in the forms that the module's operations take. Failures raise exceptions that
// name the file.
#pragma once

#include <filesystem>
#include <vector>

#include <oxu/host/host.h>
#include <oxu/host/wide_path.h>
#include <oxu/network_services/tls/tls_config.h>
#include <oxu/runtime/io.h>

namespace oxu::host {

// Opens a file to read, also while others write to it. The exception has the result code.
ObjectPtr<IIO> OpenToRead(const Host& host, const std::filesystem::path& path);

// Is written beside `path`, under a name that nobody can foresee, and takes its place in one step
// when it is kept. It gets the rights and the group of the process's own file that it replaces.
// Otherwise only the process's user can read it, also where another user's file or a link has been:
// these are replaced too, and never followed. A killed process leaves "NAME.*.part" behind.
class NewFile {
 public:
  NewFile(const Host& host, const std::filesystem::path& path);
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;
  ~NewFile();

  IIO* io() const { return io_.get(); }

  // Once, when all is written. Answers the size.
  std::uintmax_t Keep();

 private:
  const std::filesystem::path path_;
  const std::filesystem::path part_;
  ObjectPtr<IIO> io_;
};

// The certificates of a PEM file, for HttpClientConfig::caCertificates. It must last until the
// client is made.
class CaFile {
 public:
  explicit CaFile(const std::filesystem::path& path);
  CaFile(const CaFile&) = delete;
  CaFile& operator=(const CaFile&) = delete;

  range_t<const network_services::CertificateBlob*> certificates() const& {
    return {&blob_, &blob_ + 1};
  }
  void certificates() const&& = delete;

 private:
  const std::vector<std::uint8_t> pem_;
  const network_services::CertificateBlob blob_{pem_, network_services::kCertificatePem};
};

}  // namespace oxu::host
