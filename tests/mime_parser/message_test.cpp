/*
 * Builds mails from text held in memory, reads and changes them through their interfaces, and
 * compares the flushed text byte for byte or opens it again. The fixture carries the shared state:
 * Open puts a mail into source, builds root over it and lists the parts, then Set, Overwrite and
 * Delete change those objects, and Flushed writes the outcome to source and returns its text.
 * TryBuild goes straight to the factory instead, for tests about the result code itself. Towards
 * the end, a source with one failing call checks that a broken flush leaves the text as it was.
 */
#include <sstream>

#include <gmock/gmock.h>

#include <oxu/runtime/get_interface.h>

#include "support/mail/mail.h"

namespace mime {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr char kNotFound[] = "!Property not found";
constexpr std::string_view kInnerMail = "From: inner\nSubject: in\n\ninner text";
// Two multiparts, one in the other, with boundaries o and i. They hold a quoted-printable text, a
// base64 image and an embedded message, and the tests rely on that order as parts[0], parts[1] and
// parts[2]. Preamble and epilogue are there so that a flush can be seen to keep them.
const std::string kMail =
    "From: =?utf-8?q?J=C3=B6rg?= <j@a.test>\n"
    "Received: by a; Monday\n"
    "Subject: Hello\n world\n"
    "Content-Type: multipart/signed; boundary=o\n"
    "\n"
    "preamble\n"
    "--o\n"
    "Content-Type: multipart/alternative; boundary=i\n"
    "\n"
    "--i\n"
    "Content-Type: text/plain; charset=utf-8\n"
    "Content-Transfer-Encoding: quoted-printable\n"
    "\n"
    "a=20b\n"
    "--i--\n"
    "\n"
    "--o\n"
    "Content-Type: image/png; name=other\n"
    "Content-Disposition: inline; FileName*=utf-8''%C3%A4.png\n"
    "Content-Transfer-Encoding: base64\n"
    "\n"
    "YWJj\n"
    "--o\n"
    "Content-Type: message/rfc822\n"
    "\n" +
    std::string(kInnerMail) +
    "\n"
    "--o--\n"
    "epilogue\n";

// A part must bring its own header and blank line, so "\na" is a part with an empty header and the
// text a. The break before the first delimiter also serves as the blank line that ends the outer
// header. Nothing follows the closing delimiter, so tests append an epilogue themselves.
std::string Multipart(std::initializer_list<std::string_view> parts, std::string type = "mixed") {
  std::string mail = "Content-Type: multipart/" + type + "; boundary=b\n";
  for (const std::string_view part : parts) mail.append("\n--b\n").append(part);
  return mail + "\n--b--";
}

class Message : public testing::Test {
 protected:
  // The three members are replaced together. Objects kept from an earlier Open belong to the
  // earlier source, and Flushed would not show their changes.
  void Open(std::string_view mail) {
    source = Source(mail);
    root = services.Build(source);
    parts = PartsOf(root);
  }
  // Returns a reference to the text inside source, so tests that open the result again pass a copy
  // of it, or the new text would come from an object that Open is replacing.
  const std::string& Flushed() {
    EXPECT_EQ(root->Flush(), oxu::sOk);
    return source->text();
  }
  // Hands back the plain result code, where services.Build throws on failure.
  result_t TryBuild(std::string_view mail) {
    ObjectPtr<IMimeContainer> built;
    return services.MakeFactory()->BuildMessage(Source(mail).get(), 0, 0, built.Ref());
  }

  MailServices services;
  ObjectPtr<StringIo> source;
  Part root;
  std::vector<Part> parts;
};

TEST_F(Message, IsRefusedOrFails) {
  std::string deep;
  // Each round opens one more multipart inside the last, which makes 100,000 levels. The build has
  // to end in an error code and not in an exhausted stack.
  for (int level = 0; level < 100'000; ++level) {
    deep += "Content-Type: multipart/x; boundary=b\n\n--b\n";
  }
  EXPECT_EQ(TryBuild("A: 1\nB: 2\nreceived: x\n\n"), oxu::sOk);
  // Both this mail and the next have a long first line and a From: after it. Here the long line is
  // itself a field and the mail is accepted; without a colon it is refused as not being mail.
  EXPECT_EQ(TryBuild("To: " + std::string(296, 'x') + "\nFrom: a\n\n"), oxu::sOk);
  EXPECT_EQ(TryBuild(std::string(296, 'x') + "\nFrom: a\n\n"), oxu::eNotSupported);
  EXPECT_TRUE(services.tracer->Contains("ValidMimeMessage(io)"));
  // A header without the blank line after it gets past the check for mail and fails later, hence a
  // different code from the refusal above.
  EXPECT_EQ(TryBuild("From: a\n"), oxu::eExceptionWithoutResult);
  EXPECT_EQ(TryBuild(deep), oxu::eExceptionWithoutResult);
  // An epilogue of exactly 1,048,576 bytes still passes, and one byte more fails. The line break
  // behind the closing delimiter does not count towards it.
  EXPECT_EQ(TryBuild(Multipart({"\na"}) + "\n" + std::string(1 << 20, 'e')), oxu::sOk);
  EXPECT_EQ(TryBuild(Multipart({"\na"}) + "\n" + std::string(1 << 20, 'e') + "e"),
            oxu::eExceptionWithoutResult);

  // With the flag off, even a mail that the other tests open is refused, with the same code as
  // text that is no mail.
  services.flags->Set(kMimeParserFlag, "false");
  EXPECT_EQ(TryBuild(kMail), oxu::eNotSupported);
  EXPECT_TRUE(services.tracer->Contains("m_featureFlagIsEnabled"));
}

TEST_F(Message, StrayDelimitersDoNotMultiplyAHugeBoundary) {
  // The inner multipart with boundary i is cut off by the outer delimiter. A later --i in rest is
  // therefore a stray: its multipart has already ended.
  const auto mail = [](const std::string& outer, const std::string& rest) {
    return "Content-Type: multipart/mixed; boundary=" + outer + "\n\n--" + outer +
           "\nContent-Type: multipart/mixed; boundary=i\n\n--i\n\na\n--" + outer + "\n\nb\n" + rest;
  };
  const std::string huge(10'000, 'o');
  EXPECT_EQ(TryBuild(mail(huge, "")), oxu::sOk);
  // The same huge boundary passed without the stray delimiter, so it is the two together that must
  // fail. With 70 characters, the longest boundary that RFC 2046 allows, the stray one is accepted
  // and separates c from b.
  EXPECT_EQ(TryBuild(mail(huge, "--i\n\nc\n")), oxu::eExceptionWithoutResult);
  Open(mail(std::string(70, 'o'), "--i\n\nc\n"));
  EXPECT_THAT(TextsOf(root), ElementsAre("a", "b", "c\n"));
}

TEST_F(Message, HasPartsWithProperties) {
  Open(kMail);
  // The list is flat: the text inside the inner multipart comes first, and that multipart has no
  // entry of its own. Texts are decoded, so a=20b reads as "a b" and YWJj as "abc".
  ASSERT_THAT(TextsOf(root), ElementsAre("a b", "abc", kInnerMail));
  const struct {
    Part object;
    std::uint32_t id;
    std::string value;
  } cases[] = {
      {root, kPropertyFrom4, "Jörg <j@a.test>"},
      {root, kPropertyName, "[From:Jörg <j@a.test>][Subject:Hello world][Time: Monday]"},
      {root, kPropertySignedOrEncrypted, "1"},
      {root, kPropertySize, std::to_string(kMail.size())},
      {root, kPropertyCc, kNotFound},
      {root, kPropertyContentType, kNotFound},
      {parts[0], kPropertyKind, std::to_string(kBodyText)},
      {parts[0], kPropertyName, "text/plain"},
      {parts[0], kPropertyCharset, "utf-8"},
      {parts[0], kPropertyFileName, kNotFound},
      {parts[1], kPropertyKind, std::to_string(kAttachment)},
      {parts[1], kPropertyName2, "ä.png"},
      {parts[1], kPropertyTransferEncoding, "base64"},
      {parts[1], kPropertySize2, "3"},
      {parts[2], kPropertyKind, std::to_string(kEmbeddedMessage)},
  };
  // The time in the name of the root is what follows the semicolon in Received, and its subject is
  // unfolded. Sizes differ in kind: the root counts the whole mail as written, while the image
  // counts 3 decoded bytes, not its 4 base64 characters.
  for (const auto& [object, id, value] : cases) EXPECT_EQ(Get(object, id), value) << id;
  // The header of the nested multipart follows that of the root directly, as the multipart is no
  // part that could be asked for it.
  EXPECT_THAT(Get(root, kPropertyAllHeaders), HasSubstr("boundary=o\nContent-Type: multipart/alt"));
  EXPECT_TRUE(services.tracer->Contains("MimePart: Requested property was not found"));

  // With no From, Subject or Received the name falls back to None, an empty subject and a
  // generated time, of which a test can check just the shape.
  Open("MIME-Version: 1.0\n\n");
  EXPECT_THAT(Get(root, kPropertyName),
              testing::MatchesRegex(R"(\[From:None]\[Subject:]\[Time:..., [0-9]+ ... .* GMT])"));
}

TEST_F(Message, Enumerates) {
  Open(kMail);
  ObjectPtr<IMimePartEnumerator> each, inner;
  oxu::QueryInterfaceOrThrow<IMimeContainer>(root.get())->EnumerateParts(0, each.Ref());
  const auto deletable = oxu::QueryInterfaceOrThrow<oxu::IDeletableIO>(each.get());
  // A fresh enumerator stands before the first part, so there is nothing to delete until MoveNext
  // has succeeded.
  EXPECT_EQ(deletable->Delete(), oxu::eInvalidState);
  EXPECT_EQ(each->MoveNext(), oxu::sOk);
  EXPECT_EQ(each->EnumerateCurrent(inner.Ref()), oxu::eNotSupported);
  EXPECT_EQ(deletable->Delete(), oxu::sOk);
  while (each->MoveNext() == oxu::sOk) continue;
  // Running off the end does not lose the current part: the enumerator still offers the embedded
  // message, which can be enumerated, unlike the plain text before. Reset does lose it.
  EXPECT_EQ(each->EnumerateCurrent(inner.Ref()), oxu::sOk);
  each->Reset();
  EXPECT_EQ(each->EnumerateCurrent(inner.Ref()), oxu::eInvalidState);
  // The deletion shows at once, without a flush. An embedded message counts as a single part here,
  // and enumerating it yields that same part.
  EXPECT_THAT(TextsOf(root), ElementsAre("abc", kInnerMail));
  EXPECT_THAT(PartsOf(parts[2]), ElementsAre(parts[2]));
}

TEST_F(Message, BearsWithDamage) {
  // Neither piece closes what it opens, so the cases can end an inner multipart or an embedded
  // message by the outer delimiter or by the end of the mail.
  const std::string inner = "Content-Type: multipart/x; boundary=i\n\n--i\n";
  const std::string embedded = "Content-Type: message/rfc822\n\n";
  const std::pair<std::string, std::vector<std::string>> cases[] = {
      {Multipart({"A: header only", "\nb"}), {"", "b"}},
      {Multipart({inner + embedded + "A: 1\n\nunclosed", "\nb"}), {"A: 1\n\nunclosed", "b"}},
      {Multipart({embedded + inner + "\nunclosed", "\nb"}), {inner + "\nunclosed", "b"}},
      {Multipart({embedded + Multipart({"\nsame"}) + "\nend", "\nb"}),
       {Multipart({"\nsame"}) + "\nend", "b"}},
      {Multipart({"Content-Type: multipart/x; boundary=i\r\r--i\rA: 1\r\ra\r--i--"}), {"a"}},
      {inner + embedded + "A: 1\n\ncut of", {"A: 1\n\ncut of"}},
      {"Content-Type: multipart/x\n\n--u\n\na\n--u\n\nb\n--u--\n", {"a", "b\n--u--\n"}},
      {"Content-Type: multipart/x\n\nboundary=u\nTo: me\n\n--u\n\na\n--u--\n", {"a"}},
      {"From: a\n\ntext\nbegin 644 a\n#0V%T\nend\n", {"text\nbegin 644 a\n#0V%T\nend\n"}},
      {"From: a\n\nbegin 644 a\n#0V%T\nend\n", {"Cat"}},
  };
  // An embedded message keeps its whole text, even where it uses the boundary b of the mail around
  // it. Without a declared boundary the first delimiter line, --u, is taken as one, but --u-- then
  // remains text; a boundary=u line behind the blank line makes it close. Uuencoded data is
  // decoded to Cat when it starts the body, and left alone behind other text.
  for (const auto& [mail, texts] : cases) {
    Open(mail);
    EXPECT_EQ(TextsOf(root), texts) << mail;
    // A changed subject forces the header to be written anew. The second build then shows that the
    // repaired reading is also what the written mail gives.
    Set(root, kPropertySubject, u"changed");
    EXPECT_EQ(TextsOf(services.Build(Source(Flushed()))), texts) << source->text();
  }
}

TEST_F(Message, MembersOfADigestAreMessages) {
  // The member has an empty header. Inside a digest that makes it a message, so it can be built
  // like one; in a mixed multipart it would be plain text.
  Open(Multipart({"\nFrom: a\n\ntext"}, "digest"));
  EXPECT_THAT(TextsOf(services.Build(parts.at(0))), ElementsAre("text"));
}

TEST_F(Message, ChangesOnePartAndLeavesTheRest) {
  Open(kMail);
  Overwrite(parts[1], "longer");
  std::string expected = kMail;
  // The new content is encoded as the part declares, in base64. Replacing those 4 characters in
  // the original must give the result, so any other byte that moved or changed would show.
  EXPECT_EQ(Flushed(), expected.replace(expected.find("YWJj"), 4, "bG9uZ2Vy"));

  for (const Part& part : parts) Delete(part);
  // With its last part gone the root cannot stay a multipart: its content type becomes text/plain
  // and its body is empty, while the fields before it stay.
  EXPECT_TRUE(Flushed().ends_with(" world\nContent-Type: text/plain\n\n"));
}

TEST_F(Message, KeepsWhatDecodingLost) {
  // Decoding and encoding again would not give these bytes back: a raw byte in quoted-printable,
  // base64 with padding in the middle, and a second uuencoded file behind the first.
  const std::string lossy[] = {
      "Content-Transfer-Encoding: quoted-printable\n\ncaf\xE9 au lait",
      "Content-Transfer-Encoding: base64\n\nYQ==\nYg==",
      "\nbegin 644 a\n#0V%T\n`\nend\nbegin 644 second\n#0V%T\n`\nend",
  };
  Open(Multipart({"\ngoes", lossy[0], lossy[1], lossy[2]}));
  Delete(parts[0]);
  // Deleting a neighbour rewrites the multipart, yet untouched parts must be copied in their
  // encoded form and not encoded again.
  EXPECT_EQ(Flushed(), Multipart({lossy[0], lossy[1], lossy[2]}));

  // The vector is not renumbered by Delete, so parts[3] is still the uuencoded part. Its first
  // file is replaced, with the encoder's own CRLF breaks, and the second stays as it was.
  Overwrite(parts[3], "Dog");
  EXPECT_EQ(Flushed(),
            Multipart({lossy[0], lossy[1],
                       "\nbegin 644 a\n#1&]G\r\n`\r\nend\nbegin 644 second\n#0V%T\n`\nend"}));
}

TEST_F(Message, WritesOddPartsBackAsTheyCame) {
  const std::string_view cases[] = {
      "Content-Type: multipart/x; boundary=wrong\n\n--i\n\nall of it is preamble\n--i--",
      "Content-Type: multipart/x; boundary=i\n\n--i--\nonly an epilogue",
      "Content-Type: multipart/x; boundary=i\n\n--i\n\na\n--it goes on\n\nb\n--i--and on\n",
      "Content-Type: multipart/x\n\nboundary=i\n\n--i\n\nclosed once\n--i--",
      "\nbegin 644 empty\n`\nend",
      "Content-Type: multipart/x; boundary=i\n",
      "Content-Type: message/rfc822\n\nSubject: only a header",
      "Content-Type: message/rfc822\n\nContent-Type: multipart/x; boundary=i\n\n--i\n\na\n--i--",
  };
  for (const std::string_view kept : cases) {
    Open(Multipart({"\ngoes", kept, "\nlast"}));
    // Opening such parts must not count as a change in itself. Deleting the first part afterwards
    // forces the mail to be written, which is when a wrongly read neighbour would come out
    // different.
    EXPECT_FALSE(oxu::QueryInterfaceOrThrow<IMimeObject>(root.get())->IsModified());
    Delete(parts.at(0));
    EXPECT_EQ(Flushed(), Multipart({kept, "\nlast"}));
  }
}

TEST_F(Message, KeepsAPartThatEndsInItsHeader) {
  Open(
      "Content-Type: multipart/mixed; boundary=b\n\n--b\n\na\n--b\nContent-Type: image/png\nA: cu");
  // The mail breaks off within a header line. To add a field, the flush has to complete that line
  // first, and it supplies the blank line and the closing delimiter too.
  Set(parts.at(1), kPropertyContentId, u"1");
  EXPECT_EQ(Flushed(), Multipart({"\na", "Content-Type: image/png\nA: cu\nContent-ID: 1\n\n"}));
}

TEST_F(Message, DoesNotRepeatAnOverlongLineBreak) {
  // A run of carriage returns before a line feed counts as one line break, here of 1001 bytes.
  const std::string overlong = std::string(1000, '\r') + "\n";
  Open("Content-Type: multipart/mixed; boundary=b" + overlong + overlong +
       "--b\n\na\n--b\nContent-Type: text/x; a=1; b=2" + overlong + "\nb\n--b--");
  Set(parts.at(0), kPropertyContentId, u"1");
  Set(parts.at(1), kPropertyCharset, u"x");
  // The input holds that break three times, 3003 bytes in all. A result below 2002 can hold it
  // once at most, so new header lines do not copy it.
  EXPECT_LT(Flushed().size(), 2 * overlong.size());
  EXPECT_THAT(TextsOf(services.Build(source)), ElementsAre("a", "b"));
}

TEST_F(Message, HasPartsBeyondWhatStaysOnTheHeap) {
  // Each block ends in its own offset, so a block that is lost, doubled or out of order makes the
  // texts differ.
  std::string large;
  while (large.size() < 5'000'000) large += std::string(1000, 'x') + std::to_string(large.size());
  Open(Multipart({"\n" + large, "\nlast"}));
  // Compared as a bool, since EXPECT_EQ would print five million characters on failure.
  EXPECT_TRUE(TextOf(parts.at(0)) == large);
  EXPECT_EQ(TextOf(parts.at(1)), "last");
}

TEST_F(Message, BinhexContentMayGrow) {
  Open(Multipart({"Content-Type: application/mac-binhex40\n\n"}));
  // The part starts with no content at all, so whatever is written is longer than what was there.
  Overwrite(parts[0], "more than before");
  EXPECT_THAT(TextsOf(services.Build(Source(Flushed()))), ElementsAre("more than before"));
}

TEST_F(Message, SetsHeadersSafely) {
  Open(Multipart({"Content-Type: image/png\n\na", "\nb"}));
  const oxu::variant_t number(1);
  EXPECT_EQ(oxu::QueryInterfaceOrThrow<oxu::IIOProperties>(root.get())
                ->SetProperty(kPropertySubject, &number),
            oxu::eInvalidType);
  EXPECT_EQ(Set(root, kPropertyMessageId, u"x"), oxu::ePropertyNotFound);
  EXPECT_EQ(Set(root, kPropertyNewHeader, u"no colon"), oxu::eExceptionWithoutResult);
  // A name must not be empty or contain a line break, a blank or a letter outside ASCII, as the
  // line could not be read back as that field.
  for (const char16_t* const name : {u"", u"A\nB", u"A B", u"X-\u00E4"}) {
    EXPECT_EQ(Set(root, kPropertyNewHeader, std::u16string(name) + u": c"),
              oxu::eExceptionWithoutResult);
  }
  // The second part has an empty header, so there is no content type that could take a file name
  // or a charset.
  EXPECT_EQ(Set(parts[1], kPropertyFileName, u"x"), oxu::eExceptionWithoutResult);
  EXPECT_EQ(Set(parts[1], kPropertyCharset, u"x"), oxu::ePropertyNotFound);
  // A refused change must leave no trace, or the next flush would rewrite the mail for nothing.
  EXPECT_FALSE(oxu::QueryInterfaceOrThrow<IMimeObject>(root.get())->IsModified());

  // The carriage return and the line feed each become a blank, so the value cannot start a Bcc
  // line of its own.
  EXPECT_EQ(Set(root, kPropertySubject, u"a\r\nBcc: x"), oxu::sOk);
  EXPECT_EQ(Set(root, kPropertyNewHeader, u" X-A : \u00E4 "), oxu::sOk);
  // The file name goes into both places where readers look: name in Content-Type, and filename in
  // a Content-Disposition that is added because the part had none.
  EXPECT_EQ(Set(parts[0], kPropertyFileName, u"\u00E4"), oxu::sOk);
  EXPECT_EQ(
      Flushed(),
      "Content-Type: multipart/mixed; boundary=b\nSubject: a  Bcc: x\nX-A: =?UTF-8?B?w6Q=?=\n"
      "\n--b\nContent-Type: image/png;\n name=\"=?UTF-8?B?w6Q=?=\"\n"
      "Content-Disposition: attachment;\n filename=\"=?UTF-8?B?w6Q=?=\"\n\na\n--b\n\nb\n--b--");

  // A quote or a backslash in the name would end the quoted string early if it were written bare;
  // reading the name back shows that both are escaped.
  Set(parts[0], kPropertyFileName, u"a\"; b=\\");
  Open(std::string(Flushed()));
  EXPECT_EQ(Get(parts[0], kPropertyFileName), "a\"; b=\\");
}

// As others read them: encoded words stand between blanks, and quoted names lose their quotes.
TEST_F(Message, EncodesNamesInAddressesAsAWhole) {
  const std::pair<std::u16string, std::string> cases[] = {
      {u"\"\u00E4, b\" <a@x>, \"c, d\" <c@x>", "=?UTF-8?B?w6QsIGI=?= <a@x>, \"c, d\" <c@x>"},
      {u"A \u00E4 \u00E4<a@x>,\u00E4 <\u00E4@x>",
       "A =?UTF-8?B?w6Qgw6Q=?= <a@x>, =?UTF-8?B?w6Q=?= <\u00E4@x>"},
      {u"\u00E4@\u00E4.x, \u00E4 <a@x>", "\u00E4@\u00E4.x, =?UTF-8?B?w6Q=?= <a@x>"},
      {u"\u00E4: a@x (\u00E4);", "=?UTF-8?B?w6Q=?= : a@x (=?UTF-8?B?w6Q=?=);"},
      {std::u16string(30, u'\u00E4') + u" <a@x>",
       "=?UTF-8?B?w6TDpMOkw6TDpMOkw6TDpMOkw6TDpMOkw6TDpMOkw6TDpMOkw6TDpMOkw6TDpMOkw6TDpMOkw6TD"
       "pMOk?=\n <a@x>"},
  };
  // A name is encoded together with its comma, which could otherwise separate two addresses, and
  // neighbouring words share one encoded word. Addresses keep their raw letters. In the last case
  // 30 letters are 60 bytes, 80 characters of base64 and 92 with the frame: the word stays whole,
  // and the line folds before the address.
  for (const auto& [value, expected] : cases) {
    Open("From: x\n\n");
    Set(root, kPropertyFrom, value);
    EXPECT_EQ(Flushed(), "From: " + expected + "\n\n");
  }
  Open("From: x\n\n");
  Set(root, kPropertyNewHeader, u"Content-Disposition: inline; filename=\"\u00E4 b\"");
  EXPECT_EQ(Flushed(),
            "From: x\nContent-Disposition: inline; filename=\"=?UTF-8?B?w6QgYg==?=\"\n\n");
}

TEST_F(Message, ReadsAddressesAsTheyAreWritten) {
  const std::pair<std::string, std::string> cases[] = {
      {"=?utf-8?Q?=C3=A4=2C_b?= <a@x>,\n =?utf-8?Q?c_=22d=22?=\n =?utf-8?Q?_\\?= <c@x>",
       "\"ä, b\" <a@x>, \"c \\\"d\\\" \\\\\" <c@x>"},
      {"\"=?utf-8?Q?=C3=A4=2C_=22b?=\" <a@x>, \"c, d\" <c@x>",
       "\"ä, \\\"b\" <a@x>, \"c, d\" <c@x>"},
      {"A\n =?utf-8?Q?=C3=A4?= (c) <a@x>; b@x", "A ä  <a@x>; b@x"},
      {"\"a <a@x>", "\"a <a@x>"},
      {"=?utf-8?Q?\"=C3=A4\"_b?= <a@x>", "\"\\\"ä\\\" b\" <a@x>"},
      {"=?shift_jis?B?XA==?= =?iso-8859-1?Q?Dr._=E4?= <a@x>", "\"\\\\Dr. ä\" <a@x>"},
      {"=?x-odd?Q?Dr._=E4?= <a@x>", "=?x-odd?Q?Dr._=E4?= <a@x>"},
  };
  // A decoded name is put in quotes when it holds a comma, quote or backslash, so that the list
  // still splits at the right commas. Comments are dropped, and words in an unknown charset stay
  // as written.
  for (const auto& [written, expected] : cases) {
    const std::string mail = "From: a\nTo: " + written + "\nSubject: =?utf-8?Q?=C3=A4?=\n\n";
    Open(mail);
    EXPECT_EQ(Get(root, kPropertyTo), expected);
    for (const std::uint32_t property : {kPropertyTo, kPropertySubject}) {
      // Setting exactly what was read is no change, although the text in the mail is spelled
      // differently.
      Set(root, property, oxu::text::ToWideLossy(Get(root, property)));
    }
    EXPECT_FALSE(oxu::QueryInterfaceOrThrow<IMimeObject>(root.get())->IsModified());
    Set(root, kPropertyTo, oxu::text::ToWideLossy(expected + ", \u00E4@x"));
    Open(std::string(Flushed()));
    EXPECT_EQ(Get(root, kPropertyTo), expected + ", \u00E4@x");
  }
}

// Where others read the same: after commas, between words, never in quotes or behind the name.
TEST_F(Message, FoldsWhatItWrites) {
  // The quoted name has blanks and a comma inside, where folding is not allowed. "To: " and the
  // name make 77 characters and the address would pass 78, so the fold comes right after the
  // quotes.
  const std::u16string name = u"\"" + std::u16string(66, u'a') + u", b c\"", word(70, u'w');
  const std::u16string letters(60, u'\u4E00');
  // Without blanks there is no natural place to fold, yet the lines below must stay short and the
  // text must read back unbroken.
  const std::u16string longest(2000, u'x');
  Open(Multipart({"Content-Type: image/png\n\na"}));
  Set(root, kPropertyNewHeader, u"To: " + name + u" <a@x>, B C <b@x>, " + name + u" <c@x>");
  Set(root, kPropertySubject, word + u" " + word + u"  b");
  Set(root, kPropertyNewHeader, u"X-A: " + letters);
  Set(root, kPropertyNewHeader, u"X-B: " + longest);
  Set(root, kPropertyFrom, u"\"" + longest + u"\" <a@x>");
  Set(parts[0], kPropertyFileName, letters + u" " + longest);
  const std::string written = Flushed();
  EXPECT_THAT(written,
              HasSubstr("To: \"" + std::string(66, 'a') + ", b c\"\n <a@x>, B C <b@x>,\n \""));
  EXPECT_THAT(written, HasSubstr("Subject: " + std::string(70, 'w') + "\n " + std::string(70, 'w') +
                                 "  b\n"));
  std::istringstream lines(written);
  // The Subject line needs one of the two spare bytes: 9 for the name, colon and blank plus the 70
  // letters make 79, as there is no fold directly behind the name.
  for (std::string line; std::getline(lines, line);) EXPECT_LE(line.size(), 78u + 2) << line;

  Open(written);
  EXPECT_EQ(Get(root, kPropertySubject),
            oxu::text::ToUtf8Lossy(word + u" " + word + u"  b").c_str());
  EXPECT_EQ(Get(parts[0], kPropertyFileName),
            oxu::text::ToUtf8Lossy(letters + u" " + longest).c_str());
  // The quotes are gone after reading, since a name of plain letters does not need them.
  EXPECT_EQ(Get(root, kPropertyFrom), oxu::text::ToUtf8Lossy(longest + u" <a@x>").c_str());
}

// Mail servers refuse a line above 998 bytes.
TEST_F(Message, FoldsWhatHasNoBlanksOrTooMany) {
  std::string people;
  for (int i = 0; i < 100; ++i) people += "\"a, b\"<a@x>,";
  const struct {
    std::string value;
    std::size_t longest;
  } cases[] = {
      {people + "g:b@x;", 78},
      {"a@x," + std::string(1500, ' ') + "b@x", 78},
      {std::string(1500, '<'), 998},
  };
  for (const auto& [value, longest] : cases) {
    Open("From: a\r\n\r\n");
    Set(root, kPropertyTo, oxu::text::ToWideLossy(value));
    const std::string written = Flushed();
    std::istringstream lines(written);
    // The mail uses CRLF and getline cuts at the line feed, so the carriage return is still in the
    // line: hence one more byte.
    for (std::string line; std::getline(lines, line);) EXPECT_LE(line.size(), longest + 1) << line;
    Open(written);
    std::string read = Get(root, kPropertyTo), expected = value;
    // Folding adds blanks where there were none and may take up others, so the texts are compared
    // without them.
    for (std::string* text : {&read, &expected}) std::erase(*text, ' ');
    EXPECT_EQ(read, expected);
  }
}

TEST_F(Message, OpensWhenAllPartsButAnEmptyMultipartAreDeleted) {
  Open(Multipart({"Content-Type: multipart/mixed; boundary=c\n", "\na"}));
  // The empty multipart yields no part, so deleting a leaves nothing to list although the
  // multipart itself is still written. The mail must open again nonetheless, with one empty text.
  ASSERT_EQ(parts.size(), 1u);
  Delete(parts[0]);
  Open(std::string(Flushed()));
  EXPECT_THAT(TextsOf(root), ElementsAre(""));
}

TEST_F(Message, ManyEmptyMultipartsInOthersTakeLinearTime) {
  std::string mail;
  const auto open = [&](const std::string& boundary) {
    mail += "Content-Type: multipart/mixed; boundary=" + boundary + "\n\n--" + boundary + "\n";
  };
  // Opens 190 levels, with boundaries 100 to 289. They are equally long, so none is the beginning
  // of another.
  for (int level = 100; level < 290; ++level) open(std::to_string(level));
  // Each empty multipart is closed and followed by the delimiter of the innermost level. Searching
  // all levels for each of them would take about 1.9 million steps, which just the running time
  // would reveal.
  for (int i = 0; i < 10'000; ++i) {
    open("e");
    mail += "--e--\n--289\n";
  }
  Open(mail + "\na");
  EXPECT_THAT(TextsOf(root), ElementsAre("a"));
  Set(root, kPropertySubject, u"x");
  Open(std::string(Flushed()));
  Delete(parts.at(0));
  EXPECT_THAT(TextsOf(root), ElementsAre());
}

TEST_F(Message, KeepsTheBlankLineAndTheLineBreaks) {
  Open("From: a\r\f\nbody");
  // The new body looks like a header field. If the odd blank line were lost in writing, it would
  // be read as part of the header.
  Overwrite(parts.at(0), "B: 1");
  EXPECT_THAT(TextsOf(services.Build(Source(Flushed()))), ElementsAre("B: 1"));

  Open("From: a\n\nbody");
  Set(parts.at(0), kPropertyContentId, u"1");
  EXPECT_EQ(Flushed(), "From: a\nContent-ID: 1\n\nbody");

  Open(Multipart({"\na"}) + "\n");
  Set(parts.at(0), kPropertyContentId, u"1");
  EXPECT_EQ(Flushed(), Multipart({"Content-ID: 1\n\na"}) + "\n");
}

TEST_F(Message, CarriesChangesOutOfAnEmbeddedOne) {
  Open(kMail);
  const Part inner = services.Build(parts[2]);
  // Changes travel in two steps: flushing the inner message writes into the part it was built on,
  // and flushing the root writes that part into the source.
  Overwrite(PartsOf(inner).at(0), "clean");
  EXPECT_EQ(inner->Flush(), oxu::sOk);
  EXPECT_THAT(Flushed(), HasSubstr("Subject: in\n\nclean\n--o--"));

  // Deleting the root of an embedded message removes the part from the outer mail, together with
  // its delimiter line.
  Delete(inner);
  EXPECT_EQ(inner->Flush(), oxu::sOk);
  EXPECT_THAT(Flushed(), HasSubstr("YWJj\n--o--"));
  EXPECT_THROW(services.Build(parts[1]), oxu::CheckResultFailedException);
}

TEST_F(Message, MayBeAnEmbeddedOneItself) {
  Open("Content-Type: message/rfc822\n\n" + kMail);
  // The root is its own content here, so overwriting it replaces the entire embedded mail and
  // keeps the outer header.
  EXPECT_EQ(TextOf(root), kMail);
  Overwrite(root, kInnerMail);
  EXPECT_EQ(Flushed(), "Content-Type: message/rfc822\n\n" + std::string(kInnerMail));
}

// One of its calls fails, a write only after half of it.
class FailingIo : public StringIo {
 public:
  // The count is the number of calls that succeed first; 0 makes the first call fail. It runs on
  // below zero afterwards, so later calls work again, including those that restore the text.
  FailingIo(std::string text, int calls) : StringIo(std::move(text)), calls_(calls) {}

  result_t ReadAt(std::uint64_t position, oxu::ByteRange* range) override {
    return calls_-- == 0 ? oxu::eMediaError : StringIo::ReadAt(position, range);
  }
  result_t WriteAt(std::uint64_t position, oxu::ByteRange* range) override {
    if (calls_-- != 0) return StringIo::WriteAt(position, range);
    // Shortens the range before passing it on: of 70,000 bytes, 35,000 reach the text before the
    // error is reported.
    range->end -= (range->end - range->begin) / 2;
    StringIo::WriteAt(position, range);
    return oxu::eMediaError;
  }
  result_t SetSize(std::uint64_t size) override {
    return calls_-- == 0 ? oxu::eMediaError : StringIo::SetSize(size);
  }

 private:
  int calls_;
};

TEST_F(Message, StaysAsItWasWhenItsSourceFails) {
  const std::string mail = Multipart({"\na", "\n" + std::string(100'000, 'b')});
  const std::string longer(70'000, 'c');
  int failures = 0;
  // Each round lets one more call succeed, so the failure wanders through building, reading and
  // flushing until a round has none.
  for (;; ++failures) {
    source = oxu::MakeObject<FailingIo>(mail, failures);
    // Build throws and Flush returns a code; Guarded turns both into one result.
    const result_t result = oxu::Guarded([&] {
      root = services.Build(source);
      Overwrite(PartsOf(root).at(0), longer);
      return root->Flush();
    });
    if (result == oxu::sOk) break;
    ASSERT_EQ(result, oxu::eMediaError);
    ASSERT_TRUE(source->text() == mail) << failures;
  }
  // Makes sure that the loop met a fair number of failing calls and did not end at once.
  EXPECT_GE(failures, 9);
  // The text a, one byte, has given way to 70,000, so the long second part had to move by 69,999.
  EXPECT_EQ(source->text().size(), mail.size() - 1 + longer.size());
}

}  // namespace
}  // namespace mime
