#pragma once

#include <oxu/runtime/value/record.h>

namespace oxu {

// Both are UTF-16 texts, encrypted by the host's memory cryptor.
struct Credentials {
  specific_data_t userName;
  specific_data_t password;
};
OXU_RECORD(Credentials, 0x300C1B62, userName, password);

}  // namespace oxu
