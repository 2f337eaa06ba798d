// The host enumerator's port scanner, which runs in another process too.
#pragma once

#include <cstdint>

#include <oxu/runtime/object.h>
#include <oxu/runtime/value/range.h>
#include <oxu/serialization/address_records.h>

namespace network_host_enumerator {

struct PortRange {
  std::uint16_t startPortNumber = 0;
  std::uint16_t portsCount = 0;
};
OXU_RECORD(PortRange, 0xFC28CFF7, startPortNumber, portsCount);

struct TcpScanOptions {
  oxu::optional_t<std::uint32_t> tcpConnectTimeout;
};
OXU_RECORD(TcpScanOptions, 0x4F381723, tcpConnectTimeout);

// Its proxy raises CheckResultFailedException when a call fails, and does so at once unless the
// connection has both kStubsPassExceptions and kProxiesMayRaise.
struct IPortScanCallback : oxu::Interface<0xF96DECB7> {
  virtual void OnPortFound(const oxu::ip_t& host, std::uint16_t port) = 0;
  virtual void OnHostScanned(const oxu::ip_t& host, oxu::range_t<const std::uint16_t*> ports) = 0;
  virtual void OnProgress(std::uint32_t progress) = 0;
  virtual void OnFinished() = 0;
};

struct IPortScanControl : oxu::Interface<0xDA7C4623> {
  virtual oxu::result_t Wait() = 0;
  virtual oxu::result_t WaitFor(std::uint32_t milliseconds) = 0;
  virtual oxu::result_t Cancel() = 0;
};

struct IPortScanner : oxu::Interface<0x97F41D62> {
  virtual oxu::result_t ScanPorts(oxu::range_t<const oxu::ip_t*> hosts,
                                  oxu::range_t<const std::uint16_t*> ports,
                                  IPortScanCallback* callback, IPortScanControl** control,
                                  const oxu::optional_t<TcpScanOptions>& options) = 0;
  virtual oxu::result_t ScanPortRanges(oxu::range_t<const oxu::ip_t*> hosts,
                                       oxu::range_t<const PortRange*> ports,
                                       IPortScanCallback* callback, IPortScanControl** control,
                                       const oxu::optional_t<TcpScanOptions>& options) = 0;
};

}  // namespace network_host_enumerator
