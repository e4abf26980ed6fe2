#pragma once

#include "platform/threads/Queue.h"

namespace vela {

// Tells the local network of a service on this machine for as long as it lives, through Avahi. Nothing waits for the
// daemon; it may come later or start anew. A name that is taken gets a number.
class ServiceAnnouncement {
public:
    // `type` is like "_http._tcp.".
    ServiceAnnouncement(const QString& name, const QString& type, int port);
    ServiceAnnouncement(const ServiceAnnouncement&) = delete;
    ServiceAnnouncement& operator=(const ServiceAnnouncement&) = delete;
    ~ServiceAnnouncement();

private:
    class Client;
    Queue queue_{QStringLiteral("ServiceAnnouncement")};
    std::shared_ptr<Client> client_;
};

} // namespace vela
