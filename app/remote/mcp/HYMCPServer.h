#pragma once

#include "app/remote/mcp/HYMCPResponse.h"

#include <QStringList>
#include <mutex>

namespace vela {

// Lets AI agents steer the shows by the Model Context Protocol: one message of JSON-RPC a request, at "/mcp". A session
// lasts until it is deleted, or a hundred others were used since. Called on any thread, many at once; what concerns a
// show waits for the main one.
class HYMCPServer {
public:
    using SessionId = std::optional<QString>;

    static HYMCPServer& shared();

    HYMCPResponse handlePostRequest(const QByteArray& body, const SessionId& sessionId);
    // The server sends nothing unasked, so it offers no stream.
    static HYMCPResponse handleGetRequest(const SessionId& sessionId) { return {405, {}, sessionId}; }
    HYMCPResponse handleDeleteRequest(const SessionId& sessionId);

private:
    HYMCPResponse initialize(const QVariant& id, const QVariantMap& params);
    bool hasSession(const SessionId& sessionId);
    void useSession(const QString& sessionId); // with the mutex held

    std::mutex mutex_;
    QStringList sessions_; // the last one was used last
};

} // namespace vela
