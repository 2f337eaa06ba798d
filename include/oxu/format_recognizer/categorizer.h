// What formats are called, and the tree of categories that they belong to.
//
// The description is "DataFormats-en.xml" in the folder "%Data%", or the module's own when that
// file can't be read. "DataFormats-%Localization%.xml", if there is one, is laid over it.
#pragma once

#include <cstdint>

#include <oxu/format_recognizer/formats.h>
#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/vector.h>

namespace format_recognizer {

// Categories and formats share one space of ids.
using category_id_t = std::uint32_t;

inline constexpr category_id_t kRootCategory = 1;

struct CategoryInfo {
  category_id_t id = 0;
  oxu::wstring_t name;
  oxu::wstring_t description;
};

struct FormatInfo {
  format_id_t id = 0;
  std::uint8_t flag = 0;  // never set by this module
  oxu::wstring_t name;
  oxu::wstring_t description;
};

// A format without MIME types or extensions has one empty text in that list.
struct FullFormatInfo : FormatInfo {
  oxu::types::vector_t<oxu::wstring_t> mimeTypes;
  oxu::types::vector_t<oxu::wstring_t> extensions;
};

// What a category of a template takes from the described category of the same id.
enum class CategoryReference : std::uint8_t {
  kNone = 0,
  kSubtree = 1,     // its texts, formats and subcategories; the template's children are ignored
  kOwnFormats = 2,  // its formats
  kAllFormats = 3,  // its formats and those of all its descendants
};

// A tree of the caller's own, made of described formats. The outermost id is kRootCategory.
struct CategoryTemplate {
  category_id_t id = 0;
  oxu::wstring_t name;  // an empty text changes nothing
  oxu::wstring_t description;
  CategoryReference reference = CategoryReference::kNone;
  oxu::types::vector_t<CategoryTemplate> children;
  oxu::types::vector_t<format_id_t> formats;  // those that are not described are left out
};

// Lists are appended to, in the order of the description. An unknown id is eNotFound for the Lookup
// operations and eInvalidArgument for the others; a format's id in place of a category's, or the
// reverse, is eInvalidArgument. Any thread may ask.
struct IFormatCategorizer : oxu::Interface<0x7651B305> {
  virtual oxu::result_t GetRootCategory(CategoryInfo* root) = 0;
  virtual oxu::result_t GetSubcategories(category_id_t category,
                                         oxu::types::vector_t<CategoryInfo>* subcategories) = 0;
  // Without those of its subcategories.
  virtual oxu::result_t GetFormats(category_id_t category,
                                   oxu::types::vector_t<FormatInfo>* formats) = 0;
  // Without their parents.
  virtual oxu::result_t GetFormatCategories(format_id_t format,
                                            oxu::types::vector_t<CategoryInfo>* categories) = 0;
  // eNotFound for the root.
  virtual oxu::result_t GetParentCategory(category_id_t category, CategoryInfo* parent) = 0;
  virtual oxu::result_t LookupCategory(category_id_t category, CategoryInfo* info) = 0;
  virtual oxu::result_t LookupFormat(format_id_t format, FormatInfo* info) = 0;
  virtual oxu::result_t LookupFullFormat(format_id_t format, FullFormatInfo* info) = 0;
};

// The same operations under a second id.
struct IFormatCategorizer2 : oxu::Interface<0x8298E554, IFormatCategorizer> {};

}  // namespace format_recognizer
