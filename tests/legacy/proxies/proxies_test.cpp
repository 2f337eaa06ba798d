/*
 * Drives the proxies from one side through their interfaces and checks the other side on a FakeIo,
 * whose data and properties are plain members. The fixture joins a fake root, a class registry and
 * a service locator. Proxy attaches a new FakeIo to a new proxy, and io_ follows the latest
 * FakeIo, also when a plugin makes it during a call. After the body of a test, the fixture's
 * destructor demands that the root has no children and that the object counter is back at its
 * first value, so a test has to close what it leaves without an owner.
 */
#include <future>
#include <thread>

#include <gtest/gtest.h>

#include <oxu/filesystem_services/temporary_io.h>
#include <oxu/host/varnel_proxy_service.h>
#include <oxu/runtime/get_interface.h>
#include <oxu/services/registries.h>

#include "legacy/proxies/core/modes.h"
#include "legacy/proxies/dispatcher.h"
#include "oxu/runtime/io/file_io.h"
#include "oxu/runtime/process/live_objects.h"
#include "platform/process/identity.h"
#include "support/temporary_folder.h"
#include "support/test_services.h"
#include "support/varnel/fake_io.h"

namespace oxu {
namespace {

using namespace std::string_literals;
using varnel::FakeIo;
using varnel::PID_FAKE_ARCHIVE;

// Passes each lookup to the dispatcher with the stored locator, so the tests need no host. Init
// has to come before the first GetFactory, as the locator is null until then.
class LegacyClasses : public Implements<IFactoryRegistry> {
 public:
  result_t Register(clsid_t, IObjectFactory*) override { return eNotSupported; }
  result_t Unregister(clsid_t) override { return eNotSupported; }
  result_t GetFactory(clsid_t id, IObjectFactory** out) override {
    return vl_oxu::LegacyProxiesDispatcher(locator_, id, out);
  }
  result_t Init(IServiceLocator* locator) override {
    locator_ = locator;
    return sOk;
  }

 private:
  IServiceLocator* locator_ = nullptr;
};

// A source as a peer's looks: it names an address of its choice.
class ForeignSource : public Implements<IRandomAccessIO, IVarnelObjectAccess> {
 public:
  ForeignSource(std::string data, const void* address)
      : data_(std::move(data)), address_(address) {}

  // Copies what fits and moves the end of the range to tell how much that was. With the nine bytes
  // of "a=foreign", position 7 and room for 64, two bytes are copied and the end becomes begin +
  // 2. A position equal to the size gives an empty range.
  result_t ReadAt(std::uint64_t position, ByteRange* range) override {
    range->end = range->begin + data_.copy(reinterpret_cast<char*>(range->begin),
                                           range->end - range->begin, position);
    return sOk;
  }
  result_t WriteAt(std::uint64_t, ByteRange*) override { return eAccessDenied; }
  result_t Flush() override { return sOk; }
  result_t GetSize(std::uint64_t*) override { return eNotSupported; }
  result_t SetSize(std::uint64_t) override { return eAccessDenied; }
  // Gives the same address whatever process is asked about, so a test can offer a wild pointer, an
  // object of another kind or a held io.
  result_t GetObjectForProcess(std::uint32_t, std::uint64_t* address) override {
    *address = reinterpret_cast<std::uintptr_t>(address_);
    return sOk;
  }

 private:
  const std::string data_;
  const void* const address_;
};

class LegacyProxies : public testing::Test {
 protected:
  // The callback runs for an io that a plugin makes, so io_ also moves on when the code under test
  // opens an archive, a file or a disk. It sets io_ first and then lets prepare_ change the new
  // object before its maker goes on with it.
  LegacyProxies() {
    varnel::AddIoPlugins(*root_, [this](FakeIo& io) {
      io_ = &io;
      if (prepare_) prepare_(io);
    });
    root_->propSetPtr(varnel::pgSERVICE_LOCATOR, locator());
    classes_->Init(locator());
    services_.locator->Set(ObjectPtr<IGRootProvider>(root_));
    services_.locator->Set(classes_);
    // Proxies that are asked for through this service come from the same registry as those a test
    // makes itself, because the callback ends in Create.
    services_.locator->Set<IVarnelProxyService>(MakeObject<host::VarnelProxyService>(
        [this](FactoryClass id, ObjectPtr<IVarnelObjectHolder>& out) { return Create(id, out); }));
  }
  // Runs when the locals of the test body are gone, so an object that is still there was left open
  // or is kept by a forgotten reference.
  ~LegacyProxies() override {
    EXPECT_EQ(root_->children.size(), 0u);
    EXPECT_EQ(ModuleObjectCounter, live_);
  }

  IServiceLocator* locator() { return services_.locator.get(); }

  // Asks the factory for the interface of T at once, so a class that lacks it fails here with
  // eNoInterface. An unknown class fails earlier, and the code of GetFactory is returned without a
  // call to any factory.
  template <class T>
  result_t Create(clsid_t id, ObjectPtr<T>& out) {
    ObjectPtr<IObjectFactory> factory;
    const result_t result = classes_->GetFactory(id, factory.Ref());
    return Failed(result) ? result : factory->CreateInstance(locator(), T::Id, out.RefVoid());
  }
  template <class T>
  ObjectPtr<T> Make(clsid_t id) {
    ObjectPtr<T> object;
    ThrowIfFailed(Create(id, object));
    return object;
  }
  template <class T, class From>
  static ObjectPtr<T> As(const ObjectPtr<From>& object) {
    return QueryInterfaceOrThrow<T>(object.get());
  }

  // The root owns the new io, and the pointer returned is only good until the io is closed. Unless
  // the io is attached to an owner, the test has to close it.
  FakeIo* NewIo(std::string data = "") {
    io_ = root_->AddChild(std::make_unique<FakeIo>());
    io_->data = std::move(data);
    return io_;
  }
  // A proxy that owns a new io_.
  template <class T>
  ObjectPtr<T> Proxy(clsid_t id, std::string data = "") {
    // The holder goes when this function returns. The proxy lives on through the interface that is
    // queried from it, and closes the io when the last such reference is released.
    const auto holder = Make<IVarnelObjectHolder>(id);
    ThrowIfFailed(holder->Attach(NewIo(std::move(data))));
    return As<T>(holder);
  }

  ObjectPtr<IDataSourceContent> OpenArchive(const ObjectPtr<IRandomAccessIO>& source,
                                            const vector_t<PropertyEntry>& properties = {}) {
    ObjectPtr<IDataSourceContent> content;
    ThrowIfFailed(Make<IDataSourceContentFactory>(CLSID_DataSourceContentFactory)
                      ->CreateForObject(source.get(), PID_FAKE_ARCHIVE, properties, content.Ref()));
    return content;
  }

  // Reads 64 bytes at most, which is enough for the short texts used here. The result is cut at
  // the end that ReadAt sets, so a read at the end of the data gives an empty string.
  static std::string Content(const ObjectPtr<IRandomAccessIO>& io, std::uint64_t position = 0) {
    std::uint8_t bytes[64];
    ByteRange range{bytes, std::end(bytes)};
    EXPECT_EQ(io->ReadAt(position, &range), sOk);
    return {range.begin, range.end};
  }
  // Failure to open gives the word "none", which keeps a file that is absent apart from one that
  // is empty.
  static std::string FileIn(const ObjectPtr<IDataSourceContent>& content, const char16_t* name) {
    ObjectPtr<IRandomAccessIO> file;
    if (Failed(content->OpenIO(name, kFileRead, 0, kFileOpenExisting, file.Ref()))) return "none";
    return Content(file);
  }
  // Insists on the exact type in the variant and throws bad_cast for another one, so each use
  // checks the type of a property as well as its value.
  template <class T>
  static T Property(const ObjectPtr<IIOProperties>& properties, std::uint32_t id) {
    variant_t value;
    ThrowIfFailed(properties->GetProperty(id, &value));
    if (!value.get_if<T>()) throw std::bad_cast();
    return *value.get_if<T>();
  }
  static result_t Set(const ObjectPtr<IIOProperties>& properties, std::uint32_t id,
                      const variant_t& value) {
    return properties->SetProperty(id, &value);
  }
  // Gives the number in the byte order of the machine, which is the form in which FakeIo keeps its
  // properties.
  template <class Number>
  static std::string BytesOf(Number number) {
    return {reinterpret_cast<const char*>(&number), sizeof number};
  }
  // Adds no terminator. Where the stored text needs one, the caller puts it into the view, as in
  // u"hi\0"s, which gives six bytes.
  static std::string UnitsOf(std::u16string_view text) {
    return {reinterpret_cast<const char*>(text.data()), text.size() * 2};
  }

  // Has to stay the first member: members are initialised in the order of their declaration, and
  // the count must be taken before the others make any objects.
  const std::int32_t live_ = ModuleObjectCounter;
  const ObjectPtr<varnel::FakeRoot> root_ = MakeObject<varnel::FakeRoot>();
  const ObjectPtr<IFactoryRegistry> classes_ = MakeObject<LegacyClasses>();
  TestServices services_;
  FakeIo* io_ = nullptr;  // the latest
  std::function<void(FakeIo&)> prepare_;
};

TEST(LegacyModes, AreThoseOfTheOlderFramework) {
  // The two sets of access bits do not match one to one. All eight bits set give a value with just
  // five, and in the other direction 0x1, 0x100 and 0x10000 together become 1, 4 and 8.
  EXPECT_EQ(vl_oxu::ToVarnelAccess(0xFF), 0x04010103u);
  EXPECT_EQ(vl_oxu::FromVarnelAccess(0x00010101), 0xDu);
  // Each row is share, disposition and expected mode. With share 7 only the disposition shows, so
  // 1 gives 7, 4 gives 1, 5 gives 4 and 6 gives 0. Share 3 with disposition 2 gives 0x42, where
  // 0x40 comes from the share and 2 from the disposition.
  for (const auto [share, disposition, mode] : {std::array{0u, 0u, 0x70u},
                                                {7, 1, 7},
                                                {3, 2, 0x42},
                                                {0x1E, 3, 0x93},
                                                {7, 4, 1},
                                                {7, 5, 4},
                                                {7, 6, 0}}) {
    EXPECT_EQ(vl_oxu::ToVarnelOpenMode(share, disposition), mode);
  }
}

TEST_F(LegacyProxies, NeedARootAndAnswerOnlyTheirInterfaces) {
  ObjectPtr<IParentHolder> parent;
  EXPECT_EQ(Create(CLSID_DataSourceProxy, parent), eNoInterface);
  EXPECT_EQ(Create(CLSID_VarnelObjectProxy, parent), sOk);
  EXPECT_EQ(Create(0x12345678, parent), eNotImplemented);
  // An empty pointer takes the root provider out of the locator again, and creation then fails
  // with an error code instead of giving a proxy without a root.
  services_.locator->Set(ObjectPtr<IGRootProvider>());
  EXPECT_EQ(Create(CLSID_VarnelIoProxy, parent), eNoInterface);
}

TEST_F(LegacyProxies, OwnWhatIsAttachedUntilItIsDetached) {
  auto holder = Make<IVarnelObjectHolder>(CLSID_VarnelIoProxy);
  // With nothing attached, calls on the stream fail with ePlatform, while Detach still succeeds
  // and so may be called at any time.
  EXPECT_EQ(As<IIO>(holder)->Flush(), ePlatform);
  EXPECT_EQ(holder->Detach(), sOk);
  EXPECT_EQ(holder->Attach(nullptr), eInvalidArgument);
  FakeIo* const first = NewIo();
  EXPECT_EQ(holder->Attach(first), sOk);
  EXPECT_EQ(holder->Attach(first), sOk);
  EXPECT_EQ(holder->Attach(root_.get()), eInvalidArgument);
  // The same io has been attached twice, so one Detach does not let it go: the holder still gives
  // its address below, and a second Detach follows.
  holder->Detach();

  std::uint64_t address = 0;
  const std::uint32_t process = platform::CurrentProcessId();
  // An address means something only within its own process, so a question on behalf of another one
  // is refused.
  EXPECT_EQ(As<IVarnelObjectAccess>(holder)->GetObjectForProcess(process + 1, &address),
            eNotMatched);
  EXPECT_EQ(As<IVarnelObjectAccess>(holder)->GetObjectForProcess(process, &address), sOk);
  EXPECT_EQ(address, reinterpret_cast<std::uintptr_t>(first->object()));

  holder->Detach();
  // A borrowed io is not closed with the holder, so the root still has its one child after the
  // reset.
  EXPECT_EQ(holder->AttachBorrowed(first), sOk);
  holder.reset();
  ASSERT_EQ(root_->children.size(), 1u);
  // Attaches the io to a temporary proxy, this time as its owner. The proxy dies at the end of the
  // statement and closes the io, which the fixture's destructor relies on.
  Make<IVarnelObjectHolder>(CLSID_VarnelIoProxy)->Attach(first);
}

TEST_F(LegacyProxies, DeleteClosesOnceAndNeverWhatIsBorrowed) {
  const auto holder = Proxy<IVarnelObjectHolder>(CLSID_VarnelIoProxy);
  // Proxy has attached this io already, so it is now attached twice. Delete closes it at the first
  // call all the same, and the second call finds nothing to close and gives ePlatform.
  holder->Attach(io_);
  variant_t value;
  EXPECT_EQ(As<IIOProperties>(holder)->GetProperty(kIoPropertyCloseNow, &value), eUnspecified);
  EXPECT_EQ(As<IDeletableIO>(holder)->Delete(), sOk);
  EXPECT_TRUE(root_->children.empty());
  EXPECT_EQ(As<IDeletableIO>(holder)->Delete(), ePlatform);

  holder->AttachBorrowed(NewIo());
  // For a borrowed io Delete only sets the mark to delete on close and leaves the closing to the
  // owner. Here that is the test, which therefore calls sysCloseObject at the end.
  EXPECT_EQ(As<IDeletableIO>(holder)->Delete(), sOk);
  ASSERT_EQ(root_->children.size(), 1u);
  EXPECT_TRUE(io_->propGetBool(kIoPropertyDeleteOnClose));
  io_->sysCloseObject();
}

TEST_F(LegacyProxies, DeleteWaitsForACallThatIsUnderWay) {
  // Runs a function of the test in the middle of Flush, so that another call can be started while
  // this one is certainly under way.
  struct SlowIo : FakeIo {
    varnel::tERROR Flush() override { return meanwhile(), varnel::errOK; }
    std::function<void()> meanwhile;
  };
  SlowIo* const slow = root_->AddChild(std::make_unique<SlowIo>());
  const auto holder = Make<IVarnelObjectHolder>(CLSID_DataSourceProxy);
  ASSERT_EQ(holder->Attach(slow), sOk);
  // Has to live outside the lambda. The destructor of a future from std::async waits for its
  // thread, so a local one would block Flush on a Delete that is itself waiting for Flush.
  std::future<result_t> deleted;
  slow->meanwhile = [&] {
    // The launch policy is needed to get a second thread. A deferred task would not start before
    // get, and wait_for would report deferred instead of timeout.
    deleted = std::async(std::launch::async, [&] { return As<IDeletableIO>(holder)->Delete(); });
    // If Delete went through here, it would destroy the io whose Flush is still running. A timeout
    // shows that it waits.
    EXPECT_EQ(deleted.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
  };
  EXPECT_EQ(As<IRandomAccessIO>(holder)->Flush(), sOk);
  EXPECT_EQ(deleted.get(), sOk);
  EXPECT_EQ(As<IRandomAccessIO>(holder)->Flush(), ePlatform);
}

TEST_F(LegacyProxies, StreamKeepsItsPosition) {
  const auto stream = Proxy<IIO>(CLSID_VarnelIoProxy, "abcdef");
  char bytes[8] = {};
  std::uint32_t count = 0;
  std::uint64_t position = 0;
  // Six bytes less four puts the position at 2, so "XY" replaces "cd" and the position becomes 4.
  EXPECT_EQ(stream->Seek(kSeekEnd, -4, &position), sOk);
  EXPECT_EQ(stream->Write("XY", 2, &count), sOk);
  // 4 - 5 would lie before the start. The seek fails and leaves the position at 4, which is why
  // the next read gets "ef".
  EXPECT_EQ(stream->Seek(kSeekCurrent, -5, &position), eMediaError);
  EXPECT_EQ(stream->Seek(SeekOrigin{3}, 0, &position), eInvalidArgument);
  EXPECT_EQ(stream->Read(bytes, sizeof bytes, &count), sOk);
  EXPECT_EQ(std::string(bytes, count), "ef");
  // A read at the end is a success with a count of zero, not an error.
  EXPECT_EQ(stream->Read(bytes, sizeof bytes, &count), sOk);
  EXPECT_EQ(count, 0u);
  stream->GetPosition(&position);
  EXPECT_EQ(position, 6u);
  EXPECT_EQ(io_->data, "abXYef");
  EXPECT_EQ(stream->Seek(kSeekBegin, -1, nullptr), sOk);
}

// A write has to take the position, store its byte and move on as one step. If two threads used
// the same position, one byte would cover the other and the data would end up shorter than 4 *
// 5000 = 20000.
TEST_F(LegacyProxies, WritersOfOneStreamTakeTurns) {
  constexpr std::size_t kWriters = 4, kWrites = 5000;
  const auto stream = Proxy<IIO>(CLSID_VarnelIoProxy);
  std::vector<std::jthread> writers;
  for (std::size_t writer = 0; writer < kWriters; ++writer) {
    writers.emplace_back([&] {
      std::uint32_t count;
      for (std::size_t write = 0; write < kWrites; ++write) stream->Write("x", 1, &count);
    });
  }
  // Destroying a jthread joins it, so all the writes are done before the data is read.
  writers.clear();
  EXPECT_TRUE(io_->data == std::string(kWriters * kWrites, 'x'));
}

TEST_F(LegacyProxies, FilePropertiesAreConverted) {
  for (const clsid_t id : {CLSID_VarnelIoProxy, CLSID_DataSourceProxy}) {
    const auto file = Proxy<IFileProperties>(id);
    std::uint32_t bits = 0;
    EXPECT_EQ(file->SetAttributes(0xFFFF), sOk);
    // Bit 0x8 and the bits above 0xFFF are dropped on the way in. They are dropped on the way out
    // too: 0x1029 comes back as 0x21, without 0x1000 and 0x8.
    EXPECT_EQ(io_->propGetDWord(0x20400054), 0xFF7u);
    io_->propSetDWord(0x20400054, 0x1029);
    EXPECT_EQ(file->GetAttributes(&bits), sOk);
    EXPECT_EQ(bits, 0x21u);

    EXPECT_EQ(As<IAccessModeIO>(file)->SetAccessMode(kFileRead | kFileDelete), sOk);
    EXPECT_EQ(io_->propGetDWord(varnel::pgOBJECT_ACCESS_MODE), 0x04000101u);
    EXPECT_EQ(As<IAccessModeIO>(file)->GetAccessMode(&bits), sOk);
    EXPECT_EQ(bits, kFileRead | kFileDelete);

    // Zero and all ones pass through unchanged, while other times are converted, as 1 shows. In
    // each case reading has to undo what writing did.
    for (const auto [ticks, stored] :
         {std::array<std::uint64_t, 2>{0, 0}, {~0ull, ~0ull}, {1, 0x46120CE758A6000A}}) {
      datetime_t time;
      EXPECT_EQ(file->SetLastAccessTime({ticks}), sOk);
      EXPECT_EQ(io_->properties[0x21E01007], BytesOf(stored));
      EXPECT_EQ(file->GetLastAccessTime(&time), sOk);
      EXPECT_EQ(time.ticks, ticks);
    }

    wstring_t path;
    // Tells four stored forms apart: no units at all, a terminator alone, half of a surrogate
    // pair, and a text that ends at its first zero. The s suffix is needed, since it keeps the
    // zeros inside the literals. The good row comes last, so path can be checked after the loop.
    for (const auto& [stored, result] : {std::pair{u""s, eNotMatched},
                                         {u"\0"s, eUnspecified},
                                         {u"\xD800\0"s, eInvalidArgument},
                                         {u"a\0b"s, sOk}}) {
      io_->properties[varnel::pgOBJECT_FULL_NAME] = UnitsOf(stored);
      EXPECT_EQ(file->GetPath(&path), result);
    }
    EXPECT_TRUE(path == u"a");
  }
}

TEST_F(LegacyProxies, StreamKeepsThePropertiesThatItDoesNotForward) {
  auto properties = Proxy<IIOProperties>(CLSID_VarnelIoProxy);
  io_->propSetDWord(varnel::pgOBJECT_ACCESS_MODE, 0x10001);
  // The proxy accepts and keeps the 2, but reading asks the io, so the answer is its 0x10001, as a
  // signed number.
  EXPECT_EQ(Set(properties, varnel::pgOBJECT_ACCESS_MODE, 2u), sOk);
  EXPECT_EQ(Property<std::int32_t>(properties, varnel::pgOBJECT_ACCESS_MODE), 0x10001);
  // Any number but zero counts as true, so 7 is read back as a bool.
  EXPECT_EQ(Set(properties, kIoPropertyDeleteOnClose, 7), sOk);
  EXPECT_TRUE(Property<bool>(properties, kIoPropertyDeleteOnClose));
  vector_t<std::uint8_t> bytes{1, 2};
  EXPECT_EQ(Set(properties, 5, byte_range_t(bytes)), sOk);
  // The value that was set is only a view of this vector. Changing the vector afterwards shows
  // that the proxy has made its own copy of the bytes.
  bytes[0] = 9;
  EXPECT_EQ(Property<vector_t<std::uint8_t>>(properties, 5)[0], 1);

  std::uint32_t number = 0;
  variant_t value;
  EXPECT_EQ(properties->GetProperty(6, &value), eNotFound);
  EXPECT_EQ(properties->GetPropertyCount(nullptr), eInvalidArgument);  // as a peer may ask
  properties->GetPropertyCount(&number);
  // Three different ids have been set, but only those that the proxy keeps itself are counted.
  EXPECT_EQ(number, 2u);
  ObjectPtr<IPropertyEnumerator> entries;
  ASSERT_EQ(properties->EnumProperties(entries.Ref()), sOk);
  // The enumerator has to remain usable after the caller has given up the proxy it came from.
  properties.reset();
  EXPECT_EQ(entries->Skip(1), sOk);
  EXPECT_EQ(entries->Next(&number, &value), sOk);
  EXPECT_EQ(number, varnel::pgOBJECT_ACCESS_MODE);
  // Both entries have been passed by now, one with Skip and one with Next. Reset goes back to the
  // first, from where a Skip of three runs past the end and gives sFalse.
  EXPECT_EQ(entries->Next(nullptr, nullptr), eUnspecified);
  entries->Reset();
  EXPECT_EQ(entries->Skip(3), sFalse);
}

TEST_F(LegacyProxies, SomeClassesTellHandlesAndInnerObjects) {
  const auto file = Proxy<IIOProperties>(CLSID_VarnelFileIoProxy);
  // Does not fit in 32 bits, so a handle that was cut on the way would come back as 7.
  io_->properties[kIoPropertyOsHandle] = BytesOf(0x100000007);
  EXPECT_EQ(Property<std::int64_t>(file, kIoPropertyOsHandle), 0x100000007);

  const auto layered = Proxy<IIOProperties>(CLSID_VarnelLayeredIoProxy);
  // The inner object is kept as a bare pointer, and file owns it throughout the test. The layered
  // proxy returns the very same interface, and refuses to have another one set.
  io_->propSetPtr(kIoPropertyInnerObject, file.get());
  EXPECT_EQ(Property<ObjectPtr<IObject>>(layered, kIoPropertyInnerObject).get(), file.get());
  EXPECT_EQ(Set(layered, kIoPropertyInnerObject, 1), eNotImplemented);

  const auto any = Proxy<IIOProperties>(CLSID_VarnelObjectProxy);
  io_->properties[0x20500055] = BytesOf(std::int64_t{-2});
  EXPECT_EQ(Property<std::int64_t>(any, 0x20500055), -2);
  // The general proxy offers the stream interface without carrying it out. The answer is
  // eNotImplemented even with an io attached, unlike the ePlatform of a stream proxy that holds
  // none.
  EXPECT_EQ(As<IIO>(any)->Flush(), eNotImplemented);
}

TEST_F(LegacyProxies, DataSourcePropertiesHaveTheTypeOfTheirId) {
  const auto properties = Proxy<IIOProperties>(CLSID_DataSourceProxy);
  // The upper half of an id decides the type, and stored is what the io must hold afterwards. For
  // 0x0030 the value 0x201 becomes the two bytes 1 and 2, low byte first. Text is stored with a
  // terminating zero, plain bytes are not.
  const struct {
    std::uint32_t id;
    variant_t value;
    std::string stored;
  } kCases[] = {{0x00200001, std::uint8_t{1}, "\1"},
                {0x00300001, std::uint16_t{0x201}, "\1\2"},
                {0x01B00001, 7u, BytesOf(7u)},
                {0x00500001, std::uint64_t{7}, BytesOf(7ull)},
                {0x00C00001, std::int64_t{-7}, BytesOf(-7ll)},
                {0x00A00001, wstring_t(u"hi"), UnitsOf(u"hi\0"s)},
                {0x03000001, vector_t<std::uint8_t>{1, 2, 3}, "\1\2\3"}};
  for (const auto& [id, value, stored] : kCases) {
    variant_t read;
    EXPECT_EQ(Set(properties, id, value), sOk);
    EXPECT_EQ(io_->properties[id], stored);
    EXPECT_EQ(properties->GetProperty(id, &read), sOk);
    EXPECT_EQ(read.tag(), value.tag());
    // A narrow string is converted to none of these types, not even to the wide string.
    EXPECT_EQ(Set(properties, id, string_t("narrow")), eBadCast);
  }
  EXPECT_EQ(Set(properties, 0x00100001, 1), eInvalidType);
  EXPECT_EQ(Set(properties, 0x30C02222, std::int64_t{0x1000}), eAccessDenied);

  // When the io does not know a property, the proxy keeps the value itself and can give it back.
  // Other errors, such as the one for the second id, go to the caller.
  io_->refusals = {{0x00400002, varnel::errPROPERTY_NOT_FOUND},
                   {0x00400003, varnel::errNOT_INITIALIZED}};
  EXPECT_EQ(Set(properties, 0x00400002, 5u), sOk);
  EXPECT_EQ(Property<std::uint32_t>(properties, 0x00400002), 5u);
  EXPECT_EQ(Set(properties, 0x00400003, 5u), eNotInitialized);
}

TEST_F(LegacyProxies, DataSourceReadsAndWritesAtPositions) {
  const auto io = Proxy<IRandomAccessIO>(CLSID_DataSourceProxy, "abc");
  // With room for four bytes, the first write makes "aXY". The second starts at 3, where only the
  // "X" fits: it is stored, and the call still reports eOutOfSpace.
  io_->capacity = 4;
  std::uint8_t bytes[] = {'X', 'Y'};
  ByteRange range{bytes, std::end(bytes)};
  EXPECT_EQ(io->WriteAt(1, &range), sOk);
  EXPECT_EQ(io->WriteAt(3, &range), eOutOfSpace);
  EXPECT_EQ(Content(io), "aXYX");
  EXPECT_EQ(Content(io, 4), "");
}

TEST_F(LegacyProxies, AnArchiveIsWalkedAndItsFilesKeepItOpen) {
  auto content =
      OpenArchive(Proxy<IRandomAccessIO>(CLSID_DataSourceProxy, "a=one\nb=three\n"),
                  {{kDataSourcePreparation, 1u}, {0x00400001, 8u}, {kDataSourcePreparation, 2u}});
  EXPECT_EQ(root_->children.size(), 1u);
  // The preparation is given twice, as 1 and then as 2, and the later entry counts.
  EXPECT_EQ(io_->preparation, 2u);
  EXPECT_EQ(io_->children.front()->properties.size(), 1u);
  EXPECT_TRUE(services_.tracer->Contains("dsproxy\tOS object successfully created: pid=a7c"));
  EXPECT_EQ(FileIn(content, u"b"), "three");
  ObjectPtr<IRandomAccessIO> file;
  EXPECT_EQ(content->OpenIO(nullptr, kFileRead, 0, kFileOpenExisting, file.Ref()), eNotFound);

  ObjectPtr<IDataSourceEnumerator> files, copy;
  ASSERT_EQ(content->CreateEnumerator(nullptr, files.Ref()), sOk);
  ASSERT_EQ(files->Next(), sOk);
  // The copy starts where the original stands, on "a", and moves on its own from there. Its Next
  // therefore reaches "b", whose content "three" has the size 5 checked below.
  ASSERT_EQ(files->Clone(copy.Ref()), sOk);
  // Deletes the file on which the enumerator stands, here "a", and not the archive.
  EXPECT_EQ(As<IDeletableIO>(files)->Delete(), sOk);
  EXPECT_EQ(FileIn(content, u"a"), "none");
  ASSERT_EQ(copy->Next(), sOk);
  std::uint64_t size = 0;
  EXPECT_EQ(As<IFileProperties>(copy)->GetSize(&size), sOk);
  EXPECT_EQ(size, 5u);
  ASSERT_EQ(copy->OpenIO(kFileExecute, kFileShareRead, kFileOpenExisting, file.Ref()), sOk);
  EXPECT_EQ(copy->Next(), sFalse);

  // With the archive and both enumerators released, the open file alone has to keep alive all that
  // it reads from.
  content.reset();
  files.reset();
  copy.reset();
  EXPECT_EQ(Content(file), "three");
  EXPECT_EQ(Property<std::uint32_t>(As<IIOProperties>(file), varnel::pgOBJECT_OPEN_MODE), 0x61u);
}

TEST_F(LegacyProxies, WhatFailsToStartIsClosed) {
  const auto factory = Make<IDataSourceContentFactory>(CLSID_DataSourceContentFactory);
  ObjectPtr<IDataSourceContent> content;
  EXPECT_EQ(factory->CreateForObject(nullptr, 1, {}, content.Ref()), eInvalidArgument);
  const auto broken = MakeObject<ForeignSource>("no archive", nullptr);
  EXPECT_EQ(factory->CreateForObject(broken.get(), 1, {}, content.Ref()), eNotFound);
  // The plugin exists, but this text has no entry it could read, so the start fails. What was made
  // up to then has to be closed, and the root is checked for that.
  EXPECT_EQ(factory->CreateForObject(broken.get(), PID_FAKE_ARCHIVE, {}, content.Ref()),
            eNotInitialized);
  EXPECT_TRUE(root_->children.empty());

  ASSERT_EQ(factory->Create(PID_FAKE_ARCHIVE, {}, content.Ref()), sOk);
  ObjectPtr<IRandomAccessIO> io;
  // The property has an id without a usable type. Neither this failure nor the unknown plugin
  // after it may leave a half-made io under the archive.
  EXPECT_EQ(content->CreateIO(varnel::PID_TEMPORARY_IO, {{1, 1}}, io.Ref()), eInvalidType);
  EXPECT_EQ(content->CreateIO(1, {}, io.Ref()), eNotFound);
  EXPECT_TRUE(services_.tracer->Contains("os->sysCreateObject(io, ((tIID)(10)), pid)"));
  EXPECT_TRUE(root_->children.front()->children.empty());
  EXPECT_EQ(content->CreateIO(varnel::PID_TEMPORARY_IO, {{0x00400001, 3u}}, io.Ref()), sOk);
  EXPECT_TRUE(io_->started);
  EXPECT_EQ(io_->propGetDWord(0x00400001), 3u);
}

TEST_F(LegacyProxies, AnAddressFromAPeerCountsOnlyForAHeldIo) {
  // Nothing lives at 0x1000, so the address must not be followed. The archive falls back to
  // reading through the interface and finds "foreign".
  const auto wild =
      OpenArchive(MakeObject<ForeignSource>("a=foreign", reinterpret_cast<void*>(0x1000)));
  EXPECT_EQ(FileIn(wild, u"a"), "foreign");

  varnel::cObject* system = nullptr;
  // This address does belong to a live object, but not to an io that a proxy holds, so it is not
  // used either.
  As<IVarnelObjectHolder>(wild)->GetObject(&system);
  EXPECT_EQ(FileIn(OpenArchive(MakeObject<ForeignSource>("a=foreign", system)), u"a"), "foreign");

  auto own = Proxy<IDeletableIO>(CLSID_DataSourceProxy, "a=own");
  // Here the address is that of an io held by a proxy, and the archive reads that io directly: the
  // result is "own", although the interface would give "foreign". It also keeps the io readable
  // after its first proxy has deleted and released it.
  const auto shared = OpenArchive(MakeObject<ForeignSource>("a=foreign", io_->object()));
  EXPECT_EQ(own->Delete(), sOk);
  own.reset();
  EXPECT_EQ(FileIn(shared, u"a"), "own");
}

TEST_F(LegacyProxies, AnArchiveInAFileOfOursKeepsThatAlive) {
  const TemporaryFolder folder;
  folder.Write("archive", "a=stream");
  ObjectPtr<IIO> file;
  ASSERT_EQ(OpenFileAsIo(text::ToWide((folder.path() / "archive").native()), kFileRead,
                         kFileOpenExisting, file),
            sOk);
  const auto content = OpenArchive(As<IRandomAccessIO>(file));
  // From here on only the archive holds the file, so reading from it shows that it keeps its own
  // reference to its source.
  file.reset();
  EXPECT_EQ(FileIn(content, u"a"), "stream");
}

TEST_F(LegacyProxies, FilesAreOpenedWithConvertedModes) {
  const auto files = Make<IFileIoFactory>(CLSID_NfioFileFactory);
  ObjectPtr<IIO> file;
  EXPECT_EQ(files->CreateFileA(nullptr, 1, 0, 4, 0, file.Ref()), eInvalidArgument);
  EXPECT_EQ(files->CreateFileA(u"", 1, 0, 4, 0, file.Ref()), eInvalidArgument);
  // The open mode becomes 0x6047. Its 0x47 follows from the share and the disposition as in the
  // table of modes above, and 0x6000 is what remains of the flags.
  ASSERT_EQ(files->CreateFileA(u"/a", 7, 3, kFileCreateAlways, 0xF000F, file.Ref()), sOk);
  EXPECT_TRUE(io_->full_name() == u"/a");
  EXPECT_EQ(io_->propGetDWord(varnel::pgOBJECT_ACCESS_MODE), 0x10003u);
  EXPECT_EQ(io_->propGetDWord(varnel::pgOBJECT_OPEN_MODE), 0x6047u);

  // Set before the call, because the factory makes the io and sets its mode in one go. The refusal
  // has to be in place between these two steps.
  prepare_ = [](FakeIo& io) {
    io.refusals[varnel::pgOBJECT_OPEN_MODE] = varnel::errOBJECT_NOT_FOUND;
  };
  EXPECT_EQ(files->CreateFileA(u"/a", 1, 0, 4, 0, file.Ref()), eNotFound);
  EXPECT_TRUE(services_.tracer->Contains(
      "oxu_proxy::NfioFileFactory::CreateFileA cio->set_pgOBJECT_OPEN_MODE failed, res = -"));

  const auto temporary = Make<IPriorityTemporaryIoFactory>(CLSID_VarnelTemporaryIoFactory);
  ASSERT_EQ(temporary->CreateTemporaryIo(9, file.Ref()), sOk);
  EXPECT_EQ(io_->propGetByte(0x30202002), 9);
  // The temporary io needs a proxy around it, and without this service none can be made.
  services_.locator->Set(ObjectPtr<IVarnelProxyService>());
  EXPECT_EQ(As<ITemporaryIoFactory>(temporary)->CreateTemporaryIo(file.Ref()), eNoInterface);
}

TEST_F(LegacyProxies, ADiskTellsItsKindAndGeometry) {
  const auto opener = Make<IDiskOpener>(CLSID_VarnelDiskOpener);
  ObjectPtr<IIO> io;
  EXPECT_EQ(opener->OpenDiskByName(nullptr, kFileRead, io.Ref()), eInvalidArgument);
  ASSERT_EQ(opener->OpenDiskByName(u"sda", kFileRead, io.Ref()), sOk);
  EXPECT_EQ(io_->propGetDWord(0x21600048), 0x2001u);
  const auto disk = As<IDiskIO>(io);
  // Known device numbers are mapped, 7 to 1 and 18 to 7, and an unknown one gives 0 with success.
  // The 9 in type shows that the result is really written.
  for (const auto [device, expected] : {std::array{7u, 1u}, {18, 7}, {100, 0}}) {
    std::uint32_t type = 9;
    io_->propSetDWord(0x30402008, device);
    EXPECT_EQ(disk->GetType(&type), sOk);
    EXPECT_EQ(type, expected);
  }
  PhysicalDiskGeometry geometry;
  // One field alone is not enough, and the geometry is refused until the others exist too. The
  // count of cylinders needs more than 32 bits, and the other fields hold their own number, so a
  // mix-up would show.
  io_->properties[0x30502003] = BytesOf(1ull << 40);
  EXPECT_EQ(disk->GetGeometry(&geometry), ePropertyNotFound);
  for (const std::uint32_t field : {4, 5, 6}) io_->propSetDWord(0x30402000 + field, field);
  EXPECT_EQ(disk->GetGeometry(&geometry), sOk);
  EXPECT_EQ(geometry.cylinders, 1ull << 40);
  EXPECT_EQ(geometry.bytesPerSector, 6u);
}

TEST_F(LegacyProxies, AVolumeFindsItsDiskByNameOrByItsBootArea) {
  // Lets only a disk named "d" start, so the result tells which name was tried.
  prepare_ = [](FakeIo& io) {
    io.on_start = [](FakeIo& disk) {
      return disk.full_name() == u"d" ? varnel::errOK : varnel::errOBJECT_NOT_FOUND;
    };
  };
  // The volume tries its device name first and then what stands before ":\\boot_area" in its full
  // name. The second row fails with "x" and succeeds with "d". The third leaves an empty name, and
  // the fourth has no boot area to cut off, which is also traced.
  for (const auto& [name, full_name, result] : {std::tuple{u"d"s, u"x"s, sOk},
                                                {u"x", u"d:\\boot_area", sOk},
                                                {u"x", u":\\boot_area", eNotFound},
                                                {u"x", u"d", eNotFound}}) {
    const auto volume = Proxy<IVolumeIO>(CLSID_VarnelDiskIoProxy);
    io_->properties[0x20900040] = UnitsOf(name + u'\0');
    io_->properties[varnel::pgOBJECT_FULL_NAME] = UnitsOf(full_name + u'\0');
    ObjectPtr<IDiskIO> disk;
    ASSERT_EQ(volume->GetPhysicalDisk(disk.Ref()), result);
    if (disk) {
      // By now io_ is no longer the volume but the disk that was opened for it.
      EXPECT_EQ(io_->propGetDWord(0x21600048), 0x2002u);
    }
  }
  EXPECT_TRUE(services_.tracer->Contains(
      "wdiskio_proxy\tPhysical disk full name doesn't contains 'boot_area' : d"));
}

}  // namespace
}  // namespace oxu
