#include "app/remote/mcp/HYMCPServer.h"

#include "app/remote/mcp/MCPResources.h"
#include "app/remote/mcp/MCPTools.h"
#include "app/remote/server/RemoteRoute.h"
#include "libs/foundation/BundleInformation.h"
#include "libs/foundation/Strings.h"
#include "platform/data/Bundle.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

HYMCPResponse dispatch(const QString& method, const QVariantMap& params, const MCPEnvelope& envelope) {
    if (method == "notifications/initialized") return envelope.accepted();
    if (method == "ping") return envelope.resultResponse({});
    if (method == "logging/setLevel") return envelope.resultResponse({}); // nothing is ever sent unasked
    if (method == "tools/list") return envelope.resultResponse({{"tools", mcp::toolDescriptors()}});
    if (method == "tools/call") return mcp::handleToolCall(params, envelope);
    if (method == "resources/list") return envelope.resultResponse(mcp::listResourcesPayload());
    if (method == "resources/templates/list") return envelope.resultResponse(mcp::listResourceTemplatesPayload());
    if (method == "resources/read") return mcp::handleResourcesRead(params, envelope);
    if (method == "prompts/list") return envelope.resultResponse({{"prompts", QVariantList()}});
    if (!envelope.id.isValid()) return envelope.accepted();
    return envelope.errorResponse(MCPMethodNotFound, "Method not found: " + method);
}

QString applicationVersion() {
    const auto text = [](const char* key) { return stringValue(Bundle::main().information(key)).value_or("0"); };
    const QString version = text("CFBundleShortVersionString"), build = text("CFBundleVersion");
    return build == kNMRevisionPlaceholderString ? version : version + " (" + build + ')';
}

void handleMCPRequest(const RemoteExchange& exchange) {
    constexpr char sessionHeader[] = "Mcp-Session-Id";
    const HttpServerRequest& request = exchange.request;
    HYMCPServer::SessionId sessionId;
    if (request.headers.contains(sessionHeader)) sessionId = QString::fromLatin1(request.headers.value(sessionHeader));

    HYMCPServer& server = HYMCPServer::shared();
    const HYMCPResponse response = request.method == "POST"  ? server.handlePostRequest(request.body, sessionId)
                                   : request.method == "GET" ? server.handleGetRequest(sessionId)
                                                             : server.handleDeleteRequest(sessionId);
    HttpServerAnswer answer{response.statusCode, {}, response.body.value_or(QByteArray())};
    if (response.sessionId) answer.headers.set(sessionHeader, response.sessionId->toLatin1());
    if (response.body) answer.headers.set("Content-Type", "application/json");
    if (response.statusCode == 405) answer.headers.set("Allow", "POST, DELETE");
    exchange.send(answer);
}

const bool added = addRemoteRoute({"/mcp", {"GET", "POST", "DELETE"}, handleMCPRequest});

} // namespace

HYMCPServer& HYMCPServer::shared() {
    static auto* server = new HYMCPServer;
    return *server;
}

HYMCPResponse HYMCPServer::handlePostRequest(const QByteArray& body, const SessionId& sessionId) {
    const Result<QVariant> parsed = readJson(body);
    if (!parsed) return MCPEnvelope().errorResponse(MCPParseError, "Parse error");
    const auto message = mapValue(*parsed);
    if (!message) return MCPEnvelope().errorResponse(MCPInvalidRequest, "Invalid Request");

    const QVariant id = message->value("id");
    const auto method = stringValue(message->value("method"));
    const QVariantMap params = mapValue(message->value("params")).value_or(QVariantMap());
    if (method == "initialize") return initialize(id, params);
    if (!hasSession(sessionId)) {
        const MCPEnvelope stranger{id, {}};
        if (!id.isValid()) return stranger.accepted();
        const auto refusal = stranger.errorResponse(MCPUnknownSession, "Missing or unknown Mcp-Session-Id");
        // After 404 a client whose session has ended with the program begins another one.
        return {sessionId ? 404 : refusal.statusCode, refusal.body, {}};
    }
    const MCPEnvelope envelope{id, sessionId};
    return method ? dispatch(*method, params, envelope) : envelope.errorResponse(MCPInvalidRequest, "Invalid Request");
}

HYMCPResponse HYMCPServer::handleDeleteRequest(const SessionId& sessionId) {
    std::lock_guard lock(mutex_);
    if (sessionId) sessions_.removeOne(*sessionId);
    return {204, {}, {}};
}

HYMCPResponse HYMCPServer::initialize(const QVariant& id, const QVariantMap& params) {
    const QString sessionId = UUIDString();
    {
        std::lock_guard lock(mutex_);
        useSession(sessionId);
    }
    const QVariantMap capabilities{{"tools", QVariantMap{{"listChanged", false}}},
                                   {"resources", QVariantMap{{"listChanged", false}, {"subscribe", false}}},
                                   {"prompts", QVariantMap{{"listChanged", false}}},
                                   {"logging", QVariantMap()}};
    return MCPEnvelope{id, sessionId}.resultResponse(
        {{"protocolVersion", stringValue(params.value("protocolVersion")).value_or("2025-06-18")},
         {"capabilities", capabilities},
         {"serverInfo", QVariantMap{{"name", "velaCast"}, {"version", applicationVersion()}}}});
}

bool HYMCPServer::hasSession(const SessionId& sessionId) {
    std::lock_guard lock(mutex_);
    const bool isThere = sessionId && sessions_.contains(*sessionId);
    if (isThere) useSession(*sessionId);
    return isThere;
}

void HYMCPServer::useSession(const QString& sessionId) {
    constexpr int most = 100;
    sessions_.removeOne(sessionId);
    sessions_.append(sessionId);
    if (sessions_.size() > most) sessions_.removeFirst();
}

} // namespace vela
