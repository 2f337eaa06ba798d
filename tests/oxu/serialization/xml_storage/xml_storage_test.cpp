/*
 * Checks the storage that keeps its tree in an XML document: elements appear as nodes, attributes
 * as values, and an element's text is a value too. Many tests open a document on the fixture's
 * wide string, change it through the storage calls, save it and compare the exact text written.
 * Others use streams over a byte vector or files in a temporary folder to check parse errors,
 * read-only opening and what releasing the last node writes. The fixture has one string for its
 * documents, so a saved text has to be used before the next Open replaces it.
 */
#include "oxu/serialization/xml_storage/xml_reader.h"
#include "oxu/serialization/xml_storage/xml_storage_factory.h"
#include "oxu/serialization/xml_storage/xml_writer.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <limits>
#include <string>
#include <thread>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <oxu/runtime/text/text_convert.h>

#include "../storage_calls.h"
#include "oxu/runtime/io/buffer_io.h"
#include "support/processes.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"

namespace {

using namespace oxu;
using testing::HasSubstr;
using testing::Not;

class XmlStorageTest : public testing::Test {
 protected:
  // Reads a document that has no string to be saved to. A failed parse is recorded but does not
  // stop the test, which then goes on with an empty pointer.
  Storage Parse(const char* text) {
    Storage root;
    EXPECT_EQ(factory_->CreateFromString(text, root.Ref()), sOk) << text;
    return root;
  }

  // A storage whose text is in `text_` after Save.
  Storage Open(const char* text = "") {
    // The factory is given the address of this string, so it has to be filled first; Flush later
    // writes the new document into the same string.
    text_ = text::ToWide(text);
    Storage root;
    EXPECT_EQ(factory_->CreateFromWideString(&text_, false, root.Ref()), sOk);
    return root;
  }
  // Works with any node of a document, not just the root, because Flush on a node writes the whole
  // document.
  std::string Save(const Storage& node) {
    EXPECT_EQ(node->Flush(), sOk);
    return std::string(text::ToUtf8(text_).c_str());
  }

  // Declared ahead of the factories, which take the locator when they are made: members are built
  // in this order and destroyed in reverse.
  TestServices services_;
  ObjectPtr<XmlStorageFactory> factory_ = MakeObject<XmlStorageFactory>(services_.locator.get());
  ObjectPtr<XmlStorageFactory2> factory2_ = MakeObject<XmlStorageFactory2>(services_.locator.get());
  wstring_t text_;
};

// A bare ampersand is accepted on reading but written as &amp;. The saved declaration says UTF-8
// instead of koi8-r, because it has to match the bytes now written, such as the three of the euro
// sign.
TEST_F(XmlStorageTest, SavesWhatWasMeant) {
  const Storage root = Open("<?xml version='1.0' encoding='koi8-r'?><a b = 'R&D &lt;'>Q&A</a>");
  EXPECT_EQ(Get<string_t>(root, "b"), "R&D <");
  const variant_t euro = wstring_t(u"\u20AC");
  ASSERT_EQ(root->SetValue("c", &euro, nullptr), sOk);
  EXPECT_EQ(Save(root),
            "<?xml version='1.0' encoding='UTF-8'?>\r\n"
            "<a b=\"R&amp;D &lt;\" c=\"\xE2\x82\xAC\">Q&amp;A</a>\r\n");
}

TEST_F(XmlStorageTest, KeepsAMarkOfTheByteOrderInTheNameOfAnAttribute) {
  const Storage root = Open("<a \uFEFF='&gt;' \uFEFFb='&lt;'/>");
  const variant_t one = 1;
  ASSERT_EQ(root->SetValue("b", &one, nullptr), sOk);
  EXPECT_EQ(Save(root), "<a \uFEFF=\"&gt;\" \uFEFFb=\"&lt;\" b=\"1\" />\r\n");
}

TEST_F(XmlStorageTest, ShowsElementsAsNodesAndAttributesAsValues) {
  const Storage root = Parse(
      "<?xml version='1.0'?><!-- c -->\n"
      "<a x='5' item_0001='b&amp;&#x20AC;'>\n\t<b/> two  <!-- c -->words\n<c-1 y=''>t</c-1><b "
      "z='1'/>"
      "</a>");
  EXPECT_EQ(NameOf(root), "a");
  EXPECT_EQ(NodeNames(root), "b c-1 b ");
  EXPECT_EQ(ValueNames(root), "x item_0001 ");
  EXPECT_EQ(Get<std::uint32_t>(root, "x"), 5u);
  // A name that starts with a digit cannot be an XML name, so it is kept with the prefix "item_";
  // callers can leave the prefix out.
  EXPECT_EQ(Get<wstring_t>(root, "0001"), u"b&\u20AC");
  // Of the text pieces between the children the first one that is not blank counts, without its
  // outer blanks; "words", after the comment, is not part of it.
  EXPECT_EQ(Get<string_t>(root, ""), "two");
  EXPECT_EQ(Get<string_t>(Child(root, "c-1"), ""), "t");
  EXPECT_EQ(Get<string_t>(Child(root, 0u), ""), "");
  EXPECT_EQ(Get<bool>(Child(root, 2u), "z"), true);

  Storage node;
  variant_t value;
  EXPECT_EQ(root->GetNode("d", node.Ref()), ePathNotFound);
  EXPECT_EQ(root->GetNode(3u, node.Ref()), ePathNotFound);
  // "y" belongs to c-1, not to the root. A missing value gives another code than a missing node
  // does.
  EXPECT_EQ(root->GetValue("y", &value, nullptr), eFileNotFound);
  // The root has two attributes, with the indices 0 and 1; its text is not counted among them.
  EXPECT_EQ(root->GetValue(2u, &value, nullptr), eFileNotFound);
  // The variant has no type to ask for, so the value comes as a wide string and not as the number
  // 5.
  EXPECT_EQ(root->GetValue(0u, &value, nullptr), sOk);
  EXPECT_EQ(*value.get_if<wstring_t>(), u"5");
  // Room for one character is not enough for the name "a", which needs a terminating zero as well.
  std::uint32_t size = 1;
  char small[1];
  EXPECT_EQ(root->GetName(small, &size), eBufferTooSmall);
  // A blank and a byte that is not valid UTF-8 cannot be part of a name, so the call fails for its
  // argument instead of reporting a missing node.
  for (const char* name : {"a b", "a\xFF"}) {
    EXPECT_EQ(root->GetNode(name, node.Ref()), eInvalidArgument);
  }

  ObjectPtr<IStoragePosition> position;
  ASSERT_EQ(QueryInterface(Child(root, "c-1").get(), position), sOk);
  std::uint32_t line = 0;
  std::uint32_t column = 0;
  EXPECT_EQ(position->GetPosition(&line, &column), sOk);
  // Lines and columns count from 1. The element follows the third line break of the text, and in
  // "<c-1 y=''>" the attribute comes after five characters, hence column 6 below.
  EXPECT_EQ(std::pair(line, column), std::pair(4u, 1u));
  EXPECT_EQ(position->GetValuePosition("y", &line, &column), sOk);
  EXPECT_EQ(std::pair(line, column), std::pair(4u, 6u));
  // Positions are given for the element's own attributes; "x" is on its parent.
  EXPECT_EQ(position->GetValuePosition("x", &line, &column), eNotFound);
}

TEST_F(XmlStorageTest, WritesValuesInTheirTextForms) {
  const std::uint8_t bytes[] = {0x0A, 0xFF};
  // Signed integers are written as the unsigned number of the same width, so an int8 of -1 becomes
  // 255 and an int16 of -2 becomes 65534. Doubles get 17 significant digits, enough to read back
  // the same value. Bytes become two uppercase hex digits each. Markup characters, line breaks and
  // the zero character are escaped, and so is the ampersand of "&#x41;", which would otherwise
  // come back as "A".
  const struct {
    variant_t value;
    const char* text;
  } kCases[] = {
      {true, "1"},
      {std::int8_t{-1}, "255"},
      {std::int16_t{-2}, "65534"},
      {std::int32_t{-1}, "4294967295"},
      {std::numeric_limits<std::int64_t>::min(), "9223372036854775808"},
      {std::uint8_t{200}, "200"},
      {std::numeric_limits<std::uint64_t>::max(), "18446744073709551615"},
      {3.0, "3.0000000000000000e+00"},
      {-1.0 / 3, "-3.3333333333333331e-01"},
      {datetime_t{133'000'000'000'000'000}, "133000000000000000"},
      {string_t("a\xC3\xA9"), "a\xC3\x83\xC2\xA9"},  // byte by byte
      {wstring_t(u"<\"\u20AC\U0001F600\"\r\n>"),
       "&lt;&quot;\xE2\x82\xAC\xF0\x9F\x98\x80&quot;&#x0D;&#x0A;&gt;"},
      {wstring_t(u"&#x41;"), "&amp;#x41;"},
      {wstring_t(u"a\0b", 3), "a&#x00;b"},
      {vector_t<std::uint8_t>(bytes, bytes + 2), "0AFF"},
      {byte_range_t(bytes, bytes + 2), "0AFF"},
  };
  for (const auto& test : kCases) {
    // A document opened without a text has a single element called "root".
    const Storage root = Open();
    EXPECT_EQ(root->SetValue("v", &test.value, nullptr), sOk);
    EXPECT_EQ(Save(root), std::string("<root v=\"") + test.text + "\" />\r\n");

    // Reads it back into a variant that holds something else of the same type.
    const Storage copy = Open(text::ToUtf8(text_).c_str());
    // The type that the target variant holds decides how the text is converted, so the target is
    // built with the type of the value written.
    test.value.Visit([&]<class T>(const T& expected) {
      if constexpr (std::is_same_v<T, byte_range_t>) {
        // A byte range refers to memory of its owner, so the target points at an array with one
        // byte to spare. The read has to cut the range from three bytes to the two that were
        // written.
        std::uint8_t room[3] = {};
        T range(room, room + 3);
        variant_t target = variant_t::Reference(range);
        EXPECT_EQ(copy->GetValue("v", &target, nullptr), sOk);
        EXPECT_EQ(range, expected);
      } else if constexpr (std::equality_comparable<T>) {
        variant_t target{T()};
        EXPECT_EQ(copy->GetValue("v", &target, nullptr), sOk);
        // Compares exactly, doubles included: -1.0 / 3 has to survive the way through its text,
        // and 255 has to become -1 again for an int8.
        EXPECT_TRUE(*target.get_if<T>() == expected) << test.text;
      }
    });
  }
}

// Leading blanks, a 0x prefix and a run of signs are accepted, and reading stops at the first
// character that does not fit: "+-12 apples" gives -12. A number too large for its type keeps its
// low bits, so 257 becomes 1 in eight bits.
TEST_F(XmlStorageTest, ReadsNumbersLeniently) {
  const Storage root =
      Parse("<a b=' 0x1F' c='+-12 apples' d='abc' e='257' f=' 1.5x' g='0A0' h='0A0G'/>");
  EXPECT_EQ(Get<std::uint8_t>(root, "b"), 31);
  EXPECT_EQ(Get<std::int64_t>(root, "c"), -12);
  EXPECT_EQ(Get<std::uint8_t>(root, "e"), 1);
  EXPECT_EQ(Get<double>(root, "f"), 1.5);
  variant_t number = 0.0;
  EXPECT_EQ(root->GetValue("d", &number, nullptr), eInvalidType);
  // Makes the variant hold an integer instead of a double; a text without digits has to be refused
  // for both.
  number = 0;
  EXPECT_EQ(root->GetValue("d", &number, nullptr), eInvalidType);
  // Bytes are read strictly, unlike numbers: "abc" and "0A0" have an odd count of hex digits, and
  // "0A0G" has a character that is none.
  for (const char* name : {"d", "g", "h"}) {
    variant_t bytes = vector_t<std::uint8_t>();
    EXPECT_EQ(root->GetValue(name, &bytes, nullptr), eInvalidType);
  }
}

TEST_F(XmlStorageTest, KeepsNamesAndOrder) {
  const Storage root = Open();
  Set(root, "0001", std::int32_t{-1});
  Set(root, "b", true);
  // Setting a value again replaces it in its place, so it stays ahead of "b".
  Set(root, "0001", std::int32_t{7});
  EXPECT_EQ(ValueNames(root), "item_0001 b ");
  Add(root, "x");
  // AddNode does not look for an existing node of that name; this makes a second "x" beside the
  // first.
  Set(Add(root, "x"), "second", true);
  Add(root, "10.0.0.1");
  EXPECT_EQ(Save(root),
            "<root item_0001=\"7\" b=\"1\">\r\n"
            "    <x />\r\n"
            "    <x second=\"1\" />\r\n"
            "    <item_10.0.0.1 />\r\n"
            "</root>\r\n");
  // Removes the first of the two equal names, so the "x" found next is the one with the attribute.
  EXPECT_EQ(root->RemoveNode("x"), sOk);
  EXPECT_EQ(ValueNames(Child(root, "x")), "second ");
  EXPECT_EQ(root->RemoveNode("y"), ePathNotFound);
  EXPECT_EQ(Remove(root, "0001"), sOk);
  // Removing a value that is not there succeeds, while removing a missing node is an error.
  EXPECT_EQ(Remove(root, "absent"), sOk);
  EXPECT_EQ(ValueNames(root), "b ");
}

TEST_F(XmlStorageTest, FindsNamesAmongMany) {
  const Storage root = Open();
  for (int i = 0; i < 100; ++i) {
    // 37 and 100 have no common factor, so the hundred names are distinct and come in a mixed
    // order. "v37" is set for i = 1 and "v74" for i = 2.
    Set(root, ("v" + std::to_string(i * 37 % 100)).c_str(), i);
    // Makes each node name twice: "n7" first holds 7 and later, in a second node, 57.
    Set(Add(root, ("n" + std::to_string(i % 50)).c_str()), "i", i);
  }
  for (int removed = 0; removed < 3; ++removed) {
    // Starts behind the names whose first node has been removed, since those would now give i +
    // 50.
    for (int i = removed; i < 50; ++i) {
      // A lookup has to give the earlier of the two nodes, also after removals have shifted the
      // others.
      EXPECT_EQ(Get<std::int32_t>(Child(root, ("n" + std::to_string(i)).c_str()), "i"), i);
    }
    root->RemoveNode(("n" + std::to_string(removed)).c_str());
    // Takes effect in the first round; the later rounds remove a value that is gone. The value
    // behind "v74" must still be found at its new place.
    Remove(root, "v37");
    EXPECT_EQ(Get<std::int32_t>(root, "v74"), 2);
  }
}

TEST_F(XmlStorageTest, KeepsTextWithAllItsBlanks) {
  // Plain text is written as it is. Blanks that a reader would trim or join need a CDATA section,
  // but "]]>" would end such a section and control characters cannot stand in it, so these texts
  // use character references instead. In " ]]> " the two outer blanks become &#x20; and the
  // bracket becomes &gt;.
  const struct {
    const char16_t* text;
    const char* written;
  } kCases[] = {
      {u"plain text", ">plain text<"},
      {u" x ", "<![CDATA[ x ]]>"},
      {u"a  b", "<![CDATA[a  b]]>"},
      {u" ]]> ", ">&#x20;]]&gt;&#x20;<"},
      {u"\ta\r\n b\u0001", ">&#x09;a&#x0D;&#x0A; b&#x01;<"},
      {u"\n", ">&#x0A;<"},
      {u"\uFEFFmark", "<![CDATA[\uFEFFmark]]>"},
      {u"\uFEFF\uFEFF\n", ">&#xFEFF;\uFEFF&#x0A;<"},
      {u"\uFFFF]]>", ">&#xFFFF;]]&gt;<"},
      {u"", "<root>"},
  };
  // Starts with a text, so that Set has to replace what is there rather than add to it.
  const Storage root = Open("<root>old</root>");
  for (const auto& test : kCases) {
    Set(root, "", wstring_t(test.text));
    EXPECT_THAT(Save(root) + "<root>", HasSubstr(test.written));
    // ToUtf8 makes a copy before Open overwrites the string. The root still writes to that string,
    // so the next round's Save puts its own document there again.
    EXPECT_EQ(Get<wstring_t>(Open(text::ToUtf8(text_).c_str()), ""), test.text);
  }

  // Without the option the text is written as it is.
  ObjectPtr<IXmlStorageOptions> options;
  ASSERT_EQ(QueryInterface(root.get(), options), sOk);
  // Set on the root, the option also holds for the child added afterwards, whose outer blanks are
  // then written bare.
  EXPECT_EQ(options->SetOptions(0), sOk);
  const Storage child = Add(root, "c");
  Set(child, "", wstring_t(u" x "));
  EXPECT_THAT(Save(root), HasSubstr("<c> x </c>"));
}

// The '>' inside the brackets of the DOCTYPE, inside the instruction and inside the comment must
// not end them. Saving drops the byte order mark, puts each item on a line of its own and adds the
// new element behind the text.
TEST_F(XmlStorageTest, KeepsWhatIsNoElement) {
  const Storage root = Open(
      "\xEF\xBB\xBF<?xml version=\"1.0\"?><!DOCTYPE a [<!ELEMENT a ANY>] >"
      "<?style [a] > \"b\"?><!-- a --><a>\n<!-- > --><b/>t</a><!--z-->");
  root->RemoveNode("b");
  Add(root, "c");
  EXPECT_EQ(Save(root),
            "<?xml version=\"1.0\"?>\r\n<!DOCTYPE a [<!ELEMENT a ANY>] >\r\n"
            "<?style [a] > \"b\"?>\r\n<!-- a -->\r\n"
            "<a>\r\n    <!-- > -->\r\n    t\r\n    <c />\r\n</a>\r\n<!--z-->\r\n");
}

// The byte E9 is decoded as ISO-8859-1, while the reference &#8364; gives a character that this
// encoding does not have.
TEST_F(XmlStorageTest, ReadsDocumentsOfOneByteCharacters) {
  vector_t<std::uint8_t> bytes;
  for (const char ch : std::string("<?xml version='1.0' encoding='ISO-8859-1'?>"
                                   "<a x='\xE9&#8364;'/>")) {
    bytes.push_back(ch);
  }
  const auto stream = MakeObject<BufferIO>();
  // The stream works on this vector itself, so what is saved can be read from it afterwards.
  stream->Init(bytes);
  Storage root;
  ASSERT_EQ(factory2_->OpenIO(stream.get(), false, root.Ref()), sOk);
  EXPECT_EQ(Get<wstring_t>(root, "x"), u"\u00E9\u20AC");
  EXPECT_EQ(root->Flush(), sOk);
  // The result is UTF-8, and the declaration that named the old encoding is not written.
  EXPECT_EQ(std::string(bytes.begin(), bytes.end()), "<a x=\"\xC3\xA9\xE2\x82\xAC\" />\r\n");
}

// The first declaration decides how the bytes are decoded and is then dropped. The second is kept
// like other content, so its encoding has to be changed to UTF-8, or the saved text would be read
// wrongly.
TEST_F(XmlStorageTest, LetsNoSecondDeclarationMisnameWhatIsSaved) {
  const char text[] = "<?xml encoding='ISO-8859-1'?><?xml encoding='ISO-8859-1'?><a x='\xE9'/>";
  EXPECT_EQ(WriteXml(ReadXml(text)), "<?xml encoding='UTF-8'?>\r\n<a x=\"\xC3\xA9\" />\r\n");
}

TEST_F(XmlStorageTest, NodesFollowTheirElements) {
  Storage root = Open("<a><b/><c><d/></c><e x='1'/></a>");
  const Storage c = Child(root, "c");
  const Storage d = Child(c, "d");
  const Storage e = Child(root, "e");
  // The nodes held from before must still find their elements although their places have changed:
  // c moves from index 1 to 0.
  EXPECT_EQ(root->RemoveNode("b"), sOk);
  EXPECT_EQ(NameOf(d), "d");
  ObjectPtr<IStorageNodeRemover> remover;
  ASSERT_EQ(QueryInterface(root.get(), remover), sOk);
  // Removes c together with d below it. Only e is left, so index 1 is out of range in the next
  // call.
  EXPECT_EQ(remover->RemoveNode(0u), sOk);
  EXPECT_EQ(remover->RemoveNode(1u), ePathNotFound);

  std::uint32_t count = 0;
  Storage node;
  // A held node whose element is gone stays usable as an object and answers with errors; for d it
  // was the parent that was removed.
  for (const Storage& removed : {c, d}) {
    EXPECT_EQ(removed->GetName(nullptr, &count), ePathNotFound);
    EXPECT_EQ(removed->AddNode("x", node.Ref()), ePathNotFound);
    EXPECT_EQ(Set(removed, "x", 1), eFileNotFound);
    EXPECT_EQ(removed->GetValuesCount(&count), eUnexpected);
  }

  // The document lives as long as any of its nodes.
  remover.reset();
  root.reset();
  EXPECT_EQ(Get<int>(e, "x"), 1);
  // Saving through e writes the document from its top element, not just e.
  EXPECT_EQ(Save(e), "<a>\r\n    <e x=\"1\" />\r\n</a>\r\n");
}

// Doubles the text it is given.
struct Doubler : IValueTransformator {
  // On entry size is the room in the buffer, on return the length needed. With too little room
  // nothing is written, and the caller is expected to come back with a larger buffer.
  result_t ToText(const variant_t* value, char* buffer, std::uint32_t* size) override {
    rooms.push_back(*size);
    const auto& text = *value->get_if<string_t>();
    const std::uint32_t needed = 2 * text.size();
    if (*size < needed) {
      *size = needed;
      return eBufferTooSmall;
    }
    // The inner copy returns the end of what it wrote, which is where the second copy starts.
    std::copy(text.begin(), text.end(), std::copy(text.begin(), text.end(), buffer));
    *size = needed;
    // Refuses an empty text, to show what the storage makes of a failing transformator.
    return text.empty() ? eUnexpected : sOk;
  }
  // Undoes the doubling by keeping the first half, which equals the second.
  result_t FromText(const char* text, std::uint32_t length, variant_t* value) override {
    *value = string_t(text, length / 2);
    return sOk;
  }

  // The room offered at each call, in order, from which a test can see how often it was asked.
  std::vector<std::uint32_t> rooms;
};

TEST_F(XmlStorageTest, LetsCallersGiveValuesTheirText) {
  const Storage root = Open();
  Doubler doubler;
  for (const std::size_t length : {3, 500}) {
    const variant_t value = string_t(length, 'x');
    EXPECT_EQ(root->SetValue("v", &value, &doubler), sOk);
    EXPECT_EQ(Get<string_t>(root, "v"), string_t(2 * length, 'x'));
    variant_t read;
    EXPECT_EQ(root->GetValue("v", &read, &doubler), sOk);
    EXPECT_EQ(*read.get_if<string_t>(), *value.get_if<string_t>());
  }
  // The text of 3 characters needs 6 and fits the first buffer of 255. The one of 500 needs 1000,
  // so it is asked a second time with exactly that room.
  EXPECT_THAT(doubler.rooms, testing::ElementsAre(255, 255, 1000));
  const variant_t refused = string_t();
  // The transformator's own code is not passed on, and the value set before stays as it was.
  EXPECT_EQ(root->SetValue("v", &refused, &doubler), eUnspecified);
  EXPECT_EQ(Get<string_t>(root, "v").size(), 1000u);
}

TEST_F(XmlStorageTest, TellsWhatIsWrongWithAText) {
  const auto nested = [](int depth) {
    std::string text;
    for (int i = 0; i < depth; ++i) text += "<a>";
    for (int i = 0; i < depth; ++i) text += "</a>";
    return text;
  };
  // Positions count from 1 and count characters, not bytes, with tab stops every four columns. In
  // the case that expects column 31, the first tab leads to column 5, the two-byte letter takes
  // one column, the second tab goes from 21 to 25, and the repeated "d" stands at 31. Nesting may
  // be 1000 deep: the element after that starts at 3 * 1000 + 1 = 3001. An unclosed or damaged
  // construct is mostly reported where it begins.
  const struct {
    std::string text;
    std::uint32_t kind;
    std::uint32_t line;
    std::uint32_t column;
  } kCases[] = {
      {" \n", kXmlEmptyDocument, 2, 1},
      {"<!-- only this -->", kXmlEmptyDocument, 1, 19},
      {"text", kXmlEmptyDocument, 1, 1},
      {"<a>\r\n<b></a>", kXmlBadEndTag, 2, 7},
      {"<a><b>", kXmlBadElementValue, 1, 7},
      {"<a>\xC3\xA9 &#xZ;</a>", kXmlBadElementValue, 1, 4},
      {"<a x=1 y/>", kXmlBadAttribute, 1, 8},
      {"<a x='1' x='2'/>", kXmlBadElement, 1, 10},
      {"<a b='01234567890123'\n\tc='\xC3\x84 0123456789'\td='1' d='2'/>", kXmlBadElement, 2, 31},
      {"<a x='1", kXmlBadElement, 1, 4},
      {"<a / >", kXmlBadEmptyTag, 1, 5},
      {"<a><!-- </a>", kXmlBadComment, 1, 4},
      {"<a><![CDATA[ </a>", kXmlBadCdata, 1, 4},
      {std::string("<a>\0</a>", 8), kXmlError, 1, 4},
      {"<a>\xC3</a>", kXmlError, 1, 4},
      {"<a x='&#x110000;'/>", kXmlError, 1, 4},
      {nested(1001), kXmlError, 1, 3001},
      {nested(1000), kXmlNoError, 0, 0},
      {std::string("<a/>\0\0", 6), kXmlNoError, 0, 0},
      {"<?xml version='1.0' encoding='KOI8-R'?><a>\xE9</a>", kXmlError, 1, 43},
      {"<a/> left over", kXmlNoError, 0, 0},
  };
  for (const auto& test : kCases) {
    // Built from the whole string and not from a C string, because some cases contain zero bytes.
    vector_t<std::uint8_t> bytes(test.text.begin(), test.text.end());
    const auto stream = MakeObject<BufferIO>();
    stream->Init(bytes);
    Storage root;
    XmlParseError error;
    const result_t result = factory2_->OpenIOWithError(stream.get(), true, root.Ref(), &error);
    // Malformed documents share one result code; what is wrong and where is told by the error
    // structure.
    EXPECT_EQ(result, test.kind == kXmlNoError ? sOk : eMediaError);
    EXPECT_EQ(error.kind, test.kind) << test.text.substr(0, 50);
    EXPECT_EQ(std::pair(error.line, error.column), std::pair(test.line, test.column))
        << test.text.substr(0, 50);
    EXPECT_EQ(error.description.empty(), test.kind == kXmlNoError);
  }
  // Comes from the case with the wrong end tag. The trace gives the same position as the
  // structure.
  EXPECT_TRUE(services_.tracer->Contains("Line 2, column 7: "));
}

TEST_F(XmlStorageTest, DescribesAStreamThatCannotBeRead) {
  struct Unreadable : BufferIO {
    result_t Read(void*, std::uint32_t, std::uint32_t*) override { return eAccessDenied; }
  };
  // Has some bytes, since an empty stream is a case of its own with other results.
  vector_t<std::uint8_t> bytes(4);
  const auto stream = MakeObject<Unreadable>();
  stream->Init(bytes);
  Storage root;
  XmlParseError error;
  // The stream's own code is passed on, so a failed read can be told from a malformed document.
  EXPECT_EQ(factory2_->OpenIOWithError(stream.get(), true, root.Ref(), &error), eAccessDenied);
  EXPECT_EQ(error.description,
            u"Can't read from IO object. Error code: 0x80000045 (Access denied)");
  EXPECT_TRUE(services_.tracer->Contains("Can't read XML document from IO object"));
}

TEST_F(XmlStorageTest, RefusesNestingThatItCouldNotReadAgain) {
  Storage node = Open();
  // The root is the first level and the loop adds 999, which reaches the depth of 1000 that the
  // parser still accepts.
  for (int depth = 1; depth < 1000; ++depth) node = Add(node, "a");
  Storage deeper;
  EXPECT_EQ(node->AddNode("a", deeper.Ref()), eInsufficientResources);
  Save(node);
  // Open itself checks that the deepest allowed document can be read back.
  Open(text::ToUtf8(text_).c_str());
}

TEST_F(XmlStorageTest, OpensStreams) {
  vector_t<std::uint8_t> bytes;
  const auto stream = MakeObject<BufferIO>();
  stream->Init(bytes);
  const auto content = [&] { return std::string(bytes.begin(), bytes.end()); };
  Storage root;
  // The stream is empty. OpenIO needs a document in it, and so does CreateFromIO when opening
  // read-only; otherwise CreateFromIO starts a new one.
  EXPECT_EQ(factory2_->OpenIO(stream.get(), false, root.Ref()), eExceptionWithoutResult);
  EXPECT_EQ(factory_->CreateFromIO(stream.get(), true, root.Ref()), eUnspecified);
  EXPECT_EQ(factory_->CreateFromIO(stream.get(), false, root.Ref()), sOk);
  // Letting the last node go saves the new document without a call of Flush.
  root.reset();
  EXPECT_EQ(content(), "<root />\r\n");

  const char* const name = "longer-name";
  // Does not read the document that is already there but replaces it by an empty element of the
  // given name.
  EXPECT_EQ(factory2_->CreateNew(stream.get(), &name, root.Ref()), sOk);
  root.reset();
  EXPECT_EQ(content(), "<longer-name />\r\n");

  stream->Init(bytes);
  EXPECT_EQ(factory2_->OpenIO(stream.get(), true, root.Ref()), sOk);
  Storage node;
  // Read-only opening refuses changes to the nodes. Values can still be set and read back in
  // memory, but neither Flush nor the release writes them.
  EXPECT_EQ(root->AddNode("a", node.Ref()), eUnspecified);
  EXPECT_EQ(root->RemoveNode("a"), eUnspecified);
  EXPECT_EQ(Set(root, "a", 1), sOk);
  EXPECT_EQ(Get<int>(root, "a"), 1);
  EXPECT_EQ(root->Flush(), sOk);
  root.reset();
  EXPECT_EQ(content(), "<longer-name />\r\n");
}

TEST_F(XmlStorageTest, KeepsFiles) {
  const TemporaryFolder folder;
  const wstring_t path(folder.Name("settings.xml"));
  Storage root;
  // Read-only opening does not create a missing file, while opening for writing does.
  EXPECT_EQ(factory_->CreateFromFile(&path, true, root.Ref()), eUnspecified);
  EXPECT_EQ(factory_->CreateFromFile(&path, false, root.Ref()), sOk);
  root.reset();
  EXPECT_EQ(folder.Read("settings.xml"), "<root />\r\n");

  EXPECT_EQ(factory_->CreateFromFile(&path, false, root.Ref()), sOk);
  Set(root, "a", 1);
  EXPECT_EQ(root->Flush(), sOk);
  EXPECT_EQ(folder.Read("settings.xml"), "<root a=\"1\" />\r\n");

  // A link stays one.
  const wstring_t link(folder.Name("link.xml"));
  std::filesystem::create_symlink("settings.xml", folder.path() / "link.xml");
  EXPECT_EQ(factory_->CreateFromFile(&link, false, root.Ref()), sOk);
  Set(root, "a", 2);
  // The release saves through the link. Had the link been replaced by a file, settings.xml would
  // still hold a="1".
  root.reset();
  EXPECT_EQ(folder.Read("settings.xml"), "<root a=\"2\" />\r\n");

  // What is no XML is left alone.
  folder.Write("settings.xml", "<root");
  EXPECT_EQ(factory_->CreateFromFile(&path, false, root.Ref()), eMediaError);
  // The failed opening must not write a new document over the damaged file on its way out.
  EXPECT_EQ(folder.Read("settings.xml"), "<root");
  const wstring_t elsewhere(folder.Name("missing/settings.xml"));
  // A missing file is created, but a missing folder is not.
  EXPECT_EQ(factory_->CreateFromFile(&elsewhere, false, root.Ref()), ePathNotFound);
}

TEST_F(XmlStorageTest, KilledWhileSavingLeavesAWholeFile) {
  const TemporaryFolder folder;
  const wstring_t path(folder.Name("settings.xml"));
  for (int round = 0; round < 10; ++round) {
    {
      // The child saves without pause until it is ended at some point of its work. The inner scope
      // closes before the file is opened again, so the parent does not read while the child still
      // saves.
      const ChildProcess saver([&](auto reply) {
        std::atomic<bool> is_saved = false;
        std::thread([&] {
          Storage root;
          if (Failed(factory_->CreateFromFile(&path, false, root.Ref()))) std::abort();
          for (int i = 0;; ++i) {
            // The length goes from 50,000 to 110,000 and back, so a file written in place could be
            // left cut short or with a rest of the longer text.
            Set(root, "text", string_t(50'000 + i % 7 * 10'000, 'x'));
            root->Flush();
            is_saved = true;
          }
        }).detach();
        while (!is_saved) std::this_thread::yield();
        // Gives the saver zero to nine more milliseconds, so that the rounds end it at different
        // points.
        std::this_thread::sleep_for(std::chrono::milliseconds(round));
        reply(0);
      });
    }
    Storage root;
    ASSERT_EQ(factory_->CreateFromFile(&path, true, root.Ref()), sOk);
    // Whichever save came last, its text has at least the shortest length.
    EXPECT_GE(Get<string_t>(root, "text").size(), 50'000u);
  }
}

TEST_F(XmlStorageTest, NodesFollowRemovalsByOthers) { RemoveThroughAnotherObject(Open()); }

TEST_F(XmlStorageTest, ServesSeveralThreads) { UseOnManyThreads(Open()); }

}  // namespace
