// Any bytes as a mail: the events add up to the input, and what was built can be changed, written
// back and read again.
#include <cstdlib>

#include "mime_parser/parser/parser.h"
#include "support/mail/mail.h"

namespace {

using namespace mime;

// Glues the text of all chunk events together in the order they arrive, so that the result can be
// compared with the mail that was fed in.
struct Reassembler final : ParserHandler, UuDetectionListener {
  void keep(const Chunk& chunk) {
    // A chunk with text must start exactly where the collected text ends, so a gap, an overlap or
    // a swapped order aborts at once. Empty chunks may carry any offset.
    if (!chunk.text.empty() && chunk.offset != text.size()) std::abort();
    text += chunk.text;
  }
  void handleHeaderChunk(const Chunk& line) override { keep(line); }
  void handleHeaderEnd(const HeaderEndEvent& event) override { keep(event.terminator); }
  void handlePreambleChunk(const Chunk& chunk) override { keep(chunk); }
  void handleBodyChunk(const Chunk& chunk) override { keep(chunk); }
  void handleEpilogueChunk(const Chunk& chunk) override { keep(chunk); }
  void handleBoundary(const BoundaryEvent& event) override {
    keep(event.precedingLineBreak);
    keep(event.line);
  }
  // The detection events add nothing to the text.
  void uuBegin(std::string_view, std::string_view) override {}
  void uuEnd() override {}

  std::string text;
};

void CheckEvents(std::string_view mail) {
  Reassembler reassembler;
  Parser parser(&reassembler, -1);
  parser.uuDetector = &reassembler;
  parser.buildChain();
  // Pieces have 1 to 61 bytes: a mail of 130 bytes is fed in steps of 9, the last piece being the
  // 4 bytes left over. Each piece is passed with its offset in the whole mail, which the chunk
  // offsets are checked against.
  const std::size_t step = mail.size() % 61 + 1;
  try {
    for (std::size_t at = 0; at < mail.size(); at += step) parser.feed({mail.substr(at, step), at});
    parser.finish();
  } catch (const NestingLimitReached&) {
    // Parsing stopped early, so the collected text may be incomplete and cannot be compared.
    return;
  }
  // Finds text lost at the end, which the offset check misses because no later chunk follows it.
  if (reassembler.text != mail) std::abort();
}

void ReadProperties(const Part& part) {
  for (const std::uint32_t property :
       {kPropertyName, kPropertyKind, kPropertySignedOrEncrypted, kPropertyFrom, kPropertyTo,
        kPropertyAllHeaders, kPropertySubject, kPropertyContentType, kPropertyFileName,
        kPropertyCharset}) {
    Get(part, property);
  }
}

// Returns an empty Part when building fails, so callers must test it before use.
Part TryBuild(const MailServices& services, const Part& source) {
  Part root;
  oxu::Guarded([&] { root = services.Build(source); });
  return root;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string input(data, data + size);
  // Half of the inputs get a head start.
  const std::string mail =
      size % 2 ? "From: a\n" + input : "Content-Type: multipart/x; boundary=b\n\n--b\n" + input;
  CheckEvents(mail);

  static const MailServices services;
  // The services outlive a single input, so the trace of the previous one is dropped first.
  services.tracer->Clear();
  const ObjectPtr<StringIo> source = Source(mail);
  const Part root = TryBuild(services, source);
  if (!root) return 0;
  ReadProperties(root);
  Set(root, kPropertySubject, u"changed");
  // Appends to the old value: "x" becomes "x, a@b", and an empty one becomes ", a@b".
  Set(root, kPropertyTo, oxu::text::ToWideLossy(Get(root, kPropertyTo) + ", a@b"));
  for (const Part& part : PartsOf(root)) {
    ReadProperties(part);
    // Name and text are fetched before the part is changed, since the edits below depend on both.
    const std::string name = Get(part, kPropertyName);
    const std::string text = TextOf(part);
    // The text length picks the edit: 5 renames, 6 overwrites with a longer text, 7 deletes, and 8
    // leaves the part alone.
    if (text.size() % 4 == 1) Set(part, kPropertyFileName, oxu::text::ToWideLossy(name));
    if (text.size() % 4 == 2) Overwrite(part, text + name);
    if (text.size() % 4 == 3) Delete(part);
  }

  CheckResult(root->Flush());
  const std::string written = source->text();
  // Nothing changed since the first flush, so a second one must leave the source as it is.
  CheckResult(root->Flush());
  if (source->text() != written) std::abort();
  // The rewritten mail may fail to build; if it does build, its properties and texts must be
  // readable.
  if (const Part again = TryBuild(services, source)) {
    ReadProperties(again);
    TextsOf(again);
  }
  return 0;
}
