#include "libs/callroom/callservice/CallService.h"

#include "libs/callroom/callservice/Switchboard.h"
#include "platform/data/Json.h"

#include <QFile>

namespace vela {

namespace {

HttpServerAnswer answer(int status, const QByteArray& type, const QByteArray& body) {
    return {status,
            {{"Content-Type", type},
             {"Cache-Control", "no-store"},
             {"X-Content-Type-Options", "nosniff"},
             {"Referrer-Policy", "no-referrer"},
             {"Content-Security-Policy",
              "default-src 'self'; connect-src 'self' ws: wss:; img-src data:; frame-ancestors 'none'"}},
            body};
}

HttpServerAnswer json(int status, const QVariantMap& value) {
    return answer(status, "application/json", writeJson(value).valueOr({}));
}

HttpServerAnswer notFound() {
    return json(404, {{"reason", CallProtocol::unknown}});
}

HttpServerAnswer pageFile(const QString& folder, const QString& path) {
    static const QMap<QString, std::pair<const char*, const char*>> files{
        {"/", {"/index.html", "text/html; charset=utf-8"}},
        {"/call.css", {"/call.css", "text/css"}},
        {"/call.js", {"/call.js", "text/javascript"}},
        {"/page.js", {"/page.js", "text/javascript"}}};
    if (!files.contains(path)) return notFound();
    QFile file(folder + files[path].first);
    return file.open(QIODevice::ReadOnly) ? answer(200, files[path].second, file.readAll()) : notFound();
}

void serve(Switchboard& board, const QString& pageFolder, const HttpServerRequest& request,
           const HttpResponder& responder) {
    const QString path = QString::fromLatin1(request.path);
    if (path == CallProtocol::socketPath && request.asksForWebSocket()) return board.accept(request, responder);
    if (path == CallProtocol::channelsPath && request.method == "POST")
        return board.checkHost(
            request.peerAddress, request.headers.value("Authorization").mid(qstrlen("Bearer ")),
            [responder, id = board.ids.create()](bool isHost) {
                responder.send(isHost ? json(201, {{"id", id}}) : json(403, {{"reason", CallProtocol::refused}}));
            });
    if (request.method != "GET") return responder.send(notFound());
    if (!path.startsWith(CallProtocol::channelsPath + u'/')) return responder.send(pageFile(pageFolder, path));
    const QString callID = path.mid(CallProtocol::channelsPath.size() + 1);
    responder.send(board.ids.knows(callID) ? json(200, {{"skin", board.skinOf(callID)}}) : notFound());
}

} // namespace

CallService::CallService(const CallIDs& ids, const Options& options)
    : server_({.loopbackOnly = options.loopbackOnly,
               .bodyLimit = 1024,
               .certificate = options.certificate,
               .key = options.key},
              [board = std::make_shared<Switchboard>(ids, options.iceServers, options.password),
               folder = options.pageFolder](const HttpServerRequest& request, const HttpResponder& responder) {
                  board->queue.async([=] { serve(*board, folder, request, responder); });
              }) {}

} // namespace vela
