// Header values as wide text. The bytes of a header are taken as UTF-8.
//
// What is not there raises a NotFoundException. A line break in a value that is set becomes a
// space, so that no value can add a field of its own.
#pragma once

#include <string>
#include <string_view>

#include <oxu/runtime/text/basic_string.h>

#include "mime_parser/headers/header_list.h"
#include "mime_parser/streams/stream_buffer.h"
#include "oxu/runtime/trace/trace_stream.h"

namespace mime {

// As SetHeaderValue takes it: names in an address field are in quotes where they need them.
oxu::wstring_t GetDecodedHeaderValue(HeaderList& headers, std::string_view field);
// Traces the failure that it answers, and then leaves `out` as it was.
result_t TryGetDecodedHeaderValue(HeaderList& headers, oxu::TracerRef tracer,
                                  std::string_view field, oxu::wstring_t& out);
oxu::wstring_t GetHeaderParameterValue(HeaderList& headers, std::string_view field,
                                       std::string_view param);
// Unlike all other lookups, by the exact letter case of the parameter.
bool HasHeaderParameter(HeaderList& headers, std::string_view field, std::string_view param);

// Adds a field that is missing. One that has this value already keeps its bytes.
void SetHeaderValue(std::string_view field, oxu::wstring_view_t value, HeaderList& headers);
// Adds a parameter that is missing, and leaves one that has this value. Quotes around the value are
// kept outside its encoded words.
void SetHeaderParameterValue(std::string_view field, std::string_view param,
                             oxu::wstring_view_t value, HeaderList& headers);
// "Name: value". Raises CheckFailedException without a colon, or for a name that none can be:
// others would end the header there.
void AddHeaderLine(oxu::wstring_view_t line, HeaderList& headers);

// `blankLine` is what will follow. A last line that ends in a lone CR is kept from swallowing it.
void AppendHeaders(const HeaderList& headers, IRandomAccessIO& io, std::string_view blankLine = {});

}  // namespace mime
