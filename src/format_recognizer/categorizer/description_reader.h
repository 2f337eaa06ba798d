// Makes a tree of a description in XML. Below <data_formats> stands either the tree,
//
//   <categories_tree>
//     <category id="1" name="" description="">
//       <category ...>...</category>
//       <format id="2" name="" description="" extensions="a;b" mime="c/d;e/f"/>
//       <format_ref id="3"/>      <!-- a format that is defined anywhere else -->
//
// or flat lists, <categories> and <formats>, which add to a copy of the base tree or rename its
// entries. A failure is traced, and leaves `tree` as it was.
#pragma once

#include <oxu/serialization/storage.h>

#include "format_recognizer/categorizer/tree_builder.h"

namespace format_recognizer {

oxu::result_t CreateTree(oxu::IStorage& description, oxu::TracerRef tracer, CategoryTreePtr& tree);

// What an entry leaves out is taken from the entry of the same id in `base`.
oxu::result_t CreateLocalizedTree(oxu::IStorage& description, const CategoryTree& base,
                                  oxu::TracerRef tracer, CategoryTreePtr& tree);

}  // namespace format_recognizer
