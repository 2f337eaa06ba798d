// A kernel that answers as one with wireless devices once did.
#pragma once

#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <list>
#include <map>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "platform/network/wireless_devices.h"
#include "support/wait_for.h"

namespace network_services {

// The file has a line for each datagram, in hexadecimal: "> " a request, and behind it the "< "
// answers to it; "! " an event.
//
// There were four simulated radios. "wlan1" is connected to "Café", which two access points make.
// "wlan2" is switched off, and the others are access points themselves. Of each adapter's frequency
// bands only the messages with their abilities were kept.
class RecordedKernel {
 public:
  using Datagram = std::vector<char>;

  explicit RecordedKernel(const char* path) {
    std::ifstream file(path);
    std::vector<Datagram>* answers = nullptr;
    std::string kind, digits;
    while (file >> kind >> digits) {
      Datagram bytes;
      for (std::size_t i = 0; i < digits.size(); i += 2) {
        bytes.push_back(static_cast<char>(std::stoi(digits.substr(i, 2), nullptr, 16)));
      }
      if (kind == ">") answers = &answers_[bytes];
      if (kind == "<") answers->push_back(bytes);
      if (kind == "!") events_.push_back(bytes);
    }
  }
  ~RecordedKernel() {
    if (listener_ >= 0) close(listener_);
    for (std::thread& thread : threads_) thread.join();
  }

  oxu::platform::WirelessDevices Devices() {
    return oxu::platform::WirelessDevices([this](auto groups, auto* socket) {
      int ends[2];
      if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) std::abort();
      *socket = oxu::platform::NetlinkSocket(ends[0]);
      if (groups.empty()) {
        threads_.emplace_back([this, far_end = ends[1]] { Serve(far_end); });
      } else if (const int former = listener_.exchange(ends[1]); former >= 0) {
        close(former);
      }
      return oxu::platform::kNoError;
    });
  }

  // To whoever listens: the end of a scan, a connection and its end, or only so many of them.
  void SendEvents(std::size_t count = 3) const {
    for (const Datagram& event : std::span(events_).first(count)) {
      send(listener_, event.data(), event.size(), 0);
    }
  }

  // It loads its wireless code anew, and waits until somebody has noticed.
  void Reload() const {
    constexpr char kNewFamily[] = "\x20\0\0\0\x10\0\0\0\0\0\0\0\0\0\0\0\1\2\0\0\x0C\0\2\0nl80211";
    const int former = listener_;
    send(former, kNewFamily, sizeof kNewFamily, 0);
    oxu::WaitFor([&] { return listener_ != former; });
  }

  // From then on, whether access points have accepted the key.
  void AcceptKey(bool accept) { key_accepted_ = accept; }

  // From then on, an errno for requests to scan, and for those about an access point.
  void AnswerScans(int error) { scan_error_ = error; }
  void AnswerAboutPeers(int error) { peer_error_ = error; }

 private:
  void Serve(int far_end) const {
    constexpr std::size_t kCommand = 16;
    constexpr char kGetStation = 17, kTriggerScan = 33;
    Datagram request(4096);
    for (ssize_t size; (size = recv(far_end, request.data(), request.size(), 0)) > 0;) {
      const Datagram key(request.begin(), request.begin() + size);
      std::vector<Datagram> answers = answers_.at(key);
      const char command = key.at(kCommand);
      int error = 0;
      if (command == kTriggerScan) error = scan_error_;
      if (command == kGetStation) error = peer_error_;
      if (error != 0) {
        const char low = static_cast<char>(-error), high = '\xFF';
        answers = {{20, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, low, high, high, high}};
      }
      for (Datagram& answer : answers) {
        // The station's flags: a mask, and those of it that are set. The second one is the key's.
        constexpr char kFlags[] = {8 + 4, 0, 17, 0, '\xFE', 0, 0, 0, '\xAA'};
        const auto flags = std::ranges::search(answer, kFlags);
        if (!flags.empty() && !key_accepted_) flags.back() = '\xA8';
        send(far_end, answer.data(), answer.size(), 0);
      }
    }
    close(far_end);
  }

  std::map<Datagram, std::vector<Datagram>> answers_;
  std::vector<Datagram> events_;
  std::atomic<int> scan_error_ = 0;
  std::atomic<int> peer_error_ = 0;
  std::atomic<bool> key_accepted_ = true;
  std::list<std::thread> threads_;
  std::atomic<int> listener_ = -1;
};

}  // namespace network_services
