// Result codes: what every interface operation answers.
//
// A code is a success when it is not negative; 1 ("False") is a success that answers no.
// Failures carry a facility in bits 16 to 30: 0 framework, 1 platform, 2 remoting, 7 system error
// numbers. Nothing in this header fails or allocates.
#pragma once

#include <cstdint>
#include <string_view>

namespace oxu {

using result_t = std::int32_t;

constexpr bool Succeeded(result_t result) { return result >= 0; }
constexpr bool Failed(result_t result) { return result < 0; }

// The one list of codes: name, number, text. Constants and texts below are made from it.
#define OXU_RESULT_CODES(CODE)                                                       \
  CODE(sOk, 0x00000000, "No error")                                                  \
  CODE(sFalse, 0x00000001, "False")                                                  \
  CODE(eNoInterface, 0x80000001, "Interface not supported")                          \
  CODE(eUnexpected, 0x80000040, "Unexpected")                                        \
  CODE(eOutOfMemory, 0x80000041, "Out of memory")                                    \
  CODE(eNotSupported, 0x80000042, "Not supported")                                   \
  CODE(eNotImplemented, 0x80000043, "Not implemented")                               \
  CODE(eBufferTooSmall, 0x80000044, "Buffer too small")                              \
  CODE(eAccessDenied, 0x80000045, "Access denied")                                   \
  CODE(eInvalidArgument, 0x80000046, "Invalid argument")                             \
  CODE(eBadCast, 0x80000047, "Bad cast")                                             \
  CODE(eNotMatched, 0x8000004A, "Not matched")                                       \
  CODE(eUnspecified, 0x8000004B, "Unspecified error")                                \
  CODE(eNotFound, 0x8000004C, "Not found")                                           \
  CODE(eFound, 0x8000004D, "Found")                                                  \
  CODE(eLocked, 0x8000004F, "Locked")                                                \
  CODE(eNotLocked, 0x80000050, "Not locked")                                         \
  CODE(eCancelled, 0x80000051, "Operation cancelled")                                \
  CODE(eMethodNotFound, 0x80000057, "Method not found")                              \
  CODE(eStackEmpty, 0x80000058, "Stack is empty")                                    \
  CODE(eMediaError, 0x80000059, "Media error")                                       \
  CODE(eInvalidSignature, 0x8000005A, "Invalid signature")                           \
  CODE(eInvalidVersion, 0x8000005B, "Invalid version")                               \
  CODE(eInvalidSize, 0x8000005C, "Invalid size")                                     \
  CODE(eInvalidType, 0x8000005D, "Invalid type")                                     \
  CODE(eOutOfRange, 0x8000005E, "Out of range")                                      \
  CODE(eOutOfSpace, 0x80000062, "Out of space")                                      \
  CODE(eNotReady, 0x80000063, "Not ready")                                           \
  CODE(eLessThan, 0x80000064, "Less than")                                           \
  CODE(eMoreThan, 0x80000065, "More than")                                           \
  CODE(eProhibited, 0x80000066, "Prohibited")                                        \
  CODE(eAlreadyDone, 0x80000067, "Already done")                                     \
  CODE(eNeedReboot, 0x80000068, "Need reboot")                                       \
  CODE(eBasesCorrupted, 0x80000069, "Bases corrupted")                               \
  CODE(eInvalidState, 0x8000006A, "Invalid state")                                   \
  CODE(eNotInitialized, 0x8000006B, "Not initialized")                               \
  CODE(eInsufficientResources, 0x8000006C, "Insufficient resources")                 \
  CODE(eReparsePointsProhibited, 0x8000006E, "Reparse Points Prohibited")            \
  CODE(eInvalidResult, 0x80000071, "Invalid result")                                 \
  CODE(eUnknownException, 0x80000072, "Unknown exception")                           \
  CODE(eMetaInfoNotFound, 0x80000076, "Meta information not found")                  \
  CODE(eNumericOverflow, 0x80000077, "Numerical type overflow")                      \
  CODE(eFileTooBig, 0x80000078, "File is too big")                                   \
  CODE(eTraceLevelOk, 0x80000079, "Trace level ok")                                  \
  CODE(eTraceLevelProhibited, 0x8000007A, "Trace level prohibited")                  \
  CODE(eClassNotFound, 0x80000100, "Class not found")                                \
  CODE(eSettingsRequired, 0x80000101, "Settings are required")                       \
  CODE(eUnexpectedSettings, 0x80000102, "Unexpected settings")                       \
  CODE(eWrongSettingsType, 0x80000103, "Wrong settings type")                        \
  CODE(eWrongSettingsRevision, 0x80000104, "Wrong settings revision")                \
  CODE(eSettingsNotFound, 0x80000105, "Settings not found")                          \
  CODE(eObjectUntrusted, 0x80000106, "Object is untrusted")                          \
  CODE(eNoCurrentException, 0x80000150, "No current exception")                      \
  CODE(eExceptionWithoutResult, 0x80000151, "Exception has no result code")          \
  CODE(eExceptionWithSuccess, 0x80000152, "Exception with successful result code")   \
  CODE(ePropertyNotFound, 0x80000180, "Property not found")                          \
  CODE(eTimeout, 0x80000221, "Operation timeout")                                    \
  CODE(eInvalidSymbol, 0x80000300, "Invalid symbol")                                 \
  CODE(eNonDecSymbol, 0x80000301, "Non dec symbol")                                  \
  CODE(eNonHexSymbol, 0x80000302, "Non hex symbol")                                  \
  CODE(eNonBase64Symbol, 0x80000303, "Non base64 symbol")                            \
  CODE(eSyntaxError, 0x80000310, "Syntax error")                                     \
  CODE(eGuidSyntaxError, 0x80000311, "GUID syntax error")                            \
  CODE(eOidSyntaxError, 0x80000312, "OID syntax error")                              \
  CODE(eDateTimeSyntaxError, 0x80000313, "DateTime syntax error")                    \
  CODE(ePlatform, 0x80010100, "Unspecified platform error")                          \
  CODE(eInvalidHandle, 0x80010101, "Invalid handle")                                 \
  CODE(eFileNotFound, 0x80010102, "File not found")                                  \
  CODE(ePathNotFound, 0x80010103, "Path not found")                                  \
  CODE(eSharingViolation, 0x80010104, "Sharing violation")                           \
  CODE(eAlreadyExists, 0x80010105, "Already exists")                                 \
  CODE(eWaitAbandoned, 0x80010106, "Wait abandoned")                                 \
  CODE(eSymbolNotFound, 0x80010107, "Symbol not found")                              \
  CODE(eSxsIncorrect, 0x80010108, "Sxs is incorrect")                                \
  CODE(eInvalidPathName, 0x80010109, "Invalid path name")                            \
  CODE(eAnonymousToken, 0x80010110, "Cannot open an anonymous level security token") \
  CODE(ePasswordInvalid, 0x80010111, "Password is invalid")                          \
  CODE(eModuleNotFound, 0x80010112, "Module not found")                              \
  CODE(eImageBadSignature, 0x80010113, "System image bad signature")                 \
  CODE(eCloudFileAborted, 0x80010114, "Cloud file request aborted")                  \
  CODE(eMappingFailed, 0x80010115, "Memory mapping failed")                          \
  CODE(eNetworkError, 0x80010116, "Network error")                                   \
  CODE(eImageBadFormat, 0x80010117, "System image bad format")                       \
  CODE(eSystemShutdown, 0x80010118, "System shutdown in progress")

#define OXU_DEFINE_CODE(name, number, text) \
  inline constexpr result_t name = static_cast<result_t>(number##u);
OXU_RESULT_CODES(OXU_DEFINE_CODE)
#undef OXU_DEFINE_CODE

// The text of a framework or platform code; "Unknown result code" for any other.
constexpr std::string_view ResultCodeToText(result_t code) {
  switch (static_cast<std::uint32_t>(code)) {
#define OXU_CASE(name, number, text) \
  case number##u:                    \
    return text;
    OXU_RESULT_CODES(OXU_CASE)
#undef OXU_CASE
  }
  return "Unknown result code";
}
#undef OXU_RESULT_CODES

constexpr result_t HResultToResult(std::int32_t hresult);

// Maps a system error number (the numbering of platform/errors/error.h, never an errno) to a result
// code.
constexpr result_t Win32ErrorToResult(std::uint32_t error) {
  switch (error) {
    case 0:
      return sOk;
    case 1:
    case 50:
      return eNotSupported;
    case 2:
      return eFileNotFound;
    case 3:
    case 53:
    case 267:
      return ePathNotFound;
    case 5:
      return eAccessDenied;
    case 6:
      return eInvalidHandle;
    case 8:
      return eOutOfMemory;
    case 21:
      return eNotReady;
    case 24:
      return eInvalidSize;
    case 31:
      return eUnspecified;
    case 32:
    case 33:
      return eSharingViolation;
    case 80:
    case 183:
      return eAlreadyExists;
    case 87:
    case 160:
      return eInvalidArgument;
    case 111:
    case 122:
    case 234:
      return eBufferTooSmall;
    case 112:
      return eOutOfSpace;
    case 123:
      return eInvalidPathName;
    case 126:
      return eModuleNotFound;
    case 127:
      return eSymbolNotFound;
    case 193:
      return eImageBadFormat;
    case 393:
      return eCloudFileAborted;
    case 637:
      return eImageBadSignature;
    case 995:
      return eCancelled;
    case 1168:
      return eNotFound;
    case 1247:
      return eAlreadyDone;
    case 1347:
      return eAnonymousToken;
    case 1413:
      return eOutOfRange;
    case 1450:
      return eInsufficientResources;
    case 1460:
      return eTimeout;
    case 1630:
      return eInvalidType;
    case 14001:
      return eSxsIncorrect;
  }
  if (error >> 16 != 0) return HResultToResult(static_cast<std::int32_t>(error));
  return static_cast<result_t>(0x80070000u | error);
}

// Maps the other convention's codes: every success becomes sOk, a wrapped system error number its
// own result, any other failure ePlatform.
constexpr result_t HResultToResult(std::int32_t hresult) {
  if (hresult >= 0) return sOk;
  const auto bits = static_cast<std::uint32_t>(hresult);
  if ((bits >> 16 & 0xFFF) == 7) return Win32ErrorToResult(bits & 0xFFFF);
  return ePlatform;
}

}  // namespace oxu
