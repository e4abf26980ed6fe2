#include "Driver.h"

#include "extension/audiodriver/AudioRingReader.h"
#include "libs/virtualaudio/HYAudioSharedMemoryRingBuffer.h"
#include "libs/virtualaudio/HYAudioVirtualDriverComLink.h"

#include <QFile>
#include <QThread>
#include <numeric>

using namespace vela;
using namespace vela::testing;

namespace {

// Stores frames at the pace of the clock, numbered unless `sampleAt` tells otherwise.
class Player {
public:
    explicit Player(HYAudioSharedMemoryRingBuffer& ring, float (*sampleAt)(double, uint32_t) = numbered)
        : ring_(ring), sampleAt_(sampleAt), thread_([this] { play(); }) {}
    ~Player() {
        quits_ = true;
        thread_.join();
    }

    std::atomic<uint32_t> time{0}; // frames stored so far

private:
    void play() {
        constexpr uint32_t frames = 512;
        std::vector<float> samples(frames * 2);
        AudioBuffer buffer{2, frames * 8, samples.data()};
        auto due = std::chrono::steady_clock::now();
        for (; !quits_; time += frames) {
            for (uint32_t f = 0; f < frames; ++f)
                for (uint32_t i = 0; i < 2; ++i) samples[2 * f + i] = sampleAt_(double(time + f), i);
            ring_.store({1, &buffer}, frames, ring_.writeCounter());
            std::this_thread::sleep_until(due += std::chrono::microseconds(frames * 1'000'000 / 48000));
        }
    }

    HYAudioSharedMemoryRingBuffer& ring_;
    float (*const sampleAt_)(double, uint32_t);
    std::atomic<bool> quits_{false};
    std::thread thread_;
};

} // namespace

TEST_F(Driver, KeepsTheRingOfARenamedDevice) {
    EXPECT_EQ(change([](Table& table) { table.addClient("Show", "velaCast:1", Client::Output, 48000); }),
              Transaction::Done);
    const auto ring = HYAudioSharedMemoryRingBuffer::get("velaCast:1");
    ASSERT_TRUE(ring);
    std::vector<float> samples(1024);
    AudioBuffer buffer{2, 4096, samples.data()};
    EXPECT_EQ(ring->store({1, &buffer}, 512, 0), 0);
    EXPECT_EQ(change([](Table& table) { table.renameClient("velaCast:1", "Other"); }), Transaction::Done);
    const auto again = HYAudioSharedMemoryRingBuffer::get("velaCast:1");
    ASSERT_TRUE(again);
    EXPECT_EQ(again->writeCounter(), 512u);
    EXPECT_EQ(change([](Table& table) { table.removeClient("velaCast:1"); }), Transaction::Done);
    EXPECT_FALSE(HYAudioSharedMemoryRingBuffer::get("velaCast:1"));
}

TEST_F(Driver, ReadsItsRingAcrossTheSeam) {
    const auto reader = AudioRingReader::create("velaCast:13");
    const auto ring = HYAudioSharedMemoryRingBuffer::get("velaCast:13");
    ASSERT_TRUE(reader && ring);
    std::vector<float> samples(2 * 512), heard;
    AudioBuffer buffer{2, 4096, samples.data()};
    for (int block = 0; block < 300; ++block) {
        std::iota(samples.begin(), samples.end(), float(block * 1024));
        for (float& sample : samples) sample /= 1 << 20;
        ASSERT_EQ(ring->store({1, &buffer}, 512, ring->writeCounter()), 0);
        heard.clear();
        for (auto next = reader->peek(); !next.empty(); next = reader->peek()) {
            heard.insert(heard.end(), next.begin(), next.end());
            reader->consume(next.size());
        }
        ASSERT_EQ(heard, samples) << block;
    }
}

// Runs as a process of its own, see below.
TEST(DriverClient, DISABLED_DiesWithTheLock) {
    change([](Table& table) {
        table.addClient("Show", "velaCast:2", Client::Output, 48000);
        table.addClient("Mic", "velaCast:3", Client::Capture, 48000);
    });
    ASSERT_TRUE(HYAudioSharedMemoryRingBuffer::get("velaCast:2"));
    change([](Table& table) {
        table.addClient("Second", "velaCast:4", Client::Output, 48000);
        _exit(7);
    });
}

TEST_F(Driver, ClearsUpAfterAClientThatVanished) {
    std::atomic<int> announcements{0};
    const auto token = HYAudioVirtualDriverComLink_RegisterCallbackForNotification(
        HYAudioVirtualDriverComLinkCaptureDevicesChanged, [&](auto&&...) { ++announcements; });
    const pid_t client =
        start({"/proc/self/exe", "--gtest_also_run_disabled_tests", "--gtest_filter=DriverClient.DISABLED_*"});
    int status = 0;
    waitpid(client, &status, 0);
    ASSERT_EQ(WEXITSTATUS(status), 7);
    EXPECT_TRUE(spinUntil([&] { return announcements == 1; }));
    // What the user made stays, and neither the lock nor the turn is lost.
    EXPECT_TRUE(spinUntil([] { return Table::get()->clientCount() == 1; }));
    EXPECT_EQ(Table::get()->captureDeviceList().size(), 1u);
    EXPECT_TRUE(spinUntil([] {
        return !HYAudioSharedMemoryRingBuffer::get("velaCast:2") && !HYAudioSharedMemoryRingBuffer::get("velaCast:4");
    }));
    EXPECT_EQ(change([](Table& table) { table.removeClient("velaCast:3"); }), Transaction::Done);
}

TEST_F(Driver, EndsWithTheLastApplicationAndKeepsTheUsersDevices) {
    EXPECT_EQ(change([](Table& table) { table.addClient("Mic", "velaCast:10", Client::Capture, 48000); }),
              Transaction::Done);
    std::atomic<pid_t> announcer{0};
    const auto token = HYAudioVirtualDriverComLink_RegisterCallbackForNotification(
        HYAudioVirtualDriverComLinkCaptureDevicesChanged, [&](auto&&, pid_t sender) { announcer = sender; });
    // The next driver is started while the one before still runs, as when the user quits and starts again at once.
    const pid_t application = start({"/bin/sleep", "60"});
    const pid_t next = start({VELA_DRIVER, std::to_string(application)});
    EXPECT_EQ(stop(SIGTERM), 0);
    process = next;
    EXPECT_TRUE(spinUntil([&] { return announcer == process; }));
    EXPECT_TRUE(isRunning());
    kill(application, SIGKILL);
    waitpid(application, nullptr, 0);
    EXPECT_TRUE(spinUntil([&] { return !isRunning(); }));
    EXPECT_FALSE(Table::get());
    startDriver();
    const Client mic{"Mic", "velaCast:10", Client::Capture, 48000};
    EXPECT_EQ(Table::get()->captureDeviceList(), std::vector{mic});
}

TEST_F(Driver, OutlivesDamagedMemory) {
    const QByteArray table = HYAudioSharedMemoryRingBufferClientInfoIPCReferenceName_velaCast;
    const QByteArray record = Client{"Show", table, Client::Output, 48000}.toBytes();
    EXPECT_EQ(change([&](Table& clients) {
                  clients.addClient("Show", table, Client::Output, 48000);       // the names of …
                  clients.addClient("Show", "HYSMRBC_x", Client::Output, 48000); // … other shared things
                  clients.addClient("Show", "velaCast:5", Client::Output, 1e300);
                  clients.addClient("' file=/tmp/x \" \\", "velaCast:6", Client::Output, 48000);
                  SharedMemoryBuffer memory;
                  createSharedMemoryBuffer_POSIX(memory, 10, Client::recordName("velaCast:5"));
              }),
              Transaction::Done);
    EXPECT_EQ(Table::get()->clientCount(), 4);
    SharedMemoryBuffer memory;
    for (const QByteArray& name : {QByteArray("velaCast:6"), table}) {
        ASSERT_EQ(getSharedMemoryBuffer_POSIX(memory, name), 0);
        ASSERT_EQ(ftruncate(memory.descriptor(), 0), 0);
    }
    usleep(50'000);
    EXPECT_TRUE(isRunning());
    ASSERT_EQ(ftruncate(memory.descriptor(), Table::Size), 0);
    EXPECT_EQ(change([](Table& table) { table.addClient("Show", "velaCast:7", Client::Output, 48000); }),
              Transaction::Done);
    EXPECT_TRUE(HYAudioSharedMemoryRingBuffer::get("velaCast:7"));
}

TEST_F(DriverWithSoundServer, LetsOtherProgramsRecordWhatIsStored) {
    EXPECT_EQ(change([](Table& table) { table.addClient("Tom's show", "velaCast:8", Client::Output, 48000); }),
              Transaction::Done);
    const auto ring = HYAudioSharedMemoryRingBuffer::get("velaCast:8");
    ASSERT_TRUE(ring);
    const Player player(*ring);
    ASSERT_TRUE(spinUntil([&] { return devices->deviceForUid("velaCast:8").has_value(); }));
    EXPECT_EQ(devices->deviceForUid("velaCast:8")->name, QString("Tom’s show"));

    UnbrokenSound heard;
    const auto recording = devices->run(devices->deviceForUid("velaCast:8")->id, AudioDevices::Input,
                                        [&](auto&, uint32_t frames, auto& list) { heard.addNumbered(frames, list); });
    ASSERT_TRUE(recording);
    // Longer than the ring.
    EXPECT_TRUE(heard.goesOnFor(100'000));

    EXPECT_EQ(change([](Table& table) { table.renameClient("velaCast:8", "Renamed"); }), Transaction::Done);
    EXPECT_TRUE(heard.goesOnFor(24'000));

    // When the driver crashes, or is told to end, another one takes over.
    for (const int signal : {SIGKILL, SIGTERM}) {
        stop(signal);
        startDriver();
        EXPECT_TRUE(heard.goesOnFor(48'000)) << signal;
    }
    EXPECT_EQ(devices->deviceForUid("velaCast:8")->name, QString("Renamed"));
}

TEST_F(DriverWithSoundServer, WhoPlaysIntoADeviceStaysThereWhenItIsRenamed) {
    EXPECT_EQ(change([](Table& table) { table.addClient("Meeting", "velaCast:12", Client::Capture, 48000); }),
              Transaction::Done);
    ASSERT_TRUE(spinUntil([&] { return devices->deviceForUid("velaCast:12.in").has_value(); }));
    server.run({"pacat", "--device=velaCast_12.in", "/dev/urandom"});
    const auto isHeard = [&] {
        const auto device = devices->deviceForUid("velaCast:12");
        std::atomic<bool> hears = false;
        const auto recording = devices->run(device ? device->id : 0, AudioDevices::Input,
                                            [&](auto&, uint32_t frames, const AudioBufferList& list) {
                                                for (uint32_t f = 0; f < frames; ++f)
                                                    if (list.buffers[0].samples()[f] != 0) hears = true;
                                            });
        return spinUntil([&] { return hears.load(); }, 1000);
    };
    EXPECT_TRUE(spinUntil(isHeard, 20000));
    EXPECT_EQ(change([](Table& table) { table.renameClient("velaCast:12", "Renamed"); }), Transaction::Done);
    ASSERT_TRUE(spinUntil([&] {
        const auto device = devices->deviceForUid("velaCast:12");
        return device && device->name == "Renamed";
    }));
    EXPECT_TRUE(spinUntil(isHeard, 20000));
}

TEST_F(DriverWithSoundServer, RecordsFromACaptureDeviceWhatOthersPlay) {
    EXPECT_EQ(change([](Table& table) { table.addClient("Mic", "velaCast:9", Client::Capture, 48000); }),
              Transaction::Done);
    ASSERT_TRUE(
        spinUntil([&] { return devices->deviceForUid("velaCast:9") && devices->deviceForUid("velaCast:9.in"); }));
    const auto playing = devices->run(devices->deviceForUid("velaCast:9.in")->id, AudioDevices::Output,
                                      [](auto& time, uint32_t frames, auto& list) {
                                          uint32_t flags = 0;
                                          numbers()(flags, time, 0, frames, list);
                                      });
    UnbrokenSound heard;
    const auto recording = devices->run(devices->deviceForUid("velaCast:9")->id, AudioDevices::Input,
                                        [&](auto&, uint32_t frames, auto& list) { heard.addNumbered(frames, list); });
    EXPECT_TRUE(heard.goesOnFor(24'000));
}

// Some meetings play only as long as they record, also before the output is started.
TEST_F(DriverWithSoundServer, LetsOtherProgramsRecordSilence) {
    EXPECT_EQ(change([](Table& table) { table.addClient("Show", "velaCast:18", Client::Output, 48000); }),
              Transaction::Done);
    ASSERT_TRUE(spinUntil([&] { return devices->deviceForUid("velaCast:18").has_value(); }));
    std::atomic<uint32_t> recorded{0}; // frames
    const auto recording = devices->run(devices->deviceForUid("velaCast:18")->id, AudioDevices::Input,
                                        [&](auto&, uint32_t frames, auto&) { recorded += frames; });
    EXPECT_TRUE(spinUntil([&] { return recorded > 600'000; }, 60000)) << recorded.load(); // some 12 s
}

// Somebody joins a meeting while the show has been on for a while. A busy machine may be late now and then.
void hearWhatIsPlayedNow(PulseAudioDevices& devices) {
    EXPECT_EQ(change([](Table& table) { table.addClient("Show", "velaCast:15", Client::Output, 48000); }),
              Transaction::Done);
    const auto ring = HYAudioSharedMemoryRingBuffer::get("velaCast:15");
    ASSERT_TRUE(ring && spinUntil([&] { return devices.deviceForUid("velaCast:15").has_value(); }, 60000));
    constexpr uint32_t whole = 1 << 23; // all times up to it are exact; it begins anew after three minutes
    const Player player(*ring, [](double time, uint32_t) { return float(std::fmod(time, whole) / whole); });
    QThread::sleep(qEnvironmentVariableIntValue("VELA_JOIN_SECONDS")); // for trials
    const auto comesLater = [&] {
        QThread::msleep(500);
        std::atomic<int> age{-1}; // of the first sound, in frames
        const auto recording = devices.run(devices.deviceForUid("velaCast:15")->id, AudioDevices::Input,
                                           [&](auto&, uint32_t frames, const AudioBufferList& list) {
                                               const float sample = list[0].samples()[frames - 1];
                                               if (sample != 0 && age < 0)
                                                   age = std::max(0, int(player.time % whole) - int(sample * whole));
                                           });
        return spinUntil([&] { return age >= 0; }, 60000) && age < 4800;
    };
    EXPECT_TRUE(comesLater() || comesLater() || comesLater() || comesLater());
    EXPECT_EQ(change([](Table& table) { table.removeClient("velaCast:15"); }), Transaction::Done);
}

TEST_F(DriverWithSoundServer, LetsWhoComesLaterHearWhatIsPlayedNow) {
    hearWhatIsPlayedNow(*devices);
}
TEST_F(DriverWithPipeWire, LetsWhoComesLaterHearWhatIsPlayedNow) {
    hearWhatIsPlayedNow(*devices);
}

// Such as a meeting, which would go on with another microphone.
void keepWhoRecords(SoundServer& server, PulseAudioDevices& devices) {
    EXPECT_EQ(change([](Table& table) { table.addClient("Show", "velaCast:17", Client::Output, 48000); }),
              Transaction::Done);
    const auto ring = HYAudioSharedMemoryRingBuffer::get("velaCast:17");
    const auto name = [&] { return devices.deviceForUid("velaCast:17").value_or(AudioDeviceInfo()).name; };
    ASSERT_TRUE(ring && spinUntil([&] { return name() == "Show"; }, 60000));
    const auto sound = [](double, uint32_t) { return 0.7f; }; // without an empty byte
    std::optional<Player> player(std::in_place, *ring, sound);
    const QTemporaryDir folder;
    QFile recorded(folder.filePath("sound"));
    const QString file = recorded.fileName();
    server.run({"sh", "-c",
                "parec --latency-msec=50 --device=velaCast_17 --format=float32le >" + file + " & while [ ! -e " + file +
                    ".end ]; do sleep 0.1; done; kill $!"});
    const auto hears = [&] {
        constexpr qint64 latest = 48000; // bytes: an eighth of a second
        return recorded.seek(std::max<qint64>(recorded.size() - latest, 0)) &&
               recorded.readAll().count('\0') < latest / 2;
    };
    ASSERT_TRUE(spinUntil([&] { return recorded.isOpen() || recorded.open(QFile::ReadOnly); }));
    ASSERT_TRUE(spinUntil([&] { return recorded.size() > 200'000 && hears(); }, 60000));
    // The show is closed, and opened again.
    player.reset();
    EXPECT_EQ(change([](Table& table) { table.removeClient("velaCast:17"); }), Transaction::Done);
    QThread::sleep(2);
    EXPECT_EQ(name(), "Show");
    EXPECT_FALSE(hears());
    EXPECT_EQ(change([](Table& table) { table.addClient("Show", "velaCast:17", Client::Output, 48000); }),
              Transaction::Done);
    player.emplace(*ring, sound);
    EXPECT_TRUE(spinUntil(hears));
    EXPECT_EQ(change([](Table& table) { table.renameClient("velaCast:17", "Renamed"); }), Transaction::Done);
    QThread::sleep(2);
    EXPECT_TRUE(spinUntil(hears)); // a busy machine makes gaps
    EXPECT_EQ(name(), "Show");
    EXPECT_TRUE(QFile(file + ".end").open(QFile::WriteOnly)); // nobody records any more
    EXPECT_TRUE(spinUntil([&] { return name() == "Renamed"; }, 60000));
    EXPECT_EQ(change([](Table& table) { table.removeClient("velaCast:17"); }), Transaction::Done);
    EXPECT_TRUE(spinUntil([&] { return name().isEmpty(); }, 60000));
}

// Runs as a process of its own, see below.
TEST(RecordedClient, DISABLED_WaitsForItsEnd) {
    const auto answers = [] { return Transaction().run(Seconds(1), Transaction::Create, [] {}) == Transaction::Done; };
    ASSERT_TRUE(spinUntil(answers, 60000));
    change([](Table& table) { table.addClient("Show", "velaCast:19", Client::Output, 48000); });
    QThread::sleep(600);
}

TEST_F(DriverWithSoundServer, EndsOnceNobodyRecordsWhatACrashHasLeft) {
    stop(SIGTERM);
    process = start({VELA_DRIVER}); // which never hears of this process
    const pid_t client =
        start({"/proc/self/exe", "--gtest_also_run_disabled_tests", "--gtest_filter=RecordedClient.DISABLED_*"});
    EXPECT_TRUE(spinUntil([&] { return devices->deviceForUid("velaCast:19").has_value(); }, 60000));
    std::atomic<uint32_t> recorded{0}; // frames
    auto recording = devices->run(devices->deviceForUid("velaCast:19").value_or(AudioDeviceInfo()).id,
                                  AudioDevices::Input, [&](auto&, uint32_t frames, auto&&...) { recorded += frames; });
    // More than waits for whoever comes: the driver has noticed that somebody did.
    EXPECT_TRUE(spinUntil([&] { return recorded > 4800; }, 60000));
    kill(client, SIGKILL);
    waitpid(client, nullptr, 0);
    EXPECT_FALSE(spinUntil([&] { return !isRunning(); }, 3000));
    if (recording) recording->reset();
    EXPECT_TRUE(spinUntil([&] { return !isRunning(); }, 60000));
}

TEST_F(DriverWithSoundServer, WhoRecordsADeviceKeepsIt) {
    keepWhoRecords(server, *devices);
}
TEST_F(DriverWithPipeWire, WhoRecordsADeviceKeepsIt) {
    keepWhoRecords(server, *devices);
}

// PipeWire may resample a tone, but makes no gap in it for four seconds. A busy machine does now and then.
TEST_F(DriverWithPipeWire, LetsOtherProgramsRecordWhatIsStored) {
    EXPECT_EQ(change([](Table& table) { table.addClient("Tom's show", "velaCast:16", Client::Output, 48000); }),
              Transaction::Done);
    const auto ring = HYAudioSharedMemoryRingBuffer::get("velaCast:16");
    ASSERT_TRUE(ring && spinUntil([&] { return devices->deviceForUid("velaCast:16").has_value(); }, 60000));
    const Player player(*ring, [](double time, uint32_t) { return float(std::sin(time / 100)); });
    std::atomic<uint32_t> unbroken{0}; // frames
    float last = 0;
    const auto recording = devices->run(devices->deviceForUid("velaCast:16")->id, AudioDevices::Input,
                                        [&](auto&, uint32_t frames, const AudioBufferList& list) {
                                            for (uint32_t f = 0; f < frames; ++f) {
                                                const float sample = list[0].samples()[f];
                                                const bool goesOn = sample != 0 && std::abs(sample - last) < 0.015f;
                                                unbroken = goesOn ? unbroken + 1 : 0;
                                                last = sample;
                                            }
                                        });
    EXPECT_TRUE(spinUntil([&] { return unbroken > 200'000; }, 60000));
    server.stop();
    unbroken = 0;
    server.start();
    EXPECT_TRUE(spinUntil([&] { return unbroken > 24'000; }, 60000)) << "after the server's restart";
    EXPECT_EQ(change([](Table& table) { table.removeClient("velaCast:16"); }), Transaction::Done);
}
