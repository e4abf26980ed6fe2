#include "extension/camera/HYExtensionProvider.h"
#include "platform/threads/HostClock.h"

#include <QCoreApplication>
#include <csignal>
#include <poll.h>
#include <thread>
#include <unistd.h>

// Runs until no application is connected and the last camera has gone.
int main(int argc, char** argv) {
    signal(SIGPIPE, SIG_IGN);
    const QCoreApplication application(argc, argv); // tells where the resources lie
    const int listener = vela::CameraLink::listen();
    if (listener < 0) return 1;

    vela::HYExtensionProvider provider;
    std::atomic<int> clients = 0;
    constexpr double interval = vela::HYExtensionProvider::timerInterval;
    for (double tick = vela::hostSeconds() + interval;;) {
        pollfd waiting{listener, POLLIN};
        if (poll(&waiting, 1, int(std::max(0.0, tick - vela::hostSeconds()) * 1000)) > 0) {
            if (auto link = vela::CameraLink::accept(listener)) {
                ++clients;
                std::thread([&, link = std::move(link)] {
                    provider.serve(*link);
                    --clients;
                }).detach();
            }
            continue;
        }
        tick += interval;
        provider.checkKeepAlive(vela::hostSeconds());
        if (clients == 0 && provider.cameraIDs().isEmpty()) _exit(0);
    }
}
