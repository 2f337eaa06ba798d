// Makes storages of XML documents; see <oxu/serialization/xml_storage.h>.
#pragma once

#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>
#include <oxu/serialization/xml_storage.h>

namespace oxu {

// Both need nothing of the locator, which may be null, but trace with it.

class XmlStorageFactory : public Implements<IXmlStorageFactory> {
 public:
  explicit XmlStorageFactory(IServiceLocator* locator);

  result_t CreateFromString(const char* text, IStorage** out) override;
  result_t CreateFromFile(const wstring_t* path, bool read_only, IStorage** out) override;
  result_t CreateFromIO(IIO* stream, bool read_only, IStorage** out) override;
  result_t CreateFromWideString(wstring_t* text, bool read_only, IStorage** out) override;

 private:
  ObjectPtr<ITracer> tracer_;
};

class XmlStorageFactory2 : public Implements<IXmlStorageFactory2> {
 public:
  explicit XmlStorageFactory2(IServiceLocator* locator);

  result_t CreateNew(IIO* stream, const char* const* root_name, IStorage** out) override;
  result_t OpenIO(IIO* stream, bool read_only, IStorage** out) override;
  result_t OpenIOWithError(IIO* stream, bool read_only, IStorage** out,
                           XmlParseError* error) override;

 private:
  ObjectPtr<ITracer> tracer_;
};

}  // namespace oxu
