#include "app/remote/mcp/HYMCPResponse.h"

#include "app/remote/server/RemoteExchange.h"
#include "platform/data/Json.h"

namespace vela {

static HYMCPResponse message(QVariantMap members, const std::optional<QString>& sessionId) {
    members["jsonrpc"] = "2.0";
    return {200, writeJson(members).valueOr({}), sessionId};
}

static QVariantMap toolContent(const QString& text, bool isError) {
    return {{"content", QVariantList{QVariantMap{{"type", "text"}, {"text", text}}}}, {"isError", isError}};
}

HYMCPResponse MCPEnvelope::resultResponse(const QVariantMap& result) const {
    QVariantMap members{{"result", result}};
    if (id.isValid()) members["id"] = id;
    return message(members, sessionId);
}

HYMCPResponse MCPEnvelope::errorResponse(int code, const QString& text) const {
    return message({{"error", QVariantMap{{"code", code}, {"message", text}}}, {"id", id.isValid() ? id : jsonNull()}},
                   sessionId);
}

HYMCPResponse MCPEnvelope::toolResult(const QVariantMap& payload) const {
    return resultResponse(toolContent(payloadText(payload), false));
}

HYMCPResponse MCPEnvelope::toolError(const QString& text) const {
    return resultResponse(toolContent(text, true));
}

QString payloadText(const QVariantMap& payload) {
    return QString::fromUtf8(writeJson(jsonValue(payload), true).valueOr({}));
}

} // namespace vela
