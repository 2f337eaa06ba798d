/*
 * Clears the report's folder on the disk so that a new report can be created in it. DeleteDb has
 * the folder's path expanded and checked, and only then lets Clean walk it, which calls itself for
 * the subfolders it may enter. A file that cannot be deleted is traced and passed over, while a
 * folder that cannot be walked makes the whole call fail.
 */
#include "object_cache/report/report_db_diagnostics.h"

#include <algorithm>

#include <oxu/runtime/text/ascii.h>

#include "oxu/runtime/file/attributes.h"
#include "oxu/runtime/file/directory.h"
#include "oxu/runtime/file/file.h"
#include "oxu/runtime/file/path.h"
#include "oxu/runtime/trace/failed_call.h"

namespace oxu::object_cache::report_db_diagnostics {
namespace {

// Lets names be compared without regard to case, so "Database" and "A.RPT" match too; only ASCII
// letters are changed.
std::u16string AsciiLowerCase(std::u16string_view name) {
  std::u16string lower(name);
  for (char16_t& ch : lower) ch = text::ToLowerAscii(ch);
  return lower;
}

result_t GetReportsFolder(IEnvironment& environment, ITracer* tracer, wstring_t* folder) {
  const result_t result = TraceIfFailed(tracer, environment.Expand(u"%Report%", folder),
                                        "environment->Expand(%Report%)");
  if (Failed(result)) return result;
  // A percent sign left in the path means that a variable was not expanded. all_of is also true
  // for an empty path, so that is refused as well.
  const bool sound = filesystem::IsAbsolutePath(*folder) && !folder->contains(u'%') &&
                     !std::ranges::all_of(*folder, filesystem::IsSeparator);
  return sound ? sOk : eInvalidPathName;
}

result_t Clean(const wstring_t& folder, ITracer* tracer) {
  filesystem::DirectoryIterator entry;
  result_t result = entry.Open(folder);
  for (; result == sOk; result = entry.Next()) {
    filesystem::FileAttributesData data;
    // A reparse point may lead to another place, so it is neither followed nor deleted. An entry
    // whose attributes cannot be read is skipped too.
    if (Failed(entry.GetData(&data)) || (data.attributes & platform::kAttributeReparsePoint)) {
      continue;
    }
    const std::u16string name = AsciiLowerCase(entry.name());
    wstring_t path = folder;
    filesystem::AppendPath(path, entry.name());
    if (data.attributes & platform::kAttributeDirectory) {
      // The break keeps the failed result, which then ends the walks of the outer folders as well.
      if (name == u"database" && Failed(result = Clean(path, tracer))) break;
    } else if (!name.ends_with(u".rpt")) {
      const result_t deleted = filesystem::DeleteFile(path);
      Trace(tracer, kTraceInfo) << "Remove file " << path
                                << ", res: " << ResultCodeWithText{deleted};
    }
  }
  // The walk also stops at a success code other than sOk, which becomes sOk here.
  return Failed(result) ? result : sOk;
}

}  // namespace

result_t DeleteDb(IEnvironment& environment, ITracer* tracer) {
  wstring_t folder;
  const result_t result = TraceIfFailed(tracer, GetReportsFolder(environment, tracer, &folder),
                                        "GetReportsFolder(reportsFolder)");
  return Failed(result) ? result
                        : TraceIfFailed(tracer, Clean(folder, tracer), "DeleteDb(reportsFolder)");
}

}  // namespace oxu::object_cache::report_db_diagnostics
