/*
 * Loads the description of the formats once and serves queries from it. Init loads it under a lock
 * on first use, preferring a file over the built-in text and laying a localization on top, and
 * then selects either that tree or one derived from a template. The loaded tree is kept beside the
 * selected one, so a later Init can switch without loading again. Queries go through one helper
 * that checks the output pointer, calls the tree and turns exceptions into results; they take no
 * lock.
 */
#include "format_recognizer/categorizer/format_categorizer.h"

#include <oxu/runtime/host_services.h>
#include <oxu/serialization/xml_storage.h>

#include "format_recognizer/categorizer/description_reader.h"
#include "format_recognizer/categorizer/template_tree.h"
#include "oxu/runtime/file/attributes.h"

namespace format_recognizer {
namespace {

using namespace oxu;

// Text compiled into the program, for when the file in the data folder is absent or can't be
// opened.
constexpr char kBuiltInDescription[] =
#include "built_in_description.inc"
    ;

constexpr char16_t kEnglishFile[] = u"DataFormats-en.xml";

wstring_t PathOf(wstring_t folder, wstring_view_t file) {
  folder += u"\\";
  folder += file;
  return folder;
}

// A localization that can't be used leaves the tree as it is.
void Localize(IXmlStorageFactory& storages, const wstring_t& path, TracerRef tracer,
              CategoryTreePtr& tree) {
  // The current tree serves as the base and is also the destination, so after a success `tree`
  // holds the localized version in its place.
  ObjectPtr<IStorage> description;
  result_t result = filesystem::IsExists(path);
  // Compared with sOk rather than tested with Failed, so a success code other than sOk also counts
  // as a file that can't be used.
  if (result == sOk) result = storages.CreateFromFile(&path, true, description.Ref());
  if (result != sOk) {
    Trace(tracer, kTraceWarning)
        << "Cannot open localized format registry file - use base one, res=" << result;
  } else if (Failed(result = CreateLocalizedTree(*description, *tree, tracer, tree))) {
    Trace(tracer, kTraceWarning) << "Cannot load localized format registry - use base one, res="
                                 << result;
  }
}

}  // namespace

result_t FormatCategorizer::Init(const CategoryTemplate* tree) {
  // Keeps two calls of Init from loading at once or from changing the two tree pointers together.
  const std::lock_guard lock(mutex_);
  if (!described_) {
    if (const result_t loaded = LoadDescription(); Failed(loaded)) return loaded;
  }
  // Always derived from the described tree, not from the current one, so templates don't build on
  // each other. If this fails, the loaded description is still kept for the next call.
  if (tree) return CreateTreeFromTemplate(*tree, *described_, tracer(), current_);
  current_ = described_;
  return sOk;
}

// Works on local variables and sets `described_` at the very end, so a failure on the way leaves
// it empty and the next Init tries again. Init holds the mutex during the call.
result_t FormatCategorizer::LoadDescription() {
  result_t result;
  // Captures `result` by reference, and so reports the value assigned just before the call.
  const auto fail = [&](const char* message) {
    return TraceFailure(tracer(), "format_recognizer::FormatCategorizer::Init", result, message);
  };

  ObjectPtr<IEnvironment> environment;
  if (Failed(result = GetInterface(GetServiceLocator(), environment))) {
    return fail("Cannot get environment");
  }
  wstring_t folder;
  if (Failed(result = environment->Expand(u"%Data%", &folder)))
    return fail("Cannot find data path");
  ObjectPtr<IXmlStorageFactory> storages;
  if (Failed(result = GetInterface(GetServiceLocator(), storages))) {
    return fail("Cannot get XML storage factory");
  }

  const wstring_t path = PathOf(folder, kEnglishFile);
  ObjectPtr<IStorage> description;
  const bool has_file = filesystem::IsExists(path) == sOk;
  // The order of the conditions makes the fallback: with no file, or one that fails to open, the
  // built-in text is tried, and only its failure is reported. If the file opens, the right side
  // isn't evaluated. A file that opens but describes no valid tree doesn't lead to the fallback;
  // CreateTree below then fails.
  if ((!has_file || Failed(storages->CreateFromFile(&path, true, description.Ref()))) &&
      Failed(result = storages->CreateFromString(kBuiltInDescription, description.Ref()))) {
    return fail("Cannot create XML storage from fallback string");
  }
  CategoryTreePtr tree;
  if (Failed(result = CreateTree(*description, tracer(), tree))) {
    return fail("Cannot load format registry");
  }

  wstring_t localized;
  if (Failed(result = environment->Expand(u"DataFormats-%Localization%.xml", &localized))) {
    return fail("Cannot get current localization");
  }
  // The base is already the English one, so if the localization expands to "en" the names are
  // equal and nothing is laid over it. With "de", DataFormats-de.xml would be applied.
  if (localized != kEnglishFile) Localize(*storages, PathOf(folder, localized), tracer(), tree);
  described_ = std::move(tree);
  return sOk;
}

// Runs a member function of CategoryTree on the current tree. The key is a pack so that the root
// query can pass none: GetFormats with id 5 becomes a call with (5, *out), GetRootCategory one
// with (*out).
template <class Operation, class Out, class... Key>
result_t FormatCategorizer::Ask(const char* name, Operation operation, Out* out, Key... id) const {
  if (!out) return eInvalidArgument;
  try {
    return (*current_.*operation)(id..., *out);
  } catch (const std::exception& error) {
    // Copying texts and growing lists can throw, and callers of the interface expect a result
    // instead. A list may by then hold some of the entries.
    return TraceFailure(tracer(), name, eUnexpected, error.what());
  }
}

// In this and the queries below the output comes before the id, because the pack of Ask has to
// stand last; Ask restores the order that the tree expects.
result_t FormatCategorizer::GetRootCategory(CategoryInfo* root) {
  return Ask("format_recognizer::CategoryTree::GetRootCategory", &CategoryTree::GetRootCategory,
             root);
}

result_t FormatCategorizer::GetSubcategories(category_id_t category,
                                             types::vector_t<CategoryInfo>* subcategories) {
  return Ask("format_recognizer::CategoryTree::GetSubcategories", &CategoryTree::GetSubcategories,
             subcategories, category);
}

result_t FormatCategorizer::GetFormats(category_id_t category,
                                       types::vector_t<FormatInfo>* formats) {
  return Ask("format_recognizer::CategoryTree::GetFormats", &CategoryTree::GetFormats, formats,
             category);
}

result_t FormatCategorizer::GetFormatCategories(format_id_t format,
                                                types::vector_t<CategoryInfo>* categories) {
  return Ask("format_recognizer::CategoryTree::GetFormatCategories",
             &CategoryTree::GetFormatCategories, categories, format);
}

result_t FormatCategorizer::GetParentCategory(category_id_t category, CategoryInfo* parent) {
  return Ask("format_recognizer::CategoryTree::GetParentCategory", &CategoryTree::GetParentCategory,
             parent, category);
}

// The three lookups tell an unknown id, eNotFound, from an id of the other kind, eInvalidArgument.
// The queries above that take an id answer eInvalidArgument to both.
result_t FormatCategorizer::LookupCategory(category_id_t category, CategoryInfo* info) {
  return Ask("format_recognizer::CategoryTree::LookupCategory", &CategoryTree::LookupCategory, info,
             category);
}

result_t FormatCategorizer::LookupFormat(format_id_t format, FormatInfo* info) {
  return Ask("format_recognizer::CategoryTree::LookupFormat", &CategoryTree::LookupFormat, info,
             format);
}

result_t FormatCategorizer::LookupFullFormat(format_id_t format, FullFormatInfo* info) {
  return Ask("format_recognizer::CategoryTree::LookupFullFormat", &CategoryTree::LookupFullFormat,
             info, format);
}

}  // namespace format_recognizer
