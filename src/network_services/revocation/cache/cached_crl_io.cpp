/*
 * Gives a download a file of its own and either moves it to its final name or removes it. The
 * constructor creates the file, Commit closes and renames it, and the destructor deletes what was
 * not renamed. path_ carries this state between them: as long as it is set, the file is still
 * temporary.
 */
#include "network_services/revocation/cache/cached_crl_io.h"

#include "oxu/runtime/file/path.h"
#include "oxu/runtime/file/scoped_revert_to_self.h"
#include "oxu/runtime/time/clock.h"
#include "oxu/runtime/value/new_guid.h"

namespace network_services::certificate_revocation_checker {

CachedCrlIO::CachedCrlIO(IServiceLocator* locator, wstring_view_t folder)
    : ObjectBase(locator), path_(folder) {
  // File access uses the identity of the process, not that of a client the thread may be
  // impersonating.
  const security::ScopedRevertToSelf as_process;
  filesystem::AppendPath(path_, text::ToWide(FormatGuid(NewGuid())));
  // A fresh GUID and kCreateNew together ensure that no existing file is opened or overwritten.
  const result_t result = file_.Open(path_,
                                     platform::kAccessRead | platform::kAccessWrite |
                                         platform::kShareRead | platform::kShareDelete,
                                     platform::kCreateNew);
  if (Failed(result)) ThrowCheckResultFailedWithMessage(result, u"Create " + path_);
}

CachedCrlIO::~CachedCrlIO() {
  if (path_.empty()) return;
  const security::ScopedRevertToSelf as_process;
  Guarded(tracer(), kTag, [&] { ThrowIfFailed(file_.Close()); });
  // Guarded apart from the closing, so that a failed close doesn't prevent the deletion.
  Guarded(tracer(), kTag, [&] { ThrowIfFailed(filesystem::DeleteFile(path_)); });
}

result_t CachedCrlIO::Commit(wstring_view_t target) {
  return Guarded(tracer(), kTag, [&] {
    const security::ScopedRevertToSelf as_process;
    const Stopwatch watch;
    if (file_.IsOpen()) ThrowIfFailed(file_.Flush());
    ThrowIfFailed(file_.Close());
    if (!path_.empty()) {
      const result_t result =
          Win32ErrorToResult(platform::RenameFile(path_, target, platform::Existing::kReplace));
      if (Failed(result)) {
        ThrowCheckResultFailedWithMessage(result, u"Can't rename " + wstring_t(target));
      }
      // Cleared only after the rename has succeeded; otherwise the destructor still deletes the
      // file.
      path_.clear();
    }
    Line(tracer(), kTraceInfo) << "Commit " << target << " duration "
                               << watch.ElapsedMilliseconds();
  });
}

}  // namespace network_services::certificate_revocation_checker
