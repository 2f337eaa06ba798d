/*
 * Feeds fixed and random data through the transfer codecs and the coding of header lines, and
 * compares the results byte for byte. Encoded and Decoded build a codec on top of a string sink,
 * and Pump pushes the input through it in pieces. The size of the pieces varies, because a codec
 * has to carry unfinished groups and lines from one write to the next. An EncodingInfo goes along
 * with the data: the encoder takes the file size from it, and the decoder reports there what it
 * learned and whether anything was lost.
 */
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <random>
#include <thread>

#include <gtest/gtest.h>

#include "mime_parser/codecs/encoding.h"
#include "mime_parser/codecs/header_line.h"

namespace mime {
namespace {

using namespace std::string_literals;
using enum TransferEncoding::Kind;

// The sink below the stage has to write into the same string that is passed as out. It may be read
// only after finish, since a codec can hold back an incomplete group until then. The step must not
// be zero, or the loop would never end.
std::string Pump(Encoding::ByteSink& stage, std::string& out, std::string_view in,
                 std::size_t step) {
  for (std::size_t at = 0; at < in.size(); at += step) stage.write(in.substr(at, step));
  stage.finish();
  return out;
}

std::string Encoded(TransferEncoding::Kind kind, std::string_view in, std::size_t step = 1 << 20) {
  EncodingInfo info;
  // The kinds with binhex write the length ahead of the data, so they have to know it before the
  // first byte comes.
  info.fileSize = in.size();
  std::string out;
  Encoding::StringSink sink(out);
  return Pump(*Encoding::EncFactory::create(kind).createEncoder(sink, &info), out, in, step);
}

std::string Decoded(TransferEncoding::Kind kind, std::string_view in, EncodingInfo& info,
                    std::size_t step = 1 << 20) {
  std::string out;
  Encoding::StringSink sink(out);
  return Pump(*Encoding::EncFactory::create(kind).createDecoder(sink, &info, 0x81), out, in, step);
}

TEST(Codecs, Encode) {
  // In base64, 54 bytes fill a line of 72 digits, which gets its line break at once.
  // Quoted-printable breaks after 75 characters and a "=", so 100 letters leave 25 for the next
  // line. A zero byte makes it treat the input as binary and escape the line ends too. In
  // uuencode, "#" is 32 + 3 and stands for three bytes.
  const struct {
    TransferEncoding::Kind kind;
    std::string in, out;
  } cases[] = {
      {kBase64, "a", "YQ=="},
      {kBase64, "ab", "YWI="},
      {kBase64, std::string(54, '\0'), std::string(72, 'A') + "\r\n"},
      {kQuotedPrintable, "a b.\r\nc=\n", "a=20b=2E\r\nc=3D\n"},
      {kQuotedPrintable, "a\r\n\0"s, "a=0D=0A=00"},
      {kQuotedPrintable, std::string(100, 'x'),
       std::string(75, 'x') + "=\r\n" + std::string(25, 'x')},
      {kQuotedPrintable, std::string(74, 'x') + "\r\ny", std::string(74, 'x') + "\r\n=\r\ny"},
      {kQuotedPrintable, "a\rb\r", "a=0Db=0D"},
      {kQuotedPrintable, "a--\n--b", "a--\n-=2Db"},
      {kUuencode, "Cat", "begin 644 unknownUUEAttachment\r\n#0V%T\r\n`\r\nend\r\n"},
      {kUuencode, "", "`\r\nend\r\n"},
  };
  for (const auto& [kind, in, out] : cases) {
    EXPECT_EQ(Encoded(kind, in), out);
    EXPECT_EQ(Encoded(kind, in, 1), out);
  }
  // The byte that needs an escape comes after 8192 plain ones, and the line end behind it still
  // has to stay a line end.
  EXPECT_TRUE(Encoded(kQuotedPrintable, std::string(8192, 'x') + "\xE9\n").ends_with("=E9\n"));
}

TEST(Codecs, DecodeAndTellWhatIsLost) {
  // Line breaks and blanks between base64 digits are no loss, but digits after the padding or an
  // incomplete last group are. A wrong escape in quoted-printable stays as text and loses nothing.
  // The binhex row only begins like the introductory line: it comes back in that line's usual
  // spelling, and so counts as changed.
  const struct {
    TransferEncoding::Kind kind;
    std::string in, out;
    bool lossy;
  } cases[] = {
      {kBase64, "YW\r\nJj YQ==\r\n", "abca", false},
      {kBase64, "YQ==YWJj", "a", true},
      {kBase64, "YWJjYQ", "abc", true},
      {kBase64, "YW!Jj", "abc", true},
      {kQuotedPrintable, "A=\r\nB=3db= \t\nC", "AB=bC", false},
      {kQuotedPrintable, "A=Xb=4x =", "A=Xb=4x =", false},
      {kQuotedPrintable, "A  \r\r\nB \t\nC =\r\n", "A\r\nB\nC ", false},
      {kQuotedPrintable, "caf\xE9", "caf", true},
      {kQuotedPrintable, "a \rb", "ab", true},
      {kUuencode, "begin 644 a\n#0V%T\n`\nend \n", "Cat", false},
      {kUuencode, "begin 644 a\n#0V%T\nend\n#0V%T\n", "Cat", true},
      {kUuencode, "#0V%\n\"0V%T\n#0V%T", "Cat", true},
      {kBinhex, "\n(THIS is text", "\n(This is text", true},
      {kBinhex, "\r\n", "", true},
  };
  for (const auto& [kind, in, out, lossy] : cases) {
    for (const std::size_t step : {1, 1000}) {
      // Made anew for each pass, so that a loss found in one pass cannot show up in the next.
      EncodingInfo info;
      EXPECT_EQ(Decoded(kind, in, info, step), out) << in;
      EXPECT_EQ(info.lossy, lossy) << in;
    }
  }
}

TEST(Codecs, EveryKindGivesBackWhatItTook) {
  // The fixed seed gives the same data in each run, so a failure can be repeated.
  std::mt19937 random(1);
  std::string binary(20'000, '\0'), text = binary;
  for (char& byte : binary) byte = static_cast<char>(random());
  // Draws from the nine characters that codecs treat specially, such as blanks before line ends,
  // lone carriage returns, dots and equals signs.
  for (char& byte : text) byte = "ab -=.\r\n\t"[random() % 9];

  // Counts through the kinds by number, which needs their values to have no gaps between these
  // two.
  for (std::uint32_t number = kNone; number <= kBinhexUuencode; ++number) {
    const auto kind = static_cast<TransferEncoding::Kind>(number);
    // 45 bytes are one full line of uuencode, and 0x90 is the byte that marks a run in binhex, so
    // each of them has to be escaped.
    for (const std::string& data : {"x"s, std::string(45, '\x90'), binary, text}) {
      EncodingInfo info;
      EXPECT_TRUE(Decoded(kind, Encoded(kind, data, 777), info, 333) == data) << kind;
      EXPECT_FALSE(info.lossy) << kind;
    }
  }
}

TEST(Codecs, BinhexExpandsRunsAndJoinsTheForks) {
  const std::string packed = "\1n\0TYPEMAKE\0\0\0\0\0\5\0\0\0\2??A\x90\4\x90\0??rs??"s;
  constexpr std::string_view kAlphabet =
      "!\"#$%&'()*+,-012345689@ABCDEFGHIJKLMNPQRSTUVXYZ[`abcdefhijklmpqr";
  std::string file = "\r\n(this FILE must be converted with something)\r\n\r\n:";
  for (std::size_t bit = 0; bit < packed.size() * 8; bit += 6) {
    const auto* const bytes = reinterpret_cast<const unsigned char*>(&packed[bit / 8]);
    // Takes six bits out of two neighbouring bytes. At bit 6 the bytes 0x01 and 0x6E form 0x016E,
    // and shifted right by 4 that is 22, which selects "@". The last step reads the terminating
    // zero of the string as its second byte.
    file += kAlphabet[(bytes[0] << 8 | bytes[1]) >> (10 - bit % 8) & 63];
  }

  EncodingInfo info;
  EXPECT_EQ(Decoded(kBinhex, file + ":\n", info), "AAAA\x90rs");
  EXPECT_EQ(info.fileName, "n");
  EXPECT_EQ(info.fileSize, 7u);
  EXPECT_EQ(std::string_view(info.macCreator.data(), 4), "MAKE");
  EXPECT_TRUE(info.lossy);
}

TEST(Codecs, RefuseWhatTheyCannotMake) {
  std::string out;
  Encoding::StringSink sink(out);
  EXPECT_THROW(Encoding::EncFactory::create(TransferEncoding::Kind{8}), std::logic_error);
  // Without an info there is no file size, and the encoder refuses at once instead of writing a
  // wrong header.
  EXPECT_THROW(Encoding::EncFactory::create(kBinhexBase64).createEncoder(sink, nullptr),
               BinhexFilesizeRequiredException);
}

TEST(HeaderLine, Encodes) {
  // Only words with other than plain letters are encoded, and a blank between two such words goes
  // inside. A word may have 75 characters: 45 bytes give 60 digits and 72 characters in all, while
  // 48 would give 76. In the row with 44 letters the cut falls after 42 bytes, since 45 would
  // split the last character.
  const std::pair<std::string, std::string> cases[] = {
      {" Hello\tworld ", " Hello\tworld "},
      {"a b\xE9x\ty", "a =?UTF-8?B?Yul4?=\ty"},
      {"\xE9 \xE9 ", "=?UTF-8?B?6SDp?= "},
      {std::string(48, '\xFF'), "=?UTF-8?B?" + std::string(60, '/') + "?= =?UTF-8?B?////?="},
      // Whole characters, and where it can be no "=" before the last word.
      {std::string(44, 'x') + "\xC3\xA4",
       "=?UTF-8?B?eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4?= =?UTF-8?B?eHjDpA==?="},
      {"x" + std::string(40, 'x') + "\xF0\x9F\x98\x80" + "\xC3\xA4",
       "=?UTF-8?B?eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHh4eHjwn5iA?= =?UTF-8?B?w6Q=?="},
      // One digit leaves no such place among characters of three bytes.
      {"3\u3042\u3042\u3042\u3042\u3042\u3042\u3042\u3042\u3042\u3042\u3042\u3042\u3042\u3042"
       "\u3042",
       "=?UTF-8?Q?=33?= =?UTF-8?B?44GC44GC44GC44GC44GC44GC44GC44GC44GC44GC44GC44GC44GC44GC44GC?="},
  };
  for (const auto& [in, expected] : cases) {
    std::string out;
    encodeHeaderLine(in, out, "UTF-8");
    EXPECT_EQ(out, expected);
  }
}

TEST(HeaderLine, EncodesHoweverLittleRoomIsLeft) {
  constexpr std::string_view text = "\xF0\x9F\x98\x80\xF0\x9F\x98\x80";
  // With a name of 63 letters the frame takes 70 of the 75 characters. The five left hold one
  // group of three bytes, less than one of these characters, so it has to be split and joined
  // again in decoding. The columns go on past the end of a usual line.
  for (const std::string& charset : {"UTF-8"s, std::string(63, 'x')}) {
    for (std::size_t column = 0; column < 100; ++column) {
      std::string out, back;
      encodeHeaderLine(text, out, charset, column);
      decodeHeaderLine(out, back);
      EXPECT_EQ(back, text) << column;
    }
  }
}

TEST(HeaderLine, Decodes) {
  // Neighbouring words in one charset are joined before they are converted: the big5 bytes A5 and
  // 5C come from two words and make one character. In the utf-16 row the second word still follows
  // the byte order mark of the first, but after the plain "a" the same bytes are read the other
  // way round.
  const std::pair<std::string, std::string> cases[] = {
      {"=?x?b?SGk=?= =?x?Q?a_b=3Dc d?=", "Hia b=c d"},
      {"=?x?B?SGk?= =?x?B?SGkh?=", "HiHi!"},
      {"=?x?Q?a?=  =?x?Q?b?= c ", "a  b c "},
      {"=?x?X?a?= =?x?Q?b?", "=?x?X?a?= =?x?Q?b?"},
      {"a \r\n\tb\r\n =?x?Q?c?=\n  =?x?Q?d?=\r\n e", "a \tb cd e"},
      {"=?x?q?==41=4g=4?==?x?q?z=?=", "==41=4g=4z"},
      // Empty, folded, with raw letters, or with an odd charset, as some writers leave them.
      {"=?x?q?\?=a =?x?q?b?= =?x?q?\?= =?x?q?c?=", "a bc"},
      {"=?x?B?SG\r\n k=?= =?x?Q?=4\r\n1\u00E4?= =??Q?b?= =?x/y z?Q?c?=", "HiA\u00E4bc"},
      // In the charset that is named, or at least UTF-8. Characters may be cut in half.
      {"=?ISO-8859-1*de?Q?=FC_=80?= =?koi8-r?B?08PE?=", "\u00FC \u20AC\u0441\u0446\u0434"},
      {"=?us-ascii?Q?=D1=8F?= =?iso-2022-jp?Q?=E3=81=82?=", "\u044F\u3042"},
      {"=?big5?B?pQ==?=\r\n =?big5?B?XA==?=", "\u529F"},
      {"=?x-sjis?B?h0A=?= =?ks_c_5601-1987?B?jGM=?= =?gb2312?B?h+U=?=", "\u2460\uB620\u56E7"},
      {"=?utf-16?B?/v8A6Q==?= =?utf-16?B?6QA=?= a =?utf-16?B?6QA=?=", "\u00E9\uE900 a \u00E9"},
      {"=?iso-2022-jp?B?GyhJNhsoQhskKEQwIRsoQg==?=", "\uFF76\u4E02"},
      // With the letters that Windows has added to it.
      {"=?iso-2022-jp?B?GyRCLWp8YjY2GyhC?=", "\u3231\u9AD9\u6A4B"},
      {"=?euc-jp?Q?=AD=EA=FC=E2=B6=B6=AD=A1?=", "\u3231\u9AD9\u6A4B\u2460"},
      {"=?big5?Q?=A1=FE=BD=D2=A3=E1?=", "\uFF0F\u8AB2\u20AC"},
      {"=?gb2312?B?sai82yCANTAw?= =?GBK?Q?=80?=", "\u62A5\u4EF7 \u20AC500\u20AC"},
      {"=?gb2312?Q?=E2=80=9C=E6=88=91?=", "\u201C\u6211"},  // in truth UTF-8
      // A letter that means nothing there takes no other one with it.
      {"=?us-ascii?Q?a=81.b?= =?utf-8?Q?=E4.b?=", "a\uFFFD.b\xE4.b"},
      {"=?iso-2022-jp?B?GyRCLyElRhsoQg==?= =?euc-jp?Q?=AD.b?=", "\uFFFD\u30C6\uFFFD.b"},
      {"=?iso-2022-jp?Q?=1B$a=FF.b?= =?utf-7?Q?+AO-=FF.b?=", "\x1B$a\uFFFD.b\uFFFD\uFFFD.b"},
      {"=?utf-16?B?YQAuAGIAYw==?=", "a.b\uFFFD"},
      // What is in no known charset stays as it is, and apart from what can be read.
      {"a =?x?Q?=E4,?=\r\n =?x?Q?b?= =?utf-8?Q?=C3=A4?=", "a =?x?Q?=E4,?= =?x?Q?b?= \u00E4"},
      {"=?utf-8?Q?=EF=BF=BD?= =?utf-8//ignore?Q?=E4?=", "\uFFFD =?utf-8//ignore?Q?=E4?="},
  };
  for (const auto& [in, expected] : cases) {
    std::string out;
    decodeHeaderLine(in, out);
    EXPECT_EQ(out, expected);
  }
  try {
    std::string out;
    decodeHeaderLine(" \t", out);
    // Reached only if nothing was thrown. A line of blanks alone has to end in the exception,
    // whose text lists the input in octal: 40 for the space and 11 for the tab.
    ADD_FAILURE();
  } catch (const EncodeDecodeParseException& error) {
    EXPECT_STREQ(error.what(),
                 "CRITICAL MIMEPARSER INTERNAL ERROR\ndecodeHeaderLine() sequence not parsed!\n"
                 "Input data: | \t|\nOctal: 40 11 ");
  }
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which lock their own memory
// A forked child has only the thread that called fork. A lock that the reader held at that moment
// stays locked in the child for good, so decoding there must not depend on one.
TEST(HeaderLine, IsReadInAForkedProcessWhoseParentJustReadsAnother) {
  const auto reads = [] {
    std::string out;
    decodeHeaderLine("=?koi8-r?Q?=C1?=", out);
    return out == "\u0430";
  };
  ASSERT_TRUE(reads());
  std::atomic<bool> ends = false;
  std::thread reader([&] {
    while (!ends) reads();
  });
  int status = 0;
  // Repeated because the fork has to hit the reader at a bad moment, and ended by the first child
  // that fails.
  for (int i = 0; i < 30 && status == 0; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      // A child that hangs is killed by the signal after ten seconds. The status is then not zero,
      // and the parent does not wait for ever.
      alarm(10);
      // Leaves without the exit handlers and destructors that the child has copied from the test
      // program.
      _exit(reads() ? 0 : 1);
    }
    waitpid(child, &status, 0);
  }
  ends = true;
  reader.join();
  EXPECT_EQ(status, 0);
}
#endif

}  // namespace
}  // namespace mime
