#pragma once

#include <QString>
#include <functional>

class QUrl;

namespace vela {

// Who opens what comes from outside: files by their extension ("hylayer"), URLs by their host ("api"). Brought by those
// who own them, and called on the main thread.
bool addFileOpener(const QString& extension, std::function<void(const QString& path)> open);
bool addURLOpener(const QString& host, std::function<void(const QUrl& url)> open);

// False when nobody opens that kind. URLs are opened on a later turn of the main queue.
bool openWithOwner(const QString& path);
bool openWithOwner(const QUrl& url);
bool hasFileOpener(const QString& extension);
// Gives the file to the opener of that extension, whatever its own: compositions can be layers or filters.
bool openAs(const QString& extension, const QString& path);

} // namespace vela
