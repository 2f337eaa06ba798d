// What can be told of a file without opening it.
#pragma once

#include <cstdint>

#include <oxu/runtime/result.h>
#include <oxu/runtime/text/string_view.h>
#include <oxu/runtime/value/datetime.h>

#include "platform/files/file.h"

namespace oxu::filesystem {

struct FileAttributesData {
  FileAttributesData() = default;
  explicit FileAttributesData(const platform::FileInformation& information);

  std::uint64_t size = 0;
  datetime_t creation_time;
  datetime_t last_write_time;
  datetime_t last_access_time;
  std::uint32_t attributes = 0;  // platform::FileAttribute
};

// eFileNotFound when the file is missing, ePathNotFound when its folder is.
result_t GetAttributes(wstring_view_t path, std::uint32_t* attributes);
result_t GetAttributesData(wstring_view_t path, FileAttributesData* data);

// sOk when there is a file or a folder, sFalse when there is none, else why it can't be told.
result_t IsExists(wstring_view_t path);

// sOk for a folder, sFalse for anything else that exists, also for a link to a folder.
result_t IsDirectory(wstring_view_t path);

}  // namespace oxu::filesystem
