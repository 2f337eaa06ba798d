// A cIO as a stream.
#pragma once

#include <oxu/legacy/disk_opener.h>

#include "legacy/proxies/core/file_proxy.h"

namespace oxu::vl_oxu {

template <class... Interfaces>
class StreamProxy : public WithParentHolder<OpenFileProxy<IIO, IParentHolder, Interfaces...>> {
  using Base = WithParentHolder<OpenFileProxy<IIO, IParentHolder, Interfaces...>>;

 public:
  using Base::Base;

  result_t Read(void* buffer, std::uint32_t size, std::uint32_t* read) override {
    if (!read) return eInvalidArgument;
    *read = 0;
    const auto turn = this->TakeTurn();
    const result_t result = this->Forward(&varnel::cIO::SeekRead, read, position_, buffer, size);
    if (result == varnel::errEOF) {
      *read = 0;
      return sOk;
    }
    position_ += *read;
    return result;
  }

  result_t Write(const void* data, std::uint32_t size, std::uint32_t* written) override {
    if (!written) return eInvalidArgument;
    *written = 0;
    const auto turn = this->TakeTurn();
    const result_t result = this->Forward(&varnel::cIO::SeekWrite, written, position_, data, size);
    position_ += *written;
    return result;
  }

  result_t Seek(SeekOrigin origin, std::int64_t offset, std::uint64_t* position) override {
    const auto turn = this->TakeTurn();
    if (!this->object()) return ePlatform;
    if (origin > kSeekEnd) return eInvalidArgument;
    std::uint64_t from = origin == kSeekCurrent ? position_ : 0;
    if (origin == kSeekEnd) {
      if (const result_t result = this->GetSize(&from); Failed(result)) return result;
    }
    const std::uint64_t target = from + static_cast<std::uint64_t>(offset);
    if (origin != kSeekBegin && static_cast<std::int64_t>(target) < 0) return eMediaError;
    position_ = target;
    if (position) *position = target;
    return sOk;
  }

  result_t GetPosition(std::uint64_t* position) override {
    const auto turn = this->TakeTurn();
    if (!this->object()) return ePlatform;
    *position = position_;
    return sOk;
  }

 protected:
  bool TypedOperationsUseTable() const override { return false; }

  result_t Get(std::uint32_t id, variant_t* value) override {
    switch (id) {
      // Unlike the typed operations, in the older framework's own bits.
      case varnel::pgOBJECT_ACCESS_MODE:
      case pgOBJECT_ATTRIBUTES: {
        if (!this->object()) return ePlatform;
        const result_t result = ReadProperty(*this->object(), id, value);
        if (const auto* bits = value->get_if<std::uint32_t>()) {
          *value = static_cast<std::int32_t>(*bits);
        }
        return result;
      }
      case kIoPropertyDeleteOnClose:
      case kIoPropertyCloseNow:
      case pgOBJECT_NAME:
      case varnel::pgOBJECT_FULL_NAME:
      case varnel::pgOBJECT_KIND:
      case pgOBJECT_CREATION_TIME:
      case pgOBJECT_LAST_WRITE_TIME:
        return this->ReadHeld(id, value);
    }
    return this->table().Get(id, value);
  }

  result_t Set(std::uint32_t id, const variant_t& value) override {
    if (id == kIoPropertyDeleteOnClose) return this->WriteHeld(id, value);
    this->table().Set(id, value);
    return sOk;
  }

 private:
  std::uint64_t position_ = 0;
};

using VarnelIoProxy = StreamProxy<>;

class VarnelFileIoProxy : public VarnelIoProxy {
 public:
  using VarnelIoProxy::VarnelIoProxy;

 protected:
  result_t Get(std::uint32_t id, variant_t* value) override;
};

class VarnelLayeredIoProxy : public VarnelFileIoProxy {
 public:
  using VarnelFileIoProxy::VarnelFileIoProxy;

 protected:
  result_t Get(std::uint32_t id, variant_t* value) override;
  result_t Set(std::uint32_t id, const variant_t& value) override;
};

// Any object, for callers that hand everything on as a stream.
class VarnelObjectProxy
    : public WithParentHolder<LegacyProxy<varnel::cObject, IIO, IParentHolder>> {
 public:
  using WithParentHolder::WithParentHolder;

  result_t Read(void*, std::uint32_t, std::uint32_t*) override { return eNotImplemented; }
  result_t Write(const void*, std::uint32_t, std::uint32_t*) override { return eNotImplemented; }
  result_t Seek(SeekOrigin, std::int64_t, std::uint64_t*) override { return eNotImplemented; }
  result_t GetPosition(std::uint64_t*) override { return eNotImplemented; }
  result_t GetSize(std::uint64_t*) override { return eNotImplemented; }
  result_t SetSize(std::uint64_t) override { return eNotImplemented; }
  result_t Flush() override { return eNotImplemented; }

  result_t EnumProperties(IPropertyEnumerator**) override { return eNotImplemented; }
  result_t GetPropertyCount(std::uint32_t*) override { return eNotImplemented; }

 protected:
  result_t Get(std::uint32_t id, variant_t* value) override;
  result_t Set(std::uint32_t, const variant_t&) override { return eNotImplemented; }
};

}  // namespace oxu::vl_oxu
