/*
 * Hands out one Memo for the process, held here only weakly: when its last holder lets go it dies,
 * and the next Get makes an empty one.
 */
#include "network_services/revocation/x509/memo.h"

#include "platform/process/process_wide.h"

namespace network_services::certificate_revocation_checker {

std::shared_ptr<Memo> Memo::Get() {
  struct Shared {
    std::mutex mutex;
    std::weak_ptr<Memo> memo;
  };
  Shared& shared = oxu::platform::ProcessWide<Shared>();
  const std::lock_guard lock(shared.mutex);
  std::shared_ptr<Memo> memo = shared.memo.lock();
  if (!memo) shared.memo = memo = std::make_shared<Memo>();
  return memo;
}

}  // namespace network_services::certificate_revocation_checker
