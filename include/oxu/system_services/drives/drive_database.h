// "drives.db", the host's knowledge of drive models and USB bridges, and how it is updated.
//
// The drive information service looks for the file in "%Data%", then in "%BaseFolder%", and does
// without when neither has a sound one. It is an SQLite database in rollback mode, not with a
// write-ahead log. The service reads a copy, so the file may be replaced at any time.
#pragma once

#include <oxu/runtime/object.h>
#include <oxu/runtime/text/basic_string.h>
#include <oxu/runtime/value/vector.h>

namespace oxu {

// The tables may be empty. Version holds its major number in the high 32 bits. ModelCommon is a
// LIKE pattern; masks are regular expressions for the whole text. MeaningId holds a
// SmartAttributeType in its low 32 bits.
inline constexpr char kDriveDatabaseSchema[] = R"(
CREATE TABLE Version(Version INTEGER, Description TEXT);
CREATE TABLE UsbDevice(Vid INTEGER, Pid INTEGER, FirmwareMask TEXT, ControllerType INTEGER);
CREATE TABLE Device(ModelCommon TEXT, ModelMask TEXT, FirmwareMask TEXT,
                    AttributeDescriptorGroupID INTEGER, FormulaId INTEGER);
CREATE TABLE AttributeDescriptor(GroupId INTEGER, Number INTEGER, MeaningId INTEGER,
                                 ReadMode INTEGER);
CREATE TABLE HealthFormula(FormulaId INTEGER, MeaningId INTEGER, Weight REAL,
                           AttributeLimit INTEGER);
)";

struct UpdatedConfiguration {
  wstring_t name;  // the drive database is "drives.db"
};

struct UpdatedCategory {
  wstring_t name;  // that of the drive database is "QMRT"
  vector_t<UpdatedConfiguration> entries;
};

// The host puts the new files in place, has them verified, and then commits or rolls back.
struct IUpdateHandler : Interface<0xFF89859B> {
  // eNotFound when the handler's category is not among them. What is in use stays in use.
  virtual result_t VerifyUpdate(const vector_t<UpdatedCategory>& categories) = 0;
  // Both do nothing unless a new file has been verified.
  virtual result_t HandleUpdate() = 0;
  virtual result_t RollbackUpdate() = 0;
};

}  // namespace oxu
