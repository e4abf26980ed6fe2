#pragma once

#include "app/remote/server/RemoteExchange.h"

namespace vela {

// A path of remote control that is no plain resource (for those: app/remote/api/ApiType.h). It adds itself from its own
// file:
//
//     static const bool added = addRemoteRoute({"/mcp", {"GET", "POST", "DELETE"}, handleMCPRequest});
//
// Its handler gets only requests that may pass, with one of its methods. It runs beside others, away from the main
// thread, and reaches the shows by `resultFromMain`.
struct RemoteRoute {
    QString pattern; // "*" stands for any one part
    QByteArrayList methods;
    std::function<void(const RemoteExchange& exchange)> handler;
};

// Before the program starts. A route goes before a resource of the same path.
bool addRemoteRoute(RemoteRoute route);

// Checks who asks, and hands the request to its route, its resource or a file of the web remote.
void routeRemoteRequest(const RemoteExchange& exchange);

} // namespace vela
