#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "oxu/serialization/xml_storage/xml_reader.h"
#include "oxu/serialization/xml_storage/xml_writer.h"

// What was read and written once can always be read again, as the same document.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const oxu::string_t text(reinterpret_cast<const char*>(data), size);
  oxu::string_t written;
  try {
    written = oxu::WriteXml(oxu::ReadXml(text));
  } catch (const oxu::XmlReadException&) {
    return 0;
  }
  if (oxu::WriteXml(oxu::ReadXml(written)) != written) std::abort();
  return 0;
}
