#include "system_services/drives/system/nvme_access.h"

#include <algorithm>
#include <string>

#include "system_services/drives/pages/drive_trace.h"
#include "system_services/drives/pages/page_bytes.h"

namespace oxu::drives {
namespace {

using platform::NvmeCommand;
using platform::NvmeRoute;
using Buffer = std::span<std::uint8_t>;

constexpr Query kProtocolQuery{0x002D1400, "IOCTL_STORAGE_QUERY_PROPERTY"};
constexpr Query kMiniportQuery{0x0004D008, "IOCTL_SCSI_MINIPORT"};
constexpr Query kScsiQuery{0x0004D004, "IOCTL_SCSI_PASS_THROUGH"};

constexpr std::uint32_t kAllNamespaces = 0xFFFFFFFF;
constexpr NvmeCommand kIdentifyController{0x06, 0, 1};
constexpr NvmeCommand kGetHealthLog{0x02, kAllNamespaces, 0x007F0002};

enum class NvmePage { kController, kLog };

result_t SendAdmin(DriveSession& session, NvmeRoute route, const NvmeCommand& command, Buffer page,
                   std::string_view detail = "") {
  std::ranges::fill(page, 0);
  const Query& query = route == NvmeRoute::kDriver ? kProtocolQuery : kMiniportQuery;
  return session.Run(query, detail, [&](platform::StorageDevice& device) {
    return device.SendNvme(route, command, page);
  });
}

result_t SendToBridge(DriveSession& session, PageBytes block, Buffer data, std::string_view detail,
                      bool to_device = false) {
  return session.Run(kScsiQuery, detail, [&](platform::StorageDevice& device) {
    return device.SendScsi({block, data, /*timeout_seconds=*/2, to_device});
  });
}

// Tells the bridge what is wanted, then fetches 512 bytes of it.
result_t AskInTwoPhases(DriveSession& session, const std::string& maker, NvmePage which,
                        PageBytes out_block, DrivePage question, PageBytes in_block, Buffer page) {
  const std::string detail = " for " + maker + (which == NvmePage::kLog ? "/Smart" : "/Identify");
  const result_t result = SendToBridge(session, out_block, question, detail + "/OUT", true);
  if (Failed(result)) return result;
  return SendToBridge(session, in_block, page.first(question.size()), detail + "/IN");
}

result_t AskSamsung(DriveSession& session, NvmePage which, Buffer page) {
  const bool log = which == NvmePage::kLog;
  const std::uint8_t request = log ? 0x06 : 0x05;
  const std::uint8_t out_block[16] = {0xB5, 0xFE, 0, request, 0, 0, 0, 0, 0, 0x40};
  const std::uint8_t in_block[16] = {0xA2, 0xFE, 0, request, 0, 0, 0, 0, 0x01};
  const DrivePage question = log ? DrivePage{2, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF} : DrivePage{1};
  return AskInTwoPhases(session, "Samsung", which, out_block, question, in_block, page);
}

result_t AskJMicron(DriveSession& session, NvmePage which, Buffer page) {
  constexpr std::uint8_t kOutBlock[12] = {0xA1, 0x80, 0, 0, 2};
  constexpr std::uint8_t kInBlock[12] = {0xA1, 0x82, 0, 0, 2};
  // The signature, and from byte 8 on an admin command.
  DrivePage question = {'N', 'V', 'M', 'E'};
  if (which == NvmePage::kLog) {
    question[8] = 0x02, question[10] = 0x56;
    std::fill_n(&question[12], 4, 0xFF);
    question[33] = 0x40, question[34] = 0x7A;
    question[48] = 0x02, question[50] = 0x7F;
  } else {
    question[8] = 0x06, question[48] = 0x01;
  }
  const result_t result =
      AskInTwoPhases(session, "JMicron", which, kOutBlock, question, kInBlock, page);
  // A bridge that has nothing to tell may hand the question back.
  if (std::ranges::equal(page.first(question.size()), question)) std::ranges::fill(page, 0);
  return result;
}

result_t AskASMedia(DriveSession& session, NvmePage which, Buffer page) {
  constexpr std::uint8_t kBlocks[2][16] = {{0xE6, 0x06, 0, 0x01},
                                           {0xE6, 0x02, 0, 0x02, 0, 0, 0, 0x7F}};
  return SendToBridge(session, kBlocks[which == NvmePage::kLog], page, " for ASMedia NVMe");
}

result_t AskRealtek(DriveSession& session, NvmePage which, Buffer page) {
  constexpr std::uint8_t kBlocks[2][16] = {{0xE4, 0, 0x10, 0x06, 0x01}, {0xE4, 0, 0x02, 0x02}};
  return SendToBridge(session, kBlocks[which == NvmePage::kLog], page, " for Realtek NVMe");
}

result_t AskSamsung951(DriveSession& session, NvmePage, Buffer page) {
  return SendAdmin(session, NvmeRoute::kSamsung951, {0x02, kAllNamespaces, 2}, page,
                   " for Samsung 951");
}

template <NvmeRoute kRoute>
result_t AskIntel(DriveSession& session, NvmePage which, Buffer page) {
  return SendAdmin(session, kRoute, which == NvmePage::kLog ? kGetHealthLog : kIdentifyController,
                   page, kRoute == NvmeRoute::kIntel ? " for Intel NVMe" : " for Intel RST NVMe");
}

struct VendorPath {
  const char* name;
  std::uint32_t hint;
  result_t (*ask)(DriveSession& session, NvmePage which, Buffer page);
  bool identifies = true;
};

// Both in the order of the attempts.
constexpr VendorPath kBridgePaths[] = {
    {"JMicron ", kDriveHintJMicron, AskJMicron},
    {"ASMedia ", kDriveHintASMedia, AskASMedia},
    {"Realtek ", kDriveHintRealtek, AskRealtek},
};
constexpr VendorPath kDriverPaths[] = {
    {"Samsung ", kDriveHintSamsung, AskSamsung},
    {"Samsung 951 ", kDriveHintSamsung, AskSamsung951, false},
    {"Intel ", kDriveHintIntel, AskIntel<NvmeRoute::kIntel>},
    {"Intel RST ", kDriveHintIntelRst, AskIntel<NvmeRoute::kIntelRst>},
};

std::span<const VendorPath> VendorPaths(std::uint32_t hints) {
  if (hints & kDriveHintUsb) return kBridgePaths;
  return kDriverPaths;
}

// Turns a success without data into a failure.
result_t RequireData(DriveSession& session, result_t result, PageBytes page, const char* maker,
                     const char* what) {
  if (Failed(result) || !IsAllZero(page)) return result;
  DriveTrace(session.tracer(), kTraceError) << maker << "Nvme " << what << " data is empty";
  return eUnspecified;
}

bool TakePath(DriveSession& session, const VendorPath& path, NvmePage which, Buffer page) {
  std::ranges::fill(page, 0);
  return Succeeded(RequireData(session, path.ask(session, which, page), page, path.name,
                               which == NvmePage::kLog ? "smart" : "identify controller"));
}

}  // namespace

result_t IdentifyNvmeController(DriveSession& session, NvmeIdentifyPage& page,
                                std::uint32_t& hints) {
  const std::uint32_t usb = session.hints() & kDriveHintUsb;
  if (usb) {
    hints = usb;
  } else {
    const result_t result = SendAdmin(session, NvmeRoute::kDriver, kIdentifyController, page);
    if (Succeeded(RequireData(session, result, page, "", "identify controller"))) return sOk;
  }
  for (const VendorPath& path : VendorPaths(session.hints())) {
    if (!path.identifies) continue;
    if (path.hint == kDriveHintSamsung && (session.hints() & kDriveHintIntelRstVmd)) continue;
    if (TakePath(session, path, NvmePage::kController, page)) {
      hints = usb | path.hint;
      return sOk;
    }
  }
  return session.Exhausted(eNotSupported);
}

result_t IdentifyNvmeNamespace(DriveSession& session, std::uint32_t namespace_id,
                               NvmeIdentifyPage& page) {
  if (session.hints() & kDriveHintUsb) return eNotSupported;
  const result_t result = SendAdmin(session, NvmeRoute::kDriver, {0x06, namespace_id, 0}, page);
  return RequireData(session, result, page, "", "identify namespace");
}

result_t ReadNvmeLog(DriveSession& session, DrivePage& page) {
  for (const VendorPath& path : VendorPaths(session.hints())) {
    const bool named = path.hint == (session.hints() & kDriveHintNvmeAccess);
    if (named && TakePath(session, path, NvmePage::kLog, page)) return sOk;
  }
  if (session.hints() & kDriveHintUsb) return session.Exhausted(eNotSupported);

  NvmeCommand of_controller = kGetHealthLog;
  of_controller.namespace_id = 0;
  result_t result = SendAdmin(session, NvmeRoute::kDriver, of_controller, page, " with SubValue=0");
  if (Failed(result)) result = SendAdmin(session, NvmeRoute::kDriver, kGetHealthLog, page);
  return RequireData(session, result, page, "", "smart");
}

}  // namespace oxu::drives
