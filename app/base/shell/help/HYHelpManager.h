#pragma once

#include <QHash>
#include <QUrl>

namespace vela {

// Opens the online help by topic: "HYHTShowSettings" and the like.
class HYHelpManager {
public:
    static HYHelpManager& sharedManager();

    // Empty for an unknown topic, which is logged.
    QString urlStringForHelpTopic(const QString& topic) const;
    QUrl urlForHelpTopic(const QString& topic) const;
    // Puts the base addresses, as they are now, in the place of "<NMOnlineHelpBaseURLV6>" and its like. Templates carry
    // such addresses, too. Empty when a base address is not known.
    static QString processOnlineHelpURLString(const QString& text);
    // In the user's browser. Without an address a page of the guide that comes with the application is shown.
    static void openPage(const QUrl& page, const QString& guidePage = QStringLiteral("docs/guide.md"));
    // Whether there is an address or a page of the guide. Unknown topics have neither.
    bool hasHelpForTopic(const QString& topic) const;
    void openOnlineHelpForTopic(const QString& topic) const;
    // The page about signing in to a kind of account, by the number of its provider.
    void provideOnlineHelpFor(int provider) const;

    QHash<QString, QString> topicSubURLs;

private:
    HYHelpManager();
};

} // namespace vela
