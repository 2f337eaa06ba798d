/*
 * Reads the input as JSON, tries its texts as several value types, writes it compactly and checks
 * that reading and writing this output again gives the same text. A document that is rejected with
 * a result code exception on the way ends the run quietly.
 */
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include <oxu/runtime/exception.h>

#include "oxu/runtime/io/buffer_io.h"
#include "oxu/serialization/json/json_reader.h"
#include "oxu/serialization/json/json_writer.h"
#include "oxu/serialization/json_storage/json_value_text.h"

namespace {

oxu::JsonValue Read(oxu::vector_t<std::uint8_t> text) {
  const auto stream = oxu::MakeObject<oxu::BufferIO>();
  stream->Init(text);
  return oxu::ReadJson(*stream);
}

// Goes through nested lists; values that are neither list nor text are skipped.
void ReadAsEveryType(const oxu::JsonValue& json) {
  if (json.IsList()) {
    for (std::size_t index = 0; index < json.count(); ++index) ReadAsEveryType(json[index]);
  } else if (json.IsText()) {
    // The starting type of the variant differs each time: empty, date and byte vector. The outcome
    // of the conversion does not matter.
    for (oxu::variant_t value : {oxu::variant_t(), oxu::variant_t(oxu::datetime_t()),
                                 oxu::variant_t(oxu::vector_t<std::uint8_t>())}) {
      (void)oxu::ReadJsonValue(json, &value);
    }
  }
}

}  // namespace

// What was read and written once can always be read again, as the same document.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  constexpr oxu::JsonWriteOptions kCompact{.layout = -1, .indent = -1};
  oxu::string_t written;
  try {
    const oxu::JsonValue value = Read({data, data + size});
    ReadAsEveryType(value);
    written = oxu::WriteJson(value, kCompact);
  } catch (const oxu::ResultCodeException&) {
    return 0;
  }
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(written.data());
  // Compared with the first output, not with the input, whose layout may differ. It stands outside
  // the try block, so an exception here is not swallowed.
  if (oxu::WriteJson(Read({bytes, bytes + written.size()}), kCompact) != written) std::abort();
  return 0;
}
