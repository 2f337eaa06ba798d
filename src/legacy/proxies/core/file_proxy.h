// What the proxies of files have in common: those of a listed file, and those of an open one.
#pragma once

#include "legacy/proxies/core/legacy_proxy.h"
#include "legacy/proxies/core/modes.h"

namespace oxu::vl_oxu {

template <class Held, class... Interfaces>
class FileProxy : public LegacyProxy<Held, IFileProperties, IDeletableIO, Interfaces...> {
  using Base = LegacyProxy<Held, IFileProperties, IDeletableIO, Interfaces...>;

 public:
  using Base::Base;

  result_t GetPath(wstring_t* path) override { return Tell(varnel::pgOBJECT_FULL_NAME, path); }
  result_t GetAttributes(std::uint32_t* attributes) override {
    return Tell(pgOBJECT_ATTRIBUTES, attributes);
  }
  result_t GetCreationTime(datetime_t* time) override { return Tell(pgOBJECT_CREATION_TIME, time); }
  result_t GetLastWriteTime(datetime_t* time) override {
    return Tell(pgOBJECT_LAST_WRITE_TIME, time);
  }
  result_t GetLastAccessTime(datetime_t* time) override {
    return Tell(pgOBJECT_LAST_ACCESS_TIME, time);
  }
  result_t SetAttributes(std::uint32_t attributes) override {
    return Change(pgOBJECT_ATTRIBUTES, attributes);
  }
  result_t SetCreationTime(datetime_t time) override {
    return Change(pgOBJECT_CREATION_TIME, time);
  }
  result_t SetLastWriteTime(datetime_t time) override {
    return Change(pgOBJECT_LAST_WRITE_TIME, time);
  }
  result_t SetLastAccessTime(datetime_t time) override {
    return Change(pgOBJECT_LAST_ACCESS_TIME, time);
  }

 protected:
  // Whether the typed operations go through IIOProperties, or straight to the object.
  virtual bool TypedOperationsUseTable() const { return true; }

  template <class T>
  result_t Tell(std::uint32_t id, T* out) {
    return this->Run([&] {
      variant_t value;
      return Extract(TypedOperationsUseTable() ? this->Get(id, &value) : ReadHeld(id, &value),
                     value, out);
    });
  }
  result_t Change(std::uint32_t id, const variant_t& value) {
    return this->Run(
        [&] { return TypedOperationsUseTable() ? this->Set(id, value) : WriteHeld(id, value); });
  }

  result_t ReadHeld(std::uint32_t id, variant_t* value) override {
    const result_t result = Base::ReadHeld(id, value);
    auto* const bits = value->get_if<std::uint32_t>();
    if (Succeeded(result) && bits && id == pgOBJECT_ATTRIBUTES) *bits &= kCommonAttributes;
    return result;
  }
  result_t WriteHeld(std::uint32_t id, const variant_t& value) override {
    if (id != pgOBJECT_ATTRIBUTES) return Base::WriteHeld(id, value);
    return Base::WriteHeld(id, NumberOf(value) & kCommonAttributes);
  }
};

// Among the interfaces is IIO or IRandomAccessIO.
template <class... Interfaces>
class OpenFileProxy : public FileProxy<varnel::cIO, IAccessModeIO, Interfaces...> {
  using Base = FileProxy<varnel::cIO, IAccessModeIO, Interfaces...>;

 public:
  using Base::Base;

  result_t GetSize(std::uint64_t* size) override {
    return this->Forward(&varnel::cIO::GetSize, size, 0u);
  }
  result_t SetSize(std::uint64_t size) override {
    return this->Forward(&varnel::cIO::SetSize, size);
  }
  result_t Flush() override { return this->Forward(&varnel::cIO::Flush); }

  result_t Delete() override {
    const result_t result =
        this->Forward(&varnel::cIO::propSetBool, kIoPropertyDeleteOnClose, true);
    if (Failed(result)) return result;
    variant_t closed;
    if (const result_t failure = this->GetProperty(kIoPropertyCloseNow, &closed); Failed(failure)) {
      return failure;
    }
    return VarnelErrorToOxuResult(*closed.get_if<std::int32_t>());
  }

  result_t GetAccessMode(std::uint32_t* access) override {
    return this->Tell(varnel::pgOBJECT_ACCESS_MODE, access);
  }
  result_t SetAccessMode(std::uint32_t access) override {
    return this->Change(varnel::pgOBJECT_ACCESS_MODE, access);
  }
  result_t Reserved(std::uint32_t*) override { return eNotImplemented; }

 protected:
  result_t ReadHeld(std::uint32_t id, variant_t* value) override {
    if (id == kIoPropertyCloseNow && this->object()) {
      if (!this->object()->propGetBool(kIoPropertyDeleteOnClose)) return eUnspecified;
      *value = this->held().CloseNow();
      return sOk;
    }
    const result_t result = Base::ReadHeld(id, value);
    auto* const mode = value->get_if<std::uint32_t>();
    if (Succeeded(result) && mode && id == varnel::pgOBJECT_ACCESS_MODE) {
      *mode = FromVarnelAccess(*mode);
    }
    return result;
  }
  result_t WriteHeld(std::uint32_t id, const variant_t& value) override {
    if (id != varnel::pgOBJECT_ACCESS_MODE) return Base::WriteHeld(id, value);
    return Base::WriteHeld(id, ToVarnelAccess(static_cast<std::uint32_t>(NumberOf(value))));
  }
};

}  // namespace oxu::vl_oxu
