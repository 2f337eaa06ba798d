// Parsing mails and decoding all their parts, beside GMime; and the memory that a huge mail takes.
#include <sys/resource.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>
#include <gmime/gmime.h>

#include <oxu/host/host.h>
#include <oxu/mime_parser/mime_message.h>

#include "mime_parser/codecs/encoding.h"
#include "mime_parser/streams/string_io.h"

namespace {

using oxu::ObjectPtr;
using oxu::ThrowIfFailed;

// Builds mails as strings and times the parsing together with the decoding of their parts. Oxu
// goes through ReadAllParts, which reads each part to its end in blocks of this size, and GMime
// does the like with a stream that discards what it gets. The mails are put together from kHead,
// TextPart and FilePart, whose delimiter lines have to match the boundary in the head. HugeMail
// feeds the same ReadAllParts from a small text that it repeats.
constexpr std::size_t kBlock = 64 << 10;
// The head ends without its empty line. The line break that opens each part supplies it.
const std::string kHead =
    "Received: from a.test by b.test; Mon, 1 Jan 2024 10:00:00 +0000\r\nFrom: A <a@a.test>\r\n"
    "To: B <b@b.test>\r\nSubject: =?utf-8?q?Gr=C3=BC=C3=9Fe?=\r\nMIME-Version: 1.0\r\n"
    "Content-Type: multipart/mixed; boundary=\"=_next\"\r\n";

// The size is that of the encoded part with its header, and is a lower limit: the last piece may
// go past it.
std::string TextPart(std::size_t size) {
  std::string part =
      "\r\n--=_next\r\nContent-Type: text/html; charset=utf-8\r\n"
      "Content-Transfer-Encoding: quoted-printable\r\n\r\n";
  while (part.size() < size) {
    part +=
        "<p class=3D\"a\">Viele Gr=C3=BC=C3=9Fe, and a line of the usual words that go=\r\n"
        "es on for a while.</p>\r\n";
  }
  return part;
}

// Here size means the bytes before base64, so the part comes out about a third longer.
std::string FilePart(std::size_t size) {
  std::string bytes(size, '\0');
  // The generator starts from its default seed, so each run gets the same bytes.
  std::generate(bytes.begin(), bytes.end(), std::minstd_rand());
  std::string part =
      "\r\n--=_next\r\nContent-Type: application/pdf; name=\"a.pdf\"\r\n"
      "Content-Transfer-Encoding: base64\r\n\r\n";
  Encoding::StringSink sink(part);
  const auto encoder =
      Encoding::EncFactory::create(mime::TransferEncoding::kBase64).createEncoder(sink, nullptr);
  encoder->write(bytes);
  // Base64 takes three bytes at a time. 1,048,576 bytes leave one over, which is written only now,
  // so this has to come before part is returned.
  encoder->finish();
  return part;
}

// The arguments are the kilobytes of text and of the attachment.
std::string Mail(const benchmark::State& state) {
  // An attachment of 0 KB is left out altogether. The closing delimiter follows in either case.
  return kHead + TextPart(state.range(0) << 10) +
         (state.range(1) != 0 ? FilePart(state.range(1) << 10) : "") + "\r\n--=_next--\r\n";
}

void ReadAllParts(mime::IMimeMessageFactory& factory, oxu::IRandomAccessIO* source) {
  // One buffer serves all reads, as nobody looks at the contents.
  static std::uint8_t block[kBlock];
  ObjectPtr<mime::IMimeContainer> message;
  ObjectPtr<mime::IMimePartEnumerator> parts;
  ThrowIfFailed(factory.BuildMessage(source, 0, 0, message.Ref()));
  ThrowIfFailed(message->EnumerateParts(0, parts.Ref()));
  while (parts->MoveNext() == oxu::sOk) {
    ObjectPtr<oxu::IRandomAccessIO> part;
    ThrowIfFailed(parts->GetCurrent(part.Ref()));
    oxu::ByteRange range{block, block + kBlock};
    // A read that reaches the end of the part moves range.end back, which ends the loop. A part of
    // 100,000 bytes fills one block of 65,536 and then 34,464 bytes of the next. The range needs
    // no reset, as the loop goes on only while it is full.
    for (std::uint64_t at = 0; range.end == block + kBlock; at += kBlock) {
      ThrowIfFailed(part->ReadAt(at, &range));
    }
  }
}

void Oxu(benchmark::State& state) {
  const oxu::host::Host host;
  const auto factory = host.Make<mime::IMimeMessageFactory>(mime::CLSID_MimeMessageFactory);
  const auto source = oxu::MakeObject<mime::StringIo>(Mail(state));
  for (auto _ : state) ReadAllParts(*factory, source.get());
  // The speed refers to the encoded mail, and GMime below counts the same way.
  state.SetBytesProcessed(state.iterations() * source->text().size());
}

// It decodes into nothing, and keeps no copy.
void GMime(benchmark::State& state) {
  g_mime_init();
  const std::string mail = Mail(state);
  GMimeStream* const source = g_mime_stream_mem_new_with_buffer(mail.data(), mail.size());
  GMimeStream* const nowhere = g_mime_stream_null_new();
  for (auto _ : state) {
    // The previous iteration has read the stream to its end.
    g_mime_stream_reset(source);
    GMimeParser* const parser = g_mime_parser_new_with_stream(source);
    GMimeMessage* const message = g_mime_parser_construct_message(parser, nullptr);
    const auto decode = [](GMimeObject*, GMimeObject* part, gpointer out) {
      // The walk also visits containers such as the multipart itself, which have no content to
      // decode.
      if (!GMIME_IS_PART(part)) return;
      // Writing out the content is what undoes its transfer encoding.
      g_mime_data_wrapper_write_to_stream(g_mime_part_get_content(GMIME_PART(part)),
                                          static_cast<GMimeStream*>(out));
    };
    g_mime_message_foreach(message, decode, nowhere);
    g_object_unref(message);
    g_object_unref(parser);
  }
  state.SetBytesProcessed(state.iterations() * mail.size());
  g_object_unref(nowhere);
  g_object_unref(source);
}

// A gigabyte that is made up as it is read: the head, and one part again and again.
class HugeMail : public mime::StringIo {
 public:
  static constexpr std::uint64_t kSize = 1 << 30;

  HugeMail() : StringIo(kHead + FilePart(1 << 20)) {}

  oxu::result_t GetSize(std::uint64_t* size) override {
    *size = kSize;
    return oxu::sOk;
  }
  // Fills the whole range wherever it lies, so the end of the mail is known from GetSize alone.
  oxu::result_t ReadAt(std::uint64_t position, oxu::ByteRange* range) override {
    // The piece starts out empty at the beginning of the range, so an empty range is done at once.
    for (oxu::ByteRange piece = {range->begin, range->begin}; piece.end != range->end;) {
      if (position >= text().size()) {
        // Positions past the text wrap into the part and never into the head. With a head of 10
        // bytes and a text of 110, position 110 becomes 10 and 250 becomes 50.
        position = kHead.size() + (position - kHead.size()) % (text().size() - kHead.size());
      }
      // The piece asks for all that is left, and the base class cuts it short where the text ends.
      // The next round then goes on at the start of the part.
      piece = {piece.end, range->end};
      StringIo::ReadAt(position, &piece);
      position += piece.end - piece.begin;
    }
    return oxu::sOk;
  }
};

void OneHugeMail(benchmark::State& state) {
  const oxu::host::Host host;
  const auto factory = host.Make<mime::IMimeMessageFactory>(mime::CLSID_MimeMessageFactory);
  for (auto _ : state) ReadAllParts(*factory, oxu::MakeObject<HugeMail>().get());
  state.SetBytesProcessed(state.iterations() * HugeMail::kSize);
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  // The peak belongs to the whole process and never falls, and it includes the text that HugeMail
  // holds.
  state.counters["peak MB"] = usage.ru_maxrss / 1024.0;
}

void Sizes(benchmark::internal::Benchmark* benchmark) {
  // {10, 200} is a mail with 10 KB of text and an attachment of 200 KB before its encoding.
  benchmark->Args({2, 0})->Args({100, 0})->Args({10, 200})->Args({10, 2000})->Args({10, 20000});
}

BENCHMARK(OneHugeMail)->Iterations(1)->Unit(benchmark::kMillisecond);  // first, for its peak
BENCHMARK(Oxu)->Apply(Sizes);
BENCHMARK(GMime)->Apply(Sizes);

}  // namespace
