// Pages as drives answer them.
#pragma once

#include <algorithm>
#include <numeric>
#include <string>
#include <vector>

#include <oxu/system_services/drives/system_drive_information.h>

namespace oxu::drives {

// Writes the lowest byte first: 0x1234 in two bytes becomes 34 12. A number that runs past the
// page makes at() throw.
template <std::size_t kSize>
void PutNumber(std::array<std::uint8_t, kSize>& page, std::size_t at, std::size_t bytes,
               std::uint64_t value) {
  for (; bytes > 0; --bytes, value >>= 8) page.at(at++) = value & 0xFF;
}

// Makes the bytes of the page add up to 0 modulo 256: a sum of 0x1A5 needs 0x5B. It has to be the
// last change to a page.
inline DrivePage WithChecksum(DrivePage page) {
  page.back() = -std::accumulate(page.begin(), page.end() - 1, 0) & 0xFF;
  return page;
}

inline DrivePage AtaIdentify(std::string model, std::string serial, int rotation = 7200) {
  DrivePage page{};
  const auto put = [&](std::size_t at, std::size_t length, std::string text) {
    text.resize(length, ' ');
    // ATA swaps the two characters of each 16-bit word, so "FW01" is stored as "WF10".
    for (std::size_t i = 0; i < length; ++i) page[at + (i ^ 1)] = text[i];
  };
  put(20, 20, serial);
  put(46, 8, "FW01");
  put(54, 40, model);
  PutNumber(page, 2 * 217, 2, rotation);
  page[510] = 0xA5;
  return WithChecksum(page);
}

struct Attribute {
  std::uint8_t id;
  std::uint64_t raw;
  std::uint8_t current = 100;
  std::uint8_t threshold = 0;
  bool pre_failure = false;
};

struct SmartPages {
  DrivePage attributes{};
  DrivePage thresholds{};
};

// The thresholds are in the opposite order.
inline SmartPages AtaSmart(const std::vector<Attribute>& attributes) {
  SmartPages pages;
  // There is room for 30 entries of 12 bytes. Thresholds are filled from the last slot down, so a
  // reader has to pair them by id, not by position.
  std::size_t at = 2, threshold_at = 2 + 12 * 29;
  for (const Attribute& attribute : attributes) {
    pages.attributes[at] = pages.thresholds[threshold_at] = attribute.id;
    pages.attributes[at + 1] = attribute.pre_failure;
    pages.attributes[at + 3] = pages.attributes[at + 4] = attribute.current;
    PutNumber(pages.attributes, at + 5, 6, attribute.raw);
    pages.thresholds[threshold_at + 1] = attribute.threshold;
    at += 12, threshold_at -= 12;
  }
  return {WithChecksum(pages.attributes), WithChecksum(pages.thresholds)};
}

inline NvmeIdentifyPage NvmeController(std::string model, std::string serial) {
  NvmeIdentifyPage page{};
  // Serial number, model and firmware are padded with spaces. A serial number over 20 characters
  // would be overwritten by the model.
  std::fill_n(&page[4], 68, ' ');
  std::copy(serial.begin(), serial.end(), &page[4]);
  std::copy(model.begin(), model.end(), &page[24]);
  // Critical temperature in kelvin, here 85 degrees Celsius.
  PutNumber(page, 268, 2, 273 + 85);
  return page;
}

inline DrivePage NvmeLog(std::uint8_t percent_used, std::uint16_t kelvin) {
  DrivePage page{};
  PutNumber(page, 1, 2, kelvin);
  page[3] = 30, page[4] = 10, page[5] = percent_used;
  // Data units count 1000 sectors of 512 bytes each.
  PutNumber(page, 32, 8, 9'511'859);
  PutNumber(page, 48, 8, 7'773'431);
  PutNumber(page, 112, 8, 266);
  PutNumber(page, 128, 8, 2401);
  return page;
}

}  // namespace oxu::drives
