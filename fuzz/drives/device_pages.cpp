// The pages of a drive, and the database's word on how to read them.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "platform/drives/storage_transport.h"
#include "system_services/drives/pages/identify_data.h"
#include "system_services/drives/pages/smart_pages.h"

namespace {

using namespace oxu;
using namespace oxu::drives;
using Input = std::span<const std::uint8_t>;

// Zero where the input has ended.
template <class T>
T Take(Input& input) {
  // Starts as zeros, of which only the bytes at hand are overwritten: with 3 left, a value of 4
  // bytes gets those and one zero, and the input is then empty.
  T value{};
  const std::size_t size = std::min(sizeof value, input.size());
  // An empty span may hold a null pointer, which memcpy must not be given even for no bytes.
  if (size != 0) std::memcpy(&value, input.data(), size);
  input = input.subspan(size);
  return value;
}

// Holds for whatever the input was; abort makes the fuzzer keep an input that breaks it.
void Check(const SmartInformation& smart) {
  if (!smart.health || *smart.health > 100 || smart.attributes.size() > 30) std::abort();
}

// Lays up to three descriptors and three formula items from the input over the built-in knowledge,
// so the rows of the database vary along with the pages.
void ReadAttributes(Input input) {
  DriveRecord record;
  record.data.driveType = Take<std::uint8_t>(input) % 3;
  record.match = BuiltInKnowledge(record.data.driveType);
  for (int rows = Take<std::uint8_t>(input) % 4; rows > 0; --rows) {
    const auto id = Take<std::uint8_t>(input);
    record.match.descriptors[id] = Take<AttributeDescriptor>(input);
  }
  for (int rows = Take<std::uint8_t>(input) % 4; rows > 0; --rows) {
    record.match.formula.push_back(Take<HealthFormulaItem>(input));
  }
  const auto attributes = Take<DrivePage>(input);
  // Has to be asked before the next Take, which would make a page of zeros from an empty input.
  const bool has_thresholds = !input.empty();
  const auto thresholds = Take<DrivePage>(input);
  Check(ProcessSmartData(record, attributes, has_thresholds ? &thresholds : nullptr, nullptr));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  Input input(data, size);
  DriveRecord record;
  // The first byte picks the parser: 7 % 5 goes to case 2, and an empty input to case 0.
  switch (Take<std::uint8_t>(input) % 5) {
    case 0:
      CheckIdentifyData(record, Take<DrivePage>(input), nullptr);
      break;
    case 1:
      ReadAttributes(input);
      break;
    case 2: {
      const auto page = Take<NvmeIdentifyPage>(input);
      ReadNvmeController(record, page);
      GetNvmeCapacity(page);
      break;
    }
    case 3:
      Check(ProcessNvmeLog(record, Take<DrivePage>(input), nullptr));
      break;
    default: {
      platform::AtaTaskFile registers;
      // Gets the rest at its real length, not filled up with zeros like the pages.
      platform::ReadAtaRegisters(input, &registers);
    }
  }
  return 0;
}
