// Whatever is made of a CRL that lists a certificate, it never clears it. Signed anew, as a
// careless issuer might, it reaches all that comes after the signature.
#include "network_services/revocation/x509/crl.h"

#include "authority.h"
#include "oxu/runtime/io/memory_io.h"
#include "oxu/runtime/trace/boundary.h"
#include "support/collecting_tracer.h"

using namespace network_services::certificate_revocation_checker;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // Made once and never destroyed, as its keys and the sample must serve every input of the run.
  static const Authority& authority = *new Authority;
  static const std::string sample =
      MakeCrl(authority.issuer, {.revoked = {authority.leaf},
                                 .further_entries = 2,
                                 .scope = "fullname:URI:http://crl.test/1,onlyuser:TRUE"});

  const auto tracer = MakeObject<CollectingTracer>();
  const auto clears = [&](const std::string& list) {
    // A list that can't be read leaves this value, which doesn't count as clearing.
    CertificateStatus status = CertificateStatus::kUnknown;
    Guarded([&] {
      const auto crl =
          Crl::Read(tracer, Memo::Get()->bio_method, MakeObject<MemoryIO>(list).get(), "");
      if (!crl) return;
      status = VerifyCrl(tracer, authority.leaf.x509(), *crl, authority.verification());
    });
    return status == CertificateStatus::kGood;
  };
  const std::string input = MakeInput(data, size, sample);
  if (clears(input)) std::abort();

  // d2i_X509_CRL moves the pointer that it is given, so it gets one of its own.
  const auto* bytes = reinterpret_cast<const std::uint8_t*>(input.data());
  const std::unique_ptr<X509_CRL, decltype(&::X509_CRL_free)> list(
      ::d2i_X509_CRL(nullptr, &bytes, static_cast<long>(input.size())), ::X509_CRL_free);
  if (!list) return 0;
  ::X509_CRL_sign(list.get(), authority.issuer.key(), ::EVP_sha256());
  // With a null target i2d_X509_CRL only tells the length. A negative one, which means failure,
  // becomes an empty string.
  std::string anew(std::max(::i2d_X509_CRL(list.get(), nullptr), 0), '\0');
  auto* end = reinterpret_cast<std::uint8_t*>(anew.data());
  ::i2d_X509_CRL(list.get(), &end);
  // The result is ignored on purpose: the altered list now has a valid signature and may no longer
  // name the leaf, so a good status can be right.
  clears(anew);
  return 0;
}
