#pragma once

#include "app/remote/server/RemoteExchange.h"

namespace vela {

// Answers a request below "/api/v1" by the records of the types.
void handleApiRequest(const RemoteExchange& exchange);

Error unknownPathError();

} // namespace vela
