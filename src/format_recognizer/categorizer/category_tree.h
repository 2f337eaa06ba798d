// Categories that hold formats and other categories; a format may be in several.
//
// Nothing is ever removed, and an id names a category or a format, never both. Once built, a tree
// is shared as a constant, and needs no lock.
#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include <oxu/format_recognizer/categorizer.h>

namespace format_recognizer {

class CategoryTree {
 public:
  // Entries are numbered in the order of their making, which is the order of all lists.
  using Index = std::size_t;
  static constexpr Index kRoot = 0;

  struct CategoryEntry {
    CategoryInfo info;
    Index parent = kRoot;
    std::set<Index> formats = {};
    std::set<Index> subcategories = {};
  };
  struct FormatEntry {
    FullFormatInfo info;
    std::set<Index> categories = {};
  };

  // Has the root, without texts.
  CategoryTree() { AddCategory({kRootCategory, {}, {}}, kRoot); }

  // The operations of IFormatCategorizer. They raise std::bad_alloc.
  oxu::result_t GetRootCategory(CategoryInfo& root) const;
  oxu::result_t GetSubcategories(category_id_t id, oxu::types::vector_t<CategoryInfo>& list) const;
  oxu::result_t GetFormats(category_id_t id, oxu::types::vector_t<FormatInfo>& list) const;
  oxu::result_t GetFormatCategories(format_id_t id, oxu::types::vector_t<CategoryInfo>& list) const;
  oxu::result_t GetParentCategory(category_id_t id, CategoryInfo& parent) const;
  oxu::result_t LookupCategory(category_id_t id, CategoryInfo& info) const;
  oxu::result_t LookupFormat(format_id_t id, FormatInfo& info) const;
  oxu::result_t LookupFullFormat(format_id_t id, FullFormatInfo& info) const;

  std::optional<Index> FindCategory(category_id_t id) const { return Find(id, kCategory); }
  std::optional<Index> FindFormat(format_id_t id) const { return Find(id, kFormat); }
  bool Has(std::uint32_t id) const { return ids_.contains(id); }

  const CategoryEntry& category(Index index) const { return categories_[index]; }
  CategoryEntry& category(Index index) { return categories_[index]; }
  const FormatEntry& format(Index index) const { return formats_[index]; }
  FormatEntry& format(Index index) { return formats_[index]; }

  // The id must be new. A category is not yet listed among the subcategories of its parent.
  Index AddCategory(CategoryInfo info, Index parent);
  Index AddFormat(FullFormatInfo info);

  // Links that exist, and that of a category with itself, are not made.
  void LinkSubcategory(Index subcategory, Index category);
  void LinkFormat(Index format, Index category);

 private:
  enum Kind { kCategory, kFormat };
  struct Place {
    Kind kind;
    Index index;
  };

  std::optional<Index> Find(std::uint32_t id, Kind kind) const;
  oxu::result_t FailLookup(std::uint32_t id) const {
    return Has(id) ? oxu::eInvalidArgument : oxu::eNotFound;
  }

  std::vector<CategoryEntry> categories_;
  std::vector<FormatEntry> formats_;
  std::map<std::uint32_t, Place> ids_;
};

}  // namespace format_recognizer
