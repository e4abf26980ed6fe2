// Runs in the session of `gnome`.
#include "../broadcast/ReferenceShow.h"
#include "app/core/document/tests/DocumentTest.h"
#include "app/kinds/capture/desktop/HYScreenCaptureVideoSource.h"
#include "platform/capture/portal/PortalScreens.h"

#include <QProcess>

namespace vela::testing {
namespace {

struct ScreenShowTrial : DocumentTest {
    ScreenShowTrial() { qputenv("DBUS_SESSION_BUS_ADDRESS", qgetenv("VELA_DESKTOP_BUS")); }

    // What lies in the middle of the left half: the blue desktop, or a light window over it. The stand-in is dark.
    enum Seen { Desktop, Window };
    static bool shows(const Show& show, Seen what, int milliseconds) {
        return spinUntil(
            [&] {
                const auto frame = show.programRenderingEngine->latestFrame();
                if (!frame) return false;
                const QRgb there = PixelBuffer::image(frame).pixel(frame->width() / 4, frame->height() / 2);
                return what == Desktop ? qBlue(there) > 100 : qGray(there) > 220;
            },
            milliseconds);
    }
    static bool castsEnd() {
        return spinUntil([] { return QProcess::execute("sh", {"-c", "pw-cli ls Node | grep -q Video"}) == 1; }, 30000);
    }
};

TEST_F(ScreenShowTrial, IsOnAirAgainWithoutASecondDialog) {
    auto show = blank();
    const auto source = make<HYScreenCaptureVideoSource>(show);
    source->setupAsNewSource();
    show->sourceRepository->insertSource(source);
    putOnAir(*show, "singlevideo", source);
    for (int turn = 0; turn < 20 && !shows(*show, Desktop, 3000); ++turn)
        QProcess::execute(QCoreApplication::applicationDirPath() + "/vela_gnome_user", {"share"});
    ASSERT_TRUE(shows(*show, Desktop, 1000));

    QProcess program; // not earlier: its window would cover the dialog
    program.start("zenity", {"--info", "--text=", "--width=1700", "--height=900"});
    ASSERT_TRUE(shows(*show, Window, 30000));
    ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
    show->close();
    EXPECT_TRUE(castsEnd());

    Screens::setShared(std::make_shared<PortalScreens>());
    show = open(path);
    EXPECT_TRUE(shows(*show, Window, 30000));
    program.terminate();
    program.waitForFinished();
}

} // namespace
} // namespace vela::testing
