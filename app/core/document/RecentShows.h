#pragma once

#include <QUrl>

namespace vela {

// The shows that were open last, as the user's settings have them. Main thread.
class RecentShows {
public:
    static QList<QUrl> urls(); // the latest first
    // It is open now.
    static void note(const QUrl& url);
    static void clear();
};

// Posted with the document controller as sender.
inline const QString HYDocumentControllerRecentDocumentsDidChangeNotification =
    QStringLiteral("HYDocumentControllerRecentDocumentsDidChangeNotification");

} // namespace vela
