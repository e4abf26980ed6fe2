// Runs in the session of `gnome`.
#include "../broadcast/ReferenceShow.h"
#include "capture/desktop/HYScreenCaptureVideoSource.h"
#include "capture/portal/PortalScreens.h"
#include "document/tests/DocumentTest.h"

#include <QProcess>

namespace vela::testing {
namespace {

struct ScreenShowTrial : DocumentTest {
    ScreenShowTrial() { qputenv("DBUS_SESSION_BUS_ADDRESS", qgetenv("VELA_DESKTOP_BUS")); }

    // A program's window, which is light, lies in the middle of the dark desktop.
    static bool showsDesktop(const Show& show, int milliseconds) {
        return spinUntil(
            [&] {
                const auto frame = show.programRenderingEngine->latestFrame();
                return frame && qGray(PixelBuffer::image(frame).pixel(frame->width() / 4, frame->height() / 2)) > 220;
            },
            milliseconds);
    }
    static bool castsEnd() {
        return spinUntil([] { return QProcess::execute("sh", {"-c", "pw-cli ls Node | grep -q Video"}) == 1; }, 30000);
    }
};

TEST_F(ScreenShowTrial, IsOnAirAgainWithoutASecondDialog) {
    QProcess program;
    program.start("zenity", {"--info", "--text=", "--width=1700", "--height=900"});
    auto show = blank();
    const auto source = make<HYScreenCaptureVideoSource>(show);
    source->setupAsNewSource();
    show->sourceRepository->insertSource(source);
    putOnAir(*show, "singlevideo", source);
    for (int turn = 0; turn < 20 && !showsDesktop(*show, 3000); ++turn)
        QProcess::execute(QCoreApplication::applicationDirPath() + "/vela_gnome_user", {"share"});
    ASSERT_TRUE(showsDesktop(*show, 1000));
    ASSERT_TRUE(show->saveToURL(url, HYDocument::SaveAs));
    show->close();
    EXPECT_TRUE(castsEnd());

    Screens::setShared(std::make_shared<PortalScreens>());
    show = open(path);
    EXPECT_TRUE(showsDesktop(*show, 30000));
    program.terminate();
    program.waitForFinished();
}

} // namespace
} // namespace vela::testing
