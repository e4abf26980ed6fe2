#include "platform/testing/Signals.h"

#include "platform/audio/AudioDeviceUnit.h"
#include "platform/audio/PulseAudioDevices.h"
#include "platform/testing/SoundServer.h"
#include "platform/testing/Testing.h"

#include <QFile>
#include <QProcess>
#include <gtest/gtest.h>
#include <sys/resource.h>

using namespace vela;
using namespace vela::testing;

namespace {

constexpr int Patience = 30000; // ms

class SoundServerDevices : public ::testing::Test {
protected:
    void SetUp() override {
        devices = std::make_shared<PulseAudioDevices>(server.address());
        AudioDevices::setShared(devices);
    }
    void TearDown() override {
        AudioDevices::setShared(nullptr);
        devices.reset();
    }

    SoundServer server;
    std::shared_ptr<PulseAudioDevices> devices;
};

} // namespace

TEST_F(SoundServerDevices, RecordsFromTheMonitorWhatWasPlayed) {
    ASSERT_TRUE(spinUntil([&] { return devices->devices().size() == 2; }, Patience));
    const auto output = devices->deviceForUid("nowhere"), monitor = devices->deviceForUid("nowhere.monitor");
    ASSERT_TRUE(output && monitor);
    EXPECT_EQ(output->outputChannels, 2);
    EXPECT_EQ(output->sampleRate, 48000);
    EXPECT_EQ(devices->defaultDevice(AudioDevices::Output), output->id);
    EXPECT_EQ(devices->defaultDevice(AudioDevices::Input), monitor->id);

    UnbrokenSound heard;
    const auto recording = devices->run(monitor->id, AudioDevices::Input,
                                        [&](auto&, uint32_t frames, auto& list) { heard.addNumbered(frames, list); });
    ASSERT_TRUE(recording);
    const auto player = AudioDeviceUnit::create(AudioDevices::Output);
    ASSERT_EQ(player->setDevice(output->id), AudioOk);
    player->setInputCallback(0, numbers());
    ASSERT_EQ(player->initialize(), AudioOk);
    ASSERT_EQ(player->start(), AudioOk);
    EXPECT_TRUE(heard.goesOnFor(48000));
}

TEST_F(SoundServerDevices, WaitsForSoundThatIsLate) {
    ASSERT_TRUE(spinUntil([&] { return devices->devices().size() == 2; }, Patience));
    int questions = 0, waited = 0; // the device's thread
    std::atomic<int> longest{0};   // buffers in a row that were waited for
    const auto play = [&](auto&&...) {
        waited = questions >= 3 ? waited + 1 : 0;
        questions = 0;
        longest = std::max(longest.load(), waited);
    };
    const auto playing = devices->run(devices->deviceForUid("nowhere")->id, AudioDevices::Output, play,
                                      [&] { return ++questions == 3; });
    EXPECT_TRUE(spinUntil([&] { return longest > 10; }, Patience));
}

TEST_F(SoundServerDevices, GoesOnWhenTheServerIsBack) {
    ASSERT_TRUE(spinUntil([&] { return devices->devices().size() == 2; }, Patience));
    const auto id = devices->defaultDevice(AudioDevices::Output);
    std::atomic<int> calls{0};
    const auto playing = devices->run(id, AudioDevices::Output, [&](auto&&...) { ++calls; });
    EXPECT_TRUE(spinUntil([&] { return calls > 20; }, Patience));
    std::atomic<int> told{0};
    const auto token = devices->observe(id, AudioDevices::IsAlive, [&] { ++told; });
    server.stop();
    EXPECT_TRUE(spinUntil([&] { return devices->devices().empty() && told == 1; }, Patience));
    server.start();
    EXPECT_TRUE(spinUntil([&] { return devices->isAlive(id) && told == 2; }, Patience));
    calls = 0;
    EXPECT_TRUE(spinUntil([&] { return calls > 20; }, Patience));
}

TEST_F(SoundServerDevices, TriesAgainWhenNoFileWasLeft) {
    ASSERT_TRUE(spinUntil([&] { return devices->devices().size() == 2; }, Patience));
    std::atomic<int> calls{0};
    rlimit usual{};
    getrlimit(RLIMIT_NOFILE, &usual);
    const rlimit none{3, usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    const auto playing =
        devices->run(devices->defaultDevice(AudioDevices::Output), AudioDevices::Output, [&](auto&&...) { ++calls; });
    setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_TRUE(spinUntil([&] { return calls > 20; }, Patience));
}

TEST_F(SoundServerDevices, AreHeardEvenlyWhateverTheyBringAtOnce) {
    server.run({"sh", "-c", "until pactl load-module module-sine-source source_name=sine; do sleep 0.1; done"});
    ASSERT_TRUE(spinUntil([&] { return devices->deviceForUid("sine").has_value(); }, Patience));
    std::atomic<int> frames{0}, most{0}; // in a tenth of a second
    const auto recording = devices->run(devices->deviceForUid("sine")->id, AudioDevices::Input,
                                        [&](auto&, uint32_t count, auto&) { frames += int(count); });
    ASSERT_TRUE(spinUntil([&] { return frames > 0; }, Patience));
    int heard = 0;
    for (int tenth = 0; tenth < 50; ++tenth) {
        const int before = frames;
        spinUntil([] { return false; }, 100);
        most = std::max<int>(most, frames - before);
        heard += frames > before;
    }
    EXPECT_LT(most, 44100 / 2);
    EXPECT_GT(heard, 40);
}

// As microphones whose plug is loose.
TEST_F(SoundServerDevices, SayWhenTheyStandStill) {
    const QTemporaryDir folder;
    const QString pipe = folder.filePath("pipe");
    for (const QString kind : {"source", "sink"})
        server.run(
            {"sh", "-c",
             QStringLiteral("until pactl load-module module-pipe-%1 %1_name=dead-%1 file=%2-%1; do sleep 0.1; done")
                 .arg(kind, pipe)});
    for (const auto direction : {AudioDevices::Input, AudioDevices::Output}) {
        const QString uid = direction == AudioDevices::Input ? "dead-source" : "dead-sink";
        ASSERT_TRUE(spinUntil([&] { return devices->deviceForUid(uid).has_value(); }, Patience));
        const auto says = [&](const QString& text) {
            return spinUntil([&] { return obstacleOf(*devices->deviceForUid(uid), direction).contains(text); },
                             Patience);
        };
        const auto id = devices->deviceForUid(uid)->id;
        auto running = devices->run(id, direction, [](auto&&...) {});
        EXPECT_TRUE(says(direction == AudioDevices::Input ? "sends no sound" : "does not play"));
        running->reset();
        EXPECT_TRUE(spinUntil([&] { return obstacleOf(*devices->device(id), direction).isEmpty(); }, Patience));
    }
}

// Somebody calls, and the server takes the headset for one that also records.
TEST_F(SoundServerDevices, PlayOnAHeadsetWhileItsMicrophoneIsInUse) {
    const QString uid = "bluez_sink.AA_BB.a2dp_sink";
    const auto load = [&](const QString& name) {
        server.run({"sh", "-c",
                    "until pactl load-module module-null-sink sink_name=" + name +
                        "; do sleep 0.1; done; pactl set-default-sink " + name});
    };
    load(uid);
    ASSERT_TRUE(spinUntil([&] { return devices->deviceForUid(uid).has_value(); }, Patience));
    const auto id = devices->deviceForUid(uid)->id;
    std::atomic<int> calls{0};
    const auto playing = devices->run(id, AudioDevices::Output, [&](auto&&...) { ++calls; });
    ASSERT_TRUE(spinUntil([&] { return calls > 20; }, Patience));

    server.run({"pactl", "unload-module", "module-null-sink"});
    ASSERT_TRUE(spinUntil([&] { return !devices->isAlive(id); }, Patience));
    const QString inCall = "bluez_sink.AA_BB.handsfree_head_unit";
    load(inCall);
    EXPECT_TRUE(spinUntil([&] { return devices->isAlive(id); }, Patience));
    EXPECT_TRUE(spinUntil([&] { return devices->defaultDevice(AudioDevices::Output) == id; }, Patience));
    EXPECT_TRUE(devices->deviceForUid(uid + ".monitor").has_value());
    EXPECT_TRUE(devices->deviceForUid(inCall).has_value()) << "as a show has it that was set up during a call";
    calls = 0;
    EXPECT_TRUE(spinUntil([&] { return calls > 20; }, Patience));
}

// The server's own tools are at the other end. Each channel has a level of its own.
TEST(SoundServerChannels, AreNeitherMixedNorSwapped) {
    const std::array<float, 4> levels{0.125f, 0.25f, 0.375f, 0.5f};
    const QByteArray frame(reinterpret_cast<const char*>(levels.data()), sizeof levels);
    for (const auto kind : {SoundServer::PulseAudio, SoundServer::PipeWire}) {
        for (const QString channels : {"front-left,front-right,rear-left,rear-right", "aux0,aux1,aux2,aux3"}) {
            SCOPED_TRACE(qPrintable((kind == SoundServer::PipeWire ? "PipeWire, " : "PulseAudio, ") + channels));
            const QTemporaryDir folder;
            SoundServer server(kind, channels);
            PulseAudioDevices devices(server.address());
            ASSERT_TRUE(spinUntil([&] { return devices.devices().size() == 2; }, Patience));
            const QStringList format{"--raw",        "--format=float32le",        "--rate=48000",
                                     "--channels=4", "--channel-map=" + channels, "--latency-msec=50"};

            QFile recorded(folder.filePath("recorded")), played(folder.filePath("played"));
            ASSERT_TRUE(recorded.open(QFile::ReadWrite | QFile::Unbuffered));
            auto playing = devices.run(devices.deviceForUid("nowhere")->id, AudioDevices::Output,
                                       [&](auto&, uint32_t frames, auto& list) {
                                           for (uint32_t i = 0; i < 4; ++i)
                                               std::fill_n(list[i].samples(), frames, levels[i]);
                                       });
            server.run(QStringList{"parec", "--device=nowhere.monitor", recorded.fileName()} + format);
            EXPECT_TRUE(spinUntil([&] { return recorded.readAll().contains(frame); }, Patience)) << "output";
            playing->reset();

            // With other levels, as the last ones may still be on their way.
            std::array<float, 4> others = levels;
            std::ranges::reverse(others);
            ASSERT_TRUE(played.open(QFile::WriteOnly | QFile::Unbuffered));
            played.write(QByteArray(reinterpret_cast<const char*>(others.data()), sizeof others).repeated(48000 * 20));
            std::atomic<bool> isHeard{false};
            const auto recording = devices.run(devices.deviceForUid("nowhere.monitor")->id, AudioDevices::Input,
                                               [&](auto&, uint32_t, auto& list) {
                                                   std::array<float, 4> now;
                                                   for (uint32_t i = 0; i < 4; ++i) now[i] = list[i].samples()[0];
                                                   if (now == others) isHeard = true;
                                               });
            server.run(QStringList{"pacat", "--device=nowhere", played.fileName()} + format);
            EXPECT_TRUE(spinUntil([&] { return isHeard.load(); }, Patience)) << "input";
        }
    }
}

// Headsets have names with colons. What users call a virtual cable is one device that plays and records.
TEST(SoundServerNames, AreTakenAsTheServerTellsThem) {
    SoundServer server(SoundServer::PipeWire);
    PulseAudioDevices devices(server.address());
    const struct {
        QString uid, inputUid, kind;
    } cases[] = {{"bluez_input.AA:BB:01", "bluez_input.AA:BB:01.monitor", "Sink"}, {"my cable", "my cable", "Duplex"}};
    for (const auto& [uid, inputUid, kind] : cases) {
        SCOPED_TRACE(qPrintable(uid));
        server.run({"sh", "-c",
                    "until pactl load-module module-null-sink 'sink_name=\"" + uid + "\"' media.class=Audio/" + kind +
                        " format=float32le rate=48000 channels=2; do sleep 0.1; done"});
        const auto channels = [&] {
            const auto output = devices.deviceForUid(uid), input = devices.deviceForUid(inputUid);
            return output && input ? output->outputChannels * input->inputChannels : 0;
        };
        ASSERT_TRUE(spinUntil([&] { return channels() == 4; }, Patience));
        if (uid == inputUid) continue; // not every session manager lets others record from one
        std::atomic<bool> isHeard{false};
        const auto playing =
            devices.run(devices.deviceForUid(uid)->id, AudioDevices::Output, [](auto&, uint32_t frames, auto& list) {
                for (auto& buffer : list) std::fill_n(buffer.samples(), frames, 0.5f);
            });
        const auto recording =
            devices.run(devices.deviceForUid(inputUid)->id, AudioDevices::Input, [&](auto&, uint32_t, auto& list) {
                if (list[1].samples()[0] == 0.5f) isHeard = true;
            });
        EXPECT_TRUE(spinUntil([&] { return isHeard.load(); }, Patience));
    }
}

// The desktop remembers what somebody turned down there, and gives it to the next stream that it takes for the same.
TEST_F(SoundServerDevices, AreNotTurnedDownForOneAnother) {
    const auto ask = [](const QString& question) {
        QProcess process;
        process.start("sh", {"-c", question});
        process.waitForFinished();
        return QString::fromUtf8(process.readAllStandardOutput());
    };
    ask("pactl load-module module-stream-restore; pactl load-module module-null-sink sink_name=hall");
    ASSERT_TRUE(spinUntil([&] { return devices->devices().size() == 4; }, Patience));
    const struct {
        AudioDevices::Direction direction;
        QString stream, first, second;
    } cases[] = {{AudioDevices::Output, "sink-input", "nowhere", "hall"},
                 {AudioDevices::Input, "source-output", "nowhere.monitor", "hall.monitor"}};
    for (const auto& [direction, stream, first, second] : cases) {
        SCOPED_TRACE(qPrintable(stream));
        const auto run = [&](const QString& uid) {
            return devices->run(devices->deviceForUid(uid)->id, direction, [](auto&&...) {});
        };
        QString number;
        const auto isOpen = [&] {
            number = ask("pactl list short " + stream + "s").section('\t', 0, 0);
            return !number.isEmpty();
        };
        auto running = run(first);
        ASSERT_TRUE(spinUntil(isOpen, Patience));
        ask("pactl set-" + stream + "-volume " + number + " 20%; pactl set-" + stream + "-mute " + number + " 1");
        running->reset();
        ASSERT_TRUE(spinUntil([&] { return !isOpen(); }, Patience));
        running = run(second);
        ASSERT_TRUE(spinUntil(isOpen, Patience));
        const QString told = ask("LC_ALL=C pactl list " + stream + "s");
        EXPECT_TRUE(told.contains("Mute: no") && told.contains(" 100% ")) << qPrintable(told);
        running->reset();
        ASSERT_TRUE(spinUntil([&] { return !isOpen(); }, Patience));
    }
}
