// A server's chain, whose certificates are checked from the top down. Threads may share it.
#pragma once

#include <vector>

#include <oxu/network_services/tls/https_errors.h>

#include "network_services/revocation/x509/memo.h"
#include "network_services/revocation/x509/source_urls.h"
#include "network_services/revocation/x509/verification.h"

namespace network_services::certificate_revocation_checker {

class CheckedChain {
 public:
  // Whether the URLs of the first certificate are read. They are never asked.
  enum class FirstUrls { kRead, kIgnore };

  // Each certificate has the URLs that the policy allows. Raises CheckFailedException for an empty
  // chain, and for an entry that is no certificate.
  CheckedChain(ITracer* tracer, DerChain chain, CheckPolicy policy, FirstUrls first_urls);

  std::size_t size() const { return entries_.size(); }
  X509* certificate(std::size_t index) const { return entries_[index].certificate.get(); }
  X509* issuer(std::size_t index) const { return certificate(index == 0 ? 0 : index - 1); }
  const UrlList& ocsp_urls(std::size_t index) const { return entries_[index].ocsp_urls; }
  const UrlList& crl_urls(std::size_t index) const { return entries_[index].crl_urls; }
  std::vector<X509*> certificates() const;
  X509_STORE* store() const { return store_.get(); }
  Verification VerificationOf(std::size_t index, datetime_t time) const {
    return {store(), entries_[index].above.get(), time};
  }

  // The report of `code` for a certificate, without the server that was asked. Its host is that of
  // the URL: a login and a password stay out of it.
  HttpsErrorReport MakeReport(result_t code, string_view_t url, std::size_t index,
                              bool stapled) const;

 private:
  struct Entry {
    std::shared_ptr<X509> certificate;
    UrlList ocsp_urls;
    UrlList crl_urls;
    openssl::X509StackPtr above;
  };

  std::shared_ptr<X509> Decode(oxu::byte_range_t bytes);

  const std::shared_ptr<Memo> memo_ = Memo::Get();
  std::vector<Entry> entries_;
  const openssl::X509StorePtr store_{X509_STORE_new()};
};

}  // namespace network_services::certificate_revocation_checker
