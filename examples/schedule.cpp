// Sets a schedule, and is called by it after a restart: the kit keeps schedules in the data folder.
#include <cstdio>
#include <semaphore>

#include <oxu/host/explain.h>
#include <oxu/host/host.h>
#include <oxu/services/scheduler.h>

using namespace oxu;

// This id ties the two hosts together: the schedule is stored for it, and the receiver must be
// attached under the same one to be called.
constexpr schedule_receiver_id_t kReceiver = {'e', 'x', 'a', 'm', 'p', 'l', 'e'};

struct Receiver : Implements<IScheduleReceiver> {
  result_t OnSchedule(std::uint32_t) override {
    called.release();
    return sOk;
  }
  std::counting_semaphore<> called{0};
};

int main() try {
  // Declared first and so destroyed last, since both hosts below work in its folder.
  const host::Host keeper;  // of a temporary folder
  const host::HostOptions options{.data_folder = keeper.data_folder()};
  {
    // This host ends with the block, before the next one opens the same data folder.
    const host::Host host(options);
    SecondsSchedule every_second;
    every_second.periodInSeconds = 1;
    ThrowIfFailed(host.Get<IScheduler>()->SetSchedule(kReceiver, 1, every_second));
    std::printf("a schedule is set for every second\n");
  }
  const host::Host host(options);
  const auto receiver = MakeObject<Receiver>();
  ThrowIfFailed(host.Get<IScheduler>()->AttachReceiver(kReceiver, receiver.get()));
  ThrowIfFailed(host.Get<IScheduler>()->StartScheduling());
  // The semaphore starts at 0 and counts, so a call that comes before this wait is not lost.
  receiver->called.acquire();
  std::printf("it was kept over the restart: the receiver was called\n");
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", host::Explain(error).c_str());
  return 1;
}
