// The older framework's error codes as result codes.
#pragma once

#include <oxu/legacy/varnel.h>

namespace oxu::vl_oxu {

constexpr result_t VarnelErrorToOxuResult(varnel::tERROR error) {
  switch (static_cast<std::uint32_t>(error)) {
    case 1:
    case 2:
      return sOk;
    case 3:
      return sFalse;
    case 0x800000C2:
      return eNotInitialized;
    case 0x800000C5:
    case 0x8000D002:
      return eNotFound;
    case 0x800000D1:
      return eAlreadyExists;
  }
  return error;
}

}  // namespace oxu::vl_oxu
