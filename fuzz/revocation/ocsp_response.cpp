// Whatever is made of an answer that says "revoked", it never says "good".
#include "authority.h"
#include "network_services/revocation/x509/ocsp.h"
#include "support/collecting_tracer.h"

using namespace network_services::certificate_revocation_checker;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const Authority& authority = *new Authority;
  static const std::string sample =
      MakeOcspAnswer(authority.leaf, {.status = OcspOptions::kRevoked, .signer = authority.issuer});

  const auto tracer = MakeObject<CollectingTracer>();  // the lines print the answer
  const CertId id = MakeCertId(authority.leaf.x509(), authority.issuer.x509());
  OcspAnswer answer;
  const result_t result =
      ParseOCSPResponse(tracer, *Memo::Get(), BytesOf(MakeInput(data, size, sample)), id.get(),
                        authority.verification(), &answer);
  if (Succeeded(result) && answer.status != CertificateStatus::kRevoked) std::abort();
  return 0;
}
