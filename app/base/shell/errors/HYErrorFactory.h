#pragma once

#include "platform/object/Result.h"

namespace vela {

// What the Twitch API answers instead of a result: HTTP status codes, and 999 for any other.
enum class HYTwitchAPIError {
    RequestNotValid = 400,
    Unauthorized = 401,
    Forbidden = 403,
    NotFound = 404,
    UnprocessableEntity = 422,
    TooManyRequests = 429,
    InternalServerError = 500,
    ServiceUnavailable = 503,
    Unknown = 999,
};
QString errorDescription(HYTwitchAPIError error);

class HYErrorFactory {
public:
    static HYTwitchAPIError createTwitchAPIErorr(int status);
    // An error of the domain "Twitch".
    static Error createTwitchAPINSErorr(int status);
};

} // namespace vela
