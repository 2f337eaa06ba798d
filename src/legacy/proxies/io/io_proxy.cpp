#include "legacy/proxies/io/io_proxy.h"

namespace oxu::vl_oxu {

result_t VarnelFileIoProxy::Get(std::uint32_t id, variant_t* value) {
  if (id == kIoPropertyOsHandle) return VarnelErrorToOxuResult(ReadHeld(id, value));
  return VarnelIoProxy::Get(id, value);
}

result_t VarnelLayeredIoProxy::Get(std::uint32_t id, variant_t* value) {
  if (id == kIoPropertySecondHandle) return VarnelErrorToOxuResult(ReadHeld(id, value));
  if (id != kIoPropertyInnerObject) return VarnelFileIoProxy::Get(id, value);
  IObject* inner = nullptr;
  std::uint32_t length = 0;
  const result_t result = Forward(&varnel::cIO::propGet, id, static_cast<void*>(&inner),
                                  std::uint32_t{sizeof inner}, &length);
  if (Succeeded(result)) *value = ObjectPtr<IObject>(inner);
  return result;
}

result_t VarnelLayeredIoProxy::Set(std::uint32_t id, const variant_t& value) {
  return id == kIoPropertyInnerObject ? eNotImplemented : VarnelFileIoProxy::Set(id, value);
}

result_t VarnelObjectProxy::Get(std::uint32_t id, variant_t* value) {
  constexpr varnel::tPROPID kOnlyProperty = 0x20500055;
  if (id != kOnlyProperty) return eNotFound;
  if (!object()) return eInvalidState;
  const result_t result = ReadHeld(id, value);
  if (const auto* number = value->get_if<std::uint64_t>()) {
    *value = static_cast<std::int64_t>(*number);
  }
  return result;
}

}  // namespace oxu::vl_oxu
