#include "testing/SoundServer.h"

#include "testing/Testing.h"
#include "testing/UnpackedServers.h"

#include <QFile>
#include <csignal>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>

namespace vela::testing {

SoundServer::~SoundServer() {
    stop();
}

// Not with QProcess: the thread sanitizer is blind after the way in which that one forks.
void SoundServer::start() {
    const std::string home = folder_.path().toStdString(),
                      protocol = "module-native-protocol-unix auth-anonymous=1 socket=" + socket_.toStdString();
    const std::string words[] = {"env",
                                 "HOME=" + home,
                                 "XDG_RUNTIME_DIR=" + home,
                                 "XDG_CONFIG_HOME=" + home,
                                 "LD_LIBRARY_PATH=" + unpackedLibraryPath().toStdString(),
                                 unpackedFile("usr/bin/pulseaudio").toStdString(),
                                 "--dl-search-path=" + unpackedFile("usr/lib/pulse-*/modules").toStdString(),
                                 "-n",
                                 "--daemonize=no",
                                 "--realtime=no",       // a busy machine would end it for taking too long
                                 "--exit-idle-time=20", // should a test crash
                                 "--use-pid-file=no",
                                 "--log-target=null",
                                 "-L",
                                 protocol,
                                 "-L",
                                 "module-null-sink sink_name=nowhere format=float32le rate=48000 channels=2"};
    std::vector<char*> arguments;
    for (const auto& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
    arguments.push_back(nullptr);
    ASSERT_EQ(posix_spawnp(&server_, "env", nullptr, nullptr, arguments.data(), environ), 0);
    qputenv("PULSE_SERVER", address().toUtf8());
    ASSERT_TRUE(spinUntil([&] { return QFile::exists(socket_); }));
}

void SoundServer::stop() {
    qunsetenv("PULSE_SERVER");
    kill(server_, SIGTERM);
    waitpid(server_, nullptr, 0);
    QFile::remove(socket_);
}

} // namespace vela::testing
