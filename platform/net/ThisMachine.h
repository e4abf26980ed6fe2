#pragma once

#include <QString>

namespace vela {

// Whether a server of this machine answers at the address, such as "127.0.0.1" or "fe80::1".
bool isOwnAddress(const QString& address);
// Whether a host's name or address leads to this machine, as far as its own files tell. No name server is asked, so
// others may know more names of it.
bool isThisMachine(QString host);

// Names the machine behind the address of a peer: one has as many IPv6 addresses as it likes, but the first half of
// them is its network's. Empty for this machine.
QString clientAt(const QString& peerAddress);

} // namespace vela
