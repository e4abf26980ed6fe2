#pragma once

#include "extension/cardencoder/CardCoder.h"

namespace vela {

// Does what the application asks for on the socket, until it has gone. False when that can't begin.
bool serveCard(const CardCoder::Way& way, int socket, int memoryFile);

} // namespace vela
