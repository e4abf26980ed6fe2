#include "platform/testing/SoundServer.h"

#include "platform/testing/Testing.h"
#include "platform/testing/UnpackedServers.h"

#include <QFile>
#include <QThread>
#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>

namespace vela::testing {

namespace {

constexpr int Patience = 60000; // ms

// It looks for none of the machine's own devices.
constexpr char PipeWireSettings[] = R"(
context.properties = { core.daemon = true core.name = pipewire-0 support.dbus = false log.level = 0 }
context.spa-libs = { audio.convert.* = audioconvert/libspa-audioconvert support.* = support/libspa-support }
context.modules = [
    { name = libpipewire-module-protocol-native } { name = libpipewire-module-metadata }
    { name = libpipewire-module-spa-node-factory } { name = libpipewire-module-client-node }
    { name = libpipewire-module-access } { name = libpipewire-module-adapter }
    { name = libpipewire-module-link-factory } { name = libpipewire-module-session-manager }
    { name = libpipewire-module-protocol-pulse args = { server.address = [ "%1" ] } }
]
context.objects = [
    { factory = spa-node-factory args = { factory.name = support.node.driver node.name = Dummy-Driver
                                          node.group = pipewire.dummy priority.driver = 20000 } }
])";

void writeFile(const QString& path, const QString& text) {
    QFile file(path);
    EXPECT_TRUE(file.open(QFile::WriteOnly) && file.write(text.toUtf8()) > 0);
}

} // namespace

SoundServer::SoundServer(Kind kind, const QString& channels, double drift)
    : kind_(kind),
      device_(QStringLiteral("sink_name=nowhere format=float32le rate=48000 channels=%1 channel_map=%2")
                  .arg(channels.count(',') + 1)
                  .arg(channels)),
      drift_(drift) {
    start();
}

SoundServer::~SoundServer() {
    stop();
}

// Not with QProcess: the thread sanitizer is blind after the way in which that one forks.
void SoundServer::run(const QStringList& command) {
    QStringList words{"setpriv", "--pdeathsig", "TERM", "env"}; // should a test crash
    for (const QString name : {"HOME", "XDG_RUNTIME_DIR", "XDG_CONFIG_HOME", "XDG_STATE_HOME", "PIPEWIRE_RUNTIME_DIR",
                               "PIPEWIRE_CONFIG_DIR"})
        words += name + '=' + folder_.path();
    words += "LD_LIBRARY_PATH=" + unpackedLibraryPath();
    if (drift_ != 0)
        words += QStringList{"LD_PRELOAD=" VELA_DRIFTING_CLOCK, "VELA_CLOCK_DRIFT=" + QString::number(drift_)};
    QByteArrayList bytes;
    for (const QString& word : words + command) bytes += word.toLocal8Bit();
    std::vector<char*> arguments;
    for (auto& word : bytes) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    pid_t process = 0;
    ASSERT_EQ(posix_spawnp(&process, arguments[0], nullptr, nullptr, arguments.data(), environ), 0);
    // As on a desktop, where other programs don't hold up the sound.
    const sched_param priority{.sched_priority = 5};
    sched_setscheduler(process, SCHED_RR, &priority);
    processes_.push_back(process);
}

void SoundServer::start() {
    qputenv("PULSE_SERVER", address().toUtf8());
    kind_ == PulseAudio ? startPulseAudio() : startPipeWire();
}

void SoundServer::startPulseAudio() {
    // Its threads run in real time, and none of them is ended for taking long on a busy machine.
    writeFile(folder_.filePath("daemon.conf"), "realtime-scheduling = yes\nrlimit-rttime = -1\n");
    run({"env", "PULSE_CONFIG=" + folder_.filePath("daemon.conf"), unpackedFile("usr/bin/pulseaudio"),
         "--dl-search-path=" + unpackedFile("usr/lib/pulse-*/modules"), "-n", "--daemonize=no", "--exit-idle-time=-1",
         "--use-pid-file=no", "--log-target=null", "-L", "module-null-sink " + device_, "-L",
         "module-native-protocol-unix auth-anonymous=1 socket=" + socket_});
    ASSERT_TRUE(spinUntil([&] { return QFile::exists(socket_); }, Patience));
}

void SoundServer::startPipeWire() {
    writeFile(folder_.filePath("pipewire.conf"), QString(PipeWireSettings).arg(address()));
    qputenv("PIPEWIRE_RUNTIME_DIR", folder_.path().toUtf8());
    qputenv("PIPEWIRE_MODULE_DIR", unpackedFile("usr/lib/*/pipewire-0.3").toUtf8());
    qputenv("SPA_PLUGIN_DIR", unpackedFile("usr/lib/*/spa-0.2").toUtf8());
    qputenv("PIPEWIRE_CONFIG_DIR", unpackedFile("usr/share/pipewire").toUtf8());
    run({unpackedFile("usr/bin/pipewire")});
    ASSERT_TRUE(spinUntil([&] { return QFile::exists(socket_); }, Patience));

    // Of WirePlumber only what connects programs. Version 0.4 has that as settings, which leave the default device out.
    const QString settings = folder_.filePath("wireplumber");
    std::filesystem::copy(unpackedFile("usr/share/wireplumber").toStdString(), settings.toStdString(),
                          std::filesystem::copy_options::recursive | std::filesystem::copy_options::overwrite_existing);
    const bool isOld = QFile::exists(settings + "/policy.conf");
    if (isOld)
        writeFile(settings + "/policy.lua.d/91-default.lua", "load_module('metadata') load_module('default-nodes')");
    run(QStringList{"WIREPLUMBER_DATA_DIR=" + settings, unpackedFile("usr/bin/wireplumber")} +
        (isOld ? QStringList{"-c", "policy.conf"} : QStringList{"-p", "policy"}));
    run({"sh", "-c", "until pactl load-module module-null-sink " + device_ + " >/dev/null; do sleep 0.1; done"});
}

void SoundServer::stall(int milliseconds) {
    for (const pid_t process : processes_) kill(process, SIGSTOP);
    QThread::msleep(milliseconds);
    for (const pid_t process : processes_) kill(process, SIGCONT);
}

void SoundServer::stop() {
    qunsetenv("PULSE_SERVER");
    for (; !processes_.empty(); processes_.pop_back()) {
        kill(processes_.back(), SIGTERM);
        waitpid(processes_.back(), nullptr, 0);
    }
    QFile::remove(socket_);
}

} // namespace vela::testing
