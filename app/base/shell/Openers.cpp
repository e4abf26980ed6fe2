#include "app/base/shell/Openers.h"

#include "platform/threads/Queue.h"

#include <QFileInfo>
#include <QUrl>
#include <map>
#include <mutex>

namespace vela {

namespace {

template <typename T> struct Openers {
    std::mutex mutex;
    std::map<QString, std::function<void(const T&)>> byKind;

    bool add(const QString& kind, std::function<void(const T&)> open) {
        std::lock_guard lock(mutex);
        byKind[kind] = std::move(open);
        return true;
    }
    std::function<void(const T&)> find(const QString& kind) {
        std::lock_guard lock(mutex);
        auto found = byKind.find(kind);
        return found == byKind.end() ? nullptr : found->second;
    }
};

// Filled before main and used until the end.
Openers<QString>& fileOpeners() {
    static auto& openers = *new Openers<QString>;
    return openers;
}
Openers<QUrl>& urlOpeners() {
    static auto& openers = *new Openers<QUrl>;
    return openers;
}

} // namespace

bool addFileOpener(const QString& extension, std::function<void(const QString&)> open) {
    return fileOpeners().add(extension, std::move(open));
}

bool addURLOpener(const QString& host, std::function<void(const QUrl&)> open) {
    return urlOpeners().add(host, std::move(open));
}

bool openWithOwner(const QString& path) {
    return openAs(QFileInfo(path).suffix().toLower(), path);
}

bool openAs(const QString& extension, const QString& path) {
    auto open = fileOpeners().find(extension);
    if (open) open(path);
    return bool(open);
}

bool hasFileOpener(const QString& extension) {
    return bool(fileOpeners().find(extension));
}

bool openWithOwner(const QUrl& url) {
    auto open = urlOpeners().find(url.host(QUrl::FullyDecoded));
    if (open) Queue::main().async([open, url] { open(url); });
    return bool(open);
}

} // namespace vela
