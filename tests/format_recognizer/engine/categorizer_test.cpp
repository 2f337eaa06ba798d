/*
 * Checks how the categorizer builds its tree of categories and formats and answers queries about
 * it. Descriptions are written as XML files into a temporary folder, which the categorizer finds
 * through an environment variable; it may lay a localized file over the base one, or derive a new
 * tree from a template. The tests flatten the resulting tree into a short string and look for
 * expected lines in the trace. The fixture keeps one categorizer at a time, and loading a
 * description replaces it.
 */
#include <set>
#include <string>

#include <oxu/runtime/text/text_convert.h>

#include <gtest/gtest.h>

#include "format_recognizer/categorizer/format_categorizer.h"
#include "support/recognizer/recognizer_services.h"
#include "support/temporary_folder.h"

namespace format_recognizer {
namespace {

using namespace oxu;
using enum CategoryReference;

std::string Narrow(const wstring_t& text) { return text::ToUtf8(text).c_str(); }

std::string Tree(const std::string& content) {
  return "<data_formats><categories_tree>" + content + "</categories_tree></data_formats>";
}

// Category 10 refers to format 22 before category 11 defines it, so references have to be resolved
// after reading. With root, A, B and C as categories, this tree is written "root(A(xyB(y))C(z))"
// by Outline.
const std::string kSmall = Tree(R"(
  <category id="1" name="root">
    <category id="10" name="A">
      <format_ref id="22"/>
      <format id="21" name="x" description="Ex" extensions="a;b" mime="c"/>
      <category id="11" name="B"><format id="22" name="y"/></category>
    </category>
    <category id="12" name="C"><format id="23" name="z"/></category>
  </category>)");

class CategorizerTest : public testing::Test {
 protected:
  // Has to happen before a categorizer is initialized, as this is where it looks for its files.
  CategorizerTest() { services_.environment->Set(u"Data", folder_.path().u16string()); }

  result_t Load(const std::string& description) {
    folder_.Write("DataFormats-en.xml", description);
    // Cleared before the load, so that Traced can't find a line left by an earlier one.
    services_.tracer->Clear();
    // A new object is needed for each description, because one that has loaded successfully
    // doesn't read the file again.
    Object<FormatCategorizer>::CreateInstance(services_.locator.get(), categorizer_);
    return categorizer_->Init(nullptr);
  }

  // The base is kSmall each time. The language stays set for the rest of the test, so a later Load
  // is localized too unless the variable is changed.
  result_t LoadLocalized(const std::string& description) {
    services_.environment->Set(u"Localization", u"de");
    folder_.Write("DataFormats-de.xml", description);
    return Load(kSmall);
  }

  // name(formats subcategories)
  std::string Outline(category_id_t id = kRootCategory) {
    // Writes the name, then the formats and the subcategories in brackets: category 10 of kSmall
    // becomes "A(xyB(y))". The recursion has no guard, so it must not be used on a tree whose
    // categories contain each other.
    CategoryInfo category;
    types::vector_t<FormatInfo> formats;
    types::vector_t<CategoryInfo> subcategories;
    EXPECT_EQ(categorizer_->LookupCategory(id, &category), sOk);
    EXPECT_EQ(categorizer_->GetFormats(id, &formats), sOk);
    EXPECT_EQ(categorizer_->GetSubcategories(id, &subcategories), sOk);
    std::string outline = Narrow(category.name) + "(";
    for (const FormatInfo& format : formats) {
      outline += Narrow(format.name);
      // A set, since a format may be listed in several categories but should count once.
      seen_formats_.insert(format.id);
    }
    for (const CategoryInfo& subcategory : subcategories) outline += Outline(subcategory.id);
    return outline + ")";
  }

  bool Traced(const std::string& text) const { return services_.tracer->Contains(text); }

  TemporaryFolder folder_;
  RecognizerServices services_;
  ObjectPtr<FormatCategorizer> categorizer_;
  std::set<format_id_t> seen_formats_;
};

TEST_F(CategorizerTest, FallsBackToTheBuiltInDescription) {
  // The file isn't well-formed XML, which makes the categorizer use its built-in description and
  // succeed. Well-formed XML with wrong content is an error instead, as JudgesDescriptions shows.
  ASSERT_EQ(Load("<data_formats><not closed"), sOk);
  // Each category visited adds one opening bracket.
  EXPECT_EQ(std::ranges::count(Outline(), '('), 17);
  EXPECT_EQ(seen_formats_.size(), 138u);
  EXPECT_FALSE(Traced("CategoryTree"));

  FullFormatInfo format;
  ASSERT_EQ(categorizer_->LookupFullFormat(ExecutableMachO, &format), sOk);
  // An empty extension is an entry of its own and keeps its place in the list.
  EXPECT_EQ(format.extensions, (types::vector_t<wstring_t>{u"", u"o", u"dylib"}));
  // One empty string, not an empty list: a format without a MIME type still has one entry.
  EXPECT_EQ(format.mimeTypes, types::vector_t<wstring_t>(1));
  types::vector_t<CategoryInfo> categories;
  ASSERT_EQ(categorizer_->GetFormatCategories(OfficePdf, &categories), sOk);
  ASSERT_EQ(categories.size(), 2u);
  EXPECT_EQ(Narrow(categories[0].name) + "|" + Narrow(categories[1].description),
            "office|Text Documents & Books");
}

TEST_F(CategorizerTest, AnswersQueries) {
  ASSERT_EQ(Load(kSmall), sOk);
  EXPECT_EQ(Outline(), "root(A(xyB(y))C(z))");

  CategoryInfo category;
  FormatInfo format;
  types::vector_t<CategoryInfo> list;
  EXPECT_EQ(categorizer_->GetRootCategory(&category), sOk);
  EXPECT_EQ(category.id, kRootCategory);
  EXPECT_EQ(categorizer_->GetParentCategory(11, &category), sOk);
  EXPECT_EQ(category.id, 10u);
  EXPECT_EQ(categorizer_->GetParentCategory(kRootCategory, &category), eNotFound);
  // The root exists but has no parent, which is "not found"; asking for the parent of an unknown
  // category is a wrong argument.
  EXPECT_EQ(categorizer_->GetParentCategory(99, &category), eInvalidArgument);
  EXPECT_EQ(categorizer_->LookupCategory(99, &category), eNotFound);
  // Categories and formats share one range of IDs. An unknown ID isn't found, but one that belongs
  // to the other kind, like format 21 here, is a wrong argument.
  EXPECT_EQ(categorizer_->LookupCategory(21, &category), eInvalidArgument);
  EXPECT_EQ(categorizer_->LookupFormat(10, &format), eInvalidArgument);
  EXPECT_EQ(categorizer_->GetFormatCategories(10, &list), eInvalidArgument);
  EXPECT_EQ(categorizer_->GetSubcategories(99, &list), eInvalidArgument);
}

TEST_F(CategorizerTest, JudgesDescriptions) {
  // The trace line tells apart cases that end in the same code. The last two descriptions are
  // accepted: a reference to an undefined format and an unknown attribute are traced and skipped.
  // The name of 24 characters fails for its length, before it could be judged unknown like
  // "other". The root has ID 1 even if the file doesn't define it, hence the clash with format 1.
  const struct {
    std::string description;
    result_t result;
    const char* line;
  } cases[] = {
      {"<categories_tree/>", eInvalidArgument, "Root node must be <data_formats>, res=-2147483578"},
      {"<data_formats><categories_tree/><formats/></data_formats>", eInvalidType,
       "Malformed XML - <formats> is mixed with <categories_tree>"},
      {"<data_formats><categories/><categories_tree/></data_formats>", eInvalidType,
       "<categories_tree> is mixed with <categories> or <formats>"},
      {"<data_formats><categories><format id='2'/></categories></data_formats>", eInvalidArgument,
       ": Wrong node - 6"},
      {Tree("<other/>"), eInvalidArgument, "AnalyzeXMLItemName: Unknown xml name - other"},
      {Tree("<a_name_of_24_characters_/>"), eBufferTooSmall, "Cannot retrieve child node name"},
      {Tree("<format id='2'><a/></format>"), eInvalidType, "<format> cannot contain subnodes"},
      {Tree("<category/>"), eFileNotFound, "Cannot retrieve category Id"},
      {Tree("<format id='1'/>"), eInvalidArgument, "Format and category share the same ID 1"},
      {Tree("<format id='2'/><category id='2'/>"), eInvalidArgument,
       "Category and format share the same ID 2"},
      {Tree("<format_ref id='2'/><category id='2'/>"), eInvalidArgument,
       "<format_ref> references category 2 from category 1"},
      {Tree("<format_ref id='2'/>"), sOk, "Cannot resolve reference to format 2 from category 1"},
      {Tree("<category id='2' mime=''/>"), sOk, ": Unknown attribute - skip, 12"},
  };
  for (const auto& [description, result, line] : cases) {
    EXPECT_EQ(Load(description), result) << description;
    EXPECT_TRUE(Traced(line)) << line;
    // Written for the descriptions that are refused and absent for those accepted with a warning.
    EXPECT_EQ(Traced("Init: Cannot load format registry"), Failed(result)) << description;
  }
}

TEST_F(CategorizerTest, LoadsOnceButTriesAgainAfterAFailure) {
  EXPECT_EQ(Load("<wrong/>"), eInvalidArgument);
  folder_.Write("DataFormats-en.xml", kSmall);
  // The same object as before: a failed load must not leave it marked as loaded.
  EXPECT_EQ(categorizer_->Init(nullptr), sOk);
  folder_.Write("DataFormats-en.xml", "<wrong/>");
  // The file is wrong again, so success means that it wasn't read.
  EXPECT_EQ(categorizer_->Init(nullptr), sOk);
}

TEST_F(CategorizerTest, LaysALocalizationOverTheDescription) {
  // Flat lists replace names and leave the structure as it was: A becomes Ä and x becomes ß, the
  // rest stays.
  ASSERT_EQ(LoadLocalized("<data_formats><categories><category id='10' name='Ä'/></categories>"
                          "<formats><format id='21' name='ß'/></formats></data_formats>"),
            sOk);
  EXPECT_EQ(Outline(), "root(Ä(ßyB(y))C(z))");

  // A localized tree replaces the structure as well. What it doesn't give comes from the base:
  // category 12 is still C, and format 21 keeps its description "Ex" and MIME type "c". The root
  // gets no name.
  ASSERT_EQ(LoadLocalized(Tree("<category id='12'><format id='21' name='ß'/></category>")), sOk);
  EXPECT_EQ(Outline(), "(C(ß))");
  FullFormatInfo format;
  ASSERT_EQ(categorizer_->LookupFullFormat(21, &format), sOk);
  EXPECT_EQ(Narrow(format.description) + Narrow(format.mimeTypes[0]), "Exc");
}

TEST_F(CategorizerTest, DoesWithoutALocalizationThatCannotBeUsed) {
  // ID 21 is a format in the base, so it can't be a category in the localization. The localized
  // file is dropped and loading still succeeds.
  ASSERT_EQ(LoadLocalized(Tree("<category id='21'/>")), sOk);
  EXPECT_TRUE(Traced("Category and format in parent tree share the same ID 21"));
  EXPECT_TRUE(Traced("Cannot load localized format registry - use base one, res=-2147483578"));
  EXPECT_EQ(Outline(), "root(A(xyB(y))C(z))");

  // No file for this language was ever written.
  services_.environment->Set(u"Localization", u"fr");
  ASSERT_EQ(Load(kSmall), sOk);
  EXPECT_TRUE(Traced("Cannot open localized format registry file - use base one, res=1"));
}

// Makes a template without name and description, so a name in an outline comes from the base tree
// or from a template that was named on purpose.
CategoryTemplate Element(category_id_t id, CategoryReference reference,
                         types::vector_t<CategoryTemplate> children = {},
                         types::vector_t<format_id_t> formats = {}) {
  return {id, {}, {}, reference, std::move(children), std::move(formats)};
}

TEST_F(CategorizerTest, DerivesTreesFromTemplates) {
  ASSERT_EQ(Load(kSmall), sOk);
  // Category 50 isn't in kSmall, so it stands by its own name and formats. Format 99 is unknown
  // and is left out: the outline shows N(z).
  const CategoryTemplate named{50, u"N", {}, kSubtree, {}, {23, 99}};
  // The reference decides what is taken from the base category with the same ID. A subtree brings
  // name, formats and subcategories and ignores the template's children; kAllFormats flattens the
  // formats below it into one list; kOwnFormats takes x and y of category 10 but not B, and adds
  // the template's child; kNone takes nothing.
  const std::pair<CategoryTemplate, const char*> sound[] = {
      {Element(1, kSubtree, {named}), "root(A(xyB(y))C(z))"},
      {Element(1, kAllFormats), "(xyz)"},
      {Element(1, kNone, {Element(10, kOwnFormats, {named})}), "((xyN(z)))"},
      {Element(1, kNone, {Element(11, kSubtree)}, {21}), "(xB(y))"},
  };
  for (const auto& [tree, outline] : sound) {
    EXPECT_EQ(categorizer_->Init(&tree), sOk);
    EXPECT_EQ(Outline(), outline);
  }

  const std::pair<CategoryTemplate, const char*> wrong[] = {
      {Element(2, kNone), "CreateTreeFromTemplate: Root category has wrong ID, res="},
      {Element(1, kNone, {Element(1, kNone)}), "Category with duplicated ID found 1"},
      {Element(1, CategoryReference{4}), "Unknown category reference type 4"},
      {Element(1, kNone, {Element(21, kNone, {}, {21})}), "share the same ID 21"},
  };
  for (const auto& [tree, line] : wrong) {
    EXPECT_EQ(categorizer_->Init(&tree), eInvalidArgument);
    EXPECT_TRUE(Traced(line)) << line;
    // Still the tree of the last sound template: one that is refused must not disturb the tree in
    // use.
    EXPECT_EQ(Outline(), "(xB(y))");
  }
}

TEST_F(CategorizerTest, SurvivesCategoriesThatContainEachOther) {
  ASSERT_EQ(Load(Tree("<category id='2'><category id='3'><format id='4' name='x'/>"
                      "<category id='2'/></category></category>")),
            sOk);
  const CategoryTemplate all = Element(1, kAllFormats), subtree = Element(1, kSubtree);
  // Categories 2 and 3 contain each other, so copying the subtree would never end and has to be
  // refused.
  EXPECT_EQ(categorizer_->Init(&subtree), eInvalidArgument);
  ASSERT_EQ(categorizer_->Init(&all), sOk);
  // The flat list leaves the root without subcategories, which is also what lets Outline finish.
  EXPECT_EQ(Outline(), "(x)");
}

}  // namespace
}  // namespace format_recognizer
