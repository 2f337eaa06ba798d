// The older object framework, as far as the module uses it. A host that has one hands out its root.
//
// Its objects form a tree and have no reference counts: each lives until it, or one above it, is
// closed. They are made in two steps, between which their properties are set:
//
//   root->sysCreateObject(&object, IID_IO, PID_NATIVE_FIO, 0);
//   object->propSetDWord(pgOBJECT_ACCESS_MODE, mode);
//   object->sysCreateObjectDone();
//
// An object that was made or found with an interface id is of that id's class.
#pragma once

#include <cstdint>

#include <oxu/runtime/object.h>

namespace oxu::varnel {

// Negative on failure. Not a result_t: the two frameworks number their errors differently.
using tERROR = std::int32_t;
using tIID = std::uint32_t;     // an interface
using tPID = std::uint32_t;     // a plug-in that implements it
using tPROPID = std::uint32_t;  // bits 20 to 26 tell the type of the value

inline constexpr tERROR errOK = 0;
inline constexpr tERROR errBUFFER_TOO_SMALL = static_cast<tERROR>(0x80000044);
inline constexpr tERROR errEOF = static_cast<tERROR>(0x80000049);
inline constexpr tERROR errNOT_FOUND = static_cast<tERROR>(0x8000004C);
inline constexpr tERROR errEND_OF_THE_LIST = static_cast<tERROR>(0x80000056);
inline constexpr tERROR errALREADY_DONE = static_cast<tERROR>(0x80000067);
inline constexpr tERROR errPROPERTY_NOT_FOUND = static_cast<tERROR>(0x80000180);

inline constexpr tIID IID_IO = 10;       // cIO
inline constexpr tIID IID_OS = 12;       // cOS
inline constexpr tIID IID_STRING = 100;  // cString

inline constexpr tPID PID_NATIVE_FIO = 3;
inline constexpr tPID PID_STRING = 38;
inline constexpr tPID PID_IO_OVER_STREAM = 43012;         // over an IIO
inline constexpr tPID PID_IO_OVER_RANDOM_ACCESS = 43013;  // over an IRandomAccessIO
inline constexpr tPID PID_DISK_IO = 61010;
inline constexpr tPID PID_TEMPORARY_IO = 63002;

inline constexpr tPROPID pgOBJECT_FULL_NAME = 0x20900041;
inline constexpr tPROPID pgOBJECT_OPEN_MODE = 0x2040004A;
inline constexpr tPROPID pgOBJECT_ACCESS_MODE = 0x2040004E;
inline constexpr tPROPID pgSERVICE_LOCATOR = 0x20C000E7;  // of the root: an IServiceLocator

inline constexpr std::uint32_t cCP_UNICODE = 1200;  // UTF-16

// The system part, which all objects have.
struct cObject {
  // The child is not usable before sysCreateObjectDone, and has to be closed even without that.
  virtual tERROR sysCreateObject(cObject** child, tIID iid, tPID pid, std::uint32_t subtype) = 0;
  virtual tERROR sysCreateObjectDone() = 0;
  virtual tERROR sysCloseObject() = 0;
  // errNOT_FOUND when there is no such child.
  virtual tERROR sysGetChildObject(cObject** child, tIID iid, tPID pid) = 0;

  // Sizes are in bytes. Without a buffer, the two readers only tell the size of the value.
  virtual tERROR propGet(tPROPID id, void* buffer, std::uint32_t size, std::uint32_t* length) = 0;
  virtual tERROR propSet(tPROPID id, const void* value, std::uint32_t size) = 0;
  virtual tERROR propGetStr(tPROPID id, void* buffer, std::uint32_t size, std::uint32_t* length,
                            std::uint32_t code_page) = 0;
  virtual tERROR propSetStr(tPROPID id, const void* text, std::uint32_t size,
                            std::uint32_t code_page) = 0;

  // The readers answer false, 0 or null for a property that the object lacks.
  virtual bool propGetBool(tPROPID id) = 0;
  virtual tERROR propSetBool(tPROPID id, bool value) = 0;
  virtual std::uint8_t propGetByte(tPROPID id) = 0;
  virtual tERROR propSetByte(tPROPID id, std::uint8_t value) = 0;
  virtual std::uint32_t propGetDWord(tPROPID id) = 0;
  virtual tERROR propSetDWord(tPROPID id, std::uint32_t value) = 0;
  virtual void* propGetPtr(tPROPID id) = 0;
  virtual tERROR propSetPtr(tPROPID id, void* value) = 0;

 protected:
  ~cObject() = default;
};

struct cString : cObject {
  virtual tERROR ImportFromBuff(const void* text, std::uint32_t size, std::uint32_t code_page,
                                std::uint32_t flags) = 0;
};

struct cIO : cObject {
  // errEOF at the end of the data.
  virtual tERROR SeekRead(std::uint32_t* count, std::uint64_t offset, void* buffer,
                          std::uint32_t size) = 0;
  virtual tERROR SeekWrite(std::uint32_t* count, std::uint64_t offset, const void* data,
                           std::uint32_t size) = 0;
  virtual tERROR GetSize(std::uint64_t* size, std::uint32_t kind) = 0;
  virtual tERROR SetSize(std::uint64_t size) = 0;
  virtual tERROR Flush() = 0;
  // Comes before the creation of an object system over this IO.
  virtual tERROR sysPrepareObjectSystem(tIID iid, tPID pid, std::uint32_t parameter) = 0;
};

// Goes through the objects of an object system. Here and below, a name may be null.
struct cObjPtr : cObject {
  virtual tERROR IOCreate(cIO** io, cString* name, std::uint32_t access_mode,
                          std::uint32_t open_mode) = 0;
  virtual tERROR Reset(std::uint32_t to_root) = 0;
  // errEND_OF_THE_LIST after the last object.
  virtual tERROR Next() = 0;
  virtual tERROR Delete() = 0;
  // The copy is usable after its Start.
  virtual tERROR Clone(cObjPtr** copy) = 0;
  virtual tERROR Start() = 0;
};

// An object system: a container of objects, such as an archive.
struct cOS : cObject {
  virtual tERROR PtrCreate(cObjPtr** enumerator, cString* name) = 0;
  virtual tERROR IOCreate(cIO** io, cString* name, std::uint32_t access_mode,
                          std::uint32_t open_mode) = 0;
};

// Text on the root's heap. Both counts are characters.
struct tTextBuffer {
  char16_t* data = nullptr;
  std::uint32_t length = 0;
  std::uint32_t capacity = 0;
};

// The function FID_COPY_TEXT of PID_STRING. `size` is in bytes.
using tCopyText = tERROR (*)(tTextBuffer* buffer, const void* text, std::uint32_t size,
                             std::uint32_t code_page);
inline constexpr std::uint32_t FID_COPY_TEXT = 0x0A02700B;

struct cRoot : cObject {
  virtual tERROR ResolveImportFunc(void (**function)(), tPID pid, std::uint32_t id) = 0;
  virtual tERROR heapFree(void* block) = 0;
};

}  // namespace oxu::varnel

namespace oxu {

struct IGRootProvider : Interface<0xEF9425BB> {
  // The root outlives the module's objects.
  virtual result_t GetGRoot(varnel::cRoot** root) = 0;
};

}  // namespace oxu
