// The driver as a process of its own, and what its tests have in common.
#pragma once

#include "audio/PulseAudioDevices.h"
#include "data/Folders.h"
#include "testing/Signals.h"
#include "testing/SoundServer.h"
#include "testing/Testing.h"
#include "virtualaudio/HYAudioSharedMemoryRingBufferClientInfo.h"
#include "virtualaudio/VirtualDriverTransaction.h"

#include <QDir>
#include <QTemporaryDir>
#include <csignal>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace vela::testing {

using Client = HYAudioSharedMemoryRingBufferClient;
using Table = HYAudioSharedMemoryRingBufferClientInfo;
using Transaction = VirtualDriverTransaction;

inline pid_t start(std::vector<std::string> words) {
    std::vector<char*> arguments;
    for (auto& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    pid_t process = 0;
    EXPECT_EQ(posix_spawn(&process, arguments[0], nullptr, nullptr, arguments.data(), environ), 0);
    return process;
}

inline Transaction::Outcome change(const std::function<void(Table&)>& edit) {
    return Transaction().run(Seconds(5), Transaction::Create, [&] {
        auto table = Table::get();
        ASSERT_TRUE(table);
        edit(*table);
    });
}

// Where the tests meet their drivers. One for all: this process listens in it from the first one on.
inline void useOwnFolder() {
    static const QTemporaryDir folder;
    qputenv("XDG_RUNTIME_DIR", folder.path().toUtf8());
}

// Removes what the user's devices and the changes of them leave behind.
inline void clearUp() {
    for (const auto& file : QDir("/dev/shm").entryList({'*' + qEnvironmentVariable("VELA_SHARED_OBJECTS") + '*'}))
        QFile::remove("/dev/shm/" + file);
    QDir(applicationSupportFolder()).removeRecursively();
}

class Driver : public ::testing::Test {
protected:
    void SetUp() override {
        useOwnFolder();
        startDriver();
    }
    void TearDown() override {
        EXPECT_EQ(stop(SIGTERM), 0);
        EXPECT_FALSE(Table::get());
        clearUp();
    }

    void startDriver() {
        process = start({VELA_DRIVER});
        // It answers only once all is there.
        const QString table =
            "/dev/shm/" +
            QString::fromUtf8(sharedObjectName(HYAudioSharedMemoryRingBufferClientInfoIPCReferenceName_velaCast));
        ASSERT_TRUE(spinUntil([&] {
            return QFile::exists(table) &&
                   Transaction().run(Seconds(0.2), Transaction::Create, [] {}) == Transaction::Done;
        }));
    }
    int stop(int signal) {
        int status = 0;
        kill(process, signal);
        waitpid(process, &status, 0);
        return status;
    }
    bool isRunning() const { return waitpid(process, nullptr, WNOHANG) == 0; }

    pid_t process = 0;
};

class DriverWithSoundServer : public Driver {
protected:
    const SoundServer server;
    const std::shared_ptr<PulseAudioDevices> devices = std::make_shared<PulseAudioDevices>(server.address());
};

// The longest run of frames in which each followed the one before.
class Recorder {
public:
    void record(uint32_t frames, const AudioBufferList& list) {
        if (restarts_.exchange(false)) longest = run_ = 0;
        for (uint32_t f = 0; f < frames; ++f) {
            const float left = list[0].samples()[f], right = list[1].samples()[f];
            const float next = numbered(last_ * 8192); // the frame numbered n holds n + 1
            run_ = left == next && right == -next ? run_ + 1 : 0;
            longest = std::max(longest.load(), run_);
            last_ = left;
        }
    }
    std::atomic<int> longest{0};
    // Counts from here on, and waits for a run of that many frames.
    bool hears(int frames) {
        restarts_ = true;
        return spinUntil([&] { return !restarts_ && longest > frames; }, 30000);
    }

private:
    std::atomic<bool> restarts_{false};
    int run_ = 0;
    float last_ = 0;
};

} // namespace vela::testing
