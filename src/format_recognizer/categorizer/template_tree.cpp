/*
 * Builds a new tree in the shape of a template, drawing texts and formats from a base tree. Each
 * template element makes a category, copies from the base what its reference type asks for,
 * applies its own texts and formats, and then goes on to its children. Indices of the two trees
 * are unrelated, so entries are carried from one to the other by id. The result is kept in a
 * member, and once it is a failure nothing more is added.
 */
#include "format_recognizer/categorizer/template_tree.h"

#include <utility>

namespace format_recognizer {
namespace {

using namespace oxu;
using Index = CategoryTree::Index;

constexpr char kOperation[] = "format_recognizer::CategoryTree::CreateTreeFromTemplate";

// The first failure sticks, and ends every loop.
class TemplateApplier {
 public:
  TemplateApplier(CategoryTree& tree, const CategoryTree& base, TracerRef tracer)
      : tree_(tree), base_(base), tracer_(tracer) {}

  result_t Apply(const CategoryTemplate& element, Index parent) {
    const std::optional<Index> category = MakeCategory(element.id, parent);
    if (!category) return result_;
    // Comes before the texts, since copying a subtree overwrites the whole info: a name in the
    // template must win over that of the base.
    FollowReference(element, *category);

    // Taken only now, because copying a subtree adds categories and could leave an earlier
    // reference dangling. Adding formats below doesn't touch the categories' vector.
    CategoryInfo& info = tree_.category(*category).info;
    if (!element.name.empty()) info.name = element.name;
    if (!element.description.empty()) info.description = element.description;
    for (const format_id_t id : element.formats) AddFormat(id, *category);

    // With kSubtree the children come from the base, and those of the template element are
    // ignored.
    if (element.reference != CategoryReference::kSubtree) {
      for (const CategoryTemplate& child : element.children) Apply(child, *category);
    }
    return result_;
  }

 private:
  std::optional<Index> MakeCategory(category_id_t id, Index parent) {
    if (Failed(result_)) return std::nullopt;
    // The tree already has its root, so the first request for it returns that entry and ignores
    // `parent`. A second one finds the flag set and fails below as a duplicate.
    if (id == kRootCategory && !std::exchange(has_root_, true)) return CategoryTree::kRoot;
    if (tree_.Has(id)) {
      Fail("Category with duplicated ID found ", id);
      return std::nullopt;
    }
    const Index category = tree_.AddCategory({id, {}, {}}, parent);
    tree_.LinkSubcategory(category, parent);
    return category;
  }

  void FollowReference(const CategoryTemplate& element, Index category) {
    // The value comes from the caller and could lie outside the enumeration; the switch below
    // would pass over it without a word.
    if (element.reference > CategoryReference::kAllFormats) {
      return Fail("Unknown category reference type ",
                  static_cast<std::uint32_t>(element.reference));
    }
    const std::optional<Index> source = base_.FindCategory(element.id);
    // A category that the base doesn't know is no failure; it just has nothing to copy.
    if (!source) return;
    std::set<Index> visited;
    switch (element.reference) {
      case CategoryReference::kNone:
        return;
      case CategoryReference::kSubtree:
        return CopySubtree(*source, category);
      case CategoryReference::kOwnFormats:
        return CopyFormats(*source, category);
      case CategoryReference::kAllFormats:
        return CopyAllFormats(*source, category, visited);
    }
  }

  // A description may nest its categories in a circle: here that ends with a duplicate.
  void CopySubtree(Index source, Index category) {
    tree_.category(category).info = base_.category(source).info;
    CopyFormats(source, category);
    for (const Index subcategory : base_.category(source).subcategories) {
      // Ids must be unique in the new tree, so a category that the base lists under two parents of
      // the copied subtree also ends in a duplicate.
      const auto copy = MakeCategory(base_.category(subcategory).info.id, category);
      if (copy) CopySubtree(subcategory, *copy);
    }
  }

  // Gathers the formats of a whole subtree into one category and makes no subcategories. `visited`
  // ends circles: if 1 holds 2 and 2 holds 1, the second arrival at 1 returns at once.
  void CopyAllFormats(Index source, Index category, std::set<Index>& visited) {
    if (!visited.insert(source).second) return;
    CopyFormats(source, category);
    for (const Index subcategory : base_.category(source).subcategories) {
      CopyAllFormats(subcategory, category, visited);
    }
  }

  void CopyFormats(Index source, Index category) {
    for (const Index format : base_.category(source).formats) {
      AddFormat(base_.format(format).info.id, category);
    }
  }

  // Links a format, copying it from the base on first use, so a format in several categories stays
  // one entry. An id unknown to both trees is skipped.
  void AddFormat(format_id_t id, Index category) {
    if (Failed(result_)) return;
    if (tree_.FindCategory(id)) return Fail("Category and format share the same ID ", id);
    if (const auto present = tree_.FindFormat(id)) {
      tree_.LinkFormat(*present, category);
    } else if (const auto described = base_.FindFormat(id)) {
      // Only the info is copied, not the links of the base, whose indices mean nothing in this
      // tree.
      tree_.LinkFormat(tree_.AddFormat(base_.format(*described).info), category);
    }
  }

  void Fail(const char* message, std::uint32_t number) {
    result_ = TraceFailure(tracer_, kOperation, eInvalidArgument, message, number);
  }

  CategoryTree& tree_;
  const CategoryTree& base_;
  const TracerRef tracer_;
  bool has_root_ = false;
  result_t result_ = sOk;
};

}  // namespace

result_t CreateTreeFromTemplate(const CategoryTemplate& root, const CategoryTree& base,
                                TracerRef tracer, CategoryTreePtr& tree) {
  // Apply relies on this: the outermost element has to land on the root entry that the new tree
  // already has.
  if (root.id != kRootCategory) {
    return TraceFailure(tracer, kOperation, eInvalidArgument, "Root category has wrong ID");
  }
  return BuildTree(tracer, kOperation, tree, [&](CategoryTree& made) {
    return TemplateApplier(made, base, tracer).Apply(root, CategoryTree::kRoot);
  });
}

}  // namespace format_recognizer
