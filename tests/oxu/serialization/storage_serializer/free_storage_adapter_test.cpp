/*
 * Wraps small documents, mostly XML, in the adapter and checks which elements show up as values
 * and which as nodes. Open keeps the XML storage in xml_ and its text in form_, so a test can
 * change the tree through the adapter and compare what Save then writes. An element that holds
 * just text counts as a value, one with children or attributes as a node, and list elements of the
 * two kinds are numbered apart.
 */
#include "oxu/serialization/storage_serializer/free_storage_adapter.h"

#include <string>

#include <gtest/gtest.h>

#include "storage_forms.h"
#include "support/test_services.h"

namespace oxu {
namespace {

class FreeStorageAdapterTest : public testing::Test {
 protected:
  // The root of a document, with `xml_` behind it.
  Storage Open(const char* text) {
    form_ = std::make_unique<XmlForm>(services_.locator.get(), text);
    xml_ = form_->Open();
    return Adapt(xml_);
  }
  Storage Adapt(const Storage& inner) {
    Storage root;
    EXPECT_EQ(factory_->CreateAdapter(inner.get(), root.Ref()), sOk);
    return root;
  }
  std::string Save() {
    xml_->Flush();
    std::string text;
    bool is_indent = false;
    for (const char ch : form_->text()) {
      // Spaces are dropped only after a line break, so indentation goes while the space before the
      // slash of an empty element stays.
      is_indent = ch == '\r' || ch == '\n' || (is_indent && ch == ' ');
      if (!is_indent) text += ch;
    }
    return text;
  }

  TestServices services_;
  ObjectPtr<FreeStorageAdapterFactory> factory_ =
      MakeObject<FreeStorageAdapterFactory>(services_.locator.get());
  std::unique_ptr<XmlForm> form_;
  Storage xml_;
};

TEST_F(FreeStorageAdapterTest, ShowsTextsAsValuesAndItemsAsLists) {
  const Storage root = Open(
      "<a unique_id='9'><item>5</item><item><b/></item><itemCount>3</itemCount><item>7</item>"
      "<item_0009>8</item_0009><item x='1'/><host>h</host></a>");
  // item_0009 shows as 0002, because its position among the list values counts and not its own
  // number.
  EXPECT_EQ(ValueNames(root), "unique_id 0000 itemCount 0001 0002 host ");
  EXPECT_EQ(NodeNames(root), "0000 0001 ");
  EXPECT_EQ(Get<int>(root, "unique_id"), 9);
  EXPECT_EQ(Get<int>(root, "0001"), 7);
  // A list element is found without its leading zeros too: 2 means 0002, which holds 8.
  EXPECT_EQ(Get<int>(root, "2"), 8);
  EXPECT_EQ(Get<int>(root, "itemCount"), 3);
  variant_t value;
  EXPECT_EQ(root->GetValue(5u, &value, nullptr), sOk);
  EXPECT_EQ(*value.get_if<wstring_t>(), u"h");
  EXPECT_EQ(NameOf(Child(root, 1u)), "0001");
  EXPECT_EQ(NodeNames(Child(root, "0000")), "");
  EXPECT_EQ(ValueNames(Child(root, "0000")), "b ");

  Storage node;
  EXPECT_EQ(root->GetValue(6u, &value, nullptr), eFileNotFound);
  EXPECT_EQ(root->GetValue("0003", &value, nullptr), eFileNotFound);
  EXPECT_EQ(root->GetValue("none", &value, nullptr), eFileNotFound);
  EXPECT_EQ(root->GetNode(2u, node.Ref()), eFileNotFound);
  EXPECT_EQ(root->GetNode("0002", node.Ref()), ePathNotFound);
  EXPECT_EQ(root->GetNode("none", node.Ref()), ePathNotFound);
}

TEST_F(FreeStorageAdapterTest, MarksNodesUntilTheyHoldSomething) {
  const Storage root = Open("<a/>");
  const Storage first = Add(root, "0000");
  // An empty element would read back as a value, as b does in the test above, so the new node
  // carries a mark. It goes once the node holds something.
  EXPECT_EQ(Save(), "<a><item empty=\"1\" /></a>");
  EXPECT_EQ(NodeNames(root), "0000 ");
  EXPECT_EQ(Set(first, "x", 1), sOk);
  // Setting a name again adds an element instead of replacing the first, and reading by name gives
  // the first, here 1.
  EXPECT_EQ(Set(first, "x", 2), sOk);
  EXPECT_EQ(Save(), "<a><item><x>1</x><x>2</x></item></a>");
  EXPECT_EQ(ValueNames(first), "x x ");
  EXPECT_EQ(Get<int>(first, "x"), 1);

  const auto options = QueryInterfaceOrThrow<IFreeStorageAdapterOptions>(root.get());
  options->SetOptions(kFreeStorageNoMarks);
  Add(Add(root, "plain"), "10.0.0.1");
  EXPECT_EQ(Save(), "<a><item><x>1</x><x>2</x></item><plain><item_10.0.0.1 /></plain></a>");
}

TEST_F(FreeStorageAdapterTest, RemovesListElementsByTheirPosition) {
  const char* const text =
      "<a><item>1</item><item><b/></item><item>2</item><item><c/></item><d><e/></d></a>";
  Storage root = Open(text);
  // Positions count nodes only. The items with the texts 1 and 2 are values, so node 0001 is the
  // one that holds c.
  EXPECT_EQ(root->RemoveNode("0001"), sOk);
  EXPECT_EQ(root->RemoveNode("0001"), ePathNotFound);
  EXPECT_EQ(root->RemoveNode("d"), sOk);
  EXPECT_EQ(Save(), "<a><item>1</item><item><b /></item><item>2</item></a>");

  // A storage that removes by name only removes the first of a name.
  JsonForm json(services_.locator.get(), R"({"item":{"b":{}},"item":{"c":{}}})");
  root = Adapt(json.Open());
  EXPECT_EQ(root->RemoveNode("0001"), eNotSupported);
  EXPECT_EQ(root->RemoveNode("0000"), sOk);
  EXPECT_EQ(NodeNames(root), "0000 ");
}

TEST_F(FreeStorageAdapterTest, RemembersManyChildrenUntilTheyChange) {
  std::string text = "<a>";
  for (int i = 0; i < 40; ++i) {
    // Each round adds one node and two values, as the empty v_ element is a value too: 40 nodes
    // and 80 values in the end.
    text += "<item><n/></item><item>" + std::to_string(i) + "</item><v_" + std::to_string(i) + "/>";
  }
  const Storage root = Open((text + "</a>").c_str());
  std::uint32_t count = 0;
  EXPECT_EQ(root->GetNodesCount(&count), sOk);
  EXPECT_EQ(count, 40u);
  EXPECT_EQ(root->GetValuesCount(&count), sOk);
  EXPECT_EQ(count, 80u);
  EXPECT_EQ(NameOf(Child(root, 39u)), "0039");
  EXPECT_EQ(Get<int>(root, "0038"), 38);
  Storage node;
  EXPECT_EQ(root->GetNode(40u, node.Ref()), ePathNotFound);
  EXPECT_EQ(root->GetNode("v_5", node.Ref()), ePathNotFound) << "it is a value";

  // A number as the name just asks for a list element. With 40 nodes and 40 value items present,
  // both new ones go to the end as 0040.
  Add(root, "0000");
  Set(root, "0000", 77);
  EXPECT_EQ(NameOf(Child(root, 40u)), "0040");
  EXPECT_EQ(Get<int>(root, "0040"), 77);

  // Whatever is remembered, only the child that has the name now is removed.
  Set(Child(root, "0002"), "third", 3);
  EXPECT_EQ(root->GetNodesCount(&count), sOk);
  // A second adapter takes the first node away unseen by root, so the node with third moves from
  // 0002 to 0001. If the next call removed nothing, 0001 would still show n and third.
  EXPECT_EQ(Adapt(xml_)->RemoveNode("0000"), sOk);
  EXPECT_EQ(root->RemoveNode("0001"), sOk);
  EXPECT_EQ(ValueNames(Child(root, "0001")), "n ");
}

TEST_F(FreeStorageAdapterTest, CutsNamesAndTellsWhereTheyStand) {
  const Storage root = Open("<a unique_id='1'>\n <host>h</host></a>");
  char name[4] = {};
  std::uint32_t size = sizeof(name);
  // The size passed in includes the terminator, so four characters have room for hos; the size
  // given back leaves it out.
  EXPECT_EQ(root->GetValueName(1, name, &size), sOk);
  EXPECT_EQ(std::string(name), "hos");
  EXPECT_EQ(size, 3u);

  std::uint32_t line = 0;
  std::uint32_t column = 0;
  const auto position = QueryInterfaceOrThrow<IStoragePosition>(root.get());
  EXPECT_EQ(position->GetValuePosition("host", &line, &column), sOk);
  EXPECT_EQ(line, 2u);
  // Lines and columns count from one: a single space stands before host on the second line.
  EXPECT_EQ(column, 2u);
  EXPECT_EQ(position->GetValuePosition("unique_id", &line, &column), sOk);
  EXPECT_EQ(line, 1u);
  JsonForm json(services_.locator.get());
  EXPECT_EQ(QueryInterfaceOrThrow<IStoragePosition>(Adapt(json.Open()).get())
                ->GetPosition(&line, &column),
            eNotImplemented);
}

TEST_F(FreeStorageAdapterTest, ServesSeveralThreads) { UseOnManyThreads(Open("<a/>")); }

}  // namespace
}  // namespace oxu
