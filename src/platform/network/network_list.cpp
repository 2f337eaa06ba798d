/*
 * Makes a network of each adapter that reaches anything, corrects it by what the machine's
 * services say, and waits until any of this may have changed. Readings on any thread share words_
 * and categories_ under mutex_, while changes_ and services_ are used only by Advise and
 * WaitForChange, which belong to one thread. SetCategory wakes that thread through category_set_.
 * A reading that lacked an answer sets incomplete_, which shortens a wait so that the caller reads
 * again soon.
 */
#include "platform/network/network_list.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>

#include <oxu/runtime/text/text_convert.h>

#include "platform/network/adapters.h"
#include "platform/network/network_changes.h"
#include "platform/network/network_services.h"
#include "platform/threads/event.h"

namespace oxu::platform {
namespace {

bool IsLinkLocal(ipv4_t address) { return address.value >> 16 == 0xA9FE; }
// The prefix has ten bits, so first groups from 0xFE80 to 0xFEBF match.
bool IsLinkLocal(const ipv6_t& address) { return (address.group(0) & 0xFFC0) == 0xFE80; }

template <class Protocol>
std::uint32_t Reach(const Protocol& protocol, Connectivity subnet, Connectivity local,
                    Connectivity internet) {
  std::uint32_t reach = 0;
  for (const auto& network : protocol.networks) {
    reach |= IsLinkLocal(network.address) ? subnet : local;
  }
  return (reach & local) && protocol.has_default_route ? reach | internet : reach;
}

std::uint32_t ConnectivityOf(const Adapter& adapter) {
  if (!adapter.up || adapter.type == kInterfaceLoopback) return 0;
  return Reach(adapter.ipv4, kIpv4Subnet, kIpv4LocalNetwork, kIpv4Internet) |
         Reach(adapter.ipv6, kIpv6Subnet, kIpv6LocalNetwork, kIpv6Internet);
}

// Link-local addresses prove nothing, since they mean something only on their own link.
template <class Protocol>
bool SharesAddress(const Protocol& one, const Protocol& other) {
  return std::ranges::any_of(one.networks, [&](const auto& network) {
    return !IsLinkLocal(network.address) && std::ranges::count(other.networks, network) != 0;
  });
}

// What the machine's services have last said of a network.
struct Word {
  // Whether the word still holds: a cable pulled and plugged in again raises carrier_changes, and
  // may lead to another network even if the address is the same.
  bool IsOf(const Adapter& now) const {
    return adapter.index == now.index && adapter.carrier_changes == now.carrier_changes &&
           (SharesAddress(adapter.ipv4, now.ipv4) || SharesAddress(adapter.ipv6, now.ipv6));
  }

  Adapter adapter;
  // The connectivity bits to take away.
  std::uint32_t denied = 0;
  NetworkTrust trust = NetworkTrust::kPublic;
};

class SystemNetworkList final : public NetworkList {
 public:
  Error GetNetworks(std::vector<Network>* networks) override {
    std::vector<Adapter> adapters;
    if (const Error error = ReadAdapters(&adapters)) return error;
    networks->clear();
    // Asked without the lock, as the answers may take a while and SetCategory shouldn't have to
    // wait for them.
    NetworkServices services;
    std::vector<Word> words;
    for (Adapter& adapter : adapters) {
      const std::uint32_t connectivity = ConnectivityOf(adapter);
      if (connectivity == 0) continue;
      // Starts from the last word and replaces each half only if its service answers, so one that
      // is silent doesn't undo what the other says.
      Word word = LastWordOn(adapter);
      word.denied = services.Denied(adapter.name).value_or(word.denied);
      word.trust = services.GetTrust(adapter.name).value_or(word.trust);
      networks->push_back({NetworkGuid(adapter.name),
                           std::u16string(text::ToWideLossy(adapter.name)),
                           word.trust,
                           connectivity & ~word.denied,
                           {AdapterGuid(adapter.name)}});
      // Moved only now, since the name is needed up to here.
      word.adapter = std::move(adapter);
      words.push_back(std::move(word));
    }
    if (!services.complete()) incomplete_ = true;

    // The words are replaced as a whole, which forgets networks that are gone. They keep what the
    // services said; the host's categories go into the result alone.
    const std::lock_guard lock(mutex_);
    words_ = std::move(words);
    for (Network& network : *networks) {
      const auto told = categories_.find(network.name);
      if (told != categories_.end()) network.category = told->second;
    }
    return kNoError;
  }

  // Kept by name for as long as the list lives, whether or not there is such a network now.
  void SetCategory(std::u16string_view name, NetworkTrust category) override {
    const std::lock_guard lock(mutex_);
    categories_[std::u16string(name)] = category;
    category_set_.Set();
  }

  Error Advise() override {
    WatchServices();
    return changes_.Open(NetworkChanges::kAll);
  }

  Error WaitForChange(Waitable& stop, std::uint32_t milliseconds) override {
    constexpr std::size_t kStop = 0, kServices = 3;
    // `which` starts as kServices only to enter the loop. Later that value means that the bus has
    // stirred or is due for another look, and the next round finds out whether there is news.
    for (std::size_t which = kServices; which == kServices;) {
      if (stop.Wait(0)) return kOperationAborted;  // before what may take long
      if (!services_->connected()) {
        WatchServices();
        if (services_->connected()) return kNoError;  // they may have had news before
      }
      // What came while the connection was asked lies in it and no longer signals.
      if (services_->TakeSignals()) return kNoError;
      // The order gives kStop and kServices their values. The bus comes last because it may have
      // no signal, and then index 3 can't come up.
      std::vector<Waitable*> things = {&stop, &category_set_, changes_.signal()};
      if (Waitable* const signal = services_->signal()) things.push_back(signal);
      // The exchange clears the mark, so that one incomplete reading shortens one wait. While the
      // bus is missing the mark is left for later.
      const std::uint32_t pause = !services_->connected()       ? kBusPauseMs
                                  : incomplete_.exchange(false) ? kAnswerPauseMs
                                                                : kForever;
      const Error error = WaitForAny(things, &which, std::min(milliseconds, pause));
      // The pause ran out, not the caller's time. The pause for an answer isn't caught here: its
      // kTimeout goes to the caller, who is to read again.
      if (error == kTimeout && pause == kBusPauseMs && milliseconds > pause) {
        which = kServices;  // once more, with another look for the bus
      } else if (error) {
        return error;
      }
      if (which == kStop) return kOperationAborted;
    }
    // Before the caller reads, so that a change during the reading signals again.
    changes_.Reset();
    return kNoError;
  }

 private:
  // Match rules belong to a connection, so a new one needs them all again.
  void WatchServices() {
    services_.emplace();
    WatchNetworkServices(*services_);
  }

  // Returns a copy, because another reading may replace words_ once the lock is released.
  Word LastWordOn(const Adapter& adapter) {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find_if(words_, [&](auto& word) { return word.IsOf(adapter); });
    return found == words_.end() ? Word() : *found;
  }

  // firewalld takes some seconds to start, and doesn't tell when it has.
  static constexpr std::uint32_t kAnswerPauseMs = 3000;
  // Between looks for a bus that is missing.
  static constexpr std::uint32_t kBusPauseMs = 10'000;

  NetworkChanges changes_;
  std::optional<SystemBus> services_;
  Event category_set_{Event::kAutoReset};
  std::atomic<bool> incomplete_ = false;  // a reading, for want of an answer
  std::mutex mutex_;
  std::map<std::u16string, NetworkTrust> categories_;  // the host's, which go before the services'
  std::vector<Word> words_;
};

}  // namespace

std::unique_ptr<NetworkList> MakeSystemNetworkList() {
  return std::make_unique<SystemNetworkList>();
}

}  // namespace oxu::platform
