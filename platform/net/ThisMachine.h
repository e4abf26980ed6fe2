#pragma once

#include <QString>

namespace vela {

// Whether a server of this machine answers at the address, such as "127.0.0.1" or "fe80::1".
bool isOwnAddress(const QString& address);
// Whether a host's name or address leads to this machine, as far as its own files tell. No name server is asked, so
// others may know more names of it.
bool isThisMachine(QString host);

// Names who is behind the address of a peer. One machine has as many IPv6 addresses as it likes, but the first half of
// them is its network's. Empty for this machine.
QString networkOf(const QString& peerAddress);
// Likewise, but machines of our own networks are told apart.
QString clientAt(const QString& peerAddress);

} // namespace vela
