#pragma once

#include "platform/net/HttpServer.h"

namespace vela {

// The way in for a browser on this machine that the user opens from here. What stands in its address is seen by other
// users, in the list of processes, and kept in its history. So that is a ticket and not the password: it is good for a
// single request within a minute. For any thread.
QByteArray newTicket();
// True once for each ticket.
bool redeemTicket(const HttpServerRequest& request);

} // namespace vela
