// Runs in the session of `gnome`.
#include "platform/capture/portal/PortalScreens.h"
#include "platform/capture/tests/Received.h"

#include <QCoreApplication>
#include <QProcess>
#include <gtest/gtest.h>

namespace vela {
namespace {

using testing::Received;

struct PortalTrial : ::testing::Test {
    PortalTrial() { qputenv("DBUS_SESSION_BUS_ADDRESS", qgetenv("VELA_DESKTOP_BUS")); }

    static bool answer(const QString& word, const std::function<bool()>& hasWorked) {
        for (int turn = 0; turn < 20; ++turn) {
            QProcess::execute(QCoreApplication::applicationDirPath() + "/vela_gnome_user", {word});
            if (Received::await(hasWorked, 2000)) return true;
        }
        return false;
    }
    Received received;
};

TEST_F(PortalTrial, AsksOnceAndThenRestoresTheDisplay) {
    Token stream = Screens::shared()->captureDisplay({.showsCursor = false, .choice = "a"}, received.receiver());
    ASSERT_TRUE(answer("share", [&] { return received.count > 0; }));
    EXPECT_EQ(received.image().size(), QSize(1920, 1080));

    // A program's window, which is light, opens in the middle of the dark desktop.
    auto isLight = [](const Received& pictures, QPoint point) {
        return pictures.last && qGray(pictures.image().pixel(point)) > 220 &&
               qAlpha(pictures.image().pixel(point)) == 255;
    };
    ASSERT_TRUE(received.await([&] { return !isLight(received, {960, 540}); }));
    QProcess program;
    program.start("zenity", {"--info", "--text=", "--width=1700", "--height=900"});
    EXPECT_TRUE(received.await([&] { return isLight(received, {960, 540}); }));
    stream.reset();

    // Nobody clicks any more. Each token is good once, and no object keeps it.
    for (int opening = 0; opening < 2; ++opening) {
        Received again;
        const Token restored = std::make_shared<PortalScreens>()->captureDisplay(
            {.area = {900, 500, 101, 80}, .showsCursor = false, .choice = "a"}, again.receiver());
        ASSERT_TRUE(again.await([&] { return isLight(again, {60, 40}); }));
        EXPECT_EQ(again.image().size(), QSize(101, 80));
        EXPECT_TRUE(again.errors.isEmpty());
    }
    program.terminate();
    program.waitForFinished();
    EXPECT_TRUE(received.errors.isEmpty());
}

TEST_F(PortalTrial, ComesBackWhenTheDesktopEndsTheStream) {
    const Token stream = Screens::shared()->captureDisplay({.choice = "b"}, received.receiver());
    ASSERT_TRUE(answer("share", [&] { return received.count > 0; }));
    ASSERT_EQ(QProcess::execute("sh", {"-c", "pw-cli destroy $(pw-cli ls Node | awk '$1 == \"id\" { id = $2 + 0 } "
                                             "/Stream.Output.Video|Video.Source/ { print id }')"}),
              0);
    ASSERT_TRUE(received.awaitFault(CaptureFault::Missing));
    EXPECT_TRUE(received.awaitMore(1));
    EXPECT_EQ(received.errors.size(), 1);
}

TEST_F(PortalTrial, ARefusalHoldsUntilItIsForgotten) {
    const auto screens = Screens::shared();
    Token stream = screens->captureDisplay({.choice = "c"}, received.receiver());
    ASSERT_TRUE(answer("cancel", [&] { return !received.errors.isEmpty(); }));
    EXPECT_TRUE(isFault(received.errors.takeLast(), CaptureFault::Refused));
    stream = screens->captureDisplay({.choice = "c"}, received.receiver());
    EXPECT_TRUE(received.awaitFault(CaptureFault::Refused));

    screens->forgetChoice("c");
    stream = screens->captureDisplay({.choice = "c"}, received.receiver());
    EXPECT_TRUE(answer("share", [&] { return received.count > 0; }));
}

TEST_F(PortalTrial, WhoChoosesAnewNeedNotFindTheFormerDialog) {
    const auto screens = Screens::shared();
    const Token watching = screens->captureDisplay({.showsCursor = false, .choice = "g"}, received.receiver());
    ASSERT_TRUE(answer("share", [&] { return received.count > 0; }));
    auto showsDialog = [&] { return qGray(received.image().pixel(850, 429)) > 200; };
    ASSERT_TRUE(received.await([&] { return !showsDialog(); }));

    Received former, chosen, again;
    Token stream = screens->captureDisplay({.choice = "h"}, former.receiver());
    ASSERT_TRUE(received.await(showsDialog));
    screens->forgetChoice("h");
    stream = screens->captureDisplay({.choice = "h"}, chosen.receiver());
    ASSERT_TRUE(answer("share", [&] { return chosen.count > 0; }));
    ASSERT_TRUE(showsDialog()) << "the former one";
    ASSERT_TRUE(answer("cancel", [&] { return !showsDialog(); }));
    stream = screens->captureDisplay({.choice = "h"}, again.receiver());
    EXPECT_TRUE(again.awaitMore(1)) << "neither refused nor asked";
}

TEST_F(PortalTrial, SharesAWindowUntilTheUserStopsThat) {
    QProcess program;
    program.start("zenity", {"--info", "--text=", "--width=600", "--height=300"});
    Received::await([] { return false; }, 5000); // the dialog lists only what is there when it opens
    const auto screens = Screens::shared();
    Token stream = screens->captureWindow({.choice = "f"}, received.receiver());
    ASSERT_TRUE(answer("share", [&] { return received.count > 0; }));
    const QImage window = received.image();
    EXPECT_TRUE(QRect(600, 300, 200, 150).contains(window.width(), window.height())) << "with its shadow";
    EXPECT_GT(qGray(window.pixel(window.rect().center())), 220);
    stream.reset();

    received.count = 0;
    stream = screens->captureWindow({.choice = "f"}, received.receiver());
    EXPECT_TRUE(received.awaitMore(1)) << "without a dialog";
    ASSERT_TRUE(answer("stop", [&] { return !received.errors.isEmpty(); }));
    EXPECT_TRUE(isFault(received.errors.takeLast(), CaptureFault::Refused));
    stream = screens->captureWindow({.choice = "f"}, received.receiver());
    EXPECT_TRUE(received.awaitFault(CaptureFault::Refused));
    program.terminate();
    program.waitForFinished();
}

TEST_F(PortalTrial, StreamsThatEndEarlyCostNeitherTheAnswerNorTheToken) {
    const auto screens = Screens::shared();
    const Token watching = screens->captureDisplay({.showsCursor = false, .choice = "d"}, received.receiver());
    ASSERT_TRUE(answer("share", [&] { return received.count > 0; }));
    auto showsDialog = [&] { return qGray(received.image().pixel(850, 429)) > 200; };
    ASSERT_TRUE(received.await([&] { return !showsDialog(); }));

    Received early, late;
    Token stream = screens->captureDisplay({.choice = "e"}, early.receiver());
    ASSERT_TRUE(received.await(showsDialog));
    stream.reset();
    ASSERT_TRUE(answer("share", [&] { return !showsDialog(); }));
    for (int milliseconds = 0; milliseconds < 60; milliseconds += 4) {
        stream = screens->captureDisplay({.choice = "e"}, early.receiver());
        QThread::msleep(milliseconds);
        stream.reset();
    }
    stream = screens->captureDisplay({.choice = "e"}, late.receiver());
    EXPECT_TRUE(late.awaitMore(1));
    EXPECT_TRUE(received.errors.isEmpty());
}

} // namespace
} // namespace vela
