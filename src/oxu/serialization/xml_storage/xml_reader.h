// Reading XML text.
#pragma once

#include <utility>

#include <oxu/runtime/exception.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/serialization/xml_storage.h>

#include "oxu/serialization/xml_storage/xml_element.h"

namespace oxu {

// What is wrong with a document and where, which is also the message unless another one is given.
class XmlReadException : public ResultCodeException {
 public:
  XmlReadException(result_t result, XmlParseError error, SourcePosition at = SourcePosition::Here())
      : ResultCodeException(result, MessageOf(error), at), error_(std::move(error)) {}
  XmlReadException(result_t result, XmlParseError error, ErrorMessage message,
                   SourcePosition at = SourcePosition::Here())
      : ResultCodeException(result, std::move(message), at), error_(std::move(error)) {}

  const XmlParseError& error() const { return error_; }

 private:
  static wstring_t MessageOf(const XmlParseError& error) {
    wstring_t message;
    WideStringFormatter format(message);
    format.WriteText("Line ");
    format.WriteUnsigned(error.line, 10);
    format.WriteText(", column ");
    format.WriteUnsigned(error.column, 10);
    format.WriteText(": ");
    return message.append(error.description);
  }

  XmlParseError error_;
};

// The document has a root element. XmlReadException with eMediaError is raised for what is no XML.
// The text must be followed by a terminator.
//
// Runs of blanks in texts become one, and those around them go. What follows the root element and
// is no markup is ignored.
XmlElement ReadXml(string_view_t text);

}  // namespace oxu
