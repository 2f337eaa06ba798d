// What the ways of making a tree have in common.
#pragma once

#include <exception>
#include <memory>

#include "format_recognizer/categorizer/category_tree.h"
#include "format_recognizer/error_line/error_line.h"

namespace format_recognizer {

using CategoryTreePtr = std::shared_ptr<const CategoryTree>;

// Lets `fill` fill a new tree, and hands that out if it succeeds.
template <class Fill>
oxu::result_t BuildTree(oxu::TracerRef tracer, const char* operation, CategoryTreePtr& out,
                        Fill fill) {
  std::shared_ptr<CategoryTree> tree;
  try {
    tree = std::make_shared<CategoryTree>();
    const oxu::result_t result = fill(*tree);
    if (oxu::Succeeded(result)) out = std::move(tree);
    return result;
  } catch (const std::exception& error) {
    if (!tree) return oxu::eInsufficientResources;
    return TraceFailure(tracer, operation, oxu::eUnexpected, error.what());
  }
}

}  // namespace format_recognizer
