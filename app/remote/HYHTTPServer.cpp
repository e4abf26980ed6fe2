#include "app/remote/HYHTTPServer.h"

#include "app/core/document/HYDocument.h"
#include "app/core/show/RemoteAddresses.h"
#include "app/remote/HYHTTPContextProvider.h"
#include "app/remote/HYHTTPSecurityProvider.h"
#include "app/remote/server/AccessRules.h"
#include "app/remote/server/RemoteRoute.h"
#include "app/remote/server/Tickets.h"
#include "platform/composition/OutsideCalls.h"
#include "platform/data/UserDefaults.h"
#include "platform/net/NetworkStatus.h"
#include "platform/net/ServiceAnnouncement.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Desktop.h"

#include <QSysInfo>

namespace vela {

namespace {

QStringList ownAddresses() {
    QStringList found;
    for (const NetworkInterface& each : networkInterfaces())
        for (const auto& address : each.addresses)
            if (each.isUp && (each.kind == NetworkInterface::Wifi || each.kind == NetworkInterface::Ethernet) &&
                !address.isIPv6)
                found.append(address.text);
    return found;
}

HttpServerAnswer refusal(int status) {
    const char* description = status == 400   ? "The request is malformed."
                              : status == 500 ? "The request could not be carried out."
                              : status == 503 ? "There are too many connections."
                                              : "The request is too large.";
    HttpServerAnswer answer = errorAnswer(apiError(status, description));
    addCommonHeaders(answer.headers);
    return answer;
}

void handle(const HttpServerRequest& request, const HttpResponder& responder) {
    HYHTTPSecurityProvider::shared().waitUntilRead();
    routeRemoteRequest({request, responder});
}

} // namespace

HYHTTPServer& HYHTTPServer::shared() {
    static const auto& server = *new Ref<HYHTTPServer>(make<HYHTTPServer>(make<HYHTTPContextProvider>()));
    return *server;
}

HYHTTPServer::HYHTTPServer(Ref<HYHTTPContextProvider> contextProvider, int wantedPort)
    : contextProvider(std::move(contextProvider)),
      wantedPort_(wantedPort),
      server_(std::make_unique<HttpServer>(HttpServerOptions{.refusal = refusal}, handle)) {}

HYHTTPServer::~HYHTTPServer() = default;

void HYHTTPServer::setup() {
    defaultsToken_ = NotificationCenter::shared().observe(
        this, UserDefaultsDidChangeNotification, nullptr, [this](Notification&) { followDefaults(); },
        Queue::main()); // later: the one who changes them may be the password's keeper, which is still being made
    updateBaseIP();
    followDefaults();
}

void HYHTTPServer::cleanup() {
    defaultsToken_.reset();
    if (isRunning) stop();
}

bool HYHTTPServer::isEnabled() const {
    return UserDefaults::standard().boolValue(HYHTTPServerEnabledKey);
}

void HYHTTPServer::setEnabled(bool enabled) {
    if (enabled && !UserDefaults::standard().isStored(HYHTTPServerEnabledKey))
        HYHTTPSecurityProvider::shared().makeUpPassword();
    UserDefaults::standard().setValue(HYHTTPServerEnabledKey, enabled);
    UserDefaults::standard().synchronize();
    followDefaults();
}

void HYHTTPServer::followDefaults() {
    if (isEnabled() != (server_->port() != 0)) isEnabled() ? start() : stop();
}

void HYHTTPServer::start() {
    auto& security = HYHTTPSecurityProvider::shared();
    security.retry();
    Result<int> port = server_->start(wantedPort_);
    const bool isTaken = !port;
    if (isTaken) port = server_->start(0);
    if (!port) {
        velaLog(LogGeneral, 1, "Remote control cannot listen: " + port.error().localizedDescription());
        return;
    }
    velaLog(LogGeneral, 1, QStringLiteral("Remote control listens on port %1").arg(*port));
    if (isTaken)
        trouble = QStringLiteral("Another program uses port %1, so bookmarks and printed codes don't lead here. Quit "
                                 "it, then switch remote control off and on.")
                      .arg(wantedPort_);
    setRemoteControlPort(*port);
    announcement_ = std::make_unique<ServiceAnnouncement>("velaCast", "_http._tcp.", *port);
    const auto later = [weak = weakOf(this)](auto step) {
        return [weak, step] {
            if (const auto self = weak.lock()) std::invoke(step, *self);
        };
    };
    networkToken_ = observeNetworkChanges(Queue::main(), later(&HYHTTPServer::updateBaseIP));
    passwordToken_ = security.observe("password", Initial, [tell = later(&HYHTTPServer::passwordDidChange)](auto&) {
        dispatch_async_to_main_if_needed(tell);
    });
    updateBaseIP();
    isRunning = true;
    NotificationCenter::shared().post(HYHTTPServerDidStartNotification, this);
}

void HYHTTPServer::stop() {
    OutsideCalls::setOwnServer({}); // before another program can have the port
    server_->stop();
    setRemoteControlPort(0);
    announcement_.reset();
    networkToken_.reset();
    passwordToken_.reset();
    trouble = QString();
    isRunning = false;
    NotificationCenter::shared().post(HYHTTPServerDidStopNotification, this);
}

void HYHTTPServer::passwordDidChange() const {
    if (server_->port() == 0) return;
    if (HYHTTPSecurityProvider::shared().isOpen())
        velaLog(LogGeneral, 1, "Remote control has no password: everybody in the network can steer the shows");
    OutsideCalls::setOwnServer({server_->port(), HYHTTPSecurityProvider::shared().hashedPassword().toLatin1()});
}

void HYHTTPServer::updateBaseIP() {
    const QString found = addressForOthers(), address = found.isEmpty() ? QStringLiteral("127.0.0.1") : found;
    if (address != baseIP()) baseIP = address;
}

QStringList HYHTTPServer::otherAddresses() const {
    QStringList found;
    for (const QString& address : ownAddresses())
        if (server_->port() && address != baseIP())
            found.append(QStringLiteral("http://%1:%2").arg(address).arg(server_->port()));
    return found;
}

QUrl HYHTTPServer::baseURLUsingIPAddress(bool usingIPAddress) const {
    if (server_->port() == 0) return {};
    return QStringLiteral("http://%1:%2/")
        .arg(usingIPAddress ? baseIP() : QSysInfo::machineHostName())
        .arg(server_->port());
}

static QUrl withLogin(QUrl url, const QString& login) {
    const QString page = url.fragment(QUrl::FullyEncoded);
    url.setFragment((page.isEmpty() ? "/" : page) + login, QUrl::TolerantMode);
    return url;
}

QUrl HYHTTPServer::withPassword(const QUrl& url) {
    const QString password = HYHTTPSecurityProvider::shared().password;
    if (url.isEmpty() || password.isEmpty()) return url;
    return withLogin(url, "?pw=" + QUrl::toPercentEncoding(password));
}

bool HYHTTPServer::openInBrowser(const QUrl& url) {
    return openURL(HYHTTPSecurityProvider::shared().isProtected() ? withLogin(url, "?ticket=" + newTicket()) : url);
}

QUrl HYHTTPServer::baseURLForDocument(const HYDocument& document, bool usingIPAddress) const {
    QUrl url = baseURLUsingIPAddress(usingIPAddress);
    if (!url.isEmpty()) url.setFragment("/documents/" + document.identifier());
    return url;
}

void HYHTTPServer::handleURL(const QUrl& url) const {
    if (!isRunning) return;
    routeRemoteRequest({{.path = "/api" + url.path(QUrl::FullyEncoded).toLatin1(),
                         .query = url.query(QUrl::FullyEncoded).toLatin1()}});
}

} // namespace vela
