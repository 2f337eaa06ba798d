// Fixed tables of descriptors: the records of the runtime and of the system services.
#pragma once

#include <span>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/value/metainfo.h>

namespace oxu {

// Other components serve their records with it, too.
class StaticMetaInfoProvider : public ImplementsNulling<IMetaInfoCatalog, IMetaInfoProvider> {
 public:
  using Table = std::span<const DescriptorCell>;

  result_t GetSerIds(vector_t<serid_t>* out) override;
  result_t GetMetaInfo(serid_t serid, const StructureDescriptor** out) override;

  result_t RegisterMetaInfo(const StructureDescriptor*) override { return eNotImplemented; }
  result_t RegisterMetaInfo(serid_t, const StructureDescriptor*) override {
    return eNotImplemented;
  }
  result_t UnregisterMetaInfo(serid_t) override { return eNotImplemented; }

 protected:
  explicit StaticMetaInfoProvider(Table table) : table_(table) {}

 private:
  const Table table_;
};

// Schedules and disks.
class ScheduleMetaInfoProvider : public StaticMetaInfoProvider {
 public:
  explicit ScheduleMetaInfoProvider(IServiceLocator*);
};

class ThreadMetaInfoProvider : public StaticMetaInfoProvider {
 public:
  explicit ThreadMetaInfoProvider(IServiceLocator*);
};

// Addresses, credentials and the settings of the system services.
class ValueMetaInfoProvider : public StaticMetaInfoProvider {
 public:
  explicit ValueMetaInfoProvider(IServiceLocator*);
};

class ErrorReportMetaInfoProvider : public StaticMetaInfoProvider {
 public:
  explicit ErrorReportMetaInfoProvider(IServiceLocator*);
};

IObject* CreateErrorReportMetaInfoProvider(const ConstructionContext& context);

}  // namespace oxu
