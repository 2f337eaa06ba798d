// XML documents as storages: elements are nodes, attributes their values, and the text of an
// element is its value with the empty name.
//
// Names that don't begin with a letter are kept with "item_" before them, and are reported so.
// Several threads may use the nodes of one storage. Documents are saved in UTF-8.
//
// Stored files rely on these, surprising as they are:
// - A narrow string is widened byte by byte, so UTF-8 in one looks garbled to other readers.
// - Signed fields of records appear unsigned: -1 is 4294967295. Booleans are 1 and 0.
//
// A file is replaced whole, unless its folder can't be written, it is a mount of its own or its
// group could not be kept. A stream, like such a file, is rewritten in place: a process that is
// killed meanwhile leaves a mixture of old and new, which may be no XML any more. Use a new file
// that takes the old one's place when it is whole, such as host::NewFile of the kit.
#pragma once

#include <cstdint>

#include <oxu/runtime/class_id.h>
#include <oxu/runtime/io.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/serialization/storage.h>

namespace oxu {

// Need no service.
inline constexpr FactoryClass CLSID_XmlStorageFactory{0x624D978F};
inline constexpr FactoryClass CLSID_XmlStorageFactory2{0x6332D8FD};

enum XmlStorageOption : std::uint32_t {
  // Text keeps its blanks: where they would be lost to a reader, it is written as CDATA.
  kXmlKeepBlanks = 1u << 0,
};

// Every node has it. The options are kXmlKeepBlanks at first; nodes that are opened from this one
// take them over.
struct IXmlStorageOptions : Interface<0x7CE0C413> {
  virtual result_t GetOptions(std::uint32_t* options) = 0;
  virtual result_t SetOptions(std::uint32_t options) = 0;
};

enum XmlErrorKind : std::uint32_t {
  kXmlNoError = 0,
  kXmlError = 1,
  kXmlBadDeclaration = 2,
  kXmlBadElement = 3,
  kXmlBadElementName = 4,
  kXmlBadElementValue = 5,
  kXmlBadAttribute = 6,
  kXmlBadEmptyTag = 7,
  kXmlBadEndTag = 8,
  kXmlBadComment = 9,
  kXmlBadCdata = 10,
  kXmlEmptyDocument = 11,
  kXmlDocumentInside = 12,
};

struct XmlParseError {
  wstring_t description;
  std::uint32_t line = 0;  // from 1, like the column
  std::uint32_t column = 0;
  std::uint32_t kind = kXmlNoError;
};

// Storages that are not read-only are written back to where they came from by Flush, and when their
// last node is released after a change. A missing or empty source gives a new document with the
// element "root", and a missing file is made at once; for a read-only storage it is eUnspecified.
struct IXmlStorageFactory : Interface<0x570372FA> {
  // The storage is read-only.
  virtual result_t CreateFromString(const char* text, IStorage** out) = 0;
  // At every moment the file is the old one or the new one, whole (but see above). What is no file
  // is never replaced by one: /dev/null takes everything, a pipe or a disk is eAccessDenied.
  virtual result_t CreateFromFile(const wstring_t* path, bool read_only, IStorage** out) = 0;
  virtual result_t CreateFromIO(IIO* stream, bool read_only, IStorage** out) = 0;
  // The text must outlive the storage when it is to be written.
  virtual result_t CreateFromWideString(wstring_t* text, bool read_only, IStorage** out) = 0;
};

struct IXmlStorageFactory2 : Interface<0x47EAA67D> {
  // A new document, whose element has the name `*root_name`.
  virtual result_t CreateNew(IIO* stream, const char* const* root_name, IStorage** out) = 0;
  // An empty stream is an error.
  virtual result_t OpenIO(IIO* stream, bool read_only, IStorage** out) = 0;
  virtual result_t OpenIOWithError(IIO* stream, bool read_only, IStorage** out,
                                   XmlParseError* error) = 0;
};

}  // namespace oxu
