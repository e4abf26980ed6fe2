#pragma once

#include "platform/data/SealedTexts.h"
#include "platform/web/WebPage.h"

#include <mutex>

namespace vela {

// The names and passwords that servers want before they show a page. A source seals its own in the show; what one has
// been told opens the same server for the others while the program runs. Safe from any thread.
class PageLogins {
public:
    // A server, as logins are kept for it and as people read it; a port stands in it only where it matters.
    static QString serverOf(const QUrl& url);

    void keep(const QUrl& url, const WebPage::Login& login);
    std::optional<WebPage::Login> find(const QUrl& url);
    // It was refused.
    void forget(const QUrl& url, const WebPage::Login& refused);
    // Also those of all other sources.
    static void forgetAll();
    // Keeps the login that an address may hold, as in "https://name:password@host", and answers the address without.
    QString takeFrom(const QString& address);

    // For the saved dictionary.
    QString seal() const;
    // Reads what `seal` has made.
    void open(const QString& sealed);
    // Some that were read are locked. `open(seal())` reads them again.
    bool areLocked() const;

private:
    void followForgetting() const; // with the mutex held

    mutable std::mutex mutex_;
    mutable QVariantMap logins_; // by server, escaped as in an address
    mutable int forgotten_ = 0;  // how often all were
    mutable SealedTexts sealed_;
};

} // namespace vela
