#pragma once

#include "platform/composition/OutsideCalls.h"
#include "platform/net/HttpClient.h"

namespace vela {

// The addresses of a list that has one a line, and remarks behind "#", as whoever renders means them.
QStringList addressesIn(const QString& list);

// The request for one of them. Those that begin with "/" are for our own server, and only that gets the password; while
// it is stopped, they have no address.
HttpRequest callOf(const QString& address);

} // namespace vela
