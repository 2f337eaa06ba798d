// How a resolve has ended, as one text for a test to compare.
#pragma once

#include <string>

#include <oxu/dns_client/resolver.h>

#include "oxu/runtime/trace/boundary.h"
#include "oxu/threading/io_context/task.h"

namespace dns_client {

inline std::string Join(const oxu::vector_t<oxu::string_t>& addresses) {
  std::string text;
  for (const oxu::string_t& address : addresses)
    text.append(text.empty() ? "" : " ").append(address);
  return text;
}

// The addresses with blanks between them, or the text of the result code.
inline std::string Outcome(const oxu::Task<DnsResolveResult>& resolve) {
  DnsResolveResult result;
  const oxu::result_t code = oxu::Guarded([&] { result = oxu::GetResult(resolve); });
  return oxu::Failed(code) ? std::string(oxu::ResultCodeToText(code))
                           : Join(oxu::ToString(result.addresses));
}

}  // namespace dns_client
