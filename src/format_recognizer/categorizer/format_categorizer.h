// Loads the description of the formats, and answers from it or from a tree derived from it.
#pragma once

#include <mutex>

#include "format_recognizer/categorizer/tree_builder.h"
#include "oxu/runtime/object/object.h"

namespace format_recognizer {

class FormatCategorizer : public oxu::ObjectBase, public oxu::Implements<IFormatCategorizer2> {
 public:
  explicit FormatCategorizer(oxu::IServiceLocator* locator) : ObjectBase(locator) {}

  // Chooses the tree that answers: the described one, or that of a template. Must have succeeded
  // before the first query, and must not run beside one. A failure changes nothing; the description
  // is loaded by the first call that can.
  oxu::result_t Init(const CategoryTemplate* tree);

  oxu::result_t GetRootCategory(CategoryInfo* root) override;
  oxu::result_t GetSubcategories(category_id_t category,
                                 oxu::types::vector_t<CategoryInfo>* subcategories) override;
  oxu::result_t GetFormats(category_id_t category,
                           oxu::types::vector_t<FormatInfo>* formats) override;
  oxu::result_t GetFormatCategories(format_id_t format,
                                    oxu::types::vector_t<CategoryInfo>* categories) override;
  oxu::result_t GetParentCategory(category_id_t category, CategoryInfo* parent) override;
  oxu::result_t LookupCategory(category_id_t category, CategoryInfo* info) override;
  oxu::result_t LookupFormat(format_id_t format, FormatInfo* info) override;
  oxu::result_t LookupFullFormat(format_id_t format, FullFormatInfo* info) override;

 private:
  oxu::result_t LoadDescription();

  template <class Operation, class Out, class... Key>
  oxu::result_t Ask(const char* name, Operation operation, Out* out, Key... id) const;

  std::mutex mutex_;
  CategoryTreePtr described_;
  CategoryTreePtr current_;
};

}  // namespace format_recognizer
