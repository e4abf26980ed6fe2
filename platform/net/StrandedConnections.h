#pragma once

#include "platform/object/Object.h"

namespace vela {

// Ends the TCP connections of this process that were made from an address which the machine has lost, as when it goes
// from Wi-Fi to a cable: whoever uses one hears that it is lost, and connects anew. The system tells nobody, and goes
// on sending for a quarter of an hour. While no way leads out they stay, for the address may return. Until the token
// goes.
[[nodiscard]] Token endStrandedConnections();
// Ends those whose address on this machine is one of them.
void endConnectionsFrom(const std::function<bool(const QString& address)>& isOneOfThem);

} // namespace vela
