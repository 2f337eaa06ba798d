// Storing and restoring a record of 20 mixed fields in binary form, and one of large byte fields,
// beside protobuf and a plain copy of the same bytes.
#include <cstring>
#include <vector>

#include <benchmark/benchmark.h>
#include <oxu/runtime/value/record.h>
#include <oxu/serialization/address_records.h>

#include "mixed.pb.h"
#include "oxu/serialization/binary_serializer/binary_serializer.h"
#include "support/test_services.h"

namespace records {

// Times the storing and restoring of records through BinarySerializer, next to protobuf and
// memcpy. Each record type lists its fields in OXU_RECORD, and DescriptorOf<T> hands that
// description to the serializer with each call. Store writes one record into a buffer and returns
// its size; StoreRecord repeats that in the timed loop, while RestoreRecord stores once before the
// loop and then reads the same bytes again and again. MakeMessage carries the values of Mixed over
// to protobuf.
struct Place {
  double latitude = 52.5;
  double longitude = 13.4;
};
OXU_RECORD(Place, 0x5B000001, latitude, longitude);

// The default values are the measured data, here and, through MakeMessage, for protobuf too. A
// changed type or value shifts both sets of figures.
struct Mixed {
  std::uint32_t id = 300;
  // Needs 33 bits, so it does not fit in a 32-bit field.
  std::uint64_t flags = 0x123456789;
  bool is_enabled = true;
  std::uint16_t port = 8080;
  std::int32_t delta = -2;
  double ratio = 0.1;
  float share = 0.5f;
  oxu::datetime_t time{133'000'000'000'000'000};
  std::uint8_t kind = 7;
  oxu::string_t name = "a name of forty characters, more or less";
  oxu::string_t code = "short";
  oxu::wstring_t label = u"a wide label";
  oxu::vector_t<std::uint8_t> key = {1, 2, 3, 4, 5, 6, 7, 8};
  oxu::vector_t<std::uint32_t> sizes = {1, 100, 10000};
  std::uint8_t mac[6] = {};
  Place place;
  oxu::optional_t<std::uint32_t> timeout = 60u;
  // Stays empty, so that an absent value is part of the record too; MakeMessage sets nothing for
  // it.
  oxu::optional_t<Place> origin;
  oxu::ip_t address = oxu::ipv4_t{0x0A000001};
  oxu::variant_t extra = std::uint32_t{5};
};
// A field added to Mixed has to be added here and in MakeMessage as well, or the two sides no
// longer carry the same data.
OXU_RECORD(Mixed, 0x5B000002, id, flags, is_enabled, port, delta, ratio, share, time, kind, name,
           code, label, key, sizes, mac, place, timeout, origin, address, extra);

struct Large {
  oxu::vector_t<std::uint8_t> bytes;
  oxu::string_t text;
};
OXU_RECORD(Large, 0x5B000003, bytes, text);

}  // namespace records

namespace {

using namespace oxu;

class Serializer {
 public:
  Serializer() {
    // Set before the serializer is made, because New gets this locator.
    services_.locator->Set<IMetaInfoProvider>(MakeObject<NoTypes>());
    serializer_ = Object<BinarySerializer>::New(services_.locator.get());
  }
  // Const, yet it gives out a pointer to a non-const serializer, so Store can work with a const
  // Serializer.
  BinarySerializer* operator->() const { return serializer_.get(); }

 private:
  // The callers bring the descriptors.
  struct NoTypes : Implements<IMetaInfoProvider> {
    // No lookup by id succeeds, so each call has to pass DescriptorOf<T> itself, as Store and
    // RestoreRecord do.
    result_t GetMetaInfo(serid_t, const StructureDescriptor**) override { return eNotFound; }
    result_t RegisterMetaInfo(const StructureDescriptor*) override { return eNotFound; }
    result_t RegisterMetaInfo(serid_t, const StructureDescriptor*) override { return eNotFound; }
  };

  // Declared before serializer_, so it is built first and destroyed last; the serializer was
  // created with a raw pointer to its locator.
  TestServices services_;
  ObjectPtr<BinarySerializer> serializer_;
};

// Does not grow out: its size is the room there is, and the caller must make it large enough. A
// failure ends the program, so that no figure comes from a record that was not stored.
template <class T>
std::uint32_t Store(const Serializer& serializer, const T& record, std::vector<std::uint8_t>& out) {
  std::uint8_t* data = out.data();
  // Goes in as the room in the buffer and comes back as the size of the stored record, which
  // RestoreRecord passes on as the length to read.
  auto size = static_cast<std::uint32_t>(out.size());
  if (Failed(serializer->SerializeObjectToBuffer(&record, DescriptorOf<T>, nullptr, &data, &size)))
    std::abort();
  return size;
}

template <class T>
void StoreRecord(benchmark::State& state, const T& record, std::size_t room) {
  const Serializer serializer;
  // Allocated once, outside the loop, so the time holds only the storing.
  std::vector<std::uint8_t> bytes(room);
  std::uint32_t size = 0;
  for (auto _ : state) size = Store(serializer, record, bytes);
  state.SetBytesProcessed(state.iterations() * std::int64_t{size});
}

// Into a new record each time, or, to leave out what the system takes for new memory, into one.
template <class T>
void RestoreRecord(benchmark::State& state, const T& record, std::size_t room, bool is_new) {
  const Serializer serializer;
  std::vector<std::uint8_t> bytes(room);
  const std::uint32_t size = Store(serializer, record, bytes);
  // A copy of the full record, so with is_new false the target has fields of the final size before
  // the first run.
  T kept = record;
  for (auto _ : state) {
    // Constructed and destroyed in the timed loop in both modes. For Large without is_new that is
    // only a pair of empty fields.
    T fresh;
    T& restored = is_new ? fresh : kept;
    void* place = &restored;
    if (Failed(
            serializer->DeserializeObjectFromBuffer(bytes.data(), size, &place, DescriptorOf<T>)))
      std::abort();
    benchmark::DoNotOptimize(restored);
  }
  state.SetBytesProcessed(state.iterations() * std::int64_t{size});
}

records::Large MakeLarge() {
  records::Large record;
  // 32 << 20 is 33,554,432, so the two fields come to 64 MiB together.
  record.bytes.resize(32 << 20);
  record.text.resize(32 << 20, 'x');
  return record;
}

void StoreMixedFields(benchmark::State& state) { StoreRecord(state, records::Mixed(), 1000); }
void RestoreMixedFields(benchmark::State& state) {
  RestoreRecord(state, records::Mixed(), 1000, true);
}
// The fields take 64 MiB; the 65th leaves room for what the format adds around them.
void StoreLargeFields(benchmark::State& state) { StoreRecord(state, MakeLarge(), 65 << 20); }
void RestoreLargeFields(benchmark::State& state) {
  RestoreRecord(state, MakeLarge(), 65 << 20, false);
}

proto::Mixed MakeMessage() {
  const records::Mixed record;
  proto::Mixed message;
  message.set_id(record.id);
  message.set_flags(record.flags);
  message.set_is_enabled(record.is_enabled);
  message.set_port(record.port);
  message.set_delta(record.delta);
  message.set_ratio(record.ratio);
  message.set_share(record.share);
  message.set_time(record.time.ticks);
  message.set_kind(record.kind);
  message.set_name(record.name.c_str());
  message.set_code(record.code.c_str());
  // The record's label is UTF-16 and this setter takes bytes, so the text is repeated by hand and
  // must follow Mixed::label.
  message.set_label("a wide label");
  message.set_key(record.key.data(), record.key.size());
  message.mutable_sizes()->Add(record.sizes.begin(), record.sizes.end());
  message.set_mac(record.mac, sizeof(record.mac));
  message.mutable_place()->set_latitude(record.place.latitude);
  message.mutable_place()->set_longitude(record.place.longitude);
  // Dereferenced without a check, so the default of Mixed::timeout must hold a value.
  message.set_timeout(*record.timeout);
  message.set_address(record.address.v4().value);
  // Stands for extra, whose default is a std::uint32_t of 5; the two have to be changed together.
  message.set_number(5);
  return message;
}

void StoreMixedFieldsWithProtobuf(benchmark::State& state) {
  const proto::Mixed message = MakeMessage();
  std::uint8_t bytes[1000];
  for (auto _ : state) benchmark::DoNotOptimize(message.SerializeToArray(bytes, sizeof(bytes)));
}

void RestoreMixedFieldsWithProtobuf(benchmark::State& state) {
  const std::string bytes = MakeMessage().SerializeAsString();
  // A new message for each run, as RestoreMixedFields makes a new record.
  for (auto _ : state) benchmark::DoNotOptimize(proto::Mixed().ParseFromString(bytes));
}

void CopyLargeFields(benchmark::State& state) {
  const records::Large record = MakeLarge();
  // Exactly the sum of both fields: the second memcpy starts at 32 MiB and ends at the last byte.
  std::vector<std::uint8_t> bytes(64 << 20);
  for (auto _ : state) {
    std::memcpy(bytes.data(), record.bytes.data(), record.bytes.size());
    std::memcpy(bytes.data() + record.bytes.size(), record.text.data(), record.text.size());
    // The compiler must assume that memory is read here, so the copies have to be done within the
    // run.
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * (std::int64_t{64} << 20));
}

BENCHMARK(StoreMixedFields);
BENCHMARK(RestoreMixedFields);
BENCHMARK(StoreMixedFieldsWithProtobuf);
BENCHMARK(RestoreMixedFieldsWithProtobuf);
BENCHMARK(StoreLargeFields);
BENCHMARK(RestoreLargeFields);
BENCHMARK(CopyLargeFields);

}  // namespace
