#pragma once

#include "libs/accounts/testproviders/LocalProvider.h"

#include <memory>
#include <mutex>

namespace vela::testing {

// Teaches a `LocalProvider` what a video platform keeps beyond signing in. Safe from any thread. What it was asked is
// in `server.requests(path)`; `server.answerNext` makes it fail.
//
//     auto& youTube = addPlatform<LocalYouTube>(server(youtube)); // lives as long as the server
class LocalPlatform : public std::enable_shared_from_this<LocalPlatform> {
public:
    explicit LocalPlatform(LocalProvider& server) : server(server) {}
    virtual ~LocalPlatform() = default;

    LocalProvider& server;

    // Where it tells its users to stream to, without a key; "rtmps://127.0.0.1:1/live" at first.
    QString ingestUrl() const;
    void setIngestUrl(const QString& url);
    // The stream key of a broadcast, stream or channel. It has `LocalProvider::secretMark` in it.
    static QString keyOf(const QString& id) { return LocalProvider::secretMark + "-key-" + id; }

protected:
    using Request = LocalProvider::Request;
    using Reply = LocalProvider::Reply;
    using Map = QVariantMap;
    using List = QVariantList;

    virtual void addPaths() = 0;
    virtual Reply refusalOfToken() const { return LocalProvider::invalidToken(); }
    // For a request with a good token the handler runs with the mutex held.
    void on(const QByteArray& method, const QString& path, LocalProvider::Handler handler);
    // The JSON object that was sent.
    static Map bodyOf(const Request& request);
    // Counted from the end of the path, from 0.
    static QString pathPart(const Request& request, int fromEnd) {
        return request.path.section('/', -1 - fromEnd, -1 - fromEnd);
    }

    mutable std::recursive_mutex mutex_; // guards all that a platform keeps

private:
    template <typename T> friend T& addPlatform(LocalProvider& server);
    QString ingestUrl_ = QStringLiteral("rtmps://127.0.0.1:1/live");
};

template <typename T> T& addPlatform(LocalProvider& server) {
    const auto platform = std::make_shared<T>(server);
    static_cast<LocalPlatform&>(*platform).addPaths();
    return *platform;
}

} // namespace vela::testing
