// The file that a CRL is downloaded into. It becomes a part of the cache by a rename, so that the
// cache's folder holds whole files only, and is deleted when that has not happened.
#pragma once

#include "network_services/revocation/contract/trace_forms.h"
#include "oxu/runtime/io/file_stream.h"
#include "oxu/runtime/object/object.h"

namespace network_services::certificate_revocation_checker {

class CachedCrlIO : public ObjectBase, public FileStream<ICrlFileCommitter> {
 public:
  CachedCrlIO(IServiceLocator* locator, wstring_view_t folder);
  ~CachedCrlIO();

  result_t Commit(wstring_view_t target) override;

 private:
  wstring_t path_;  // empty once it is committed
};

}  // namespace network_services::certificate_revocation_checker
