// A description of the formats, a localized one on top of it, and the trees that templates make of
// them. All that a category lists can be looked up, and the copying of circles ends.
//
// XML is another target's matter: here each two bytes stand for a tag and its id.
#include <cstdlib>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "format_recognizer/categorizer/description_reader.h"
#include "format_recognizer/categorizer/template_tree.h"
#include "oxu/serialization/xml_storage/xml_storage_factory.h"

namespace {

using namespace format_recognizer;
using namespace oxu;

// Takes the input up to the end of the outermost element.
ObjectPtr<IStorage> TakeDescription(std::span<const std::uint8_t>& input) {
  constexpr const char* kTags[] = {"categories_tree", "category", "format",
                                   "format_ref",      "formats",  "categories"};
  constexpr const char* kAttributes[] = {"", " name='a'", " name='b' description='c'",
                                         " name='' extensions='d;;e' mime=';'"};
  std::string xml = "<data_formats>";
  std::vector<std::string> open = {"data_formats"};
  while (!open.empty()) {
    const std::uint8_t choice = input.size() >= 2 ? input[0] : 0xFF;
    if (choice % 8 < std::size(kTags)) {
      open.push_back(kTags[choice % 8]);
      const std::string id = input[1] == 0xFF ? "x" : std::to_string(input[1]);
      xml += "<" + open.back() + " id='" + id + "'" + kAttributes[choice / 8 % 4] + ">";
    } else {
      xml += "</" + open.back() + ">";
      open.pop_back();
    }
    input = input.subspan(std::min<std::size_t>(2, input.size()));
  }
  ObjectPtr<IStorage> description;
  MakeObject<XmlStorageFactory>(nullptr)->CreateFromString(xml.c_str(), description.Ref());
  return description;
}

void Walk(const CategoryTree& tree, category_id_t id, std::set<category_id_t>& seen) {
  if (!seen.insert(id).second) return;
  types::vector_t<FormatInfo> formats;
  types::vector_t<CategoryInfo> categories;
  if (Failed(tree.GetFormats(id, formats)) || Failed(tree.GetSubcategories(id, categories))) {
    std::abort();
  }
  for (const FormatInfo& format : formats) {
    types::vector_t<CategoryInfo> holders;
    if (Failed(tree.GetFormatCategories(format.id, holders)) || holders.empty()) std::abort();
  }
  for (const CategoryInfo& category : categories) Walk(tree, category.id, seen);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::span<const std::uint8_t> input(data, size);
  CategoryTreePtr tree;
  const auto description = TakeDescription(input);
  if (!description || Failed(CreateTree(*description, nullptr, tree))) return 0;
  if (const auto localized = TakeDescription(input)) {
    (void)CreateLocalizedTree(*localized, *tree, nullptr, tree);
  }
  std::set<category_id_t> seen;
  Walk(*tree, kRootCategory, seen);

  for (const auto reference : {CategoryReference::kSubtree, CategoryReference::kAllFormats}) {
    CategoryTemplate root;
    root.id = kRootCategory;
    root.reference = reference;
    CategoryTreePtr copy;
    (void)CreateTreeFromTemplate(root, *tree, nullptr, copy);
  }
  return 0;
}
