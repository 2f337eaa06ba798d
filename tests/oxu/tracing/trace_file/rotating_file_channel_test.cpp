/*
 * Runs a rotating trace file channel on a real temporary folder and checks which files it leaves
 * and which lines are in them. A typical test fills in the settings, perhaps plants files with
 * Put(), writes lines and compares Files() with what it expects. The first Write() makes the
 * channel, so the settings have to be in place before it. Files() destroys the channel, and the
 * next Write() makes a new one on the same folder. Further tests bring in child processes, other
 * users and failing memory, and one checks the rule for periods without a channel.
 */
#include "oxu/tracing/trace_file/rotating_file_channel.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <map>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "oxu/tracing/trace_file/open_trace_file.h"
#include "oxu/tracing/trace_file/rotating_file_channel_factory.h"
#include "oxu/tracing/trace_file/rotation.h"
#include "platform/process/identity.h"
#include "support/failing_memory/failing_memory.h"
#include "support/processes.h"
#include "support/temporary_folder.h"
#include "trace_lines.h"

namespace oxu {
namespace {

using testing::ElementsAre;
using testing::Pair;

class RotatingFileChannelTest : public testing::Test {
 protected:
  RotatingFileChannelTest() {
    settings_.folder = folder_.Name("logs");
    settings_.base_name = u"t";
  }

  // Makes the channel on first use and after each reset, with the settings as they are then. The
  // result is checked here, so a test for a failure passes the code it expects.
  void Write(std::string_view message, datetime_t time = datetime::Current(),
             result_t result = sOk) {
    if (!channel_) channel_ = MakeObject<RotatingFileChannel>(settings_, shared_);
    const TraceChannelRecord record = Line(message, time);
    EXPECT_EQ(channel_->Write(&record), result) << message;
  }
  // Makes a closed file with one line.
  void Put(const std::string& name, const std::string& message) {
    // Files are often planted before there is a channel, so the folder may not exist yet.
    std::filesystem::create_directories(folder_.path() / "logs");
    folder_.Write("logs/" + name, "INF\t" + message + "\r\n");
  }
  // All messages, by file.
  std::map<std::string, std::vector<std::string>> Files() {
    // The files are read as the channel leaves them when it ends, and the next Write() starts with
    // a new channel.
    channel_.reset();
    // The map sorts by name, on which the expected lists rely. A dot sorts before an underscore,
    // so t.log comes before t_0001.log, and names with a time come in order of time.
    std::map<std::string, std::vector<std::string>> files;
    for (const auto& entry : std::filesystem::directory_iterator(folder_.path() / "logs")) {
      const std::string name = entry.path().filename();
      files[name] = MessagesIn(folder_.Read("logs/" + name));
    }
    return files;
  }

  // What a process of its own does.
  [[noreturn]] void WriteNumbered(int process, int lines) noexcept {
    {
      // The block ends the channel before _exit(), which runs no destructors.
      const auto channel = MakeObject<RotatingFileChannel>(settings_, false);
      for (int i = 0; i < lines; ++i) {
        const std::string message = std::to_string(process) + " " + std::to_string(i);
        const TraceChannelRecord record = Line(message);
        if (channel->Write(&record) != sOk) _exit(1);
      }
    }
    _exit(0);
  }

  // Comes before channel_, so that the channel is destroyed while the folder is still there.
  TemporaryFolder folder_;
  RotatingFileChannelSettings settings_;
  bool shared_ = false;
  ObjectPtr<RotatingFileChannel> channel_;
};

TEST_F(RotatingFileChannelTest, NamesFilesAfterTheirFirstLine) {
  settings_.maximum_file_size = 1;  // a file for each line
  const datetime_t time = WallTime(2024, 3, 9, 14, 5, 7);
  Write("one", time);
  // The second file begins in the same second as the first, so its name is taken and it gets
  // _0001. The third begins a second later and needs no number.
  Write("two", time);
  Write("three", {time.ticks + datetime::kSecond});
  EXPECT_THAT(Files(), ElementsAre(Pair("t2024-03-09T140507.log", ElementsAre("one")),
                                   Pair("t2024-03-09T140507_0001.log", ElementsAre("two")),
                                   Pair("t2024-03-09T140508.log", ElementsAre("three"))));
}

// The former t.log moves to the number after the highest one in the folder, here 2 + 1 = 3, and
// the numbered files stay where they are.
TEST_F(RotatingFileChannelTest, OlderFilesOfFixedNameAreNumbered) {
  settings_.naming = kTraceFileFixed;
  Put("t.log", "newest");
  Put("t_0002.log", "2");
  Put("t_0001.log", "1");
  Write("next");
  EXPECT_THAT(
      Files(),
      ElementsAre(Pair("t.log", ElementsAre("next")), Pair("t_0001.log", ElementsAre("1")),
                  Pair("t_0002.log", ElementsAre("2")), Pair("t_0003.log", ElementsAre("newest"))));
}

// After 9999 the numbers begin again at 1. Writing "a" moves "newest" to t_0001.log in place of
// "oldest". Writing "b" then moves "a" to t_0002.log in place of "old", while t_9999.log stays.
TEST_F(RotatingFileChannelTest, NumbersBeginAnewAndOldestFileGoes) {
  settings_.naming = kTraceFileFixed;
  settings_.maximum_file_size = 1;
  Put("t_0001.log", "oldest");
  Put("t_0002.log", "old");
  Put("t_9999.log", "9999");
  Put("t.log", "newest");
  Write("a");
  Write("b");
  EXPECT_THAT(
      Files(),
      ElementsAre(Pair("t.log", ElementsAre("b")), Pair("t_0001.log", ElementsAre("newest")),
                  Pair("t_0002.log", ElementsAre("a")), Pair("t_9999.log", ElementsAre("9999"))));
}

TEST_F(RotatingFileChannelTest, FixedNameComesBackWhenFilesWereRemoved) {
  settings_.naming = kTraceFileFixed;
  settings_.maximum_file_size = 1;
  Put("t_0002.log", "2");
  Write("a");
  // The channel still has this file open, which Linux allows. "b" then finds the name t.log free
  // and takes it, and "c" moves "b" to 3, the number after 2.
  std::filesystem::remove(folder_.path() / "logs/t.log");
  Write("b");
  Write("c");
  EXPECT_THAT(Files(),
              ElementsAre(Pair("t.log", ElementsAre("c")), Pair("t_0002.log", ElementsAre("2")),
                          Pair("t_0003.log", ElementsAre("b"))));
}

TEST_F(RotatingFileChannelTest, DeletesWhatIsBeyondTheLimits) {
  // Zero means no limit. The file being written stays even if it alone is over the limit, as with
  // a total of 1. An old file has 4 + 203 + 2 = 209 bytes, so three of them, 627 bytes, leave room
  // for the new file within 900, but four, 836 bytes, don't.
  const struct {
    std::uint32_t files;
    std::uint64_t total;
    std::vector<std::string> left;
  } cases[] = {
      {3, 0, {"4", "5", "next"}},
      {1, 0, {"next"}},
      {0, 1, {"next"}},
      {0, 900, {"3", "4", "5", "next"}},
      {0, 0, {"1", "2", "3", "4", "5", "next"}},
  };
  for (const auto& [files, total, left] : cases) {
    std::filesystem::remove_all(folder_.path() / "logs");
    for (int i = 1; i <= 5; ++i) {
      const std::string number = std::to_string(i);
      // The line feeds only add to the size. MessagesIn() skips empty lines, so the number is the
      // one message found.
      Put("t2024-01-0" + number + "T000000.log", number + "\r\n" + std::string(200, '\n'));
    }
    Put("t2024-01-01.log", "not one of the series");
    settings_.maximum_files = files;
    settings_.maximum_total_size = total;
    Write("next");
    std::vector<std::string> messages;
    // The files come in order of their dates, and the one written just now comes last, as in the
    // lists above.
    for (const auto& [name, found] : Files()) {
      if (name != "t2024-01-01.log") messages.push_back(found.at(0));
    }
    EXPECT_EQ(messages, left) << files << " files, " << total << " bytes";
  }
}

TEST_F(RotatingFileChannelTest, LineThatWouldBeTooMuchBeginsTheNextFile) {
  settings_.maximum_file_size = 1000;
  // With prefix and line end a line takes 4 + 450 + 2 = 456 bytes. Two of them would leave 88 of
  // the 1000 bytes for whatever else is in the file, such as header and footer.
  const std::string text(450, 'x');
  for (int i = 0; i < 5; ++i) Write(text, WallTime(2024, 1, 1 + i));
  for (const auto& [name, messages] : Files()) {
    // Files() has ended the channel by now, so the size includes what is added on closing.
    EXPECT_LE(std::filesystem::file_size(folder_.path() / "logs" / name), 1000u);
    EXPECT_EQ(messages.size(), 1u);
  }
}

// What counts is whether the clock has passed into another hour, day, week or month, not how much
// time has gone by. Noon on the next day is in another hour although the hour hand shows the same.
TEST(RotationTest, PeriodsEndByTheClockOnTheWall) {
  const auto at = [](std::uint16_t month, std::uint16_t day, std::uint16_t hour,
                     std::uint16_t minute = 0) {
    return *datetime::JoinTime({2024, month, 0, day, hour, minute, 0, 0});
  };
  const datetime_t wednesday = at(3, 6, 12);
  // A line from a second before the file began, as after a small correction of the clock, doesn't
  // end the period, but one from the hour before does. Weeks begin on Monday: for a file from
  // Wednesday, March 6, the Sunday, March 10, still belongs to it and Monday, March 11, at
  // midnight doesn't.
  const struct {
    std::uint32_t period;
    datetime_t begun, line;
    bool over;
  } cases[] = {
      {kTraceFileForever, wednesday, at(12, 1, 0), false},
      {kTraceFileHourly, wednesday, at(3, 6, 12, 59), false},
      {kTraceFileHourly, wednesday, at(3, 6, 13), true},
      {kTraceFileHourly, wednesday, at(3, 7, 12), true},
      {kTraceFileHourly, at(3, 6, 13), {at(3, 6, 13).ticks - datetime::kSecond}, false},
      {kTraceFileHourly, wednesday, at(3, 6, 11), true},
      {kTraceFileDaily, wednesday, at(3, 6, 23, 59), false},
      {kTraceFileDaily, wednesday, at(3, 7, 0), true},
      {kTraceFileDaily, wednesday, at(4, 6, 12), true},
      {kTraceFileWeekly, wednesday, at(3, 10, 23), false},
      {kTraceFileWeekly, wednesday, at(3, 11, 0), true},
      {kTraceFileWeekly, at(3, 4, 12), at(3, 10, 0), false},
      {kTraceFileWeekly, at(3, 4, 12), at(3, 11, 13), true},
      {kTraceFileMonthly, wednesday, at(3, 31, 23), false},
      {kTraceFileMonthly, wednesday, at(4, 1, 0), true},
  };
  for (const auto& [period, begun, line, over] : cases) {
    EXPECT_EQ(IsPeriodOver(period, begun, line), over)
        << period << " " << datetime::ToText(begun).c_str() << " "
        << datetime::ToText(line).c_str();
  }
}

TEST_F(RotatingFileChannelTest, ContinuesTheNewestFile) {
  settings_.continue_newest = true;
  settings_.period = kTraceFileDaily;
  Write("one", WallTime(2024, 3, 9, 14));
  // Ends the channel as a restart would. The next one goes on with the file from 14:00, since
  // 15:00 is on the same day, while the line from March 10 begins a new file.
  channel_.reset();
  Write("two", WallTime(2024, 3, 9, 15));
  channel_.reset();
  Write("three", WallTime(2024, 3, 10, 1));
  EXPECT_THAT(Files(), ElementsAre(Pair("t2024-03-09T140000.log", ElementsAre("one", "two")),
                                   Pair("t2024-03-10T010000.log", ElementsAre("three"))));
}

TEST_F(RotatingFileChannelTest, RepeatsFailedAttemptsAfterASecond) {
  // Made before the folder is replaced, so that it is the Write() which meets the obstacle. The
  // folder is still empty, or remove() would throw.
  channel_ = MakeObject<RotatingFileChannel>(settings_, false);
  std::filesystem::remove(folder_.path() / "logs");
  folder_.Write("logs", "in the way");
  Write("lost", datetime::Current(), eInvalidPathName);
  const Stopwatch watch;
  // The obstacle is gone at once, yet the channel answers eNotReady until its pause is over, and
  // only then tries again.
  std::filesystem::remove(folder_.path() / "logs");
  const TraceChannelRecord record = Line("line");
  result_t result = eNotReady;
  while (result == eNotReady) result = channel_->Write(&record);
  EXPECT_EQ(result, sOk);
  // The watch started a little after the failed attempt, so it may show less than the full second.
  EXPECT_GE(watch.ElapsedMilliseconds(), 900u);
}

TEST_F(RotatingFileChannelTest, LinesWithoutMemoryAreErrors) {
  // With both limits at 1 the second line has to begin a file and delete the former one, so that
  // memory can run out in those steps too.
  settings_.maximum_file_size = 1;
  settings_.maximum_files = 1;
  const TraceChannelRecord record = Line("line");
  // Each round lets one more allocation succeed. The loop ends with the first round in which the
  // line didn't use up its count.
  for (int count = 0, left = -1; left < 0; ++count) {
    Write("first");
    allocations_left = count;
    const result_t result = channel_->Write(&record);
    // Lifts the limit before the checks, which may need memory themselves.
    left = std::exchange(allocations_left, -1);
    EXPECT_TRUE(result == sOk || result == eOutOfMemory) << count;
    channel_.reset();
  }
}

TEST_F(RotatingFileChannelTest, InvalidDescriptorGivesNoFile) {
  settings_.security = string_t("everyone");
  // The text is no security descriptor. The channel can be made all the same, and the error comes
  // with the first line. The folder is there nevertheless, or Files() would throw.
  Write("lost", datetime::Current(), eInvalidArgument);
  EXPECT_THAT(Files(), ElementsAre());
}

TEST_F(RotatingFileChannelTest, FilesAreForWhomTheDescriptorSays) {
  settings_.naming = kTraceFileFixed;
  // Lets everyone read, which becomes the read bits for group and others. The owner can read and
  // write, hence 0644.
  settings_.security = string_t("D:(A;;FR;;;WD)");
  Write("line");
  struct stat status;
  ASSERT_EQ(stat((folder_.path() / "logs/t.log").c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0644u);
}

TEST_F(RotatingFileChannelTest, ASharedFolderIsOpenedOnceAndWithoutLinks) {
  const auto logs = folder_.path() / "logs";
  const auto elsewhere = folder_.path() / "elsewhere";
  shared_ = true;
  // Makes each line begin a file, so that each one shows which folder the channel uses.
  settings_.maximum_file_size = 1;
  Write("first");
  std::filesystem::rename(logs, folder_.path() / "moved");
  std::filesystem::create_directory(elsewhere);
  std::filesystem::create_symlink(elsewhere, logs);
  // Goes to the folder that was moved, which the channel still holds, and not through the link
  // that now has its name.
  Write("second");
  EXPECT_TRUE(is_empty(elsewhere));
  channel_.reset();
  // A new channel has to look the folder up by name, finds a link there and refuses it.
  EXPECT_THROW(MakeObject<RotatingFileChannel>(settings_, true), ResultCodeException);

  std::filesystem::remove(logs);
  Write("third");
  std::filesystem::remove_all(logs);
  // The folder that the channel held has been deleted. The line isn't lost, as the channel makes
  // the folder again and begins a file in it.
  Write("fourth");
  EXPECT_THAT(Files(), ElementsAre(Pair(testing::_, ElementsAre("fourth"))));
}

constexpr platform::UserIdentity kSomebody{54321, 54321, {}};

// Files of another user are not continued, renamed or deleted, and they don't count towards the
// limit of one file. As t.log can't be moved out of the way, the lines go to files with numbers
// after theirs.
TEST_F(RotatingFileChannelTest, FilesOfOthersInASharedFolderAreLeftAlone) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give a file to somebody";
  shared_ = true;
  settings_.naming = kTraceFileFixed;
  settings_.continue_newest = true;
  settings_.maximum_files = 1;
  settings_.maximum_file_size = 1;
  for (const char* name : {"t.log", "t_0002.log"}) {
    Put(name, "theirs");
    ASSERT_EQ(chown((folder_.path() / "logs" / name).c_str(), kSomebody.user, kSomebody.group), 0);
  }
  for (const char* line : {"1", "2", "3"}) Write(line);
  EXPECT_THAT(Files(), ElementsAre(Pair("t.log", ElementsAre("theirs")),
                                   Pair("t_0002.log", ElementsAre("theirs")),
                                   Pair("t_0004.log", ElementsAre("3"))));

  // Also when they took only the next number.
  std::filesystem::remove_all(folder_.path() / "logs");
  // Now t.log itself is free and keeps its role, and only the number 1 has to be passed over.
  Put("t_0001.log", "theirs");
  ASSERT_EQ(chown((folder_.path() / "logs/t_0001.log").c_str(), kSomebody.user, kSomebody.group),
            0);
  for (const char* line : {"1", "2", "3"}) Write(line);
  EXPECT_THAT(Files(), ElementsAre(Pair("t.log", ElementsAre("3")),
                                   Pair("t_0001.log", ElementsAre("theirs"))));
}

TEST_F(RotatingFileChannelTest, LosesNoLineToWhoKeepsTakingTheNextName) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can act for somebody";
  shared_ = true;
  settings_.naming = kTraceFileFixed;
  settings_.maximum_files = 1;
  settings_.maximum_file_size = 1;
  Write("first");
  const std::string logs = folder_.path() / "logs";
  // The other user needs to get through the outer folder and to create and delete files in the
  // inner one.
  ASSERT_EQ(chmod(folder_.path().c_str(), 0755) | chmod(logs.c_str(), 0777), 0);
  std::atomic<int> planted = 0;
  // The planter creates and removes t.log over and over, while each line below has to be written
  // with sOk. The thread is declared after the counter, so it is stopped and joined before the
  // counter goes.
  const std::jthread planter([&](const std::stop_token& stop) {
    ASSERT_EQ(platform::ImpersonateUser(kSomebody), platform::kNoError);
    for (const std::string name = logs + "/t.log"; !stop.stop_requested(); unlink(name.c_str())) {
      // O_EXCL makes this fail when t.log exists, so that only files which he got in first are
      // counted.
      const int file = open(name.c_str(), O_CREAT | O_EXCL | O_CLOEXEC, 0666);
      if (file >= 0) ++planted;
      close(file);
    }
  });
  while (planted < 2000) Write("line");
}

// Or he could see to it that the log doesn't tell what he does.
TEST_F(RotatingFileChannelTest, AThreadThatActsForAClientBeginsFilesAsTheProcess) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can act for somebody";
  // The second line thus has to begin a file and delete the first one while the thread acts for
  // the other user.
  settings_.maximum_file_size = 1;
  settings_.maximum_files = 1;
  Write("first");
  ASSERT_EQ(platform::ImpersonateUser(kSomebody), platform::kNoError);
  Write("second");
  ASSERT_EQ(platform::RevertToProcess(), platform::kNoError);
  EXPECT_THAT(Files(), ElementsAre(Pair(testing::_, ElementsAre("second"))));
}

TEST_F(RotatingFileChannelTest, FlushNeedsAnOpenFile) {
  channel_ = MakeObject<RotatingFileChannel>(settings_, false);
  // Making the channel opens no file. That happens with the first line.
  EXPECT_EQ(channel_->Flush(), eInvalidState);
  EXPECT_EQ(channel_->Reserved(), eNotImplemented);
  Write("line");
  EXPECT_EQ(channel_->Flush(), sOk);
}

TEST_F(RotatingFileChannelTest, PutsInOrderWhatAKilledProcessLeft) {
  Put("t2024-01-01T000000.log", "whole");
  // Looks like a file with space reserved ahead of its lines: a gap of zeros inside a line, a last
  // line cut short, and zeros up to the reserved size.
  std::string killed = "INF\tone\r\nINF\tt";
  killed += std::string(5, '\0') + "\r\nINF\tthree\r\nINF\tfo";
  killed.resize(1'000 * 1024);
  folder_.Write("logs/t2024-01-02T000000.log", killed);
  // The repair happens here, before any line is written. The five zeros in the middle become five
  // line feeds, those at the end are cut off, and the unfinished line gets its line end.
  channel_ = MakeObject<RotatingFileChannel>(settings_, false);
  EXPECT_EQ(folder_.Read("logs/t2024-01-02T000000.log"),
            "INF\tone\r\nINF\tt\n\n\n\n\n\r\nINF\tthree\r\nINF\tfo\r\n");
}

TEST_F(RotatingFileChannelTest, NextProcessFindsTheFileOfAKilledOneFree) {
  settings_.naming = kTraceFileFixed;
  settings_.continue_newest = true;
  for (int count = 0; count < 10; ++count) {
    ChildProcess process([&](auto report) {
      Write("first");
      std::vector<std::thread> writers;
      for (int i = 0; i < 8; ++i) {
        writers.emplace_back([&] {
          // Never ends, so that the kill comes in the middle of writing. Ten rounds let it hit
          // different moments.
          for (;;) Write("line");
        });
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      report(sOk);
    });
    process.Kill();
    channel_ = MakeObject<RotatingFileChannel>(settings_, false);
    // A single t.log shows that the new channel went on with the file. Had it still been held for
    // the dead process, there would be a second one.
    EXPECT_THAT(Files(), ElementsAre(Pair("t.log", testing::_)));
    EXPECT_EQ(folder_.Read("logs/t.log").find('\0'), std::string::npos);
  }
}

// All write numbered lines to small files with the same settings at the same time.
TEST_F(RotatingFileChannelTest, ProcessesShareAFolder) {
  constexpr int kProcesses = 3;
  constexpr int kLines = 500;
  // Small enough for the processes to begin new files many times while the others do the same.
  settings_.maximum_file_size = 4000;
  for (const std::uint32_t naming : {kTraceFileTimestamped, kTraceFileFixed}) {
    settings_.naming = naming;
    std::filesystem::remove_all(folder_.path() / "logs");
    std::vector<pid_t> processes;
    for (int process = 0; process < kProcesses; ++process) {
      processes.push_back(fork());
      if (processes.back() == 0) WriteNumbered(process, kLines);
    }
    for (const pid_t process : processes) {
      int status = -1;
      waitpid(process, &status, 0);
      EXPECT_EQ(status, 0);
    }

    std::map<std::string, int> found;
    for (const auto& [name, messages] : Files()) {
      for (const std::string& message : messages) ++found[message];
    }
    // 3 * 500 = 1500 different messages, each found once, so none was lost or written twice.
    EXPECT_EQ(found.size(), std::size_t{kProcesses * kLines}) << "naming " << naming;
    EXPECT_THAT(found, testing::Each(Pair(testing::_, 1)));
  }
}

// Its copy of the channel begins a file of its own, which is as closed to others as its parent's.
TEST_F(RotatingFileChannelTest, AForkedChildKeepsOthersOutOfItsFile) {
  Write("parent");
  ChildProcess process([&](auto report) {
    Write("child");
    int files = 0;
    for (const auto& each : std::filesystem::directory_iterator(folder_.path() / "logs")) {
      filesystem::File file;
      // Whoever shares only deletion can't open a file that is being written. Two refusals are
      // expected, one for the parent's file and one for the child's.
      files += OpenTraceFile(each.path().u16string(), false, platform::kShareDelete,
                             platform::kOpenExisting, &file) == eSharingViolation;
    }
    report(files);
  });
  EXPECT_EQ(process.result(), 2);
}

TEST_F(RotatingFileChannelTest, FileInUseIsNotDeleted) {
  settings_.maximum_files = 1;
  settings_.maximum_file_size = 1;
  Put("t2024-01-01T000000.log", "in use");
  const std::u16string path = folder_.Name("logs/t2024-01-01T000000.log");
  ChildProcess process([&](auto report) {
    filesystem::File file;
    report(OpenTraceFile(path, false, platform::kShareDelete, platform::kOpenExisting, &file));
  });
  EXPECT_EQ(process.result(), sOk);
  // The limit of one file would have the planted one deleted, but the child has it open. After the
  // kill the next new file takes it along with that of "a".
  Write("a");
  EXPECT_EQ(Files().count("t2024-01-01T000000.log"), 1u);
  process.Kill();
  Write("b");
  EXPECT_THAT(Files(), ElementsAre(Pair(testing::_, ElementsAre("b"))));
}

}  // namespace
}  // namespace oxu
