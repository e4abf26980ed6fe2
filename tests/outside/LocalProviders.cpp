#include "libs/accounts/testproviders/LocalProvider.h"
#include "platform/data/Files.h"
#include "platform/data/Json.h"
#include "platform/testing/Testing.h"

#include <QFile>
#include <gtest/gtest.h>

namespace vela::testing {

// Writes the "WebServices.json" for them to the path in VELA_PROVIDERS, and plays them as long as that file is there.
TEST(LocalProviders, PlayTwitchAndVimeo) {
    const QString path = qEnvironmentVariable("VELA_PROVIDERS");
    const LocalProvider twitch(NMWebServiceProvider::twitch), vimeo(NMWebServiceProvider::vimeo);
    const QVariantMap settings{{"twitch", twitch.settings()}, {"vimeo", vimeo.settings()}};
    ASSERT_TRUE(writeFileAtomically(path, *writeJson(settings)));
    EXPECT_TRUE(spinUntil([&] { return !QFile::exists(path); }, 3'600'000));
}

} // namespace vela::testing
