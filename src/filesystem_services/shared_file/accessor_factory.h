// Makes the accessors of shared files, and owns their monitor.
#pragma once

#include <memory>

#include <oxu/filesystem_services/shared_file.h>

#include "oxu/runtime/object/object.h"
#include "oxu/runtime/sync/teardown.h"

namespace oxu {

// The name is enough here: a shared_ptr member needs the complete type only where the object is
// made.
class MonitorHolder;

class SharedFileAccessorFactory : public ObjectBase,
                                  public Implements<ISharedFileAccessorFactory>,
                                  public ThreadOwner {
 public:
  explicit SharedFileAccessorFactory(IServiceLocator* locator);
  ~SharedFileAccessorFactory();

  result_t CreateAccessor(const wstring_t& path, const std::uint32_t* broken_lock_threshold,
                          ISharedFileAccessor** out) override;

 private:
  // Accessors share it and may outlive the factory, so the destructor stops the monitor itself and
  // doesn't wait for the last owner to go.
  const std::shared_ptr<MonitorHolder> monitor_;
};

}  // namespace oxu
