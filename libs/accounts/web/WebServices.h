#pragma once

#include "libs/accounts/NMWebServiceClientCredentials.h"
#include "platform/object/Result.h"

#include <QUrl>
#include <mutex>

namespace vela {

// The user's own registrations with the web services, and the table of their hosts: "WebServices.json", as
// docs/accounts.md describes it. Read when first asked for. Safe from any thread.
class WebServices {
public:
    static WebServices& shared();

    QString path() const;
    // Reads the file anew, and closes it to other users.
    void load();
    // Why the file, or a part of it, could not be used; empty when all is well, and without a file. Quotes no value.
    QString problem() const;
    // Makes the file with empty entries, unless it is there.
    Result<void> createFileIfMissing() const;

    // Without ID and secret for a service that is not set up.
    NMWebServiceClientCredentials credentials(NMWebServiceProvider provider) const;
    // The user's scope for the service, which may be empty, else the usual one.
    QString scope(NMWebServiceProvider provider, const QString& usual) const;

    // "https://host", or null when the service has no host for that role ("api", "web" …).
    QString host(NMWebServiceProvider provider, const QString& role) const;
    // The host followed by `rest`, which is written as it is sent; null without a host.
    QString address(NMWebServiceProvider provider, const QString& role, const QString& rest) const;
    // The address, parsed strictly: not valid without a host, or when `rest` can't stand in an address.
    QUrl url(NMWebServiceProvider provider, const QString& role, const QString& rest) const;
    // All roles that the service has, and those that signing in needs and that have no host.
    static QStringList roles(NMWebServiceProvider provider);
    QStringList missingHosts(NMWebServiceProvider provider) const;

private:
    QVariantMap entry(NMWebServiceProvider provider) const;

    mutable std::mutex mutex_;
    QVariantMap entries_; // by the services' words
    QString problem_;
};

// Whether it is plain http to this machine: "localhost", "127.0.0.1" or "[::1]".
bool isLoopbackHttp(const QUrl& url);

} // namespace vela
