// The mail parser over memory, and short ways to its objects. Failures are raised.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include <oxu/mime_parser/mime_message.h>

#include "mime_parser/streams/stream_buffer.h"
#include "mime_parser/streams/string_io.h"
#include "support/test_services.h"

namespace mime {

using Part = ObjectPtr<IRandomAccessIO>;

// With the feature on, and temporary storage in memory.
struct MailServices : oxu::TestServices {
  MailServices();

  ObjectPtr<IMimeMessageFactory> MakeFactory() const;
  // Answers the root.
  Part Build(const Part& source) const;
};

ObjectPtr<StringIo> Source(std::string_view text);

std::vector<Part> PartsOf(const Part& container);
std::string TextOf(const Part& part);
std::vector<std::string> TextsOf(const Part& container);
void Overwrite(const Part& part, std::string_view text);
void Delete(const Part& part);

// Text as UTF-8, numbers in decimal, a failure as "!" and its meaning.
std::string Get(const Part& part, std::uint32_t property);
result_t Set(const Part& part, std::uint32_t property, std::u16string_view value);

// A mail whose body is the TNEF stream as it is.
std::string TnefMail(std::string_view stream);

}  // namespace mime
