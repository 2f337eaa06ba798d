// System error numbers: how the operations of this folder report a failure.
//
// There is one numbering, the one that result codes are defined on (Win32ErrorToResult). An errno
// is translated here, once, at the call that failed; nobody outside this folder ever sees one.
#pragma once

#include <cstdint>

#include <oxu/runtime/result.h>

namespace oxu::platform {

enum [[nodiscard]] Error : std::uint32_t{
    kNoError = 0,
    kFileNotFound = 2,
    kPathNotFound = 3,  // the folder of a missing file is missing too, or is no folder
    kAccessDenied = 5,
    kInvalidHandle = 6,
    kNotEnoughMemory = 8,
    kInvalidAccess = 12,
    kInvalidData = 13,
    kNotSameDevice = 17,
    kWriteProtected = 19,
    kGeneralFailure = 31,
    kSharingViolation = 32,
    kLockViolation = 33,
    kNotSupported = 50,
    kInvalidParameter = 87,
    kBrokenPipe = 109,
    kDiskFull = 112,
    kInvalidName = 123,
    kModuleNotFound = 126,
    kSymbolNotFound = 127,
    kDirectoryNotEmpty = 145,
    kBusy = 170,
    kAlreadyExists = 183,
    kBadImageFormat = 193,
    kFileTooLarge = 223,
    kNoMoreItems = 259,
    kTooManyPosts = 298,
    kOperationAborted = 995,
    kKeyDeleted = 1018,
    kDeviceError = 1117,
    kInsufficientResources = 1450,
    kTimeout = 1460,
    kCannotResolveName = 1921,  // links that lead in a circle
};

// The error of the system call that the calling thread has just made. Construct it before anything
// else runs on the thread.
class LastError {
 public:
  LastError();

  Error number() const { return number_; }
  result_t result() const { return Win32ErrorToResult(number_); }

 private:
  Error number_;
};

}  // namespace oxu::platform
