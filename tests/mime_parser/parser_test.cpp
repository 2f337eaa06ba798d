/*
 * Checks how header text is read and edited, and which events the parser sends for a mail. Field
 * tests compare both the parsed values and the text that toString gives back, since unchanged
 * parts must keep their spelling. For the parser, a Recorder turns events into a short string and
 * joins the chunks again; Events feeds a mail to it in blocks of a chosen size, so that the same
 * mail can be compared across block sizes and line breaks.
 */
#include "mime_parser/parser/parser.h"

#include <sstream>

#include <gtest/gtest.h>

#include "mime_parser/headers/field_text.h"

namespace mime {
namespace {

using namespace std::string_literals;

HeaderList Headers(std::initializer_list<std::string_view> lines) {
  HeaderList headers;
  for (const std::string_view line : lines) headers.addLine(line);
  return headers;
}

std::string Repeated(std::string_view text, int times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

TEST(HeaderField, ReadsNameValueAndParameters) {
  const std::pair<std::string, std::string> cases[] = {
      {"Sub(c)ject  :  a (b)\r\n c\r\n", "Subject|a (b)\r\n c"},
      {"A B: c", "|A B: c"},
      {"From: J\xC3\xB6rg (x (y)) \"(q)\" (open", "From|J\xC3\xB6rg  \"(q)\" (open"},
      {"From: J (a \\) (\\() b) c", "From|J  c"},
      {"T: a/b;x = \"1\" ;y=2;\r\n", "T|a/b|x=1|y=2"},
      {"T: a; x=1 y=2; z=3", "T|a|x=1|z=3"},
      {"T: a; flowed; x=1", "T|a"},
      {"T: a; x=1;; y=2", "T|a|x=1|y=2"},
      {"T: a; x=caf\xE9\x1B.b; y=\"\x95\\\x83\"", "T|a|x=caf\xE9\x1B.b|y=\x95\\\x83"},
      {"T: x=1; y=2", "T|x=1|y=2"},
      {"T: a/b\r\n c/d\r\n x=1\r\n junk\r\n y=\"q\r\n \\\"\"\r\n junk\r\n",
       "T|a/bc/d|x=1junk|y=q\r\n \\\""},
      {"T: a; x=\"open", "T|a|x=\"open"},
  };
  // The parsed field is written as name|value|parameters. A piece without an equals sign ends the
  // list, as flowed does, but an empty piece between two semicolons does not. A line without a
  // proper name, such as "A B: c", becomes a value with an empty name.
  for (const auto& [text, expected] : cases) {
    const HeaderField field(text);
    std::string read = field.name() + "|" + field.value();
    for (const HeaderParam& param : field.params()) read += "|" + param.name + "=" + param.value;
    EXPECT_EQ(read, expected);
    // Dropped comments and junk are missing from the values alone; the field still holds its
    // original text.
    EXPECT_EQ(field.toString(), text);
  }
}

TEST(HeaderField, JoinsAndDecodesParameters) {
  const std::pair<std::string, std::string> cases[] = {
      {"n*1=def; N*00=abc", "abcdef"},
      {"n*0*=UTF-8'en'a%20b; n*1*=c%a.d%4; n*2=%20", "a bc%a.d%4%20"},
      {"n*=''a%20b", "a b"},
      {"n*=a%20b'c", "a b'c"},
      {"n=\"=?x?Q?a_b?=\"", "a b"},
      {"n=\" \"", " "},
      {"n=\"=?x?Q?a?=\r\n \t =?x?Q?b?=\"", "ab"},
      {"n*0*=Shift_JIS''%94; n*1*=%5C.txt", "\u80FD.txt"},
      {"n*1=.t%78t; n*0*=UTF-16LE''%E4%00", "\u00E4.t%78t"},
      // Whatever the charset is.
      {"n*=\"x\r\n y''%FC.txt\"", "\xFC.txt"},
      {"n=\"=?x-odd?Q?=FC.txt?=\"", "\xFC.txt"},
      // Encoded words where none should be.
      {"n*0=\"=?x?Q?a.t\"; n*1=\"xt?=\"", "a.txt"},
      {"n*=UTF-8''=?x?Q?a.txt?=", "a.txt"},
      // Most readers end a value at a NUL, but not the line.
      {"k=3\0; n=a.exe\0.txt"s, "a.exe"},
  };
  // Numbered pieces are joined by number, not by position, and names match in either case. Percent
  // signs are decoded just in pieces marked with a star, and bad ones stay. The charset is applied
  // after joining: in the Shift_JIS case, %94 and %5C form one letter across two pieces.
  for (const auto& [params, expected] : cases) {
    EXPECT_EQ(HeaderField("T: a; " + params).readParam("n"), expected);
  }
  EXPECT_THROW(HeaderField("T: a").readParam("n"), HeaderParamNotFound);
}

TEST(HeaderField, KeepsAllButTheParameterThatIsSet) {
  const std::pair<std::string, std::string> cases[] = {
      {"a (c); n*0*=x''1; k=1\n 2; n*1=2", "a (c);\n n=\"x y\"; k=1\n 2"},
      {"a; k=r(1;2).txt;\n N=old;\n j=2", "a;\n N=\"x y\"; k=r(1;2).txt;\n j=2"},
      {"a\n k=1\n n=old\n j=2", "a;\n n=\"x y\";\n k=1\n j=2"},
      {"a; k=1; n=old\n j=2", "a;\n n=\"x y\"; k=1;\n j=2"},
      {"a;", "a;\n n=\"x y\";"},
      {"a; (c)\n n=old; k=1", "a;\n n=\"x y\"; k=1"},
      {"a; flowed; k=1", "a;\n n=\"x y\"; flowed; k=1"},
      {"a;; N=old; k=1", "a;\n N=\"x y\";; k=1"},
      {"a; k=my file.txt; j=1", "a;\n n=\"x y\"; k=my file.txt; j=1"},
      {"a; k=\"open", "a;\n n=\"x y\"; k=\"open"},
  };
  for (const auto& [value, expected] : cases) {
    HeaderField field("Content-Type: " + value + "\n");
    // The parameter moves to the front, directly behind the value, and its old pieces are removed
    // wherever they stood. Its name keeps the spelling found in the field, such as N, and the
    // others keep their text and folding.
    field.setParam("n", "x y");
    EXPECT_EQ(field.toString(), "Content-Type: " + expected + "\n");
    EXPECT_EQ(field.readParam("n"), "x y");
    // Once edited, the field no longer takes continuation lines.
    EXPECT_THROW(field.addChunk(" more\n"), std::runtime_error);
  }
}

TEST(HeaderField, KeepsParametersOnlyWhereThereAreSome) {
  HeaderField type("Content-Type: a;; k=1\n"), to("To: a@x.test; b@x.test\n");
  type.setValue("b");
  // In a To field the semicolon separates addresses, so the new value replaces the whole line,
  // whereas Content-Type keeps what follows its value.
  to.setValue("a@x.test");
  EXPECT_EQ(type.toString(), "Content-Type: b;; k=1\n");
  // A parameter that comes with the new value displaces the old one of the same name, in whichever
  // case it is written.
  type.setValue("c; K=2");
  EXPECT_EQ(type.toString(), "Content-Type: c; K=2;\n");
  EXPECT_EQ(to.toString(), "To: a@x.test\n");
}

TEST(HeaderField, HostileTextTakesLinearTime) {
  // Openers, escapes and breaks that are never completed. A reader that searched to the end again
  // from each of the 100,000 would be noticed by its running time.
  for (const char* piece : {"(", "(\\", "\\\"(", "\" ", "a=\"\\\";", "\r", "\n ", "\n a=\""}) {
    const std::string text = Repeated(piece, 100'000) + "x";
    HeaderField field("T: \"" + text);
    field.setParam("n", "1");
    EXPECT_EQ(field.name(), "T");
    HeaderField{text};
    FoldFieldLine("To", EncodeFieldText("To", DecodeFieldText("To", '"' + text)), "\n");
  }
  // The million letters stand where the charset name goes and add nothing to the value. Then come
  // 200,000 pieces with the same number, and each adds one letter.
  const HeaderField runs("T: a; n*0*=" + Repeated("x", 1'000'000) + "''; " +
                         Repeated("n*1=a; n*1*=b; ", 100'000));
  EXPECT_EQ(runs.readParam("n").size(), 200'000u);
}

TEST(HeaderList, FindsRemovesAndAdds) {
  HeaderList headers = Headers({"A: 1\n", "B: 2\n", " 3\n", "a: 4\n"});
  headers.setLineBreak("\n");
  EXPECT_EQ(headers.find("a").value(), "1");
  // Names are compared without regard to case, so both A and a go. The line starting with a blank
  // belongs to B and stays with it.
  EXPECT_EQ(headers.remove("A"), 2u);
  EXPECT_THROW(headers.find("A"), HeaderFieldNotFound);
  headers.addField("C", "5");
  EXPECT_EQ(headers.toString(), "B: 2\n 3\nC: 5\n");
}

TEST(HeaderList, DecidesAboutTheContent) {
  const struct {
    std::string type, encoding;
    ContentKind content;
    std::uint32_t kind;
    bool binary;
  } cases[] = {
      {"Multipart/mixed", "7bit", ContentKind::Multipart, 0, true},
      {"message/rfc822", "8bit", ContentKind::Message, 0, true},
      {"message/rfc822", "base64", ContentKind::Other, 1, true},
      {"message/delivery-status", "", ContentKind::Other, 0, true},
      {"text/html", "x-uue", ContentKind::Other, 3, false},
      {"application/mac-binhex40", "BASE64", ContentKind::Other, 5, true},
  };
  // An embedded message counts as one just when its encoding leaves it readable; in base64 it is
  // ordinary content. For mac-binhex40 the content type decides over the encoding, which is why
  // BASE64 gives a different kind there.
  for (const auto& [type, encoding, content, kind, binary] : cases) {
    HeaderList headers =
        Headers({"content-type: " + type, "Content-Transfer-Encoding: " + encoding});
    EXPECT_EQ(headers.getContentKind(), content) << type;
    EXPECT_EQ(headers.getTransferEncoding().kind, kind) << type;
    EXPECT_EQ(headers.getTransferEncoding().binary, binary) << type;
  }
}

// Writes the events down, and puts the input together again.
struct Recorder final : ParserHandler, UuDetectionListener {
  void note(std::string_view event) { events.append(events.empty() ? "" : " ").append(event); }
  void keep(const Chunk& chunk) {
    // Chunks must follow one another without gap or overlap, so the offset of each equals the
    // number of bytes seen so far.
    EXPECT_EQ(chunk.offset, input.size());
    input += chunk.text;
  }
  void data(const char* tag, const Chunk& chunk) {
    keep(chunk);
    // Line breaks are noted as a slash, which makes the events independent of the kind of break.
    const bool lineBreak = chunk.text.find_first_of("\r\n") == 0;
    note(lineBreak ? "/" : tag + std::string(chunk.text.substr(0, 20)));
  }

  bool isActive() override { return events.size() < stopAt; }
  void handleHeaderChunk(const Chunk& line) override { keep(line), note("h"); }
  void handleHeaderEnd(const HeaderEndEvent& event) override {
    keep(event.terminator);
    note("H" + event.headers.getBoundary());
  }
  void handleBodyChunk(const Chunk& chunk) override { data("", chunk); }
  void handlePreambleChunk(const Chunk& chunk) override { data("p:", chunk); }
  void handleEpilogueChunk(const Chunk& chunk) override { data("e:", chunk); }
  void handleBodyEnd() override { note("B"); }
  void handlePreambleEnd() override { note("P"); }
  void handleEpilogueEnd() override { note("E"); }
  void handleBoundary(const BoundaryEvent& event) override {
    // The break before a delimiter comes with this event and not with the body, and has to be kept
    // before the line itself for the input to add up.
    keep(event.precedingLineBreak);
    keep(event.line);
    note(event.boundary.closing ? "==" : "--");
  }
  void handleEnterLevel(std::uint32_t level) override { note(">" + std::to_string(level)); }
  void handleLeaveLevels(std::uint32_t, std::uint32_t to) override {
    note("<" + std::to_string(to));
  }
  void handleMessageEnd() override { note("."); }
  void uuBegin(std::string_view mode, std::string_view name) override {
    note(std::string("uu(").append(mode).append(",").append(name).append(")"));
  }
  void uuEnd() override { note("uu."); }

  std::string events, input;
  // The largest value of the type, so that isActive stays true unless a test sets a limit. It
  // counts characters of the events string, not events.
  std::size_t stopAt = -1;
};

std::string Events(std::string_view mail, std::size_t step) {
  Recorder recorder;
  Parser parser(&recorder, 1000);
  parser.uuDetector = &recorder;
  parser.buildChain();
  // The offset goes with each block because the parser reports positions in the whole mail. The
  // last block may be shorter than step.
  for (std::size_t at = 0; at < mail.size(); at += step) parser.feed({mail.substr(at, step), at});
  parser.finish();
  EXPECT_TRUE(recorder.input == mail);
  return recorder.events;
}

TEST(Parser, GivesTheSameEventsForAnyLineBreaksAndBlocks) {
  const std::string multipart = "Content-Type: multipart/mixed; boundary=";
  // A bar stands for a line break. In the first case hello is followed by B without a slash, as
  // its break belongs to the delimiter, while epi keeps its own.
  const std::pair<std::string, std::string> cases[] = {
      {multipart + "b||pre|--b|A: 1||hello|--b--|epi|",
       "h Hb >1 p:pre P -- h H hello B == e:epi / E <0 ."},
      {"A: 1| |B: 2||", "h h h H B ."},
      {"A: 1", "h H ."},
      {multipart + "b||--bx|A: 1|--b||--b-- x", "h Hb >1 -- h H -- H B == <0 ."},
      {multipart + "----||--------x-|------||a", "h H---- >1 p:--------x- P -- H a B <0 ."},
      {multipart + "o||--o|" + multipart + "i||--i||a|--o--|--i|",
       "h Ho >1 -- h Hi >2 -- H a B <1 == e:--i / E <0 ."},
      {"Content-Type: message/rfc822||A: 1||a", "h H >1 h H a B <0 ."},
      // No boundary is declared.
      {"Content-Type: multipart/x||--b||a|--b--|", "h H >1 -- H a / --b-- / B <0 ."},
      // Parameters after the blank line.
      {"Content-Type: multipart/x||boundary=b||--b||a", "h h h Hb >1 -- H a B <0 ."},
      {"Content-Type: multipart/x||boundary=b|To: me||--b||--x|--b--",
       "h h h h Hb >1 -- H --x B == <0 ."},
      {"A: 1||name=x||a|b", "h h h H a / b B ."},
      {"A: 1||name=x|  |a", "h h h H a B ."},
      {"A: 1||name=\"x\"|text", "h H name=\"x\" / text B ."},
      {"A: 1||name=x|", "h H name=x / B ."},
      {"A: 1; b=2||name=x||a", "h H name=x / / a B ."},
      {"A: 1||Name=x||a", "h H Name=x / / a B ."},
      // Uuencode in the text.
      {"|begin 644 a.b|#0V%T|end|x", "H uu(644,a.b) begin 644 a.b / #0V%T / end uu. / x B ."},
      {"|begin 644|#0V%T", "H uu(644,) begin 644 / #0V%T uu. B ."},
      {"|begin it|text", "H begin it / text B ."},
      {"|beginning|#0V%T|begin x", "H beginning / #0V%T / begin x B ."},
      {"Content-Transfer-Encoding: base64||begin 644 a", "h H begin 644 a B ."},
  };
  // A body that starts like a parameter, such as name=x, is held back: it joins the header if a
  // blank line follows and is body text otherwise. It also stays body if it is quoted or
  // capitalised, or if the header line already has a parameter.
  for (const auto& [lines, expected] : cases) {
    for (const std::string_view lineBreak : {"\r\n", "\n", "\r", "\r\r\n"}) {
      std::string mail;
      for (const char& c : lines) mail += c == '|' ? lineBreak : std::string_view(&c, 1);
      // Blocks of one byte split each delimiter and each CRLF; 1000 takes any of these mails in a
      // single block.
      for (const std::size_t step : {1, 7, 1000}) EXPECT_EQ(Events(mail, step), expected) << lines;
    }
  }
}

TEST(Parser, HandsOutAnEndlessLineInPieces) {
  // Two blocks together are longer than what the splitter may carry, so it has to hand out a line
  // that has not ended.
  constexpr std::size_t kStep = LineSplitter::kLongestCarry / 2 + 1;
  const std::string head = "Content-Type: multipart/x; boundary=b\n\n--b\n\n";
  const std::string line(2 * kStep - head.size(), 'x');
  // The last piece begins with --b, but in the middle of a line. It must come out as body text and
  // not as a delimiter.
  EXPECT_EQ(Events(head + line + std::string(kStep - 1, 'x') + "--b\n", kStep),
            "h Hb >1 -- H " + line.substr(0, 20) + " --b / B <0 .");
}

TEST(Parser, HasLimits) {
  // The 1000 passed to the parser in Events is the number of header lines it accepts, and the next
  // one throws.
  EXPECT_NO_THROW(Events(Repeated("A: 1\n", 1000) + "\n", 100));
  EXPECT_THROW(Events(Repeated("A: 1\n", 1001) + "\n", 100), HeaderLimitReached);
  EXPECT_THROW(Events(Repeated("Content-Type: message/x\n\n", 201), 100), NestingLimitReached);
}

TEST(Parser, StopsWhenTheHandlerSaysSo) {
  Recorder recorder;
  // The string ">0 h" has 4 characters, so the handler turns inactive after the first header line.
  // The low return value shows that most of the 500,000 bytes were left alone.
  recorder.stopAt = 4;
  std::stringbuf mail(Repeated("A: 1\n", 100'000));
  EXPECT_LT(Parser(&recorder, 1000).parse(mail), 100'000u);
  EXPECT_EQ(recorder.events, ">0 h");
}

}  // namespace
}  // namespace mime
