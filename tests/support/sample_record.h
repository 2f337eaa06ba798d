// One record with every kind of field, for the tests of all forms that records are stored in.
//
//   for (const sample::Case& state : sample::kCases) { ... }
//
// gives it in several states. Its types are found through sample::Types.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <string>
#include <type_traits>

#include <oxu/runtime/implements.h>
#include <oxu/runtime/value/metainfo.h>
#include <oxu/runtime/value/record.h>
#include <oxu/serialization/address_records.h>

namespace sample {

// A value of which a bool says whether it is in force.
template <class T>
struct Enabled {
  // Has to stay before the flag: the field entry below describes both as one stretch of sizeof(T)
  // + 1 bytes.
  T value = {};
  bool is_enabled = false;

  bool operator==(const Enabled&) const = default;
};

// Names its record among others.
struct Key : oxu::wstring_t {
  using basic_string_t::basic_string_t;
  using basic_string_t::operator=;
};

}  // namespace sample

template <class T>
struct oxu::record::Field<sample::Enabled<T>> {
  // Counts the value and the bool right behind it, but no padding at the end: for a std::uint32_t
  // that is 5, while the struct takes 8.
  static constexpr FieldEntry kEntry{
      .type = TypeCodeOf<T>::value, .flags = kFieldIsEnabledValue, .size = sizeof(T) + 1};
};
template <>
struct oxu::record::Field<sample::Key> {
  // Key adds no data to the wide string, so it can be described as one; only the flag sets it
  // apart.
  static constexpr FieldEntry kEntry{
      .type = kTypeWideString, .flags = kFieldIsKey, .size = sizeof(sample::Key)};
};

namespace sample {

enum class Color : std::uint16_t { kRed, kGreen };

struct Point {
  // The small field before the large one leaves a gap, so code that adds up sizes instead of using
  // offsets misses y.
  std::int8_t x = 0;
  std::int64_t y = 0;

  bool operator==(const Point&) const = default;
};
OXU_RECORD(Point, 0x5A000001, x, y);

struct Host {
  Key name;
  std::uint16_t port = 0;

  bool operator==(const Host&) const = default;
};
OXU_RECORD(Host, 0x5A000002, name, port);

struct Part {
  std::uint32_t revision = 0;
  oxu::string_t title;

  bool operator==(const Part&) const = default;
};
OXU_RECORD(Part, 0x5A000003, revision, title);

struct Screw : Part {
  double length = 0;

  // The defaulted comparison includes the base, so revision and title count too.
  bool operator==(const Screw&) const = default;
};
// Lists only the field that Screw adds; those of Part come from the base.
OXU_RECORD(Screw, 0x5A000004, length);

struct Record : Part {
  bool flag = false;
  char letter = 'a';
  std::int8_t tiny = 0;
  std::uint16_t port = 0;
  std::int32_t delta = 0;
  std::uint64_t count = 0;
  double ratio = 0;
  float share = 0;
  Color color = Color::kRed;
  oxu::datetime_t time;
  oxu::string_t name;
  oxu::wstring_t label;
  oxu::fixed_string_t<31> tag;
  oxu::fixed_string_t<7, char16_t> unit;
  oxu::vector_t<std::uint8_t> bytes;
  std::uint8_t mac[6] = {};
  oxu::specific_data_t secret;

  // None of the makers sets it, so it stays an empty variant in every state.
  oxu::variant_t nothing;
  oxu::variant_t number;
  oxu::variant_t text;
  oxu::variant_t first;  // these two hold records
  oxu::variant_t second;
  oxu::vector_t<oxu::variant_t> values;
  oxu::types::any_t any;  // holds a record

  Point point;
  Enabled<std::uint32_t> limit;
  oxu::optional_t<std::uint32_t> timeout;
  oxu::optional_t<Point> center;
  oxu::optional_t<oxu::vector_t<oxu::string_t>> aliases;
  oxu::any_record_t<Part> part;
  oxu::ip_t address;

  std::uint16_t ports[3] = {};
  Point corners[2];
  oxu::vector_t<std::uint32_t> sizes;
  oxu::vector_t<oxu::string_t> names;
  oxu::vector_t<Point> path;
  oxu::vector_t<Host> hosts;
  oxu::vector_t<oxu::ip_t> addresses;
  oxu::vector_t<oxu::any_record_t<Part>> parts;
};
// A new field has to be added here and in FindDifferences, or a difference in it goes unreported.
OXU_RECORD(Record, 0x5A000005, flag, letter, tiny, port, delta, count, ratio, share, color, time,
           name, label, tag, unit, bytes, mac, secret, nothing, number, text, first, second, values,
           any, point, limit, timeout, center, aliases, part, address, ports, corners, sizes, names,
           path, hosts, addresses, parts);

inline Record MakeEmpty() { return {}; }

// The values that sample_record.pl writes, too.
inline Record MakeFull() {
  Record record;
  // Too large for one byte, so a form that cuts it to 8 bits gives 44.
  record.revision = 300;
  record.title = "abc";
  record.flag = true;
  record.letter = 'x';
  record.tiny = -2;
  record.port = 8080;
  record.delta = -2;
  // Beyond the signed range: read as a signed number it would be -2, the same as delta.
  record.count = 0xFFFFFFFFFFFFFFFE;
  // Has no exact binary form, so a text form must write enough digits to get the same double back.
  // The comparison allows no tolerance.
  record.ratio = 0.1;
  record.share = -1.5f;
  record.color = Color::kGreen;
  record.time = {133'000'000'000'000'000};
  record.name = "a name that does not fit into the string itself";
  // In UTF-8 the three escaped characters take 2, 3 and 3 bytes. The last one also has the top bit
  // of its 16-bit unit set.
  record.label = u"\u00E9\u20AC\u8000 wide";
  record.tag.assign("ten chars.");
  record.unit.assign(u"\u00B5m");
  record.bytes = {1, 2, 0xFF};
  for (std::uint8_t i = 0; i < 6; ++i) record.mac[i] = 0xA0 + i;
  record.secret = oxu::vector_t<std::uint8_t>{9, 8, 7};
  record.number = std::int64_t{-5};
  record.text = oxu::string_t("in a variant");
  record.first = oxu::anyptr_t(Point{1, 2});
  record.second = oxu::anyptr_t(Point{3, 4});
  // The empty variant stands between two others, so dropping it would shift the last one.
  record.values = {oxu::variant_t(true), oxu::variant_t(), oxu::variant_t(oxu::wstring_t(u"v"))};
  record.any = oxu::types::any_t(Point{5, 6});
  record.point = {-7, 8};
  record.limit = {1000, true};
  record.timeout = 60u;
  record.center = Point{9, 10};
  record.aliases = oxu::vector_t<oxu::string_t>{"one", ""};
  Screw screw;
  screw.revision = 2;
  screw.length = 2.5;
  // A Screw in a pointer declared for Part: its own type must be stored as well, or length is
  // lost.
  record.part = screw;
  record.address = oxu::ipv4_t{0x0A000001};
  // The neighbours stay 0, so the element's position matters as well as its value.
  record.ports[1] = 443;
  record.corners[1] = {11, 12};
  // In a form with seven bits to a byte these take 1, 1, 2, 3 and 5 bytes, so they lie on both
  // sides of its limits.
  record.sizes = {0, 127, 128, 0x4000, 0xFFFFFFFF};
  record.names = {"first", "second"};
  record.path = {{1, 1}, {2, 2}, {3, 3}};
  record.hosts.resize(2);
  record.hosts[0].name = u"example.org";
  record.hosts[0].port = 80;
  record.hosts[1].name = u"10.0.0.1";
  record.addresses.resize(2);
  record.addresses[1] = oxu::ipv4_t{0xC0A80001};
  record.parts.resize(2);
  // Copies just the base part of the record, with revision 300 and title "abc", so both must be
  // set before. The second pointer stays empty.
  record.parts[0] = Part(record);
  return record;
}

// Less of everything.
inline Record MakeChanged() {
  // Starts from the full record, so whatever isn't touched below stays equal to it.
  Record record = MakeFull();
  record.name = "b";
  record.bytes = {};
  // The variant changes its type here, from a number to a string, and the next one from a record
  // to a number.
  record.number = oxu::string_t("a text now");
  record.first = std::uint32_t{1};
  // The value stays 1000, so a form that drops values not in force shows up as a difference.
  record.limit.is_enabled = false;
  record.timeout.reset();
  record.center.reset();
  // Present but empty, unlike timeout and center, which are absent; a form has to keep the two
  // apart.
  record.aliases = oxu::vector_t<oxu::string_t>();
  record.part = {};
  record.sizes = {5};
  record.path = {{4, 4}};
  record.hosts.resize(1);
  record.parts.resize(1);
  return record;
}

struct Case {
  const char* name;
  Record (*make)();
};
// In this order a test that reads into one object again and again sees it filled, reduced and
// filled again, which shows up leftovers of the state before.
inline constexpr Case kCases[] = {
    {"empty", MakeEmpty}, {"full", MakeFull}, {"changed", MakeChanged}, {"full again", MakeFull}};

// Finds the descriptors of the records above.
class Types : public oxu::Implements<oxu::IMetaInfoProvider> {
 public:
  oxu::result_t GetMetaInfo(oxu::serid_t serid, const oxu::StructureDescriptor** out) override {
    for (const oxu::StructureDescriptor* known :
         {oxu::DescriptorOf<Point>, oxu::DescriptorOf<Host>, oxu::DescriptorOf<Part>,
          oxu::DescriptorOf<Screw>, oxu::DescriptorOf<Record>}) {
      // A serid that isn't in the list leaves out untouched.
      if (known->serid != serid) continue;
      *out = known;
      return oxu::sOk;
    }
    return oxu::eNotFound;
  }
  oxu::result_t RegisterMetaInfo(const oxu::StructureDescriptor*) override {
    // The set is fixed, so registration is refused.
    return oxu::eNotImplemented;
  }
  oxu::result_t RegisterMetaInfo(oxu::serid_t, const oxu::StructureDescriptor*) override {
    return oxu::eNotImplemented;
  }
};

// Whether two values are the same. Records that others hold are compared by what they are.
template <class T>
bool IsSame(const T& a, const T& b) {
  if constexpr (std::is_same_v<T, oxu::variant_t>) {
    // The tags are compared first. While they differ, same is false and the short circuit keeps
    // the null result of get_if from being dereferenced.
    bool same = a.value_tag() == b.value_tag();
    a.Visit([&]<class Value>(const Value& value) {
      same = same && IsSame(value, *b.template get_if<Value>());
    });
    return same;
  } else if constexpr (std::is_same_v<T, oxu::types::any_t>) {
    // Compares the contents as Point, the one type that the makers put in. A maker that stores
    // another type needs its own case here.
    return a.type_code() == b.type_code() &&
           (a.empty() || IsSame(*a.template get_if<Point>(), *b.template get_if<Point>()));
  } else if constexpr (std::is_base_of_v<oxu::AnyRecordPointer, T>) {
    // True only if both sides hold this type and their records are equal. Two empty pointers are
    // equal as well, while one empty and one filled are not.
    const auto holds_same = [&]<class Record>(const Record* record) {
      return record && b.template get_if<Record>() && *record == *b.template get_if<Record>();
    };
    return (!a && !b) || holds_same(a.template get_if<Point>()) ||
           holds_same(a.template get_if<Part>()) || holds_same(a.template get_if<Screw>());
  } else if constexpr (requires { std::begin(a); }) {
    // Given both ends, std::equal also compares the lengths, so a list never equals its longer
    // continuation. Elements go through IsSame again, which lets lists of variants and record
    // pointers work.
    return std::equal(std::begin(a), std::end(a), std::begin(b), std::end(b),
                      [](const auto& left, const auto& right) { return IsSame(left, right); });
  } else {
    return a == b;
  }
}

// The names of the fields in which two records differ.
inline std::string FindDifferences(const Record& a, const Record& b) {
  // Stays empty if nothing differs. Full against changed gives "name bytes number first limit
  // timeout center aliases part sizes path hosts parts ", with a space after each name.
  std::string names;
#define SAMPLE_SAME(field) \
  if (!IsSame(a.field, b.field)) names += #field " "
  SAMPLE_SAME(revision);
  SAMPLE_SAME(title);
  SAMPLE_SAME(flag);
  SAMPLE_SAME(letter);
  SAMPLE_SAME(tiny);
  SAMPLE_SAME(port);
  SAMPLE_SAME(delta);
  SAMPLE_SAME(count);
  SAMPLE_SAME(ratio);
  SAMPLE_SAME(share);
  SAMPLE_SAME(color);
  SAMPLE_SAME(time);
  SAMPLE_SAME(name);
  SAMPLE_SAME(label);
  SAMPLE_SAME(tag);
  SAMPLE_SAME(unit);
  SAMPLE_SAME(bytes);
  SAMPLE_SAME(mac);
  SAMPLE_SAME(secret);
  SAMPLE_SAME(nothing);
  SAMPLE_SAME(number);
  SAMPLE_SAME(text);
  SAMPLE_SAME(first);
  SAMPLE_SAME(second);
  SAMPLE_SAME(values);
  SAMPLE_SAME(any);
  SAMPLE_SAME(point);
  SAMPLE_SAME(limit);
  SAMPLE_SAME(timeout);
  SAMPLE_SAME(center);
  SAMPLE_SAME(aliases);
  SAMPLE_SAME(part);
  SAMPLE_SAME(address);
  SAMPLE_SAME(ports);
  SAMPLE_SAME(corners);
  SAMPLE_SAME(sizes);
  SAMPLE_SAME(names);
  SAMPLE_SAME(path);
  SAMPLE_SAME(hosts);
  SAMPLE_SAME(addresses);
  SAMPLE_SAME(parts);
#undef SAMPLE_SAME
  return names;
}

}  // namespace sample
