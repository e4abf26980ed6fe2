#pragma once

#include <QVariant>
#include <optional>

namespace vela {

// What the MCP server answers to one request of HTTP.
struct HYMCPResponse {
    const int statusCode;
    const std::optional<QByteArray> body; // JSON
    const std::optional<QString> sessionId;
};

// What an answer repeats of its request, and the forms that it can take.
struct MCPEnvelope {
    QVariant id; // invalid for a notification; JSON's null is an identifier
    std::optional<QString> sessionId;

    HYMCPResponse accepted() const { return {202, {}, sessionId}; }
    HYMCPResponse resultResponse(const QVariantMap& result) const;
    HYMCPResponse errorResponse(int code, const QString& message) const;
    // A tool that failed is a result too, so that the agent gets to read why.
    HYMCPResponse toolResult(const QVariantMap& payload) const;
    HYMCPResponse toolError(const QString& message) const;
};

enum MCPErrorCode {
    MCPParseError = -32700,
    MCPInvalidRequest = -32600,
    MCPMethodNotFound = -32601,
    MCPInvalidParameters = -32602,
    MCPUnknownSession = -32000,
    MCPResourceNotFound = -32002,
};

// A payload as the text that an agent reads: indented JSON with sorted keys.
QString payloadText(const QVariantMap& payload);

} // namespace vela
