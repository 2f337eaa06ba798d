/*
 * Runs the drive information service as a whole on a fake machine, with a real thread pool but a
 * timer, device events and statistics host controlled by the test. The fixture registers these in
 * the service locator, and Start creates the service from them, so a test has to change the
 * locator before that. Requests go from the service to the fake transport and come back through
 * callbacks or task handles. Changes to the machine take effect when the test reports a device
 * change and lets the timer's task run.
 */
#include <future>

#include <gmock/gmock.h>
#include <oxu/services/persistent_storage.h>

#include "drive_pages.h"
#include "fake_machine.h"
#include "support/pool_fixture.h"
#include "support/sqlite/shell.h"
#include "system_services/drives/service/drive_information_service.h"
#include "system_services/drives/system/system_drive_information.h"

namespace oxu::drives {
namespace {

// Keeps a copy of what a callback was given. The record is read even when the result is a failure,
// so the service has to pass one then too.
template <class Record>
struct Outcome : Implements<IDriveCallback<Record>> {
  result_t OnResult(result_t told, const Record* filled) override {
    record = *filled;
    result = told;
    // Comes after both fields are set, so a thread that is woken here can read them.
    if (then) then();
    return sOk;
  }

  // Empty as long as the callback hasn't been called, which tells a dropped request from one that
  // finished with a failure.
  std::optional<result_t> result;
  Record record;
  std::function<void()> then;
};

// The host's device change events, and a timer for which the test says when the time has come.
struct Devices : Implements<IDeviceChangeEventsSubscription, ITimer> {
  void Change() {
    EXPECT_EQ(sink->OnDeviceChange(), sOk);
    // The task is taken out before it runs, so that it may arm the timer again without tripping
    // the check in Set.
    std::exchange(armed, nullptr)->Run(nullptr);
  }

  result_t Subscribe(IDeviceChangeEventsSink* given) override {
    // A refused subscription keeps no sink, so the fixture's final check holds for it too.
    if (Succeeded(subscribing)) sink = ObjectPtr(given);
    return subscribing;
  }
  result_t Unsubscribe(IDeviceChangeEventsSink*) override { return sink = nullptr, sOk; }
  result_t Set(IRunnable* task, duration_t delay) override {
    EXPECT_EQ(delay, 3000u);
    EXPECT_FALSE(armed);  // or it would come later
    return armed = ObjectPtr(task), sOk;
  }
  // Forgets the task. Nothing has to be waited for, since tasks run inside Change or by the test's
  // own hand.
  result_t CancelAndWait(IRunnable*) override { return armed = nullptr, sOk; }
  result_t SetRepeating(IRunnable*, duration_t, duration_t) override { return eNotImplemented; }
  result_t SetPeriodic(IRunnable*, duration_t) override { return eNotImplemented; }
  result_t Cancel(IRunnable*) override { return eNotImplemented; }

  result_t subscribing = sOk;
  ObjectPtr<IDeviceChangeEventsSink> sink;
  ObjectPtr<IRunnable> armed;
};

struct ConnectSink : Implements<IDriveConnectEventsSink> {
  result_t OnDriveConnected(const string_t* drive) override { return Note("+" + *drive); }
  result_t OnDriveDisconnected(const string_t* drive) override { return Note("-" + *drive); }
  result_t Note(const string_t& event) {
    events += event;
    vector_t<string_t> all;
    // Calls back into the service from another thread and waits for it. If the service held its
    // lock while telling its sinks, this would hang.
    return std::async(std::launch::async, [&] { return service->GetAllDrives(&all); }).get();
  }
  // A plain pointer: the service refers to its sinks, and a counted reference back would keep both
  // alive.
  IDriveInformation* service = nullptr;
  string_t events;
};

// All that the statistics need of a host.
struct HostStatistics : Implements<ISerializableDataStorageFactory, ISerializableDataStorage,
                                   IStatisticsSendChecker, IStatisticsSender> {
  result_t CreateSerializableDataStorage(IStorage*, ISerializableDataStorage** out) override {
    // The caller receives a reference of its own, so the object plays several roles without being
    // destroyed when one of them is released.
    return AddRef(), *out = this, sOk;
  }
  result_t Load(const wstring_t&, anyptr_t* value) override { return *value = criteria, sOk; }
  result_t Save(const wstring_t&, const AnyRecordPointer& value) override {
    return criteria = value.get<DriveStatisticSendingCriteria>(), sOk;
  }
  result_t NeedToSend(range_t<const char16_t*> name, IStatisticsSender** out) override {
    EXPECT_EQ(std::u16string(name.begin(), name.end()), u"0x06f02d69");
    // On sFalse the output stays as it was, and no sender may be used.
    if (wanted == sOk) AddRef(), *out = this;
    return wanted;
  }
  result_t Send(const anyptr_view_t* record) override {
    return sent.push_back(record->get<DriveData>()), sOk;
  }
  result_t Remove(const wstring_t&) override { return eNotImplemented; }
  result_t Contains(const wstring_t&) override { return eNotImplemented; }
  result_t CreateEnumerator(ISerializableDataEnumerator**) override { return eNotImplemented; }
  result_t Clear() override { return eNotImplemented; }
  result_t Reserved() override { return eNotImplemented; }

  result_t wanted = sOk;
  DriveStatisticSendingCriteria criteria;
  std::vector<DriveData> sent;
};

// Is only ever passed on.
struct OpaqueStorage : Implements<IObject> {
  result_t QueryInterface(iid_t, void** out) override { return AddRef(), *out = this, sOk; }
};

class DriveService : public ThreadPoolTest {
 protected:
  DriveService() {
    auto& locator = *services_.locator;
    // The same Devices object is both the timer and the source of events, so a test drives the two
    // together.
    locator.Set<IThreadPoolFactory>(manager_);
    locator.Set<ITimer>(devices_);
    locator.Set<IDeviceChangeEventsSubscription>(devices_);
    locator.Set<ISystemDriveInformation>(
        MakeObject<SystemDriveInformation>(&locator, machine_.inventory(), transport_));
    services_.environment->Set(u"BaseFolder", folder_.path().u16string());
  }
  ~DriveService() override {
    // The order matters. Teardown has to be finished before the sink is checked, which by then
    // must be unsubscribed. The last two services are taken out of the locator because one was
    // built on this fixture's transport and the locator itself.
    service_.reset();
    WaitForTeardowns();
    EXPECT_FALSE(devices_->sink);
    services_.locator->Set(ISystemDriveInformation::Id, 0, nullptr);
    services_.locator->Set(IThreadPoolFactory::Id, 0, nullptr);
  }

  result_t Start() {
    return Object<DriveInformationService>::CreateInstance(services_.locator.get(), service_);
  }
  // Without this the service runs with no statistics at all. Tests call it before the service or
  // reporter is created.
  void OfferStatistics() {
    services_.locator->Set(IPersistentStorage::Id, 0, MakeObject<OpaqueStorage>());
    services_.locator->Set<ISerializableDataStorageFactory>(statistics_);
    services_.locator->Set<IStatisticsSendChecker>(statistics_);
  }
  void AddSataDisk(const std::string& name, int minor, const std::string& serial) {
    machine_.AddSata(name, minor);
    const SmartPages pages = AtaSmart({{5, 10}, {9, 1200}, {194, 35}});
    // These are SCSI blocks that wrap ATA commands: identify, then SMART data (d0) and thresholds
    // (d1). With 10 reallocated sectors the health comes out as 90. Called again for the same
    // name, this replaces the serial number.
    transport_.Answer("/dev/" + name, "85080e000000", AtaIdentify("Disk", serial));
    transport_.Answer("/dev/" + name,
                      "85080e00d00001000000"
                      "4f00c200b000",
                      pages.attributes);
    transport_.Answer("/dev/" + name,
                      "85080e00d10001000100"
                      "4f00c200b000",
                      pages.thresholds);
  }

  std::vector<std::string> AllDrives() {
    vector_t<string_t> descriptors;
    EXPECT_EQ(service_->GetAllDrives(&descriptors), sOk);
    std::vector<std::string> texts;
    for (const string_t& descriptor : descriptors) texts.push_back(descriptor.c_str());
    return texts;
  }
  // Or the failure.
  std::int64_t HealthOf(const std::string& descriptor) {
    const auto outcome = MakeObject<Outcome<SmartInformation>>();
    ObjectPtr<ITaskHandle> handle;
    const result_t queued =
        service_->GetSmartInformationAsync(string_t(descriptor), outcome.get(), handle.Ref());
    // A request that can't be queued gets no callback, so waiting for one would be wrong.
    if (Failed(queued)) return queued;
    handle->Wait();
    // Throws if the task ended without calling back.
    if (Failed(outcome->result.value())) return *outcome->result;
    return *outcome->record.health;
  }

  TemporaryFolder folder_;
  FakeMachine machine_;
  FakeTransport& transport_ = machine_.transport;
  const ObjectPtr<Devices> devices_ = MakeObject<Devices>();
  const ObjectPtr<HostStatistics> statistics_ = MakeObject<HostStatistics>();
  // Declared last, so that it would be released before the fakes it uses.
  ObjectPtr<DriveInformationService> service_;
};

TEST_F(DriveService, IdentifiesAndJudgesDrivesOfEveryKind) {
  // The drives that answer with this page offer no thresholds, and are judged without them: 20 bad
  // sectors leave 80.
  const DrivePage attributes = AtaSmart({{5, 20}}).attributes;
  AddSataDisk("sda", 0, "S001");
  machine_.AddUsb("sdb", 16);
  transport_.Answer("/dev/sdb",
                    "df1000020000010000"
                    "00b0ec",
                    AtaIdentify("Second Port", "S002"));
  transport_.Answer("/dev/sdb",
                    "df10000200d001004f"
                    "c2b0b0",
                    attributes);
  machine_.AddUsb("sdc", 32);
  transport_.Answer("/dev/sdc", "e606", NvmeController("Boxed", "S003"));
  transport_.Answer("/dev/sdc", "e602", NvmeLog(7, 300));
  machine_.AddSata("sdd", 48, "Blank");
  // Answers the identify command, but with an empty model. The drive then goes by its SCSI name
  // and has no health.
  transport_.Answer("/dev/sdd", "85", AtaIdentify("", "S004"));
  machine_.AddScsi("sde", 64, "pci0/sata/ata3", "Other", "Native");
  transport_.Answer("/dev/sde", "ata2 ec", AtaIdentify("Native", "S005"));
  transport_.Answer("/dev/sde", "ata2 b0d0", attributes);
  // With neither a model nor an answer, this disk is missing from the list below.
  machine_.AddSata("sdf", 80, "");
  machine_.AddVirtio("vda", 0);
  machine_.AddNvme("nvme0n1", 0);
  transport_.Answer("/dev/nvme0n1", "nvme0 06", NvmeController("Fast", "S006"));
  transport_.Answer("/dev/nvme0n1", "nvme0 02", NvmeLog(1, 300));
  ASSERT_EQ(Start(), sOk);
  // A descriptor is unknown until the drives have been listed once.
  EXPECT_EQ(HealthOf("DiskS001"), eNotFound);

  std::vector<std::tuple<std::string, std::uint32_t, std::uint32_t, std::int64_t>> told;
  for (const std::string& descriptor : AllDrives()) {
    DriveInformation drive;
    EXPECT_EQ(service_->GetDriveInformation(string_t(descriptor), &drive), sOk);
    // 2000 sectors of 512 bytes.
    EXPECT_EQ(drive.size, 1'024'000u);
    told.emplace_back(descriptor, drive.driveInterface, drive.driveType, HealthOf(descriptor));
  }
  EXPECT_EQ(told,
            (decltype(told){{"DiskS001", 4, 1, 90},
                            {"Second PortS002", 5, 1, 80},
                            {"BoxedS003", 5, 2, 93},
                            {"SCSI\\Disk_Blank\\SNsdd&0", 1, 0, eNotSupported},
                            {"NativeS005", 2, 1, 80},
                            {"VIRTIO\\VirtualDisk_VirtIO_Disk\\virtio0&0", 1, 0, eNotSupported},
                            {"FastS006", 6, 2, 99}}));
  // Descriptors are compared with their case.
  EXPECT_EQ(HealthOf("disks001"), eNotFound);
}

TEST_F(DriveService, TellsAUserThatHeMayNotAskForTheHealth) {
  AddSataDisk("sda", 0, "S001");
  machine_.AddUsb("sdb", 16);
  machine_.AddScsi("sde", 64, "pci0/sata/ata3", "Other", "Native");
  machine_.AddNvme("nvme0n1", 0);
  // Opening fails for the four drives, yet they are listed, by what the system tells of them. The
  // refusal shows when their health is asked for.
  transport_.open_error = platform::kAccessDenied;
  ASSERT_EQ(Start(), sOk);
  const std::vector<std::string> descriptors = AllDrives();
  EXPECT_EQ(descriptors.size(), 4u);
  for (const std::string& descriptor : descriptors) EXPECT_EQ(HealthOf(descriptor), eAccessDenied);
}

TEST_F(DriveService, GoesByItsDatabase) {
  // The version is 2 * 2^32 + 5. The UsbDevice row names the stick's bridge, and attribute 202
  // becomes type 20, which the formula weighs with 0.01.
  Sql(folder_.path() / "drives.db", kDriveDatabaseSchema + std::string(R"(
      INSERT INTO Version VALUES(8589934597, '');
      INSERT INTO UsbDevice VALUES(1921, 21863, '', 40);
      INSERT INTO Device VALUES('Disk', '.*', '', 1, 1);
      INSERT INTO AttributeDescriptor VALUES(1, 202, 20, 0);
      INSERT INTO HealthFormula VALUES(1, 20, 0.01, 0);)"));
  machine_.AddUsb("sdb", 16);
  transport_.Answer("/dev/sdb", "242400be010000", AtaIdentify("Disk", "S001"));
  transport_.Answer("/dev/sdb", "242400be0100d0", AtaSmart({{202, 0, 42}, {5, 9}}).attributes);
  OfferStatistics();
  ASSERT_EQ(Start(), sOk);
  AllDrives();
  // The controller type from the database is used directly: one request identifies the drive, with
  // no other kinds of command tried first.
  EXPECT_EQ(transport_.TakeRequests().size(), 1u);
  // The current value 42 times 0.01 is 0.42. The 9 bad sectors don't count, as the formula doesn't
  // name them.
  EXPECT_EQ(HealthOf("DiskS001"), 42);

  const DriveData& sent = statistics_->sent.at(0);
  // The end of the serial number is masked before it is sent.
  EXPECT_EQ(sent.serial, "S0**");
  EXPECT_EQ(sent.flags, 0x1803u);
  EXPECT_EQ(sent.minorVersionDb, 5u);
  EXPECT_EQ(sent.usbControllerType, 40u);
  EXPECT_EQ(sent.attributes.front().calculatedValue, 42u);
  // The two backslashes are one, escaped for JSON.
  EXPECT_TRUE(sent.interfaceChain.starts_with(R"({"id":"USBSTOR\\#)"));
}

TEST_F(DriveService, SendsStatisticsOnlyOfFixedAndRealDrives) {
  // Two of the four are virtual and one is removable. "Mute" answers no command but is still
  // reported, with 255 standing for a health that isn't known.
  machine_.AddSata("sda", 0, "VBOX HARDDISK");
  machine_.AddUsb("sdb", 16, true);
  machine_.AddSata("sdc", 32, "Mute");
  machine_.AddScsi("sdd", 48, "pci0/raid", "VMware  ", "Virtual disk    ");
  OfferStatistics();
  ASSERT_EQ(Start(), sOk);
  for (const std::string& descriptor : AllDrives()) HealthOf(descriptor);
  ASSERT_EQ(statistics_->sent.size(), 1u);
  EXPECT_EQ(statistics_->sent[0].health, 255);
  EXPECT_TRUE(statistics_->sent[0].interfaceChain.starts_with(R"({"id":"SCSI\\Disk_Mute)"));
}

TEST_F(DriveService, SendsStatisticsSparingly) {
  OfferStatistics();
  const StatisticsReporter reporter(services_.locator.get(), nullptr);
  const auto sends = [&](int drive, int hours) {
    constexpr std::uint64_t kFirstOfJanuary = 0;
    DriveData data;
    data.serial = std::to_string(drive);
    statistics_->sent.clear();
    // Adding the drive's number gives drives of the same hour distinct, rising times.
    reporter.SendDriveStatistics(data, {kFirstOfJanuary + hours * datetime::kHour + drive});
    return !statistics_->sent.empty();
  };
  // The host's refusal comes first, and must not count as sent: drive 0 is accepted right
  // afterwards.
  statistics_->wanted = sFalse;
  EXPECT_FALSE(sends(0, 0));
  statistics_->wanted = sOk;
  // A hundred reports fit into one month, and the next is refused although its drive is new.
  for (int drive = 0; drive < 100; ++drive) EXPECT_TRUE(sends(drive, 0));
  EXPECT_FALSE(sends(100, 1));
  const auto& remembered = statistics_->criteria.sendingCriteria;
  // Just the last 30 drives are remembered, the newest at the end.
  ASSERT_EQ(remembered.size(), 30u);
  EXPECT_EQ(remembered.back().serial, "99");

  // 31 days on it is February, so the monthly count starts again at 1.
  EXPECT_TRUE(sends(0, 31 * 24));
  EXPECT_EQ(statistics_->sent.at(0).serial, "0");
  EXPECT_EQ(statistics_->criteria.sentInMonth, 1u);
  // The same drive has to wait 31 full days after day 31. One hour less is too early, and so is a
  // time before the last report, as after a clock was set back.
  EXPECT_FALSE(sends(0, 62 * 24 - 1));
  EXPECT_FALSE(sends(0, 24));
  EXPECT_TRUE(sends(0, 62 * 24));
}

TEST_F(DriveService, AnswersAsynchronously) {
  AddSataDisk("sda", 0, "S001");
  machine_.Write("proc/self/mountinfo", "1 0 8:0 / / rw - ext4 /dev/sda rw\n");
  ASSERT_EQ(Start(), sOk);
  // A callback is required, while the handle may be null, as the request below shows.
  EXPECT_EQ(service_->GetAllDrivesAsync(nullptr, nullptr), eInvalidArgument);
  EXPECT_EQ(service_->GetSmartInformationAsync("unknown", nullptr, nullptr), eInvalidArgument);

  const auto all = MakeObject<Outcome<vector_t<string_t>>>();
  std::promise<void> called;
  all->then = [&] { called.set_value(); };
  ASSERT_EQ(service_->GetAllDrivesAsync(all.get(), nullptr), sOk);
  // With no handle, the callback itself has to signal that it is done.
  called.get_future().wait();

  const auto drive = MakeObject<Outcome<DriveInformation>>();
  const auto volumes = MakeObject<Outcome<vector_t<SystemVolumeRecord>>>();
  ObjectPtr<ITaskHandle> first, second;
  ASSERT_EQ(service_->GetDriveInformationAsync(all->record.front(), drive.get(), first.Ref()), sOk);
  ASSERT_EQ(service_->GetAllVolumesAsync(volumes.get(), second.Ref()), sOk);
  EXPECT_EQ(first->Wait(), sOk);
  EXPECT_EQ(second->WaitFor(60'000), sOk);
  // The root file system of 8:0 is on this disk, so the drive and the list of volumes must name
  // the same volumes.
  EXPECT_EQ(drive->record.partitions, volumes->record.front().volumeNames);
  service_.reset();
}

TEST_F(DriveService, CancelsQueuedAndRunningRequests) {
  AddSataDisk("sda", 0, "S001");
  ASSERT_EQ(Start(), sOk);
  // Identifies the drive before the gate is in place, so that the requests held up below are those
  // for the health.
  AllDrives();
  Gate gate;
  transport_.before_reply = [wait = gate.MakeTask()] { wait->Run(nullptr); };
  ObjectPtr<Outcome<SmartInformation>> outcomes[4];
  ObjectPtr<ITaskHandle> handles[4];
  for (int i = 0; i < 4; ++i) {
    outcomes[i] = MakeObject<Outcome<SmartInformation>>();
    service_->GetSmartInformationAsync("DiskS001", outcomes[i].get(), handles[i].Ref());
  }
  // Three requests stand at the gate and the fourth is still queued. Both cancellations have to
  // happen before it opens, or the requests could finish first.
  gate.AwaitRunning(3);
  EXPECT_EQ(handles[0]->Cancel(), sOk);
  EXPECT_EQ(handles[3]->Cancel(), sOk);
  gate.Open();
  for (const auto& handle : handles) handle->Wait();
  // A running request reports its cancellation to the callback. One that was still queued is
  // dropped without a call.
  EXPECT_EQ(outcomes[0]->result, eCancelled);
  EXPECT_EQ(outcomes[1]->result, sOk);
  EXPECT_EQ(outcomes[3]->result, std::nullopt);
}

TEST_F(DriveService, MayBeReleasedInItsCallback) {
  ASSERT_EQ(Start(), sOk);
  const auto outcome = MakeObject<Outcome<vector_t<string_t>>>();
  std::promise<void> queued;
  outcome->then = [&] {
    // Waits until GetAllDrivesAsync has returned, since otherwise the service could be released in
    // the middle of that call.
    queued.get_future().wait();
    service_.reset();
  };
  ObjectPtr<ITaskHandle> handle;
  EXPECT_EQ(service_->GetAllDrivesAsync(outcome.get(), handle.Ref()), sOk);
  queued.set_value();
  // The handle outlives the service and can still be waited for.
  EXPECT_EQ(handle->Wait(), sOk);
}

TEST_F(DriveService, TellsOfDrivesThatComeAndGo) {
  AddSataDisk("sda", 0, "S001");
  ASSERT_EQ(Start(), sOk);
  const auto sink = MakeObject<ConnectSink>();
  sink->service = service_.get();
  // Not subscribed yet. The same sink is then subscribed twice, so it is told twice of each event
  // below.
  EXPECT_EQ(service_->Unsubscribe(sink.get()), eNotFound);
  EXPECT_EQ(service_->Subscribe(sink.get()), sOk);
  EXPECT_EQ(service_->Subscribe(sink.get()), sOk);
  // A change that leaves the drives as they were causes no events.
  devices_->Change();
  EXPECT_EQ(sink->events, "");

  AddSataDisk("sda", 0, "S002");
  devices_->Change();
  // For each subscription the old drive goes before the new one comes, though the name sda stayed
  // the same.
  EXPECT_EQ(std::exchange(sink->events, ""), "-DiskS001+DiskS002-DiskS001+DiskS002");

  AddSataDisk("sdb", 16, "S003");
  // Listing the drives while the timer is armed finds the new one already, but its event must
  // still come with the timer. The second change must not set the timer again.
  EXPECT_EQ(devices_->sink->OnDeviceChange(), sOk);
  EXPECT_EQ(AllDrives().size(), 2u);
  EXPECT_EQ(devices_->sink->OnDeviceChange(), sOk);
  std::exchange(devices_->armed, nullptr)->Run(nullptr);
  EXPECT_EQ(std::exchange(sink->events, ""), "+DiskS003+DiskS003");

  machine_.RemoveDisk("sda");
  machine_.RemoveDisk("sdb");
  // The list of partitions now leads nowhere. A list that can't be read isn't taken to mean that
  // the drives are gone: there are no events, and the known drive still answers.
  machine_.Link("proc/partitions", "nothing");
  devices_->Change();
  EXPECT_EQ(sink->events, "");
  EXPECT_EQ(HealthOf("DiskS002"), 90);

  // Keeps the sink beyond the service. Releasing the service has to cancel the armed timer, and a
  // change that comes later must not arm it again.
  const auto late = devices_->sink;
  late->OnDeviceChange();
  service_.reset();
  late->OnDeviceChange();
  EXPECT_FALSE(devices_->armed);
}

TEST_F(DriveService, TellsDrivesWithOneSerialNumberApart) {
  AddSataDisk("sdb", 16, "S001");
  ASSERT_EQ(Start(), sOk);
  const auto sink = MakeObject<ConnectSink>();
  sink->service = service_.get();
  ASSERT_EQ(service_->Subscribe(sink.get()), sOk);

  const std::string later = "SCSI\\Disk_Truncated_Model\\SNsda&0";
  AddSataDisk("sda", 0, "S001");
  // The known drive keeps its descriptor, and the newcomer with the same model and serial number
  // gets its SCSI name.
  devices_->Change();
  EXPECT_EQ(std::exchange(sink->events, ""), ("+" + later).c_str());
  EXPECT_EQ(HealthOf(later), 90);
  machine_.RemoveDisk("sdb");
  devices_->Change();
  EXPECT_EQ(sink->events, "-DiskS001");
  // The newcomer keeps that name even after the other drive is gone, so a caller's descriptor
  // stays valid.
  EXPECT_EQ(AllDrives(), std::vector{later});
}

TEST_F(DriveService, NeedsSomeServicesAndDoesWithoutOthers) {
  // A subscription that fails stops the start, and its code is passed on. If the service for it is
  // missing altogether, the start succeeds and Subscribe fails instead.
  devices_->subscribing = eLocked;
  EXPECT_EQ(Start(), eLocked);
  services_.locator->Set(IDeviceChangeEventsSubscription::Id, 0, nullptr);
  ASSERT_EQ(Start(), sOk);
  EXPECT_EQ(service_->Subscribe(nullptr), eUnspecified);
  ObjectPtr<IDeviceChangeEventsSink> hidden;
  // The sink for device changes is an inner matter and can't be reached from the service.
  EXPECT_EQ(QueryInterface(service_.get(), hidden), eNoInterface);

  // Services that were removed stay removed. The last round expects the environment's own code
  // although the timer and the pool are missing as well, so the environment has to be asked for
  // before them.
  for (const auto& [id, failure] : {std::pair(ITimer::Id, eNotSupported),
                                    {IThreadPoolFactory::Id, eNotSupported},
                                    {IEnvironment::Id, eNoInterface}}) {
    services_.locator->Set(id, 0, nullptr);
    EXPECT_EQ(Start(), failure);
  }
}

}  // namespace
}  // namespace oxu::drives
