#include "DesktopFixture.h"
#include "app/base/shell/events/Troubles.h"
#include "platform/capture/tests/Player.h"
#include "platform/data/Bundle.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"

namespace vela::testing {
namespace {

using Screen = HYScreenCaptureVideoSource;
using Window = HYWindowCaptureVideoSource;
constexpr auto Program = HYRenderingTargetProgram;

TEST_F(DesktopTest, AScreenIsCapturedOnlyWhileItIsActive) {
    const auto source = addNew<Screen>();
    source->inputRect = QRectF(20, 120, 100, 80); // at the top
    EXPECT_EQ(source->summaryLine(), "DP-1\nOrigin: 20×120 Size: 100×80");
    EXPECT_FALSE(source->startDisplayStream() || source->restartDisplayStream());
    source->activateForRenderingTarget(Program);
    EXPECT_FALSE(source->startDisplayStream());
    EXPECT_TRUE(shows(*source, {20, 0, 100, 80}));

    source->includeMouseCursor = false;
    source->captureWholeDisplay(second);
    EXPECT_TRUE(shows(*source, {0, 0, 160, 120}));
    EXPECT_FALSE(screens->lastDisplayRequest().showsCursor);
    EXPECT_EQ(screens->streamCount(), 1);

    for (int turn = 0; turn < 50; ++turn) {
        source->restartDisplayStream();
        source->deactivateForRenderingTarget(Program);
        source->activateForRenderingTarget(Program);
    }
    source->captureWholeDisplay(first);
    EXPECT_TRUE(shows(*source, {0, 0, 240, 200}));
    source->deactivateForRenderingTarget(Program);
    EXPECT_TRUE(shows(*source, {}));
    EXPECT_EQ(screens->streamCount(), 0);
}

// A desktop with many windows takes its time to list them.
TEST_F(DesktopTest, PicturesDoNotWaitForALookAtAllWindows) {
    struct SlowScreens : SimulatedScreens {
        QList<WindowInfo> windows() const override {
            while (isSlow) isLooking = true, std::this_thread::sleep_for(std::chrono::milliseconds(5));
            return SimulatedScreens::windows();
        }
        std::atomic<bool> isSlow = false;
        mutable std::atomic<bool> isLooking = false;
    };
    const auto slow = std::make_shared<SlowScreens>();
    Screens::setShared(slow);
    slow->setWindow(editor, ruler(editor.bounds.size()));
    const auto source = addNew<Window>();
    source->window = editor.toDictionary();
    source->activateForRenderingTarget(Program);
    ASSERT_TRUE(shows(*source, QRect({}, editor.bounds.size())));
    slow->isSlow = true;
    ASSERT_TRUE(spinUntil([&] { return slow->isLooking.load(); }));
    WindowInfo smaller = editor;
    smaller.bounds.setSize(editor.bounds.size() / 2);
    slow->setWindow(smaller, ruler(smaller.bounds.size()));
    EXPECT_TRUE(shows(*source, QRect({}, smaller.bounds.size())));
    slow->isSlow = false;
}

TEST_F(DesktopTest, ADisplayThatWasAwayAtTheStartShowsNoMoreThanItsArea) {
    const auto source = addNew<Screen>();
    source->inputRect = QRectF(20, 120, 100, 80);
    screens->removeDisplay(first.id);
    source->activateForRenderingTarget(Program);
    ASSERT_TRUE(hasStreams(1));
    screens->setDisplay(first, ruler(first.frame.size()));
    EXPECT_TRUE(shows(*source, {20, 0, 100, 80}));
}

TEST_F(DesktopTest, AStoredScreenIsFoundWithItsAreaOrIsMissing) {
    const QRectF part(150, 10, 50, 50), wholeFirst(0, 0, 240, 200), wholeSecond(0, 0, 160, 120), corner(0, 0, 99, 99);
    const struct {
        quint32 id;
        QString name;
        QRectF area;
        QString sizeThen;
        quint32 display;
        QRectF captured;
    } cases[] = {{9, "DP-1", part, {}, 9, part},
                 {3, "HDMI-1", part, {}, 9, part},
                 {0, "", {}, {}, 7, wholeFirst}, // of a template
                 {7, "", {0, 0, 1e30, 1e30}, {}, 7, wholeFirst},
                 {9, "", corner, "{99, 99}", 9, wholeSecond},
                 {9, "", corner, {}, 9, corner},
                 {9, "", wholeFirst, {}, 9, wholeSecond},
                 {9, "", corner, "{160, 120}", 9, corner},
                 {3, "VGA-1", part, {}, 3, part}};
    for (const auto& [id, name, area, sizeThen, display, captured] : cases) {
        const auto source = restored<Screen>({{"HYScreenCaptureSourceCGDisplayID", qint64(id)},
                                              {"HYScreenCaptureSourceDisplayNameFallback", name},
                                              {"HYScreenCaptureSourceDisplaySize", sizeThen},
                                              {"HYScreenCaptureSourceInputRect", dictionaryFromRect(area)}});
        EXPECT_EQ(source->displayID(), display);
        EXPECT_EQ(source->inputRect(), captured);
        EXPECT_FALSE(source->includeMouseCursor() || source->gainActive());
    }
}

// Whoever presents points at things, and a screen that stores nothing of the cursor hides it.
TEST_F(DesktopTest, ThePresentationShowsTheCursor) {
    const auto document =
        readDictionaryFile(Bundle::main().resourcePath() + "/Templates/Presentation.hyshow/Document.plist");
    ASSERT_TRUE(document);
    const QVariantList sources = (*document)["sources"].toList();
    const auto screen = std::ranges::find_if(
        sources, [](const QVariant& each) { return each.toMap()["class"].toString() == "HYScreenCaptureVideoSource"; });
    ASSERT_TRUE(screen != sources.end());
    EXPECT_TRUE(restored<Screen>(screen->toMap())->includeMouseCursor());
}

// Neither in the program nor in what is saved.
TEST_F(DesktopTest, NoOtherDisplayStandsInForOneThatIsAway) {
    const auto source = addNew<Screen>();
    source->captureArea(second, {20, 60, 100, 50});
    const QVariantMap document = saved();
    screens->removeDisplay(second.id);
    open();
    read(document);
    const auto again = std::static_pointer_cast<Screen>(find(source->identifier()));
    again->activateForRenderingTarget(Program);
    EXPECT_TRUE(spinUntil([&] { return again->troubles->gravest().text == "HDMI-1 is not connected"; }));
    EXPECT_FALSE(again->videoFrame());
    EXPECT_EQ(again->dictionaryRepresentation(), source->dictionaryRepresentation());

    screens->setDisplay({second.id, second.name, {0, 200, 200, 160}}, ruler({200, 160}));
    EXPECT_TRUE(shows(*again, {20, 10, 100, 50})) << "as far below the upper edge as before";
    EXPECT_TRUE(spinUntil([&] { return again->troubles->isEmpty(); }));
}

TEST_F(DesktopTest, OnlyTheLatestReasonForNoPicturesIsTold) {
    const auto source = addNew<Screen>();
    const auto tellsOnly = [&](const char* text) {
        return spinUntil([&] {
            const auto told = source->troubles->shown();
            return told.size() == 1 && told[0].text == text;
        });
    };
    source->activateForRenderingTarget(Program);
    source->captureArea({second.id, second.name, {0, 0, 900, 900}}, {500, 500, 50, 50}); // that is smaller by now
    EXPECT_TRUE(spinUntil([&] { return source->troubles->shown().size() == 2; }));
    screens->removeDisplay(second.id);
    EXPECT_TRUE(tellsOnly("HDMI-1 is not connected"));
}

TEST_F(DesktopTest, UndoGoesBackToADisplayThatIsAway) {
    const auto source = addNew<Screen>();
    const auto tells = [&](const char* text) {
        return spinUntil([&] { return source->troubles->gravest().text == text; });
    };
    screens->removeDisplay(first.id);
    source->captureWholeDisplay(second);
    EXPECT_TRUE(tells(""));
    undo->undo();
    EXPECT_TRUE(tells("DP-1 is not connected"));
    EXPECT_EQ(source->displayName(), "DP-1");
}

TEST_F(DesktopTest, TheWholeDisplayStaysTheWhole) {
    const auto source = addNew<Screen>();
    source->activateForRenderingTarget(Program);
    EXPECT_TRUE(shows(*source, {0, 0, 240, 200}));
    source->deactivateForRenderingTarget(Program);
    screens->setDisplay({first.id, first.name, {0, 0, 250, 210}}, ruler({250, 210}));
    source->activateForRenderingTarget(Program);
    EXPECT_TRUE(shows(*source, {0, 0, 250, 210}));
    EXPECT_EQ(source->summaryLine(), "DP-1\nOrigin: 0×0 Size: 250×210");
}

TEST_F(DesktopTest, WhereTheDialogPicksItIsShownOnceAndTheStoredAreaIsKept) {
    const auto source = addNew<Screen>();
    source->displayID = second.id;
    source->inputRect = QRectF(1, 2, 60, 70);
    source->excludedAppsBundleIdentifier = QStringList{"org.example.chat"};
    const QVariantMap before = source->dictionaryRepresentation(), document = saved();
    screens->setDialog(SimulatedScreens::Dialog::Accepted);
    Ref<Screen> again;
    for (int opening = 0; opening < 2; ++opening) {
        open();
        read(document);
        again = std::static_pointer_cast<Screen>(find(source->identifier()));
        EXPECT_EQ(again->summaryLine(), "Not shared");
        again->activateForRenderingTarget(Program);
        EXPECT_TRUE(shows(*again, {0, 0, 240, 200}));
        EXPECT_EQ(again->dictionaryRepresentation(), before);
    }
    EXPECT_EQ(screens->dialogsShown(), 1);
    screens->setDialog(SimulatedScreens::Dialog::Refused);
    again->chooseAgain();
    EXPECT_TRUE(spinUntil([&] { return screens->dialogsShown() == 2; }));
    EXPECT_TRUE(spinUntil([&] { return again->summaryLine() == "Not shared"; }));
    screens->setDialog(SimulatedScreens::Dialog::Accepted);
    again->chooseAgain();
    EXPECT_TRUE(shows(*again, {0, 0, 240, 200}));
    EXPECT_TRUE(spinUntil([&] { return again->summaryLine() == "Shared screen"; }));
}

// As it does while it is locked.
TEST_F(DesktopTest, WhereTheDialogPicksItIsToldThatTheDesktopSharesNothing) {
    screens->setDialog(SimulatedScreens::Dialog::Accepted);
    const auto source = addNew<Screen>();
    const auto trouble = [&] { return source->troubles->gravest().text; };
    source->activateForRenderingTarget(Program);
    ASSERT_TRUE(shows(*source, {0, 0, 240, 200}));
    for (const auto& [id, name, frame] : {first, second}) screens->removeDisplay(id);
    EXPECT_TRUE(spinUntil([&] { return trouble() == "Target display not found."; }));
    screens->setDisplay(first, ruler(first.frame.size()));
    EXPECT_TRUE(spinUntil([&] { return trouble().isEmpty(); }));
}

TEST_F(DesktopTest, OurOwnWindowsAreLeftOutWhereThatCanBeDone) {
    const auto source = addNew<Screen>();
    const auto showsThem = [&] { return screens->lastDisplayRequest().showsOwnWindows; };
    source->excludedAppsBundleIdentifier = QStringList{"com.nemba.velaCast", "org.example.chat"};
    const auto stored = restored<Screen>(source->dictionaryRepresentation());
    EXPECT_FALSE(stored->includeVelaCast());
    EXPECT_EQ(stored->excludedAppsBundleIdentifier(), source->excludedAppsBundleIdentifier());
    stored->includeVelaCast = true;
    EXPECT_EQ(stored->excludedAppsBundleIdentifier(), QStringList{"org.example.chat"});

    source->activateForRenderingTarget(Program);
    ASSERT_TRUE(shows(*source, {0, 0, 240, 200}));
    EXPECT_TRUE(showsThem());
    source->includeVelaCast = false;
    EXPECT_TRUE(spinUntil([&] { return !showsThem(); }));
    undo->undo();
    EXPECT_TRUE(spinUntil(showsThem));
    undo->redo();
    EXPECT_TRUE(source->troubles->isEmpty());

    const QVariantMap document = saved();
    screens->setDialog(SimulatedScreens::Dialog::Accepted);
    open();
    read(document);
    const auto again = std::static_pointer_cast<Screen>(find(source->identifier()));
    const auto trouble = [&] { return again->troubles->gravest(); };
    ASSERT_TRUE(spinUntil([&] { return trouble().text == "velaCast's windows can't be left out here"; }));
    again->activateForRenderingTarget(Program);
    ASSERT_TRUE(shows(*again, {0, 0, 240, 200}));
    trouble().mend();
    EXPECT_TRUE(again->includeVelaCast() && again->troubles->isEmpty());
    EXPECT_FALSE(spinUntil(showsThem, 500)) << "that would ask the desktop again, on air";
}

TEST_F(DesktopTest, AWindowIsCroppedFollowedAndFoundAgain) {
    const auto source = addNew<Window>();
    source->activateForRenderingTarget(Program);
    source->updateWithAPIData({{"application-name", "Editor"}, {"window-name", "Notes"}});
    EXPECT_TRUE(shows(*source, {0, 0, 200, 150}));
    source->setCropEdges({.left = 10, .right = 20, .top = 5, .bottom = 15});
    EXPECT_TRUE(shows(*source, {10, 5, 170, 130}));
    source->cropBottom = std::numeric_limits<qint64>::max();
    EXPECT_TRUE(shows(*source, {10, 0, 170, 150}));
    source->updateWithAPIData({{"crop-bottom", -1}, {"application-name", "Editor"}, {"window-name", "Other"}});
    EXPECT_TRUE(shows(*source, {10, 5, 170, 145}));
    openWindow({editor.number + 1, "Editor", "Notes", 100, {0, 0, 90, 90}, "first run"});
    source->updateWithAPIData({{"application-name", "Editor"}, {"window-name", "Notes"}}); // as they were read
    EXPECT_EQ(source->windowInfo().number, editor.number);
    screens->removeWindow(editor.number + 1);

    screens->removeWindow(editor.number);
    EXPECT_TRUE(shows(*source, {}));
    undo->removeAllActions();
    openWindow({editor.number, "Editor", "Passwords", 102, {0, 0, 250, 250}, "second run"});
    EXPECT_TRUE(spinUntil(
        [&] { return source->troubles->gravest().text == "“Notes” is closed, minimised or on another workspace"; }));
    EXPECT_FALSE(source->videoFrame());
    openWindow({42, "Editor", "Notes", 102, {0, 0, 100, 90}, "second run"});
    EXPECT_TRUE(shows(*source, {10, 5, 70, 85}));
    EXPECT_TRUE(spinUntil([&] { return source->windowInfo().number == 42; }));
    EXPECT_EQ(source->dictionaryRepresentation()["window"], editor.toDictionary()) << "only a hand chooses";

    source->window = QVariantMap();
    EXPECT_TRUE(shows(*source, {}) && hasStreams(0));
}

// Its program was started again, plays before the window is found, and goes on to the next song.
TEST_F(DesktopTest, AWindowThatIsFoundAgainIsHeardUnderAnyTitle) {
    struct Ear : HYAudioDataProviderDelegate {
        void providerDidOutputAudioSampleBuffer(HYAudioDataProvider&, const SampleBufferRef& buffer) override {
            level = buffer->toPlanarFloat()->channel(1)[0];
        }
        std::atomic<float> level = 0;
    };
    const SoundServer server;
    const auto source = addNew<Window>();
    const auto ear = std::make_shared<Ear>();
    const auto hears = [&](float level) {
        return spinUntil([&] { return std::abs(ear->level - level) < 0.01; }, 60000);
    };
    source->addAudioDelegate(ear);
    source->window = editor.toDictionary();
    source->captureWindowAudio = true;
    screens->removeWindow(editor.number);
    source->activateForRenderingTarget(Program);

    const QString process = "--property=application.process.id=102";
    const Player song("\\240", process);
    ASSERT_TRUE(spinUntil([] { return countOf("sink-inputs") == 1; }, 60000));
    openWindow({editor.number, "Editor", "Notes", 102, editor.bounds, "second run"});
    EXPECT_TRUE(hears(0.25));
    openWindow({editor.number, "Editor", "Letters", 102, editor.bounds, "second run"});
    const Player next("\\300", process);
    EXPECT_TRUE(hears(0.75));
}

TEST_F(DesktopTest, AWindowIsStoredAndToldToRemoteControl) {
    const auto source = addNew<Window>();
    QVariantMap told;
    source->addSourceSpecificAPIData(told);
    EXPECT_EQ(told.keys(), (QStringList{"crop-bottom", "crop-left", "crop-right", "crop-top"}));
    EXPECT_FALSE(source->dictionaryRepresentation().contains("window"));

    source->window = editor.toDictionary();
    source->cropTop = 12;
    source->captureWindowAudio = true;
    QVariantMap stored = source->dictionaryRepresentation();
    stored["cropLeft"] = -4;
    const auto again = restored<Window>(stored);
    EXPECT_EQ(again->windowInfo(), editor);
    EXPECT_EQ(again->cropEdges(), CropEdges{.top = 12});
    EXPECT_TRUE(again->captureWindowAudio());
    again->addSourceSpecificAPIData(told);
    EXPECT_EQ(told["application-name"], "Editor");
    EXPECT_EQ(told["window-name"], "Notes");
}

} // namespace
} // namespace vela::testing
