/*
 * Implements a report whose databases, objects and limits live in a store outside it, so a new
 * report over the same store finds what an earlier one wrote. A database must be opened before its
 * objects can be found, counted or limited. FindObject turns a key into an object id, with which
 * the data is then read and written, one value for each kind.
 */
#include "support/varnel/fake_report.h"

namespace oxu::varnel {
namespace {

std::string Copy(const void* data, std::uint32_t length) {
  // With a length of 0 the pointer is not touched and may be null.
  return length ? std::string(static_cast<const char*>(data), length) : std::string();
}

class FakeReport : public FakeObject<cReport> {
 public:
  explicit FakeReport(ReportStore& store) : store_(store) {
    // With corrupt_openings at 2, the next two reports are marked and the third is not.
    if (store_.corrupt_openings == 0) return;
    --store_.corrupt_openings;
    propSetBool(pgREPORT_CORRUPTED, true);
  }

  tERROR OpenDb(tDbId db, std::uint32_t) override {
    // Creates an empty database if the id is new, and keeps the contents of a known one.
    store_.databases[db];
    return errOK;
  }

  tERROR OpenDbByName(const char16_t* name, std::uint32_t flags, tDbId* db) override {
    // The first name gets 1000 and the second 1001. For a known name emplace changes nothing and
    // yields the id given before.
    constexpr tDbId kFirstNamed = 1000;
    *db = store_.names.emplace(name, kFirstNamed + store_.names.size()).first->second;
    return OpenDb(*db, flags);
  }

  tERROR FindObject(tDbId db, tValue, const void* key, std::uint32_t key_length, bool create,
                    tValue, tObjectId* object) override {
    if (!store_.databases.contains(db)) return eNotInitialized;
    auto& objects = store_.databases[db].objects;
    const std::string name = Copy(key, key_length);
    if (!objects.contains(name)) {
      if (!create) return kNoSuchObject;
      // The id is the index of the element appended next, in a list that all databases share.
      // Nothing is removed from it, so ids stay valid.
      objects[name] = store_.objects.size();
      store_.objects.emplace_back();
    }
    *object = objects[name];
    return errOK;
  }

  tERROR GetObjectData(tObjectId object, void* buffer, std::uint32_t size, std::uint32_t* length,
                       tDataKind kind) override {
    // Must come before the reference below is taken: a hook that adds objects could move the
    // list's elements.
    if (store_.before_read) store_.before_read();
    const auto& data = store_.objects.at(object);
    if (!data.contains(kind)) return kNoSuchObject;
    const tERROR error = CopyOut(data.at(kind), buffer, size, length);
    // CopyOut accepts a null buffer, but here asking for the length of 5 stored bytes with size 0
    // answers errBUFFER_TOO_SMALL, with the length set.
    return size < *length ? errBUFFER_TOO_SMALL : error;
  }

  tERROR SetObjectData(tObjectId object, const void* data, std::uint32_t length,
                       tDataKind kind) override {
    store_.objects.at(object)[kind] = Copy(data, length);
    return errOK;
  }

  tERROR GetObjectCount(tDbId db, std::uint32_t* count, tValue, tValue) override {
    if (!store_.databases.contains(db)) return eNotInitialized;
    *count = static_cast<std::uint32_t>(store_.databases[db].objects.size());
    return errOK;
  }

  tERROR SetLimit(tDbId db, tLimitKind kind, std::uint64_t value) override {
    if (!store_.databases.contains(db)) return eNotInitialized;
    // The limit is recorded but not enforced.
    store_.databases[db].limits[kind] = value;
    return errOK;
  }

  tERROR Operation0(tDbId, tValue, tValue, tValue) override { return eNotImplemented; }
  tERROR Operation1(tDbId, tValue, tValue, tValue, tValue, tValue, tValue, tValue) override {
    return eNotImplemented;
  }
  tERROR Operation2(tValue, tValue, tValue, tValue) override { return eNotImplemented; }
  tERROR Operation4(tValue, tValue, tValue, tValue, tValue, tValue, tValue) override {
    return eNotImplemented;
  }
  tERROR Operation7(tValue, tValue, tValue, tValue) override { return eNotImplemented; }
  tERROR Operation8() override { return eNotImplemented; }
  tERROR Operation12() override { return eNotImplemented; }
  tERROR Operation13() override { return eNotImplemented; }

 private:
  static constexpr auto kNoSuchObject = static_cast<tERROR>(0x8000D002);

  ReportStore& store_;
};

}  // namespace

void AddReportPlugin(FakeRoot& root, ReportStore& store) {
  root.AddPlugin(IID_REPORT, PID_REPORT, [&store] { return std::make_unique<FakeReport>(store); });
}

}  // namespace oxu::varnel
