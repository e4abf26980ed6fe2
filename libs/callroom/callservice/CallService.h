#pragma once

#include "libs/callroom/callservice/CallIDs.h"
#include "libs/callroom/callservice/IceServers.h"
#include "platform/net/HttpServer.h"

namespace vela {

// The web server of the call service: the guest's page, the ids of calls, and the sockets on which host and guest find
// each other. Picture and sound never pass through it, and it logs nothing.
class CallService {
public:
    struct Options {
        QString pageFolder;
        IceServers iceServers;
        QByteArray password; // of those who make calls; empty: anybody may
        bool loopbackOnly = true;
        QByteArray certificate, key; // as PEM
    };
    CallService(const CallIDs& ids, const Options& options);

    // Answers the port; 0 takes a free one.
    Result<int> start(int port) { return server_.start(port); }
    void stop() { server_.stop(); }
    // False when these can't be used; the former ones stay then.
    bool renewCertificate(const QByteArray& certificate, const QByteArray& key) {
        return server_.renewCertificate(certificate, key);
    }

private:
    HttpServer server_;
};

} // namespace vela
