#pragma once

#include "app/remote/mcp/HYMCPResponse.h"

// The tools of an agent. From any thread; a call waits for the main one.
namespace vela::mcp {

// Name, description and schema of each.
const QVariantList& toolDescriptors();
HYMCPResponse handleToolCall(const QVariantMap& params, const MCPEnvelope& envelope);

} // namespace vela::mcp
