// An object system, an enumerator of it, and an IO in it. Each is the parent of what it opens.
#pragma once

#include <oxu/legacy/data_source.h>

#include "legacy/proxies/core/file_proxy.h"

namespace oxu::vl_oxu {

class cDataSourceProxy : public OpenFileProxy<IRandomAccessIO> {
 public:
  using OpenFileProxy::OpenFileProxy;

  result_t ReadAt(std::uint64_t position, ByteRange* range) override;
  result_t WriteAt(std::uint64_t position, ByteRange* range) override;
};

class cDataSourceEnumeratorProxy : public FileProxy<varnel::cObjPtr, IDataSourceEnumerator> {
 public:
  using FileProxy::FileProxy;

  result_t Reset() override;
  result_t Next() override;
  result_t OpenIO(std::uint32_t access, std::uint32_t share, std::uint32_t disposition,
                  IRandomAccessIO** out) override;
  result_t Clone(IDataSourceEnumerator** out) override;

  result_t Delete() override;
  result_t GetSize(std::uint64_t* size) override;
};

class cDataSourceContentProxy : public LegacyProxy<varnel::cOS, IDataSourceContent> {
 public:
  using LegacyProxy::LegacyProxy;

  result_t OpenIO(const char16_t* name, std::uint32_t access, std::uint32_t share,
                  std::uint32_t disposition, IRandomAccessIO** out) override;
  result_t CreateIO(std::uint32_t plugin, const vector_t<PropertyEntry>& properties,
                    IRandomAccessIO** out) override;
  result_t CreateEnumerator(const char16_t* name, IDataSourceEnumerator** out) override;
};

}  // namespace oxu::vl_oxu
