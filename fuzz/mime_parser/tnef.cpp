// Any bytes as the attributes of a TNEF stream: after changes and deletions, the stream that is
// written holds just what its parts held.
#include <cstdlib>

#include "support/mail/mail.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace mime;
  std::string stream = "\x78\x9F\x3E\x22";
  stream.resize(40);
  stream.append(data, data + size);

  static const MailServices services;
  services.tracer->Clear();
  const Part source = Source(TnefMail(stream));
  Part root;
  if (oxu::Failed(oxu::Guarded([&] { root = services.Build(source); }))) return 0;
  const Part tnef = PartsOf(root).at(0);
  ObjectPtr<IMimeContainer> container;
  if (oxu::Failed(oxu::QueryInterface(tnef.get(), container))) return 0;  // damaged, so a leaf

  std::size_t choice = size;
  for (int round = 0; round < 2; ++round) {
    for (const Part& part : PartsOf(tnef)) {
      Get(part, kPropertyFileName);
      Get(part, kPropertyDisplayName);
      if (++choice % 3 == 0) Delete(part);
      if (choice % 3 == 1 && SizeOf(*part) != 0) Overwrite(part, "changed");
    }
    const std::vector<std::string> expected = TextsOf(tnef);
    CheckResult(root->Flush());
    if (TextsOf(tnef) != expected) std::abort();
    if (TextsOf(PartsOf(services.Build(source)).at(0)) != expected) std::abort();
  }
  return 0;
}
