#include "app/remote/server/RemoteRoute.h"

#include "app/remote/api/ApiRequest.h"
#include "app/remote/server/AccessRules.h"
#include "platform/data/Bundle.h"

#include <QFile>
#include <QFileInfo>

namespace vela {

namespace {

QList<RemoteRoute>& routes() {
    static auto* all = new QList<RemoteRoute>;
    return *all;
}

const RemoteRoute* routeFor(const QStringList& path) {
    const auto fits = [](const QString& wanted, const QString& part) { return wanted == "*" || wanted == part; };
    for (const RemoteRoute& route : std::as_const(routes()))
        if (std::ranges::equal(route.pattern.split('/', Qt::SkipEmptyParts), path, fits)) return &route;
    return nullptr;
}

// Empty when the web remote has no such file.
QString webRemoteFile(const QStringList& path) {
    for (const QString& part : path)
        if (part.isEmpty() || part.startsWith('.') || part.contains('/') || part.contains(QChar(0))) return {};
    const QString file = Bundle::main().resourcePath() + "/remote/" + (path.isEmpty() ? "index.html" : path.join('/'));
    return QFileInfo(file).isFile() ? file : QString();
}

void sendWebRemoteFile(const RemoteExchange& exchange, const QString& path) {
    static const QHash<QString, QByteArray> types{{"html", "text/html; charset=utf-8"},
                                                  {"css", "text/css; charset=utf-8"},
                                                  {"js", "text/javascript; charset=utf-8"},
                                                  {"json", "application/json"},
                                                  {"svg", "image/svg+xml"},
                                                  {"png", "image/png"}};
    if (exchange.request.method != "GET") return exchange.sendAllowedMethods({"GET"});
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return exchange.sendError(unknownPathError());
    exchange.send({200,
                   {{"Content-Type", types.value(QFileInfo(path).suffix(), "application/octet-stream")},
                    {"Cache-Control", "no-cache"},
                    {"X-Frame-Options", "DENY"},
                    {"Content-Security-Policy", "frame-ancestors 'none'"}},
                   file.readAll()});
}

void routeChecked(const RemoteExchange& exchange) {
    const HttpServerRequest& request = exchange.request;
    const QStringList path = request.pathParts();
    const RemoteRoute* route = routeFor(path);
    const bool isApi = path.value(0) == "api" && path.value(1) == "v1";
    const QString file = route || isApi ? QString() : webRemoteFile(path);
    if (const auto access = checkAccess(request, !file.isEmpty()); !access) return exchange.sendError(access.error());
    const PanelRequest ifFromPanel(request);

    if (route)
        return route->methods.contains(request.method) ? route->handler(exchange)
                                                       : exchange.sendAllowedMethods(route->methods);
    if (isApi) return handleApiRequest(exchange);
    file.isEmpty() ? exchange.sendError(unknownPathError()) : sendWebRemoteFile(exchange, file);
}

} // namespace

bool addRemoteRoute(RemoteRoute route) {
    routes().append(std::move(route));
    return true;
}

void routeRemoteRequest(const RemoteExchange& exchange) {
    if (const auto answer = preflightAnswer(exchange.request)) return exchange.send(*answer);
    const auto wait = waitBeforeCheck(exchange.request);
    if (!wait) return exchange.sendError(apiError(429, "Too many wrong passwords. Try again later."));
    if (*wait <= Seconds(0)) return routeChecked(exchange);
    Queue::global().after(*wait, [exchange] { routeChecked(exchange); });
}

} // namespace vela
