// The older framework's report, with its databases known by name.
#pragma once

#include <cstdint>
#include <string_view>

#include <oxu/legacy/varnel_report.h>

namespace oxu::object_cache {

// Each operation is that of varnel::cReport and answers the report's own code; eNotInitialized
// when it is given a name that is neither built in nor opened.
struct IReportDb : Interface<0xBD7DEE72> {
  using Name = std::string_view;
  using Error = varnel::tERROR;
  using Value = varnel::tValue;

  virtual Error OpenDb(Name name, std::uint32_t flags) = 0;
  virtual Error Operation2(Value, Value, Value, Value) = 0;
  virtual Error SetObjectData(varnel::tObjectId object, const void* data, std::uint32_t length,
                              varnel::tDataKind kind) = 0;
  virtual Error GetObjectData(varnel::tObjectId object, void* buffer, std::uint32_t size,
                              std::uint32_t* length, varnel::tDataKind kind) = 0;
  virtual Error Operation7(Value, Value, Value, Value) = 0;
  virtual Error Operation4(Value, Value, Value, Value, Value, Value, Value) = 0;
  virtual Error Operation0(Name name, Value, Value, Value) = 0;
  virtual Error Operation1(Name name, Value, Value, Value, Value, Value, Value, Value) = 0;
  virtual Error FindObject(Name name, Value, const void* key, std::uint32_t key_length, bool create,
                           Value, varnel::tObjectId* object) = 0;
  virtual Error GetObjectCount(Name name, std::uint32_t* count, Value, Value) = 0;
  virtual Error SetSizeLimit(Name name, std::uint32_t megabytes) = 0;
  virtual Error SetAgeLimit(Name name, std::uint32_t days) = 0;
  virtual Error SetSecondSizeLimit(Name name, std::uint32_t megabytes) = 0;
  virtual Error SetSecondAgeLimit(Name name, std::uint32_t days) = 0;
  virtual Error SetRecordsLimit(Name name, std::uint64_t records) = 0;
};

}  // namespace oxu::object_cache
