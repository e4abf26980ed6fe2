#pragma once

#include "libs/networking/OnlineDefaultsKeys.h"
#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

#include <QUrl>
#include <condition_variable>

class QAction;
class QObject;

namespace vela {

// Settings and web addresses that the maker can change without a new version. Over the copy that comes with the
// application go the one kept from an earlier run and what the maker's server says now. Safe from any thread.
class NMOnlineDefaults : public Object {
public:
    // Made by the first call, which waits up to 0.2 s for the server. Later ones ask the server again when it was asked
    // in vain.
    static NMOnlineDefaults& sharedOnlineDefaults();

    struct Places {
        QString builtInFile, localFile;
        QUrl server;
    };
    explicit NMOnlineDefaults(const Places& places);

    // The value for that locale, such as "en_US"; invalid when there is none. The other forms answer false, an empty
    // URL and an empty list when it is of another kind.
    QVariant objectForKey(const QString& key, const QString& ofLocale = currentUserLocale()) const;
    bool boolForKey(const QString& key, const QString& ofLocale = currentUserLocale()) const;
    QUrl URLForKey(const QString& key, const QString& ofLocale = currentUserLocale()) const;
    QVariantList arrayForKey(const QString& key, const QString& ofLocale = currentUserLocale()) const;
    static QString currentUserLocale();
    // Dictionaries that name their locale under NMLocaleNameKey and go before the others for it.
    void setLocaleDefaults(const QVariantList& localeDefaults);

    // In the user's browser.
    void openURLForKey(const QString& key) const;
    // A menu item that opens the key's address, owned by `parent`; null without an address.
    QAction* menuItemForURLKey(const QString& key, QObject* parent) const;

    bool isOnline() const; // the server gave settings
    bool isLoaded() const; // the server was asked, and has answered or not
    QString connectedHost() const;
    void reloadIfNeeded();
    void waitForDownload(Seconds atMost) const;

protected:
    void setup() override;

private:
    void startDownload();
    void download();
    void endDownload(bool wasTried);
    void take(const QByteArray& data);
    // Writes the local copy, from which the next start reads.
    void replaceOnlineDefaultsInBundle(const QVariantMap& defaults) const;

    const Places places_;
    const Queue downloadQueue_;
    QVariantMap applicationDefaults_; // as they were before any download
    bool isInLibrary_ = false;        // there was a local copy at the start

    mutable std::mutex mutex_; // guards what follows
    mutable std::condition_variable downloadEnded_;
    QVariantMap defaults_;
    QVariantList localeDefaults_;
    bool isDownloading_ = false, isLoaded_ = false, isOnline_ = false;
};

} // namespace vela
