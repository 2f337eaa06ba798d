/*
 * Answers queries about a graph of categories and formats held in two vectors, whose entries point
 * at each other by index. A single map turns an id into a kind and an index, and every query by id
 * goes through it before it touches a vector. Entries are only appended, so an index stays good
 * for the life of the tree, while a reference to an entry may dangle after the next one of its
 * kind is added.
 */
#include "format_recognizer/categorizer/category_tree.h"

namespace format_recognizer {

using namespace oxu;

result_t CategoryTree::GetRootCategory(CategoryInfo& root) const {
  root = categories_[kRoot].info;
  return sOk;
}

result_t CategoryTree::GetSubcategories(category_id_t id,
                                        types::vector_t<CategoryInfo>& list) const {
  const auto found = FindCategory(id);
  if (!found) return eInvalidArgument;
  // The set is sorted by index, so the list follows the order of making. Results are appended, and
  // what the caller already had in the list stays.
  for (const Index index : categories_[*found].subcategories) {
    list.push_back(categories_[index].info);
  }
  return sOk;
}

result_t CategoryTree::GetFormats(category_id_t id, types::vector_t<FormatInfo>& list) const {
  const auto found = FindCategory(id);
  if (!found) return eInvalidArgument;
  for (const Index index : categories_[*found].formats) list.push_back(formats_[index].info);
  return sOk;
}

result_t CategoryTree::GetFormatCategories(format_id_t id,
                                           types::vector_t<CategoryInfo>& list) const {
  const auto found = FindFormat(id);
  if (!found) return eInvalidArgument;
  for (const Index index : formats_[*found].categories) list.push_back(categories_[index].info);
  return sOk;
}

result_t CategoryTree::GetParentCategory(category_id_t id, CategoryInfo& parent) const {
  const auto found = FindCategory(id);
  if (!found) return eInvalidArgument;
  // The root is stored as its own parent, so without this test it would be returned as the answer.
  if (found == kRoot) return eNotFound;
  parent = categories_[categories_[*found].parent].info;
  return sOk;
}

result_t CategoryTree::LookupCategory(category_id_t id, CategoryInfo& info) const {
  const auto found = FindCategory(id);
  // An id of the other kind gives eInvalidArgument and an unknown one eNotFound. DescriptionReader
  // relies on the difference when it looks into a base tree.
  if (!found) return FailLookup(id);
  info = categories_[*found].info;
  return sOk;
}

result_t CategoryTree::LookupFormat(format_id_t id, FormatInfo& info) const {
  const auto found = FindFormat(id);
  if (!found) return FailLookup(id);
  info = formats_[*found].info;
  return sOk;
}

result_t CategoryTree::LookupFullFormat(format_id_t id, FullFormatInfo& info) const {
  const auto found = FindFormat(id);
  if (!found) return FailLookup(id);
  info = formats_[*found].info;
  return sOk;
}

CategoryTree::Index CategoryTree::AddCategory(CategoryInfo info, Index parent) {
  // The size before the push is the index of the new entry. The id is read here because the next
  // line moves `info` away.
  ids_.emplace(info.id, Place{kCategory, categories_.size()});
  categories_.push_back({std::move(info), parent});
  return categories_.size() - 1;
}

CategoryTree::Index CategoryTree::AddFormat(FullFormatInfo info) {
  ids_.emplace(info.id, Place{kFormat, formats_.size()});
  formats_.push_back({std::move(info)});
  return formats_.size() - 1;
}

void CategoryTree::LinkSubcategory(Index subcategory, Index category) {
  // Only the direct circle is refused; a longer one, such as 1 in 2 and 2 in 1, can be stored, and
  // recursive walks must cope with it.
  if (subcategory != category) categories_[category].subcategories.insert(subcategory);
}

void CategoryTree::LinkFormat(Index format, Index category) {
  // Both directions are kept in step, since GetFormats reads one and GetFormatCategories the
  // other.
  categories_[category].formats.insert(format);
  formats_[format].categories.insert(category);
}

std::optional<CategoryTree::Index> CategoryTree::Find(std::uint32_t id, Kind kind) const {
  const auto found = ids_.find(id);
  if (found == ids_.end() || found->second.kind != kind) return std::nullopt;
  return found->second.index;
}

}  // namespace format_recognizer
