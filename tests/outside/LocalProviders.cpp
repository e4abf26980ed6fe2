#include "libs/accounts/testproviders/LocalProvider.h"
#include "libs/mediawriters/testservers/Servers.h"
#include "libs/social/testplatforms/LocalYouTube.h"
#include "platform/data/Files.h"
#include "platform/data/Json.h"
#include "platform/testing/Testing.h"

#include <QDateTime>
#include <QDir>
#include <gtest/gtest.h>

namespace vela::testing {

// Writes the "WebServices.json" for them to the path in VELA_PROVIDERS, and plays them as long as that file is there.
// Beside it lie the certificate of YouTube's ingest, and what became of its broadcast: the state, and how often that
// was ended.
TEST(LocalProviders, PlayTwitchVimeoAndYouTube) {
    const QString path = qEnvironmentVariable("VELA_PROVIDERS");
    const RtmpServer ingest;
    ASSERT_TRUE(QFile::copy(ingest.certificate(), path + ".pem"));
    const LocalProvider twitch(NMWebServiceProvider::twitch), vimeo(NMWebServiceProvider::vimeo);
    LocalProvider google(NMWebServiceProvider::youtube);
    auto& youTube = addPlatform<LocalYouTube>(google);
    youTube.setIngestUrl(QStringLiteral("rtmps://localhost:%1/live").arg(ingest.securePort()));
    youTube.setBroadcast({.id = "match", .title = "The Match"});
    const QVariantMap settings{
        {"twitch", twitch.settings()}, {"vimeo", vimeo.settings()}, {"youtube", google.settings()}};
    ASSERT_TRUE(writeFileAtomically(path, *writeJson(settings)));
    const QDir films = QFileInfo(ingest.certificate()).dir();
    QString told;
    EXPECT_TRUE(spinUntil(
        [&] {
            auto match = youTube.broadcast("match");
            const QFileInfo film(films.filePath(LocalPlatform::keyOf(match.boundStreamID) + ".flv"));
            const bool isStreamed = film.exists() && film.lastModified().secsTo(QDateTime::currentDateTime()) < 3;
            const bool begins = match.status == "ready" && !match.boundStreamID.isEmpty(); // with its stream
            if (begins) match.status = "live";
            if (std::exchange(match.isStreamed, isStreamed) != isStreamed || begins) youTube.setBroadcast(match);
            const QString now = QStringLiteral("%1 %2\n").arg(match.status).arg(match.completions);
            if (std::exchange(told, now) != now) (void)writeFileAtomically(path + ".broadcast", now.toUtf8());
            return !QFile::exists(path);
        },
        3'600'000));
}

} // namespace vela::testing
