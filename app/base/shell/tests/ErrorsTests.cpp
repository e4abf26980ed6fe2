#include "app/base/shell/errors/HYError.h"
#include "app/base/shell/errors/HYRequirementError.h"

#include <gtest/gtest.h>

namespace vela {

TEST(HYError, TextsBelongToTheCode) {
    EXPECT_EQ(HYError::errorWithCode(4).localizedDescription(), "Unable to load a source.");
    EXPECT_EQ(HYError::errorWithCode(9).localizedDescription(), "Unable to save a hotkey.");
    EXPECT_EQ(HYError::errorWithCode(3).localizedDescription(), Error(HYErrorDomain, 3).localizedDescription());
    const Error own = HYError::errorWithCode(4, {{ErrorDescriptionKey, "No such camera."}});
    EXPECT_EQ(own.localizedDescription(), "No such camera.");
    EXPECT_EQ(own.localizedRecoverySuggestion(), QString());

    EXPECT_EQ(HYError::errorWithCode(19).localizedRecoverySuggestion(), "Please contact Nemba Software support.");
    const Error cause("NSOSStatusErrorDomain", -34);
    EXPECT_EQ(
        HYError::errorWithCode(19, {{ErrorUnderlyingKey, QVariant::fromValue(cause)}}).localizedRecoverySuggestion(),
        "The error code returned by QuickTime was -34.\nPlease contact Nemba Software support.");
}

TEST(HYError, StandsForSeveral) {
    const QList<Error> errors{HYError::errorWithCode(4), Error::describing("Twitch", 401, "Not signed in.")};
    const Error error = HYError::errorWithUnderlyingErrors(errors);
    EXPECT_TRUE(error.is("com.nemba.velaCast", 0));
    EXPECT_EQ(error.localizedRecoverySuggestion(), "• Unable to load a source.\n• Not signed in.\n");
    EXPECT_EQ(HYError::underlyingErrors(error), errors);
    EXPECT_EQ(HYError::errorWithCode(0).localizedRecoverySuggestion(), QString());
    EXPECT_TRUE(HYError::underlyingErrors(HYError::errorWithCode(4, error.userInfo())).isEmpty());
}

TEST(HYRequirementError, OnlyForMissingAccounts) {
    const auto hasYouTube = [](const QString& provider) { return provider == "YouTube"; };
    EXPECT_FALSE(HYRequirementError::errorForRequirement("YouTube", hasYouTube));
    EXPECT_FALSE(HYRequirementError::errorForRequirement("Vimeo", hasYouTube));
    const auto error = HYRequirementError::errorForRequirement("Twitch", hasYouTube);
    ASSERT_TRUE(error);
    EXPECT_EQ(error->localizedDescription(), "Twitch Account Required");
    EXPECT_FALSE(error->localizedRecoverySuggestion().contains('%'));
    EXPECT_FALSE(Result<void>(*error)) << "an error without a domain is one all the same";
}

} // namespace vela
