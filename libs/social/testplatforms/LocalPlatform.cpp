#include "libs/social/testplatforms/LocalPlatform.h"

#include "platform/data/Json.h"

namespace vela::testing {

QString LocalPlatform::ingestUrl() const {
    std::lock_guard lock(mutex_);
    return ingestUrl_;
}

void LocalPlatform::setIngestUrl(const QString& url) {
    std::lock_guard lock(mutex_);
    ingestUrl_ = url;
}

void LocalPlatform::on(const QByteArray& method, const QString& path, LocalProvider::Handler handler) {
    server.on(method, path, [self = shared_from_this(), handler](const Request& request) {
        if (!self->server.isAuthorized(request)) return self->refusalOfToken();
        std::lock_guard lock(self->mutex_);
        return handler(request);
    });
}

QVariantMap LocalPlatform::bodyOf(const Request& request) {
    return readJson(request.body).valueOr({}).toMap();
}

} // namespace vela::testing
