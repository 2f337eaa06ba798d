#pragma once

#include "format_recognizer/categorizer/tree_builder.h"

namespace format_recognizer {

// The tree that a template makes of the formats and categories of `base`. A failure is traced, and
// leaves `tree` as it was.
oxu::result_t CreateTreeFromTemplate(const CategoryTemplate& root, const CategoryTree& base,
                                     oxu::TracerRef tracer, CategoryTreePtr& tree);

}  // namespace format_recognizer
