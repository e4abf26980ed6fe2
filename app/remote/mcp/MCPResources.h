#pragma once

#include "app/remote/mcp/HYMCPResponse.h"

// What an agent can read by an address that begins with "velacast://". From any thread: they wait for the main one.
namespace vela::mcp {

QVariantMap listResourcesPayload();
QVariantMap listResourceTemplatesPayload();
HYMCPResponse handleResourcesRead(const QVariantMap& params, const MCPEnvelope& envelope);

} // namespace vela::mcp
