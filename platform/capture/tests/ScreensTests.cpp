#include "Received.h"
#include "platform/capture/PointerShape.h"
#include "platform/capture/SimulatedScreens.h"
#include "platform/capture/portal/PortalScreens.h"
#include "platform/capture/x11/X11Connection.h"
#include "platform/capture/x11/X11Screens.h"
#include "platform/testing/VirtualDesktop.h"

#include <QApplication>
#include <QProcess>
#include <QScopeGuard>
#include <QScreen>
#include <QWidget>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/wait.h>

namespace vela {

std::unique_ptr<QApplication> testing::makeApplication(int& argc, char** argv) {
    static const VirtualDesktop desktop;
    return std::make_unique<QApplication>(argc, argv);
}

namespace {

using testing::Received;
using User = testing::VirtualDesktop;

struct PlainWindow : QWidget {
    PlainWindow(const QString& title, const QColor& color, const QRect& place) {
        setWindowTitle(title);
        QPixmap icon(16, 16);
        icon.fill(color);
        setWindowIcon(icon);
        paint(color);
        EXPECT_TRUE(User::open(this, place));
    }
    void paint(const QColor& color) { setPalette(QPalette(color)); }
};

struct X11ScreensTest : ::testing::Test {
    WindowInfo infoOf(const QWidget& window) const {
        for (auto& info : screens->windows())
            if (info.number == window.winId()) return info;
        return {};
    }
    std::shared_ptr<Screens> screens = std::make_shared<X11Screens>();
    Received received;
};

TEST_F(X11ScreensTest, ThePointersShapeFollowsWhatItIsOver) {
    PlainWindow window("Links", Qt::white, {200, 150, 300, 200});
    User::act({"mousemove", "300", "250"});
    PointerShape shape;
    EXPECT_TRUE(shape.image().isNull());
    quint32 before = 0;
    for (const auto each : {Qt::ArrowCursor, Qt::PointingHandCursor, Qt::IBeamCursor}) {
        window.setCursor(each);
        EXPECT_TRUE(testing::spinUntil([&] { return shape.update(), shape.serial() != before; }));
        before = shape.serial();
        EXPECT_TRUE(QRect(QPoint(), shape.image().size()).contains(shape.tip()));
    }
}

TEST_F(X11ScreensTest, ShowsADisplayAnAreaOfItAndTheCursor) {
    const auto displays = screens->displays();
    ASSERT_EQ(displays.size(), 1);
    EXPECT_EQ(displays[0].frame, QRect(0, 0, 1280, 800));
    EXPECT_EQ(displays[0].name, QApplication::primaryScreen()->name());
    PlainWindow window("Plain", Qt::red, {200, 150, 301, 200});
    const QRect place = infoOf(window).bounds;
    User::act({"mousemove", "5", "5"});

    Received whole;
    const Token all = screens->captureDisplay({displays[0].id, {}, false}, whole.receiver());
    const Token part = screens->captureDisplay({displays[0].id, place, true}, received.receiver());
    ASSERT_TRUE(received.awaitPicture({301, 200}, Qt::red));
    const QImage kept = received.image();
    for (QColor color : {Qt::green, Qt::yellow, Qt::blue}) {
        window.paint(color);
        ASSERT_TRUE(received.awaitPicture({301, 200}, color));
    }
    EXPECT_EQ(kept.pixelColor(9, 9), Qt::red) << "a picture that is held never changes";

    auto isPlain = [](const QImage& image) {
        QImage plain(image.size(), image.format());
        plain.fill(Qt::blue);
        return image == plain;
    };
    User::act({"mousemove", QString::number(place.x() + 50), QString::number(place.y() + 50)});
    EXPECT_TRUE(received.await([&] { return !isPlain(received.image().copy(40, 40, 30, 30)); }));
    const PlainWindow mark("Mark", Qt::cyan, {900, 600, 100, 100});
    ASSERT_TRUE(whole.await([&] { return whole.shows({950, 670}, Qt::cyan); }));
    EXPECT_EQ(whole.image().size(), QSize(1280, 800));
    EXPECT_TRUE(isPlain(whole.image().copy(place)));

    Received none;
    const Token missing = screens->captureDisplay({displays[0].id + 1}, none.receiver());
    EXPECT_TRUE(none.awaitFault(CaptureFault::Missing));
}

// A window of another program.
struct OtherWindow {
    OtherWindow(const QString& title, const QString& color, const QRect& place) {
        const QString geometry =
            QStringLiteral("%1x%2+%3+%4").arg(place.width()).arg(place.height()).arg(place.x()).arg(place.y());
        process.start("xmessage", {"-title", title, "-bg", color, "-geometry", geometry, " "});
        User::act({"search", "--sync", "--onlyvisible", "--name", title});
    }
    ~OtherWindow() {
        process.terminate();
        process.waitForFinished();
    }
    QProcess process;
};

// Another program, which takes its time to draw over what lay where its window opens.
struct LateWindow {
    explicit LateWindow(const QRect& place) : process(fork()) {
        if (process) return;
        const X11Connection x;
        const xcb_window_t window = xcb_generate_id(x);
        const uint32_t values[] = {true, XCB_EVENT_MASK_EXPOSURE}, magenta = 0xff00ff;
        const xcb_gcontext_t pen = xcb_generate_id(x);
        const xcb_rectangle_t all{0, 0, uint16_t(place.width()), uint16_t(place.height())};
        xcb_create_window(x, XCB_COPY_FROM_PARENT, window, x.root(), int16_t(place.x()), int16_t(place.y()), all.width,
                          all.height, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                          XCB_CW_OVERRIDE_REDIRECT | XCB_CW_EVENT_MASK, values);
        xcb_create_gc(x, pen, window, XCB_GC_FOREGROUND, &magenta);
        xcb_map_window(x, window);
        xcb_flush(x);
        while (X11Reply<xcb_generic_event_t> event{xcb_wait_for_event(x)}) {
            QThread::msleep(600);
            xcb_poly_fill_rectangle(x, window, pen, 1, &all);
            xcb_flush(x);
        }
        _exit(0);
    }
    ~LateWindow() {
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
    }
    const pid_t process;
};

TEST_F(X11ScreensTest, ShowsWhatLiesBehindOurWindowsWhateverMoves) {
    QProcess::execute("xsetroot", {"-solid", "yellow"});
    const OtherWindow below("Below", "green", {100, 100, 600, 400});
    PlainWindow ours("Ours", Qt::red, {150, 150, 900, 500});
    const OtherWindow above("Above", "blue", {300, 250, 200, 150});
    const uint32_t display = screens->displays().value(0).id;
    qint64 pixelsOfOurs = 0;
    CaptureReceiver receiver = received.receiver();
    receiver.picture = [&, keep = receiver.picture](const SampleBufferRef& sample) {
        const auto* pixels = reinterpret_cast<const QRgb*>(std::as_const(*sample->image).bytes());
        pixelsOfOurs += std::count_if(pixels, pixels + sample->image->width() * sample->image->height(),
                                      [](QRgb pixel) { return (pixel & 0xffffff) == 0xff0000; });
        keep(sample);
    };
    const Token without = screens->captureDisplay({.display = display, .showsCursor = false, .showsOwnWindows = false},
                                                  std::move(receiver));
    Received whole;
    const Token with = screens->captureDisplay({.display = display, .showsCursor = false}, whole.receiver());
    const auto shows = [&](QPoint place, const QColor& color) {
        return received.await([&] { return received.shows(place, color); });
    };
    EXPECT_TRUE(shows({600, 200}, Qt::green) && shows({400, 300}, Qt::blue) && shows({1000, 600}, Qt::yellow));
    EXPECT_TRUE(whole.await([&] { return whole.shows({600, 200}, Qt::red) && whole.shows({400, 300}, Qt::blue); }));

    QWidget menu(&ours, Qt::Popup);
    menu.setPalette(QPalette(Qt::red));
    menu.setGeometry(320, 270, 400, 300);
    menu.show();
    ours.move(50, 60);
    EXPECT_TRUE(whole.await([&] { return whole.shows({400, 300}, Qt::red); }));
    User::act({"search", "--name", "Below", "windowmove", "500", "300"});
    EXPECT_TRUE(shows({1000, 600}, Qt::green) && shows({200, 200}, Qt::yellow) && shows({400, 300}, Qt::blue));

    const LateWindow late({600, 100, 300, 200});
    EXPECT_TRUE(shows({700, 200}, Qt::magenta));
    EXPECT_EQ(pixelsOfOurs, 0);
}

TEST_F(X11ScreensTest, TellsWhereOurWindowsCantBeLeftOut) {
    QProcess server;
    server.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGKILL); });
    server.start("Xvfb", {"-displayfd", "1", "-screen", "0", "64x48x24", "-nolisten", "tcp", "-noreset", "-extension",
                          "Composite"});
    while (!server.canReadLine()) ASSERT_TRUE(server.waitForReadyRead(60000));
    const QByteArray usual = qgetenv("DISPLAY");
    const auto restore = qScopeGuard([&] {
        qputenv("DISPLAY", usual);
        server.kill();
        server.waitForFinished();
    });
    qputenv("DISPLAY", ':' + server.readLine().trimmed());
    const auto displays = screens->displays();
    ASSERT_EQ(displays.size(), 1);

    Token stream = screens->captureDisplay({.display = displays[0].id, .showsOwnWindows = false}, received.receiver());
    ASSERT_TRUE(received.awaitFault(CaptureFault::Failed));
    EXPECT_TRUE(received.errors.last().localizedDescription().startsWith("velaCast's windows"));
    stream = screens->captureDisplay({.display = displays[0].id}, received.receiver());
    EXPECT_TRUE(received.awaitMore(1));
}

TEST_F(X11ScreensTest, FollowsAWindowThatIsCoveredResizedMinimisedClosedAndOpenedAgain) {
    auto window = std::make_unique<PlainWindow>("Slides – ü", Qt::red, QRect(200, 150, 300, 200));
    const WindowInfo info = WindowInfo::fromDictionary(infoOf(*window).toDictionary());
    EXPECT_EQ(info.title, "Slides – ü");
    EXPECT_EQ(info.ownerProcess, QCoreApplication::applicationPid());
    EXPECT_TRUE(info.ownerRun.startsWith(QString::number(QCoreApplication::applicationPid()) + ' '))
        << qPrintable(info.ownerRun);
    EXPECT_EQ(screens->windowIcon(info.number, 16).pixelColor(8, 8), Qt::red);

    const PlainWindow cover("Cover", Qt::white, {100, 100, 800, 600});
    EXPECT_EQ(screens->windows().value(0).title, "Cover");
    WindowInfo anew;
    const Token stream =
        screens->captureWindow({info, {}, [&](const WindowInfo& found) { anew = found; }}, received.receiver());
    ASSERT_TRUE(received.awaitPicture({300, 200}, Qt::red));
    window->paint(Qt::green);
    ASSERT_TRUE(received.awaitPicture({300, 200}, Qt::green));
    window->resize(411, 257);
    ASSERT_TRUE(received.awaitPicture({411, 257}, Qt::green));

    User::act({"windowminimize", "--sync", QString::number(info.number)});
    EXPECT_TRUE(received.await([&] { return !screens->findWindow(info)->isOnScreen(); }));
    User::act({"windowactivate", "--sync", QString::number(info.number)});
    window->paint(Qt::yellow);
    ASSERT_TRUE(received.awaitPicture({411, 257}, Qt::yellow));
    EXPECT_TRUE(received.errors.isEmpty());

    window.reset();
    ASSERT_TRUE(received.awaitFault(CaptureFault::Missing));
    const PlainWindow again("Slides – ü", Qt::blue, {200, 150, 320, 240});
    ASSERT_TRUE(received.awaitPicture({320, 240}, Qt::blue));
    EXPECT_TRUE(received.await([&] { return anew.number == again.winId(); }));
    EXPECT_EQ(received.errors.size(), 1);
}

QImage plain(const QColor& color) {
    QImage image(1, 1, QImage::Format_RGB32);
    image.fill(color);
    return image;
}

TEST(Screens, FindTheWindowThatWasChosenOrNone) {
    const auto window = [](uint32_t number, const char* title, const char* run, const char* owner = "Browser") {
        return WindowInfo{number, owner, title, 0, {0, 0, 80, 80}, run};
    };
    const WindowInfo wanted = window(7, "Score 0:0", "Monday");
    const struct {
        const char* what;
        QList<WindowInfo> open;
        uint32_t found;
    } cases[] = {
        {"its title has changed", {window(7, "Score 2:1", "Monday")}, 7},
        {"another window got its number", {window(7, "My Bank", "Tuesday")}, 0},
        {"and it was opened again, too", {window(7, "My Bank", "Tuesday"), window(8, "Score 0:0", "Tuesday")}, 8},
        {"it was opened again by the same run", {window(9, "Score 0:0", "Monday")}, 9},
        {"a namesake was there beside it", {window(6, "Score 0:0", "Monday")}, 0},
        {"nobody can tell which", {window(8, "Score 0:0", "Tuesday"), window(9, "Score 0:0", "Tuesday")}, 0},
        {"it is of another program", {window(7, "Score 0:0", "Monday ", "Mail")}, 0}};
    for (const auto& [what, open, found] : cases) {
        SimulatedScreens screens;
        for (const WindowInfo& each : open) screens.setWindow(each, plain(Qt::red));
        EXPECT_EQ(screens.findWindow(wanted).value_or(WindowInfo()).number, found) << what;
    }
}

TEST(Screens, AWindowOfAProgramThatRanBeforeIsNoReplacement) {
    const auto score = [](const char* run) { return WindowInfo{7, "Viewer", "Score", 0, {}, run}; };
    const WindowInfo wanted = score("31 5000 boot");
    EXPECT_FALSE(score("30 900 boot").mayReplace(wanted));
    EXPECT_TRUE(score("9 12000 boot").mayReplace(wanted));
    EXPECT_TRUE(score("30 900 next").mayReplace(wanted));
}

TEST(Screens, AWindowThatWasSeenBesideTheChosenOneNeverTakesItsPlace) {
    SimulatedScreens screens;
    const auto open = [&](uint32_t number, const char* run, const QRect& bounds = {0, 0, 80, 80}) {
        const WindowInfo window{number, "Viewer", "Score", 0, bounds, run};
        screens.setWindow(window, plain(Qt::red));
        return window;
    };
    const WindowInfo wanted = open(7, "31 5000 boot");
    const auto found = [&] { return screens.findWindow(wanted).value_or(WindowInfo()).number; };
    open(8, "31 5000 boot");
    open(9, "40 6000 boot");
    EXPECT_EQ(found(), 7u);
    open(7, "31 5000 boot", {}); // minimised
    EXPECT_EQ(found(), 7u);
    screens.removeWindow(7);
    EXPECT_EQ(found(), 0u);
    open(10, "50 7000 boot");
    EXPECT_EQ(found(), 10u);
}

TEST(Screens, AWindowThatIsMissingIsCapturedWhenItComes) {
    const auto screens = std::make_shared<SimulatedScreens>();
    screens->setWindow({7, "Mail", "Secrets", 1, {0, 0, 80, 80}}, plain(Qt::red));
    Received received;
    const Token stream = screens->captureWindow({{7, "Slides", "Talk"}}, received.receiver());
    ASSERT_TRUE(received.awaitFault(CaptureFault::Missing));
    EXPECT_EQ(received.count, 0);
    screens->setWindow({8, "Slides", "Talk", 2, {0, 0, 90, 70}}, plain(Qt::green));
    EXPECT_TRUE(received.awaitPicture({90, 70}, Qt::green));
}

TEST(PortalScreens, FailsWithoutAPortal) {
    Received received;
    const Token stream = std::make_shared<PortalScreens>()->captureDisplay({}, received.receiver());
    EXPECT_TRUE(received.awaitFault(CaptureFault::Failed));
}

} // namespace
} // namespace vela
