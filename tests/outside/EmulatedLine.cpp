// A line between two network namespaces, "near" and "far", which it makes and takes away: 10.9.9.1 can reach 10.9.9.2.
// Each number on standard input is what the line carries from then on, in kbit/s and in both directions; with 0 nothing
// gets through. It waits in a queue of 0.2 s, as at a home router, and is on its way for 20 ms.

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <fcntl.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <poll.h>
#include <string>
#include <sys/ioctl.h>
#include <thread>
#include <unistd.h>

namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

constexpr Seconds delay(0.02), longestQueue(0.2);

struct Direction {
    int from, to;
    std::deque<std::pair<Clock::time_point, std::string>> packets; // by when they arrive
    Clock::time_point freeFrom = Clock::now();

    void read(double kilobits) {
        char packet[2000];
        const ssize_t size = ::read(from, packet, sizeof packet);
        const auto now = Clock::now();
        if (size <= 0 || kilobits <= 0 || freeFrom - now > longestQueue) return;
        freeFrom = std::max(freeFrom, now) +
                   std::chrono::duration_cast<Clock::duration>(Seconds(double(size) / 125 / kilobits));
        packets.emplace_back(freeFrom + std::chrono::duration_cast<Clock::duration>(delay),
                             std::string(packet, size_t(size)));
    }

    void deliver() {
        for (; !packets.empty() && packets.front().first <= Clock::now(); packets.pop_front())
            if (write(to, packets.front().second.data(), packets.front().second.size()) < 0) std::perror("write");
    }
};

void run(const std::string& command) {
    if (std::system(command.c_str()) != 0) std::fprintf(stderr, "Failed: %s\n", command.c_str());
}

int open(const std::string& name, const std::string& address) {
    const int device = ::open("/dev/net/tun", O_RDWR | O_CLOEXEC);
    ifreq request{};
    request.ifr_flags = IFF_TUN | IFF_NO_PI;
    std::strncpy(request.ifr_name, ("line-" + name).c_str(), IFNAMSIZ - 1);
    if (device < 0 || ioctl(device, TUNSETIFF, &request) < 0) std::perror("tun"), std::exit(1);
    const std::string inside = "ip -n " + name + " ";
    run("ip netns del " + name + " 2>/dev/null; ip netns add " + name + " && ip link set line-" + name + " netns " +
        name + " && " + inside + "link set lo up && " + inside + "addr add " + address + "/24 dev line-" + name +
        " && " + inside + "link set line-" + name + " up");
    return device;
}

} // namespace

int main() {
    const int near = open("near", "10.9.9.1"), far = open("far", "10.9.9.2");
    Direction there{near, far, {}}, back{far, near, {}};
    double kilobits = 0;
    std::puts("ready");
    std::fflush(stdout);
    for (char text[32];;) {
        pollfd events[] = {{STDIN_FILENO, POLLIN, 0}, {near, POLLIN, 0}, {far, POLLIN, 0}};
        poll(events, 3, there.packets.empty() && back.packets.empty() ? 100 : 1);
        if (events[0].revents != 0) {
            const ssize_t size = read(STDIN_FILENO, text, sizeof text - 1);
            if (size <= 0) break;
            text[size] = 0;
            kilobits = std::atof(text);
            if (kilobits <= 0) there.packets.clear(), back.packets.clear();
        }
        if (events[1].revents != 0) there.read(kilobits);
        if (events[2].revents != 0) back.read(kilobits);
        there.deliver();
        back.deliver();
    }
    run("ip netns del near; ip netns del far");
}
