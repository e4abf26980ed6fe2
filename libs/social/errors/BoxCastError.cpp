#include "libs/social/errors/BoxCastError.h"

#include "libs/social/SocialReading.h"
#include "platform/data/Json.h"

namespace vela {

std::optional<BoxCastError> boxCastErrorFrom(const QByteArray& responseData) {
    static const QStringList words{"bad_request",
                                   "unauthorized",
                                   "invalid_token",
                                   "payment_required",
                                   "forbidden",
                                   "not_found",
                                   "conflict",
                                   "gone",
                                   "unprocessable_entity",
                                   "too_many_requests",
                                   "internal_server_error",
                                   "not_implemented",
                                   "bad_gateway",
                                   "service_unavailable",
                                   "gateway_timeout",
                                   "invalid_request",
                                   "invalid_client",
                                   "invalid_grant",
                                   "unauthorized_client",
                                   "unsupported_grant_type"};
    const QString word = textAt(readJson(responseData).valueOr({}), {"error"});
    if (word.isNull()) return std::nullopt;
    const qsizetype position = words.indexOf(word);
    return position < 0 ? BoxCastError::unknown : BoxCastError(position);
}

Error socialError(BoxCastError which) {
    return Error(QStringLiteral("NMSocialNetworking.BoxCastError"), int(which));
}

} // namespace vela
