// Tells what machine and operating system this is.
#pragma once

#include <oxu/system_services/system_information.h>

#include "oxu/runtime/object/object.h"
#include "platform/machine/machine_identity.h"

namespace oxu {

class SystemInformationImpl : public ObjectBase,
                              public Implements<IHardwareIdentity, ISystemInformation> {
 public:
  // Another source of the machine's data can be passed in; by default it is the platform's own.
  explicit SystemInformationImpl(IServiceLocator* locator,
                                 platform::MachineIdentity machine = platform::MachineIdentity())
      : ObjectBase(locator), machine_(std::move(machine)) {}

  result_t GetMachineSid(string_t* sid) override;
  result_t GetDriveDiskId(const char16_t* drive, string_t* id) override;
  result_t GetMainboardId(string_t* id) override;
  // Both give the same answer as GetValue does for an unknown kind.
  result_t Reserved1() override { return eNotImplemented; }
  result_t Reserved2() override { return eNotImplemented; }

  result_t GetValue(std::uint32_t kind, types::variant_t* value) override;

 private:
  // GetValue calls these three through member pointers, so they must keep the signature of the
  // public text getters.
  result_t GetSystemDiskId(string_t* id);
  result_t GetAdapterAddress(string_t* address);
  result_t GetMachineUuid(string_t* uuid);

  // An empty value counts as a failure; what only serves the trace.
  result_t ReadFirmware(const char* name, const char* what, std::string* value) const;
  result_t Fail(const char* text, platform::Error error) const;

  const platform::MachineIdentity machine_;
};

}  // namespace oxu
