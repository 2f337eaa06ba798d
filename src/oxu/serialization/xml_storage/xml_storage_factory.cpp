#include "oxu/serialization/xml_storage/xml_storage_factory.h"

#include <algorithm>
#include <memory>
#include <utility>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/text_convert.h>

#include "oxu/runtime/io/file_io.h"
#include "oxu/runtime/object/object.h"
#include "oxu/serialization/xml_storage/xml_document.h"
#include "oxu/serialization/xml_storage/xml_node.h"
#include "oxu/serialization/xml_storage/xml_reader.h"
#include "platform/files/file.h"

namespace oxu {
namespace {

ObjectPtr<ITracer> FindTracer(IServiceLocator* locator) {
  ObjectPtr<ITracer> tracer;
  if (locator) (void)GetInterface(locator, tracer);
  return tracer;
}

[[noreturn]] void ThrowUnreadable(result_t result) {
  string_t text("Can't read from IO object. Error code: 0x");
  StringFormatter(text).WriteFormatted(Hex(result));
  const std::string_view meaning = ResultCodeToText(result);
  if (meaning != "Unknown result code") {
    text += " (";
    text += meaning;
    text += ")";
  }
  throw XmlReadException(result, {.description = text::ToWide(text), .kind = kXmlError},
                         "Can't read XML document from IO object");
}

std::uint64_t SizeOf(IIO& stream) {
  std::uint64_t size = 0;
  if (const result_t result = stream.GetSize(&size); Failed(result)) ThrowUnreadable(result);
  return size;
}

// Takes the memory for it as the content arrives.
string_t ReadContent(IIO& stream, std::uint64_t size) {
  constexpr std::uint64_t kLargestPiece = 1 << 20;
  if (size == 0 || size >> 32 != 0) ThrowCheckFailed();
  string_t content;
  while (content.size() < size) {
    const std::size_t length = content.size();
    const auto piece = static_cast<std::uint32_t>(std::min(size - length, kLargestPiece));
    content.resize_uninitialized(length + piece);
    std::uint32_t read = 0;
    const result_t result = stream.Read(content.data() + length, piece, &read);
    if (Failed(result)) ThrowUnreadable(result);
    if (read == 0 || read > piece) ThrowCheckFailed();
    content.resize_uninitialized(length + read);
  }
  return content;
}

void CreateRoot(XmlDocument& document) {
  if (document.read_only) throw ResultCodeException(eUnspecified, "There is no document to read");
  document.Create("root");
}

void ParseOrCreateRoot(XmlDocument& document, IIO& stream) {
  const std::uint64_t size = SizeOf(stream);
  if (size == 0) {
    CreateRoot(document);
  } else {
    document.Parse(ReadContent(stream, size));
  }
}

// Stores the root node of a document that `fill` has given its content.
template <class Fill>
result_t MakeStorage(const ObjectPtr<ITracer>& tracer, const void* source, IStorage** out,
                     Fill fill) {
  return Guarded(tracer, "XML storage:", [&] {
    if (!source || !out) ThrowCheckFailed();
    *out = Object<XmlNode>::New(fill()).relinquish();
  });
}

}  // namespace

XmlStorageFactory::XmlStorageFactory(IServiceLocator* locator) : tracer_(FindTracer(locator)) {}

result_t XmlStorageFactory::CreateFromString(const char* text, IStorage** out) {
  return MakeStorage(tracer_, text, out, [&] {
    auto document = std::make_shared<XmlDocument>(tracer_, true);
    document->Parse(text);
    return document;
  });
}

result_t XmlStorageFactory::CreateFromFile(const wstring_t* path, bool read_only, IStorage** out) {
  return MakeStorage(tracer_, path, out, [&] {
    auto document = std::make_shared<XmlDocument>(tracer_, read_only, *path);
    ObjectPtr<IIO> file;
    const result_t result = OpenFileAsIo(*path, platform::kAccessRead | platform::kShareAll,
                                         platform::kOpenExisting, file);
    if (result == eFileNotFound) {
      CreateRoot(*document);
    } else {
      ThrowIfFailed(result);
      ParseOrCreateRoot(*document, *file);
    }
    return document;
  });
}

result_t XmlStorageFactory::CreateFromIO(IIO* stream, bool read_only, IStorage** out) {
  return MakeStorage(tracer_, stream, out, [&] {
    auto document = std::make_shared<XmlDocument>(tracer_, read_only, ObjectPtr(stream));
    ParseOrCreateRoot(*document, *stream);
    return document;
  });
}

result_t XmlStorageFactory::CreateFromWideString(wstring_t* text, bool read_only, IStorage** out) {
  return MakeStorage(tracer_, text, out, [&] {
    auto document = std::make_shared<XmlDocument>(tracer_, read_only, text);
    if (text->empty()) {
      CreateRoot(*document);
    } else {
      document->Parse(text::ToUtf8(*text));
    }
    return document;
  });
}

XmlStorageFactory2::XmlStorageFactory2(IServiceLocator* locator) : tracer_(FindTracer(locator)) {}

result_t XmlStorageFactory2::CreateNew(IIO* stream, const char* const* root_name, IStorage** out) {
  return MakeStorage(tracer_, stream, out, [&] {
    if (!root_name || !*root_name) ThrowCheckFailed();
    auto document = std::make_shared<XmlDocument>(tracer_, false, ObjectPtr(stream));
    document->Create(*root_name);
    return document;
  });
}

result_t XmlStorageFactory2::OpenIO(IIO* stream, bool read_only, IStorage** out) {
  XmlParseError ignored;
  return OpenIOWithError(stream, read_only, out, &ignored);
}

result_t XmlStorageFactory2::OpenIOWithError(IIO* stream, bool read_only, IStorage** out,
                                             XmlParseError* error) {
  return MakeStorage(tracer_, stream, out, [&] {
    if (!error) ThrowCheckFailed();
    try {
      auto document = std::make_shared<XmlDocument>(tracer_, read_only, ObjectPtr(stream));
      document->Parse(ReadContent(*stream, SizeOf(*stream)));
      return document;
    } catch (const XmlReadException& caught) {
      *error = caught.error();
      throw;
    }
  });
}

}  // namespace oxu
