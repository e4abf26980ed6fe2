// Stores the show of the feeds' trial in the current folder, and beside it, in `home`, what the user has typed: logins
// and passphrases, which remote control never gets, and that ffmpeg's arguments may run.
#include "app/core/document/tests/DocumentTest.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/kinds/network/HYFFmpegSource.h"
#include "app/kinds/network/HYRTSPSource.h"
#include "app/kinds/network/HYSRTSource.h"
#include "platform/data/UserDefaults.h"

using namespace vela;
using namespace vela::testing;

namespace {

struct FeedsShow : DocumentTest {
    FeedsShow() {
        QCoreApplication::setApplicationName("velaCast"); // whose secrets they are
        qputenv("XDG_DATA_HOME", QDir::current().filePath("home/.local/share").toUtf8());
        qputenv("XDG_CONFIG_HOME", QDir::current().filePath("home/.config").toUtf8());
    }
    template <typename Kind> Ref<Kind> add(const QString& name) {
        const auto source = make<Kind>(show);
        source->setupAsNewSource();
        source->setName(name);
        show->sourceRepository->insertSource(source);
        return source;
    }
    Ref<HYDocument> show;
};

TEST_F(FeedsShow, IsStored) {
    show = blank();
    show->showController->showSettings->width = 640;
    show->showController->showSettings->height = 360;
    const auto caller = add<HYSRTSource>("Caller"), listener = add<HYSRTSource>("Listener");
    caller->updateWithAPIData({{"host", "127.0.0.1"}, {"port", 9001}});
    listener->updateWithAPIData({{"connection-mode", "listener"}, {"port", 9002}});
    for (const auto& srt : {caller, listener}) srt->passphrase = QStringLiteral("a-long-s3cret");
    add<HYRTSPSource>("Camera")->rtspURL = qEnvironmentVariable("FEEDS_CAMERA");
    for (const QString& line : qEnvironmentVariable("FEEDS_ARGUMENTS").split('\n')) { // each begins with a name
        const auto program = add<HYFFmpegSource>(line.section('|', 0, 0));
        program->ffmpegArguments = line.section('|', 1);
        program->agree();
    }
    UserDefaults::standard().setValue("HYHTTPServerEnabled", true);
    ASSERT_TRUE(storeShow(show, QUrl::fromLocalFile(QDir::current().filePath("Feeds.hyshow")), HYDocument::SaveAs));
    EXPECT_TRUE(UserDefaults::standard().synchronize()); // velaCast is started as soon as we have ended
}

} // namespace
