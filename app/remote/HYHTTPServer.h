#pragma once

#include "platform/object/Property.h"

#include <QUrl>

namespace vela {

class HYDocument;
class HYHTTPContextProvider;
class HttpServer;
class ServiceAnnouncement;

// The server of remote control. It runs while the user's defaults say so. Main thread.
//
// Routes are added with `addRemoteRoute` (server/RemoteRoute.h), resources with `addApiType` (api/ApiType.h). The
// addresses of a show's things come from app/core/show/RemoteAddresses.h, the catalogues from TypeCatalogues.h.
class HYHTTPServer : public Object {
public:
    static constexpr int UsualPort = 8989;

    // The application's, which the launch makes.
    static HYHTTPServer& shared();
    // Takes any free port when the wanted one is in use, or 0.
    explicit HYHTTPServer(Ref<HYHTTPContextProvider> contextProvider, int wantedPort = UsualPort);
    ~HYHTTPServer() override;

    const Ref<HYHTTPContextProvider> contextProvider;

    bool isEnabled() const;
    // Listens, or has stopped, when this returns. The server gets a password when it is first switched on.
    void setEnabled(bool enabled);
    // For quitting: stops for good and leaves the defaults as they are.
    void cleanup();

    // Only read.
    Property<bool> isRunning{this, "isRunning"};
    Property<QString> baseIP{this, "baseIP"};
    // Why bookmarks and printed codes don't lead to it; else empty.
    Property<QString> trouble{this, "trouble"};
    // Empty while it is stopped.
    QUrl baseURL() const { return baseURLUsingIPAddress(false); }
    QUrl baseURLUsingIPAddress(bool usingIPAddress) const;
    // Where it answers in the further networks of this machine.
    QStringList otherAddresses() const;
    QUrl baseURLForDocument(const HYDocument& document, bool usingIPAddress) const;
    // For a code that a phone scans: brings the password along, and the web remote takes it out of the address at once.
    static QUrl withPassword(const QUrl& url);
    // Opens one of these addresses in the user's browser, which gets in without the password standing in the address.
    static bool openInBrowser(const QUrl& url);

    // Does what a GET of "/api" with the URL's path and query does, if the server runs.
    void handleURL(const QUrl& url) const;

protected:
    void setup() override;

private:
    void followDefaults();
    void start();
    void stop();
    void updateBaseIP();
    void passwordDidChange() const;

    const int wantedPort_;
    const std::unique_ptr<HttpServer> server_;
    std::unique_ptr<ServiceAnnouncement> announcement_;
    Token defaultsToken_, networkToken_, passwordToken_;
};

inline const QString HYHTTPServerEnabledKey = QStringLiteral("HYHTTPServerEnabled");
// Posted with the server as sender.
inline const QString HYHTTPServerDidStartNotification = QStringLiteral("HYHTTPServerDidStartNotification");
inline const QString HYHTTPServerDidStopNotification = QStringLiteral("HYHTTPServerDidStopNotification");

} // namespace vela
