/*
 * Turns a stored XML description into a category tree. The reader checks the root element, then
 * walks its sections: a nested section is read by recursion, a flat one entry by entry. Each
 * element is matched to an entry by its id, which is made if the tree lacks it, and its attributes
 * then overwrite the texts of that entry. References to formats are queued during the walk and
 * linked after it, because the format may be defined further down. With a base tree, new entries
 * start from the texts of the base.
 */
#include "format_recognizer/categorizer/description_reader.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace format_recognizer {
namespace {

using namespace oxu;
using Index = CategoryTree::Index;

constexpr char kInternalCreateTree[] = "format_recognizer::CategoryTree::InternalCreateTree";
constexpr char kWalkSubnodes[] = "format_recognizer::CategoryTree::WalkSubnodes";
constexpr char kWalkAttributes[] = "format_recognizer::CategoryTree::WalkAttributes";
constexpr char kReadNode[] = "format_recognizer::CategoryTree::ReadNode";
constexpr char kSetupCategory[] = "format_recognizer::CategoryTree::SetupCategory";
constexpr char kSetupFormat[] = "format_recognizer::CategoryTree::SetupFormat";
constexpr char kSetupReference[] = "format_recognizer::CategoryTree::SetupFormatReference";

// The trace shows these numbers.
enum Item : std::uint32_t {
  kUnknown,
  kDataFormats,
  kCategoriesTree,
  kCategories,
  kFormats,
  kCategory,
  kFormat,
  kFormatRef,
  kId,
  kName,
  kDescription,
  kExtensions,
  kMime,
};
// Indexed by Item, so both lists must keep the same order: kFormatRef is 7, and the name at
// position 7 is "format_ref".
constexpr std::string_view kItemNames[] = {"",           "data_formats", "categories_tree",
                                           "categories", "formats",      "category",
                                           "format",     "format_ref",   "id",
                                           "name",       "description",  "extensions",
                                           "mime"};

// Buffer for one element or attribute name. `size` goes in as the capacity and the storage gets a
// pointer to it, so each call is given a fresh Name. The longest known name, "categories_tree",
// takes 15 of the 24 characters.
struct Name {
  char text[24] = {};
  std::uint32_t size = sizeof text;
};

// The list starts with one empty item and each semicolon opens another, so n semicolons give n + 1
// items: "a;b" gives "a" and "b", "a;" gives "a" and an empty item, and an empty text gives one
// empty item.
types::vector_t<wstring_t> SplitList(const wstring_t& text) {
  types::vector_t<wstring_t> list(1);
  for (const char16_t unit : text) {
    if (unit == u';') {
      list.emplace_back();
    } else {
      list.back().push_back(unit);
    }
  }
  return list;
}

// Reads one description into one tree. `form_` and `references_` gather state during the walk, so
// an object serves for a single Read.
class DescriptionReader {
 public:
  DescriptionReader(CategoryTree& tree, const CategoryTree* base, TracerRef tracer)
      : tree_(tree), base_(base), tracer_(tracer) {}

  result_t Read(IStorage& root) {
    Name name;
    if (Failed(root.GetName(name.text, &name.size))) {
      return Fail(kInternalCreateTree, eInvalidArgument, "Cannot retrieve child node name");
    }
    if (Analyze(name) != kDataFormats) {
      return Fail(kInternalCreateTree, eInvalidArgument, "Root node must be <data_formats>");
    }
    const result_t result =
        WalkSubnodes(root, [this](Item item, IStorage& node) { return ReadSection(item, node); });
    // Runs only after the whole walk, when every format of the description has its entry.
    return Failed(result) ? result : ResolveReferences();
  }

 private:
  // The first section decides the form. Further sections of the same form are accepted, those of
  // the other form are refused.
  enum Form { kNotYetKnown, kTree, kFlat };

  result_t ReadSection(Item section, IStorage& node) {
    if (section == kCategoriesTree) {
      if (form_ == kFlat) {
        return Malformed("<categories_tree> is mixed with <categories> or <formats>");
      }
      form_ = kTree;
      // Elements directly below <categories_tree> thus become children of the root, which the tree
      // has from its construction.
      return ReadBranch(node, CategoryTree::kRoot);
    }
    if (section != kCategories && section != kFormats) return WrongNode(section);
    if (form_ == kTree) {
      return Malformed("<", kItemNames[section], "> is mixed with <categories_tree>");
    }
    // Only the first flat section copies the base. A copy at the second one would wipe out what
    // the first had changed, for example the renamed categories when <formats> follows
    // <categories>.
    if (std::exchange(form_, kFlat) != kFlat && base_) tree_ = *base_;

    return WalkSubnodes(node, [&](Item item, IStorage& entry) {
      if (item != (section == kCategories ? kCategory : kFormat)) return WrongNode(item);
      Index index;
      // The root is the parent only of a category that is new. One that came with the copy of the
      // base keeps its parent and links, so a flat list renames entries without moving them.
      const result_t result = item == kCategory ? SetupCategory(entry, CategoryTree::kRoot, index)
                                                : SetupFormat(entry, index);
      return Failed(result) ? result : CheckLeaf(item, entry);
    });
  }

  // As deep as the storage lets elements nest.
  result_t ReadBranch(IStorage& branch, Index category) {
    // Carries the category as an index, not a reference, because the recursion adds categories and
    // may move the vector that holds them.
    return WalkSubnodes(branch, [&](Item item, IStorage& node) {
      Index index;
      result_t result;
      switch (item) {
        case kCategory:
          if (Failed(result = SetupCategory(node, category, index))) return result;
          // The same id may occur in several places. If category 5 stands first in 1 and then in
          // 2, it stays one entry with parent 1, but both list it as a subcategory.
          tree_.LinkSubcategory(index, category);
          return ReadBranch(node, index);
        case kFormat:
          if (Failed(result = SetupFormat(node, index))) return result;
          // A format element repeated in another category finds the existing entry and gains a
          // second link; its attributes overwrite the earlier ones.
          tree_.LinkFormat(index, category);
          return CheckLeaf(item, node);
        case kFormatRef:
          result = SetupReference(node, category);
          return Failed(result) ? result : CheckLeaf(item, node);
        default:
          return WrongNode(item);
      }
    });
  }

  // Finds or makes the category of this element and applies its attributes. `index` is set only
  // once the id has been accepted, so callers must check the result before they use it.
  result_t SetupCategory(IStorage& node, Index parent, Index& index) {
    category_id_t id;
    if (const result_t read = ReadId(node, id); Failed(read)) {
      return Fail(kSetupCategory, read, "Cannot retrieve category Id");
    }
    if (tree_.FindFormat(id)) {
      return Fail(kSetupCategory, eInvalidArgument, "Category and format share the same ID ", id);
    }
    if (!tree_.Has(id)) {
      CategoryInfo info{id, {}, {}};
      // Fills `info` with the texts of the base if the category exists there. eNotFound is no
      // failure: the entry then starts with the id alone. eInvalidArgument means that the base
      // uses the id for a format.
      if (base_ && base_->LookupCategory(id, info) == eInvalidArgument) {
        return Fail(kSetupCategory, eInvalidArgument,
                    "Category and format in parent tree share the same ID ", id);
      }
      tree_.AddCategory(std::move(info), parent);
    }
    // Looked up again because the entry may be new or old. An element whose id is kRootCategory
    // lands on the root entry and can so give it its texts.
    index = *tree_.FindCategory(id);
    return WalkAttributes(node, [&](Item item, wstring_t& value) {
      return SetText(tree_.category(index).info, item, value);
    });
  }

  // The counterpart of SetupCategory for formats. It makes no link, which is left to the caller,
  // as flat lists have no category to link to.
  result_t SetupFormat(IStorage& node, Index& index) {
    format_id_t id;
    if (const result_t read = ReadId(node, id); Failed(read)) {
      return Fail(kSetupFormat, read, "Cannot retrieve format Id");
    }
    if (tree_.FindCategory(id)) {
      return Fail(kSetupFormat, eInvalidArgument, "Format and category share the same ID ", id);
    }
    if (!tree_.Has(id)) {
      FullFormatInfo info;
      info.id = id;
      // As with categories, an id that the base doesn't know passes, and only one that names a
      // category there is refused.
      if (base_ && base_->LookupFullFormat(id, info) == eInvalidArgument) {
        return Fail(kSetupFormat, eInvalidArgument,
                    "Format and category in parent tree share the same ID ", id);
      }
      tree_.AddFormat(std::move(info));
    }
    index = *tree_.FindFormat(id);
    return WalkAttributes(node, [&](Item item, wstring_t& value) {
      FullFormatInfo& info = tree_.format(index).info;
      // Extensions and MIME types replace the whole list taken from the base: "a" over "a;b"
      // leaves just "a".
      if (item != kExtensions && item != kMime) return SetText(info, item, value);
      (item == kMime ? info.mimeTypes : info.extensions) = SplitList(value);
      return true;
    });
  }

  result_t SetupReference(IStorage& node, Index category) {
    format_id_t id;
    if (const result_t read = ReadId(node, id); Failed(read)) {
      return Fail(kSetupReference, read, "Cannot retrieve format Id");
    }
    // Catches only a category read before this point. One that is defined later is caught by
    // ResolveReferences.
    if (tree_.FindCategory(id)) {
      return Fail(kSetupReference, eInvalidArgument, "<format_ref> references category ", id);
    }
    references_.push_back({id, category});
    return sOk;
  }

  // Links each queued format to its category. An id that names nothing is only traced, and the
  // rest of the tree stands; an id that turned out to be a category fails the whole description.
  // The base isn't consulted here, so a format known only there counts as unresolved.
  result_t ResolveReferences() {
    for (const auto& [id, category] : references_) {
      const category_id_t from = tree_.category(category).info.id;
      if (const auto format = tree_.FindFormat(id)) {
        tree_.LinkFormat(*format, category);
      } else if (tree_.Has(id)) {
        return Fail(kInternalCreateTree, eInvalidArgument, "<format_ref> references category ", id,
                    " from category ", from);
      } else {
        Trace(tracer_, kTraceWarning)
            << kInternalCreateTree << ": Cannot resolve reference to format " << id
            << " from category " << from;
      }
    }
    return sOk;
  }

  // Whether the attribute is one that categories and formats have in common.
  template <class Info>
  static bool SetText(Info& info, Item item, wstring_t& value) {
    if (item == kName) info.name = std::move(value);
    if (item == kDescription) info.description = std::move(value);
    // The id counts as known though nothing is stored, since ReadId has already taken it. Without
    // this every element would raise a warning for its id.
    return item == kName || item == kDescription || item == kId;
  }

  static result_t ReadId(IStorage& node, std::uint32_t& id) {
    id = 0;
    // The variant refers to `id`, so GetValue writes straight into it. The zero set before gives
    // `id` a definite value if nothing is written.
    variant_t value = variant_t::Reference(id);
    return node.GetValue("id", &value, nullptr);
  }

  result_t CheckLeaf(Item item, IStorage& node) const {
    std::uint32_t count = 0;
    if (const result_t result = node.GetNodesCount(&count); Failed(result)) return result;
    // Any child is refused, whatever its name, because the walk would otherwise pass over it in
    // silence.
    return count == 0 ? sOk : Malformed("<", kItemNames[item], "> cannot contain subnodes");
  }

  // Calls `handle` for each child in document order, and stops at the first failure, which it
  // returns. If the count can't be had, the loop isn't entered and that failure is returned.
  template <class Handle>
  result_t WalkSubnodes(IStorage& node, Handle handle) {
    std::uint32_t count = 0;
    result_t result = node.GetNodesCount(&count);
    for (std::uint32_t index = 0; index < count && Succeeded(result); ++index) {
      Name name;
      if (Failed(result = node.GetNodeName(index, name.text, &name.size))) {
        return Fail(kWalkSubnodes, result, "Cannot retrieve child node name");
      }
      ObjectPtr<IStorage> child;
      if (Failed(result = node.GetNode(index, child.Ref()))) {
        return Fail(kWalkSubnodes, result, "Cannot retrieve child node");
      }
      // A name outside the table arrives as kUnknown, which the handlers answer with WrongNode, so
      // an unknown element ends the reading, unlike an unknown attribute.
      result = handle(Analyze(name), *child);
    }
    return result;
  }

  // `take` answers whether it knows the attribute.
  template <class Take>
  result_t WalkAttributes(IStorage& node, Take take) {
    std::uint32_t count = 0;
    result_t result = node.GetValuesCount(&count);
    for (std::uint32_t index = 0; index < count && Succeeded(result); ++index) {
      Name name;
      if (Failed(result = node.GetValueName(index, name.text, &name.size))) {
        return Fail(kWalkAttributes, result, "Cannot retrieve node attribute name");
      }
      // Made anew for each attribute, because `take` may move the text out.
      wstring_t text;
      variant_t value = variant_t::Reference(text);
      if (Failed(result = node.GetValue(index, &value, nullptr))) {
        return Fail(kWalkAttributes, result, "Cannot retrieve attribute value");
      }
      // The result stays a success, so an attribute that doesn't fit is skipped. A `mime` on a
      // category, for example, is in the table but refused by SetText, and is traced with the
      // number 12.
      if (const Item item = Analyze(name); !take(item, text)) {
        Trace(tracer_, kTraceWarning)
            << kWalkAttributes << ": Unknown attribute - skip, " << std::uint32_t{item};
      }
    }
    return result;
  }

  Item Analyze(const Name& name) const {
    const auto* const found = std::ranges::find(kItemNames, std::string_view(name.text));
    // The distance from the start of the table is the Item: "format" is found at position 6, which
    // is kFormat.
    if (found != std::end(kItemNames)) return static_cast<Item>(found - kItemNames);
    Trace(tracer_, kTraceError) << "format_recognizer::CategoryTree::AnalyzeXMLItemName"
                                << ": Unknown xml name - " << name.text;
    return kUnknown;
  }

  template <class... Pieces>
  result_t Fail(const char* operation, result_t result, const Pieces&... message) const {
    return TraceFailure(tracer_, operation, result, message...);
  }
  template <class... Pieces>
  result_t Malformed(const Pieces&... message) const {
    return Fail(kReadNode, eInvalidType, "Malformed XML - ", message...);
  }
  result_t WrongNode(Item item) const {
    return Fail(kReadNode, eInvalidArgument, "Wrong node - ", std::uint32_t{item});
  }

  // The format is kept as an id, since it may have no entry yet. The category has one already, and
  // its index doesn't change as the tree grows.
  struct Reference {
    format_id_t format;
    Index category;
  };

  CategoryTree& tree_;
  // Null when a description is read on its own. Otherwise it must outlive the reader, which looks
  // up each new entry in it.
  const CategoryTree* const base_;
  const TracerRef tracer_;
  Form form_ = kNotYetKnown;
  std::vector<Reference> references_;
};

result_t ReadDescription(IStorage& description, const CategoryTree* base, TracerRef tracer,
                         CategoryTreePtr& out) {
  // Each call gets its own reader, so neither the form nor queued references carry over from one
  // description to the next.
  return BuildTree(tracer, kInternalCreateTree, out, [&](CategoryTree& tree) {
    return DescriptionReader(tree, base, tracer).Read(description);
  });
}

}  // namespace

result_t CreateTree(IStorage& description, TracerRef tracer, CategoryTreePtr& tree) {
  return ReadDescription(description, nullptr, tracer, tree);
}

result_t CreateLocalizedTree(IStorage& description, const CategoryTree& base, TracerRef tracer,
                             CategoryTreePtr& tree) {
  // Passing the base is the only difference from CreateTree; the same two forms of XML are
  // accepted.
  return ReadDescription(description, &base, tracer, tree);
}

}  // namespace format_recognizer
