#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "oxu/xml_storage/xml_reader.h"
#include "oxu/xml_storage/xml_writer.h"

// What was read and written once reads as the same document.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const oxu::string_t text(reinterpret_cast<const char*>(data), size);
  try {
    const oxu::string_t written = oxu::WriteXml(oxu::ReadXml(text));
    if (oxu::WriteXml(oxu::ReadXml(written)) != written) std::abort();
  } catch (const oxu::XmlReadException&) {
  }
  return 0;
}
