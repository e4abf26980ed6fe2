#include "app/base/shell/errors/HYErrorFactory.h"

#include <algorithm>
#include <iterator>

namespace vela {

namespace {

struct Text {
    HYTwitchAPIError error;
    const char* text;
};

constexpr Text texts[] = {
    {HYTwitchAPIError::RequestNotValid, "Request Not Valid. Something is wrong with the request."},
    {HYTwitchAPIError::Unauthorized,
     "Unauthorized. The OAuth token does not have the correct scope or does not have the required permission on behalf "
     "of the specified user."},
    {HYTwitchAPIError::Forbidden, "Forbidden. This usually indicates that authentication was provided, but the "
                                  "authenticated user is not permitted to perform the requested operation."},
    {HYTwitchAPIError::NotFound, "Not Found. For example, the channel, user, or relationship could not be found."},
    {HYTwitchAPIError::UnprocessableEntity, "Unprocessable Entity. For example, for a user subscription endpoint, the "
                                            "specified channel does not have a subscription program."},
    {HYTwitchAPIError::TooManyRequests, "Too Many Requests"},
    {HYTwitchAPIError::InternalServerError, "Internal Server Error"},
    {HYTwitchAPIError::ServiceUnavailable,
     "Service Unavailable. For example, the status of a game or ingest server cannot be retrieved."},
    {HYTwitchAPIError::Unknown, "Unknown error"},
};

const Text& textOf(HYTwitchAPIError error) {
    const auto found =
        std::find_if(std::begin(texts), std::end(texts), [&](const Text& t) { return t.error == error; });
    return found == std::end(texts) ? *std::prev(found) : *found;
}

} // namespace

QString errorDescription(HYTwitchAPIError error) {
    return QString::fromLatin1(textOf(error).text);
}

HYTwitchAPIError HYErrorFactory::createTwitchAPIErorr(int status) {
    return textOf(HYTwitchAPIError(status)).error;
}

Error HYErrorFactory::createTwitchAPINSErorr(int status) {
    const HYTwitchAPIError error = createTwitchAPIErorr(status);
    return Error::describing(QStringLiteral("Twitch"), int(error), errorDescription(error));
}

} // namespace vela
