/*
 * Turns the result codes of the two kinds of serializer into messages, and the place of an error
 * into text; codes without a wording of their own get the general one.
 */
#include "oxu/serialization/walker/serialization_errors.h"

#include <oxu/runtime/text/format.h>

namespace oxu {

std::string_view ErrorKind<IStorageErrorLocation>::GetMessage(result_t result) {
  switch (result) {
    case eInvalidType:
      return "Invalid type of the value";
    case eFileNotFound:
      return "Value not found";
    case ePathNotFound:
      return "Node not found";
    default:
      return ResultCodeToText(result);
  }
}

std::string_view ErrorKind<IBinaryErrorLocation>::GetMessage(result_t result) {
  switch (result) {
    case eInvalidArgument:
      return "Invalid descriptor or buffer pointer passed";
    case eUnspecified:
      return "Serializer can't deserialize specified object with specified descriptor";
    default:
      return ResultCodeToText(result);
  }
}

string_t DescribeLocation(const SerializationErrorLocation& location) {
  string_t text = location.class_name;
  text += "::";
  text += location.field_name;
  // Only -1 means that the field is no element of a vector: index 0 is written too, as "[0]".
  if (location.index != -1) {
    text += '[';
    StringFormatter(text).WriteSigned(location.index);
    text += ']';
  }
  return text;
}

}  // namespace oxu
