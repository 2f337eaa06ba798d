/*
 * Turns the life of each reference into one Acquire and one Release on the shared loader.
 */
#include "openssl/module_ref.h"

#include "openssl/loader.h"
#include "oxu/runtime/file/scoped_revert_to_self.h"

namespace oxu {
namespace {

CryptoSslModuleRef AcquireAsProcess() {
  const security::ScopedRevertToSelf as_process;
  // Built directly in the caller's module_ while as_process still lives, so a first load runs
  // under it.
  return {};
}

}  // namespace

CryptoSslModuleRef::CryptoSslModuleRef() { CryptoSslLoader::Instance().Acquire(); }

CryptoSslModuleRef::~CryptoSslModuleRef() { CryptoSslLoader::Instance().Release(); }

ScopedCryptoSslModule::ScopedCryptoSslModule() : module_(AcquireAsProcess()) {}

}  // namespace oxu
