// The older framework's report: numbered databases of objects that are found by binary keys. It is
// a child of the root, and locks for itself.
#pragma once

#include <cstdint>

#include <oxu/legacy/varnel.h>

namespace oxu::varnel {

inline constexpr tIID IID_REPORT = 0xBF8C;  // cReport
inline constexpr tPID PID_REPORT = 0xBF8E;

inline constexpr tPROPID pgREPORT_CHECK_CRC = 0x30600001;  // set before the creation is finished
inline constexpr tPROPID pgREPORT_CORRUPTED = 0x30600003;

using tDbId = std::uint32_t;
using tObjectId = std::uint64_t;
// An argument that the module passes on without knowing its meaning.
using tValue = std::uintptr_t;

enum tDataKind : std::uint32_t { kObjectValue = 1, kObjectInfo = 2 };

enum tLimitKind : std::uint32_t {
  kLimitBytes = 1,
  kLimitSeconds = 2,
  kLimitRecords = 3,
  kSecondLimitBytes = 4,
  kSecondLimitSeconds = 5,
};

// Operations that the module only forwards are named by their number; 8, 12 and 13 it never calls.
struct cReport : cObject {
  virtual tERROR Operation0(tDbId db, tValue, tValue, tValue) = 0;
  virtual tERROR Operation1(tDbId db, tValue, tValue, tValue, tValue, tValue, tValue, tValue) = 0;
  virtual tERROR Operation2(tValue, tValue, tValue, tValue) = 0;
  virtual tERROR FindObject(tDbId db, tValue, const void* key, std::uint32_t key_length,
                            bool create, tValue, tObjectId* object) = 0;
  virtual tERROR Operation4(tValue, tValue, tValue, tValue, tValue, tValue, tValue) = 0;
  // errBUFFER_TOO_SMALL comes with the length that is needed.
  virtual tERROR GetObjectData(tObjectId object, void* buffer, std::uint32_t size,
                               std::uint32_t* length, tDataKind kind) = 0;
  virtual tERROR SetObjectData(tObjectId object, const void* data, std::uint32_t length,
                               tDataKind kind) = 0;
  virtual tERROR Operation7(tValue, tValue, tValue, tValue) = 0;
  virtual tERROR Operation8() = 0;
  virtual tERROR GetObjectCount(tDbId db, std::uint32_t* count, tValue, tValue) = 0;
  virtual tERROR SetLimit(tDbId db, tLimitKind kind, std::uint64_t value) = 0;
  virtual tERROR OpenDb(tDbId db, std::uint32_t flags) = 0;
  virtual tERROR Operation12() = 0;
  virtual tERROR Operation13() = 0;
  virtual tERROR OpenDbByName(const char16_t* name, std::uint32_t flags, tDbId* db) = 0;
};

}  // namespace oxu::varnel
