// The promise of every keyed store: what a writer was told is stored outlives him.
#pragma once

#include <atomic>
#include <cstdlib>
#include <string>

#include <gtest/gtest.h>

#include "support/processes.h"

namespace oxu {

// Several processes write ever later versions under keys of their own until they are killed.
// `open_to_write()` answers a function that stores a text under a key and tells whether it did, and
// `open_to_read()` one that answers what is stored.
template <class OpenToWrite, class OpenToRead>
void ExpectKilledWritersLoseNothing(OpenToWrite open_to_write, OpenToRead open_to_read) {
  constexpr int kWriters = 3, kKeys = 40;
  struct Journal {
    std::atomic<int> begun[kWriters][kKeys], stored[kWriters][kKeys], refused;
  };
  KilledProcesses<Journal> processes;
  Journal& journal = processes.journal();
  const auto name = [](int writer, int key) { return std::to_string(writer * kKeys + key); };
  const int killed = processes.Run(kWriters, [&](int writer) {
    const auto store = open_to_write();
    for (int key = 0;; key = (key + 1) % kKeys) {
      const int version = ++journal.begun[writer][key];
      if (store(name(writer, key), std::to_string(version))) {
        journal.stored[writer][key] = version;
      } else {
        ++journal.refused;
      }
    }
  });
  EXPECT_GT(killed, 0);
  const auto read = open_to_read();
  for (int writer = 0; writer < kWriters; ++writer) {
    for (int key = 0; key < kKeys; ++key) {
      const int version = std::atoi(read(name(writer, key)).c_str());
      EXPECT_GE(version, journal.stored[writer][key]);
      EXPECT_LE(version, journal.begun[writer][key]);
    }
  }
  EXPECT_EQ(journal.refused, 0);
}

}  // namespace oxu
