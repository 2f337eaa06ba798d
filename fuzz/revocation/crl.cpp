// Whatever is made of a CRL that lists a certificate, it never clears it. Signed anew, as a
// careless issuer might, it reaches all that comes after the signature.
#include "network_services/revocation/x509/crl.h"

#include "authority.h"
#include "oxu/runtime/io/memory_io.h"
#include "oxu/runtime/trace/boundary.h"
#include "support/collecting_tracer.h"

using namespace network_services::certificate_revocation_checker;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const Authority& authority = *new Authority;
  static const std::string sample =
      MakeCrl(authority.issuer, {.revoked = {authority.leaf},
                                 .further_entries = 2,
                                 .scope = "fullname:URI:http://crl.test/1,onlyuser:TRUE"});

  const auto tracer = MakeObject<CollectingTracer>();
  const std::shared_ptr<Crl> crl =
      Crl::Read(tracer, Memo::Get()->bio_method,
                MakeObject<MemoryIO>(MakeInput(data, size, sample)).get(), "");
  if (!crl) return 0;
  const auto clears = [&] {
    CertificateStatus status = CertificateStatus::kUnknown;
    Guarded(
        [&] { status = VerifyCrl(tracer, authority.leaf.x509(), *crl, authority.verification()); });
    return status == CertificateStatus::kGood;
  };
  if (clears()) std::abort();
  X509_CRL_sign(crl->get(), authority.issuer.key(), ::EVP_sha256());
  clears();
  return 0;
}
