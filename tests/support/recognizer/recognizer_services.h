// What the format recognizer needs of a host, without the module.
#pragma once

#include "format_recognizer/engine/format_recognizer.h"
#include "oxu/serialization/xml_storage/xml_storage_factory.h"
#include "support/test_services.h"

namespace format_recognizer {

struct RecognizerServices : oxu::TestServices {
  explicit RecognizerServices(std::uint32_t trace_level = oxu::kTraceAny) {
    tracer = oxu::MakeObject<oxu::CollectingTracer>(trace_level);
    locator->Set(oxu::ObjectPtr<oxu::ITracer>(tracer));
    locator->Set(
        oxu::ObjectPtr<oxu::IXmlStorageFactory>(oxu::MakeObject<oxu::XmlStorageFactory>(nullptr)));
    environment->Set(u"Localization", u"en");
  }

  // Of every format, with the module's own agents.
  oxu::ObjectPtr<IIORecognizer> MakeRecognizer(bool exact) const {
    oxu::ObjectPtr<FormatRecognizer> engine;
    oxu::ThrowIfFailed(oxu::Object<FormatRecognizer>::CreateInstance(locator.get(), engine));
    const RecognizerParams params{{FormatAll}, exact};
    oxu::ObjectPtr<IIORecognizer> recognizer;
    oxu::ThrowIfFailed(engine->CreateIORecognizer(&params, recognizer.Ref()));
    return recognizer;
  }
};

}  // namespace format_recognizer
