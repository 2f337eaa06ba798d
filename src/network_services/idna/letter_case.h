// Small letters for the capitals of other alphabets too, as host names have them.
#pragma once

namespace network_services {

// Unicode's simple mapping, for U+0000 to U+2CF2, U+A640 to U+A7AA and U+FF21 to U+FF3A.
char16_t ToLower(char16_t unit);

}  // namespace network_services
