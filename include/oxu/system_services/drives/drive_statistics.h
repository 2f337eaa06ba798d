// What the drive information service tells the host's statistics of each fixed drive, and what it
// remembers of that in the host's persistent storage, under the key "QMRT".
//
// Nothing is sent unless the host has IPersistentStorage, ISerializableDataStorageFactory and
// IStatisticsSendChecker. A drive is told of once in 31 days, and 100 drives in a month at most.
#pragma once

#include <cstdint>

#include <oxu/runtime/value/record.h>

namespace oxu {

enum DriveDataFlags : std::uint64_t {
  kDriveIdentified = 0x1,
  kDriveAttributesRead = 0x2,
  kDriveThresholdsRead = 0x4,
  kDriveWrongIdentifySignature = 0x8,
  kDriveWrongIdentifyChecksum = 0x10,
  kDriveInvalidModelOrSerial = 0x20,
  kDriveSmartUnsupported = 0x40,
  kDriveSmartDisabled = 0x80,
  kDriveDescribedBySystem = 0x100,
  kDriveWrongAttributesChecksum = 0x200,
  kDriveWrongThresholdsChecksum = 0x400,
  kDriveBridgeInDatabase = 0x800,
  kDriveModelInDatabase = 0x1000,
  kDriveSeveralNamespaces = 0x2000,
  kDriveMultiplierOutOfRange = 0x4000,
  kDrivePercentageSkipped = 0x8000,
};

// An entry of an ATA drive's attribute page, with the way in which it was read.
struct SmartAttribute {
  std::uint8_t id = 0;
  std::uint8_t threshold = 0;
  std::uint8_t rawValues[11] = {};  // the entry after its id
  std::uint32_t type = 0;
  std::uint32_t extension = 0;
  std::uint64_t readMode = 0;
  std::uint64_t calculatedValue = 0;
};
OXU_RECORD(SmartAttribute, 0xD745E862, id, threshold, rawValues, type, extension, readMode,
           calculatedValue);

struct DriveData {
  static constexpr std::uint8_t kUnknownHealth = 255;

  string_t model;
  string_t serial;  // is sent with "**" for its last two characters
  string_t firmware;
  std::uint64_t size = 0;
  std::uint32_t driveType = 0;
  std::uint8_t health = kUnknownHealth;
  std::uint32_t powerOnHours = 0;
  std::uint32_t temperature = 0;
  std::uint64_t totalWritten = 0;
  std::uint32_t driveInterface = 0;  // the one that was detected first
  std::uint32_t majorVersionDb = 0;
  std::uint32_t minorVersionDb = 0;
  std::uint64_t flags = 0;  // DriveDataFlags
  std::uint32_t vid = 0;
  std::uint32_t pid = 0;
  std::uint32_t usbControllerType = 0;
  vector_t<SmartAttribute> attributes;
  string_t interfaceChain;  // obfuscated where the health is known
};
OXU_RECORD(DriveData, 0x06F02D69, model, serial, firmware, size, driveType, health, powerOnHours,
           temperature, totalWritten, driveInterface, majorVersionDb, minorVersionDb, flags, vid,
           pid, usbControllerType, attributes, interfaceChain);

struct DriveStatisticSendingCriterion {
  datetime_t sendingTime;
  string_t model;
  string_t serial;
  string_t firmware;
};
OXU_RECORD(DriveStatisticSendingCriterion, 0xC2EC1EC7, sendingTime, model, serial, firmware);

struct DriveStatisticSendingCriteria {
  vector_t<DriveStatisticSendingCriterion> sendingCriteria;
  std::uint32_t sentInMonth = 0;
};
OXU_RECORD(DriveStatisticSendingCriteria, 0x1ECC7406, sendingCriteria, sentInMonth);

}  // namespace oxu
