#pragma once

#include <QString>

namespace vela {

// The host of a URL; "unkown" when the text has none.
QString URLHost(const QString& text); // only tests call it

// Four decimal numbers from 0 to 255 with dots between, and nothing else.
bool isValidIPv4Address(const QString& text);
bool isValidIPv6Address(const QString& text);
bool isValidIPAddress(const QString& text);
// The IPv4 address that somebody may have meant: "192.168.1.300" gives "192.168.1.255". It need not be valid.
QString salvageIPv4(const QString& text);

// The first IPv4 address of this machine that others can reach it at; empty without one. Asks the system, so keep it
// off the main thread.
QString localIPv4Address();

} // namespace vela
