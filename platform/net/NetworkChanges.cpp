#include "platform/net/NetworkStatus.h"
#include "platform/threads/ThisThread.h"
#include "platform/threads/ThreadStarter.h"

#include <linux/rtnetlink.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace vela {

namespace {

// Waits on a thread of its own for what the kernel tells about the network.
class ChangeWatch {
public:
    explicit ChangeWatch(Block changed)
        : news_(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE)),
          end_(eventfd(0, EFD_CLOEXEC)),
          changed_(std::move(changed)) {
        sockaddr_nl address{.nl_family = AF_NETLINK};
        address.nl_groups =
            RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR | RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_ROUTE;
        bind(news_, reinterpret_cast<sockaddr*>(&address), sizeof address);
        thread_ = startThread([this] { run(); });
    }
    ~ChangeWatch() {
        eventfd_write(end_, 1);
        thread_.join();
        close(news_);
        close(end_);
    }

    bool isOpen() const { return news_ >= 0; }

private:
    void run() {
        nameThread("NetworkChanges");
        pollfd both[] = {{end_, POLLIN, 0}, {news_, POLLIN, 0}};
        for (;;) {
            poll(both, 2, -1);
            if (both[0].revents) return;
            if (poll(both, 1, 100) > 0) return; // time for what comes along with it
            char message[8192];
            while (recv(news_, message, sizeof message, 0) >= 0 || errno == ENOBUFS) {
            }
            changed_();
        }
    }

    const int news_, end_;
    const Block changed_;
    std::thread thread_;
};

} // namespace

Token observeNetworkChanges(const Queue& queue, Block handler) {
    auto isOver = std::make_shared<std::atomic<bool>>(false);
    auto call = [isOver, handler = std::move(handler)] {
        if (!*isOver) handler();
    };
    auto watch = std::make_shared<ChangeWatch>([queue, call] { queue.async(call); });
    if (!watch->isOpen()) return {};
    return Token([isOver, watch]() mutable {
        *isOver = true;
        watch.reset();
    });
}

} // namespace vela
