// An XML document with the place that it is kept in.
#pragma once

#include <cstdint>
#include <mutex>
#include <variant>

#include <oxu/runtime/io.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/tracer.h>
#include <oxu/serialization/xml_storage.h>

#include "oxu/serialization/xml_storage/xml_element.h"

namespace oxu {

// What all nodes of a storage share, under its mutex.
class XmlDocument {
 public:
  // Nowhere, in the caller's string, in a stream or in the file of that path.
  using Target = std::variant<std::monostate, wstring_t*, ObjectPtr<IIO>, wstring_t>;

  XmlDocument(ObjectPtr<ITracer> tracer, bool read_only, Target target = {})
      : tracer(std::move(tracer)), read_only(read_only), target_(std::move(target)) {}
  // Saves what has changed since the last time.
  ~XmlDocument();

  // With nothing but an element of this name.
  void Create(string_view_t root_name);
  // Raises what ReadXml does.
  void Parse(string_view_t text);

  result_t Save();

  XmlElement& root() { return content_.elements[0]; }

  const ObjectPtr<ITracer> tracer;
  const bool read_only;
  std::recursive_mutex mutex;  // a transformator may come back with other calls
  bool is_changed = false;
  std::uint32_t removals = 0;  // of attributes

 private:
  const Target target_;
  XmlElement content_;
};

// XML names are made of ASCII letters, digits, "-", ".", ":", "_" and all other characters above
// ASCII; InvalidArgumentException is raised for anything else. They begin with a letter here: any
// other name gets "item_" before it.
compact_string_t ToXmlName(string_view_t name);

}  // namespace oxu
