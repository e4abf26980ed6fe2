// The driver as a process of its own, and what its tests have in common.
#pragma once

#include "libs/virtualaudio/HYAudioSharedMemoryRingBufferClientInfo.h"
#include "libs/virtualaudio/VirtualDriverTransaction.h"
#include "platform/audio/PulseAudioDevices.h"
#include "platform/data/Folders.h"
#include "platform/testing/Signals.h"
#include "platform/testing/SoundServer.h"
#include "platform/testing/Testing.h"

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
    return Transaction().run(Seconds(30), Transaction::Create, [&] {
        auto table = Table::get();
        ASSERT_TRUE(table);
        edit(*table);
    });
}

// Where the tests meet their drivers. One for all: this process listens in it from the first one on.
inline void useOwnFolder() {
    static const QTemporaryDir folder(QDir::tempPath() + '/' + QString(120, 'a')); // too long for a socket's address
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
        const auto table = Table::get();
        const auto isTaken = [](const QByteArray& slot) { return !slot.isEmpty(); };
        const bool hasOutputs =
            table && std::ranges::count_if(table->slots(), isTaken) > std::ssize(table->captureDeviceList());
        EXPECT_EQ(stop(SIGTERM), 0);
        EXPECT_EQ(Table::get().has_value(), hasOutputs) << "what is in use stays for the next driver";
        clearUp();
    }

    void startDriver() {
        process = start({VELA_DRIVER});
        // The driver answers only once all is there.
        const QString table =
            "/dev/shm/" +
            QString::fromUtf8(sharedObjectName(HYAudioSharedMemoryRingBufferClientInfoIPCReferenceName_velaCast));
        const auto answers = [&] {
            return QFile::exists(table) &&
                   Transaction().run(Seconds(1), Transaction::Create, [] {}) == Transaction::Done;
        };
        ASSERT_TRUE(spinUntil(answers, 60000));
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
    explicit DriverWithSoundServer(SoundServer::Kind kind = SoundServer::PulseAudio) : server(kind) {}

    SoundServer server;
    const std::shared_ptr<PulseAudioDevices> devices = std::make_shared<PulseAudioDevices>(server.address());
};
class DriverWithPipeWire : public DriverWithSoundServer {
protected:
    DriverWithPipeWire() : DriverWithSoundServer(SoundServer::PipeWire) {}
};

} // namespace vela::testing
