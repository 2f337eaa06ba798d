/*
 * Describes an error of a TLS stream from OpenSSL's tables of texts, and leaves that of another
 * category to the base class.
 */
#include "network_services/tls/ssl_error_exception.h"

#include "openssl/binding.h"

namespace network_services {

oxu::wstring_t SslErrorException::GetDescription() const {
  if (!IsSslCategoryError(*this)) return BoostErrorCodeException::GetDescription();

  // The value is a signed int; by way of 32 unsigned bits a code with its top bit set isn't
  // sign-extended when widened.
  const auto code = static_cast<std::uint32_t>(error_code().value());
  char words[256] = {};
  ERR_error_string_n(code, words, sizeof words);

  oxu::wstring_t text = GetShortDescription();
  oxu::WideStringFormatter format(text);
  format.WriteText(" 0x");
  format.WriteFormatted(oxu::Hex(code));
  // OpenSSL's codes no longer tell the function.
  for (const char* piece : std::initializer_list<const char*>{
           " SSL error: '", words, "': lib '", ERR_lib_error_string(code), "': func '': reason '",
           ERR_reason_error_string(code), "'"}) {
    format.WriteText(piece);
  }
  return text;
}

}  // namespace network_services
