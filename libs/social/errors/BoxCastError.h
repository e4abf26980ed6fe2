#pragma once

#include "platform/object/Result.h"

namespace vela {

// What BoxCast names in the member "error" of a refusal. A case's position is its code. Only tests call this.
enum class BoxCastError {
    badRequest,
    unauthorized,
    invalidToken,
    paymentRequired,
    forbidden,
    notFound,
    conflict,
    gone,
    unprocessableEntity,
    tooManyRequests,
    internalServerError,
    notImplemented,
    badGateway,
    serviceUnavailable,
    gatewayTimeout,
    invalidRequest,
    invalidClient,
    invalidGrant,
    unauthorizedClient,
    unsupportedGrantType,
    objectSerialization,
    serializationError,
    invalidURL,
    unknown
};

// None unless the body is an object with a text under "error".
std::optional<BoxCastError> boxCastErrorFrom(const QByteArray& responseData);
Error socialError(BoxCastError which);

} // namespace vela
