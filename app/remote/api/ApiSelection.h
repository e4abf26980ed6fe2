#pragma once

#include "platform/net/HttpServer.h"

namespace vela {

// What a request's "include" and "fields" leave of each resource.
class ApiSelection {
public:
    // 400 for an "include" that is not understood.
    static Result<ApiSelection> of(const HttpServerRequest& request);

    // The whole answer for a resource, or a list of them.
    QVariantMap document(const QVariant& data, const QString& selfLink) const;

private:
    QVariantMap cut(QVariantMap resource) const;

    bool keepsOnlyAttributes_ = false;
    QList<std::pair<QString, QStringList>> fields_;
};

} // namespace vela
