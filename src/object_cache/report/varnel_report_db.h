// IReportDb over the report that the host's root object has, or is given here.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include <oxu/runtime/host_services.h>
#include <oxu/runtime/implements.h>
#include <oxu/runtime/services.h>
#include <oxu/runtime/tracer.h>

#include "object_cache/report/report_db.h"
#include "object_cache/report/shared_report.h"

namespace oxu::object_cache {

// The databases that the report knows by number have the names "ReportDb1" to "ReportDb47".
class VarnelReportDb : public Implements<IReportDb> {
 public:
  // Raises CheckFailedException when no sound report can be had.
  explicit VarnelReportDb(IServiceLocator* locator);

  Error OpenDb(Name name, std::uint32_t flags) override;
  Error Operation2(Value a, Value b, Value c, Value d) override;
  Error SetObjectData(varnel::tObjectId object, const void* data, std::uint32_t length,
                      varnel::tDataKind kind) override;
  Error GetObjectData(varnel::tObjectId object, void* buffer, std::uint32_t size,
                      std::uint32_t* length, varnel::tDataKind kind) override;
  Error Operation7(Value a, Value b, Value c, Value d) override;
  Error Operation4(Value a, Value b, Value c, Value d, Value e, Value f, Value g) override;
  Error Operation0(Name name, Value a, Value b, Value c) override;
  Error Operation1(Name name, Value a, Value b, Value c, Value d, Value e, Value f,
                   Value g) override;
  Error FindObject(Name name, Value a, const void* key, std::uint32_t key_length, bool create,
                   Value b, varnel::tObjectId* object) override;
  Error GetObjectCount(Name name, std::uint32_t* count, Value a, Value b) override;
  Error SetSizeLimit(Name name, std::uint32_t megabytes) override;
  Error SetAgeLimit(Name name, std::uint32_t days) override;
  Error SetSecondSizeLimit(Name name, std::uint32_t megabytes) override;
  Error SetSecondAgeLimit(Name name, std::uint32_t days) override;
  Error SetRecordsLimit(Name name, std::uint64_t records) override;

 private:
  result_t OpenReport(IServiceLocator* locator);
  result_t FindOrCreateReport(varnel::cRoot& root);
  bool IsCrcCheckingOn() const;

  result_t GetDbId(Name name, varnel::tDbId* id);
  // Calls an operation of the report whose first argument is the database.
  template <class Operation, class... Arguments>
  Error Forward(Operation operation, Name name, Arguments... arguments);

  const ObjectPtr<IEnvironment> environment_;
  const ObjectPtr<ITracer> tracer_;
  std::optional<SharedReport> report_;  // there from the end of the construction on
  std::mutex lock_;
  std::map<std::string, varnel::tDbId, std::less<>> name_to_id_;
};

}  // namespace oxu::object_cache
