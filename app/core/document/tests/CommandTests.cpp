#include "DocumentTest.h"
#include "app/base/keys/HYTriggerEvent.h"
#include "app/base/shell/LaunchSteps.h"
#include "app/base/uikit/controls/menus/HYMenu.h"
#include "app/core/document/ShowCommands.h"
#include "app/core/document/ShowStartValidation.h"
#include "app/core/layers/sets/HYLayerSetManager.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/core/show/ShowWindow.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/UndoManager.h"
#include "platform/ui/Menu.h"
#include "platform/ui/keyboard/KeyCodes.h"
#include "platform/ui/tests/Answers.h"

namespace vela {

// Takes its time to close, on a thread of its own.
struct ReelWriter : NMMOWriter {
    void startWithCompletionHandler(CompletionHandler handler) override { handler(refusal); }
    void appendSampleBuffer(const SampleBufferRef&) override { ++samples; }
    void finishWithCompletionHandler(CompletionHandler handler) override {
        Queue::global(Queue::Quality::UserInitiated).after(Seconds(0.2), [this, handler]() mutable {
            isClosed = true;
            handler({});
        });
    }
    Result<void> refusal;
    std::atomic<int> samples = 0;
    std::atomic<bool> isClosed = false;
};

struct ReelSettings : HYOutputDestinationSettings {
    using HYOutputDestinationSettings::HYOutputDestinationSettings;
    Property<bool> isLoaded{this, "isLoaded", true};
    bool ready() const override { return isLoaded; }
};

struct ReelOutput : HYWriterOutputDestination {
    using HYWriterOutputDestination::HYWriterOutputDestination;
    Ref<HYOutputDestinationSettings> makeSettings() override { return make<ReelSettings>(context()); }
    Result<Ref<HYOutputDispatcher>> dispatcherForRun() override {
        return make<HYOutputDispatcher>(context(), videoProvider(), reel, nullptr);
    }
    void restoreActivity() override { ++restored; }

    const Ref<ReelWriter> reel = make<ReelWriter>();
    int restored = 0;
};

struct HeadphonesOutput : ReelOutput {
    using ReelOutput::ReelOutput;
};

namespace {

using testing::spinUntil;

const bool added = addOutputKind<ReelOutput>({.representedType = "ReelOutput",
                                              .typeIdentifier = "test.reel",
                                              .outputType = HYShowStateProvider::Recording,
                                              .typeDescription = "Reel",
                                              .settingsKey = "reelSettings",
                                              .runsOnText = "Still turning"}) &&
                   addOutputKind<HeadphonesOutput>({.representedType = "HeadphonesOutput",
                                                    .typeIdentifier = "test.headphones",
                                                    .outputType = HYShowStateProvider::AudioOutput,
                                                    .typeDescription = "Headphones",
                                                    .settingsKey = "headphonesSettings"});

struct AskedSource : HYImageVideoSource {
    using HYImageVideoSource::HYImageVideoSource;
    QString name() const override {
        ++timesAsked;
        return HYImageVideoSource::name();
    }
    mutable std::atomic<int> timesAsked = 0;
};

struct Commands : testing::DocumentTest {
    Ref<HYDocument> smallShow() {
        const auto show = blank();
        show->showController->showSettings->width = 320;
        show->showController->showSettings->height = 180;
        show->outputDestinationManager->restoreWithDictionaryRepresentations({});
        return show;
    }
    static Ref<ReelOutput> addReel(Show& show, const QString& title, bool goesWithShow) {
        const auto& kind = *HYOutputDestinationTemplate::forTypeIdentifier("test.reel");
        const auto output = show.outputDestinationManager->addOutputDestination(kind, title);
        output->settings->startOnShowStart = goesWithShow;
        output->settings->stopOnShowEnd = goesWithShow;
        return std::static_pointer_cast<ReelOutput>(output);
    }
    static bool records(const ReelOutput& output) {
        return spinUntil([&] { return output.reel->samples > 1; }, 30000);
    }
};

TEST_F(Commands, TheShowTakesItsOutputsAndLayersAlong) {
    const auto show = smallShow();
    const auto with = addReel(*show, "With", true), byHand = addReel(*show, "By hand", false);
    const auto opener = testing::addLayer(*show, "lowerthirds");
    opener->triggerEvent = HYTriggerEventTypeStartAtShowDidStart;
    int told = 0;
    const Token token =
        NotificationCenter::shared().observe(HYShowControllerOutputDestinationStateDidChangeNotification,
                                             [&](Notification& notice) { told += notice.sender == show->commands(); });

    show->startShow();
    EXPECT_EQ(asked.size(), 1);
    EXPECT_FALSE(opener->liveSetting()); // its beginning would be missing
    ASSERT_TRUE(records(*with));
    EXPECT_FALSE(byHand->isActive());
    EXPECT_TRUE(opener->liveSetting());
    EXPECT_GT(told, 0);
    EXPECT_EQ(show->commands()->valueForKey("showState").toInt(), 3);
    EXPECT_EQ(show->commands()->getValueOfProperty(ShowCommands::HighestLiveState, ShowCommands::Recording), 3);

    byHand->start();
    show->commands()->startOrStopShow(0);
    ASSERT_TRUE(spinUntil([&] { return with->reel->isClosed.load(); }, 30000));
    ASSERT_TRUE(records(*byHand));
    EXPECT_FALSE(show->documentCanClose());
    MenuItem item("", "startOrStopRecording:");
    item.setTarget(show->commands().get());
    item.validate();
    EXPECT_EQ(item.title(), "Stop Recording");
    show->commands()->perform("startOrStopRecording:", {});
    EXPECT_TRUE(show->documentCanClose());
    with->settings->setValueForKey("isLoaded", false);
    byHand->settings->setValueForKey("isLoaded", false);
    item.validate();
    EXPECT_EQ(item.title(), "Start Recording");
    EXPECT_FALSE(item.isEnabled());
}

TEST_F(Commands, ClosingSaysWhatItEnds) {
    for (const auto& [kind, question] : {std::pair("test.reel", "velaCast is currently recording or streaming."),
                                         {"test.headphones", "Outputs are still running."}}) {
        const auto show = smallShow();
        show->outputDestinationManager->addOutputDestination(*HYOutputDestinationTemplate::forTypeIdentifier(kind))
            ->start();
        asked.clear();
        answers = {"Continue Show"};
        EXPECT_FALSE(closes(show));
        EXPECT_EQ(asked, QStringList{question});
    }
}

TEST_F(Commands, WhatAShowDoesByItselfIsNoStepOfTheOperator) {
    const auto show = smallShow();
    const auto reel = addReel(*show, "Reel", true);
    const auto opener = testing::addLayer(*show, "lowerthirds"), closer = testing::addLayer(*show, "lowerthirds");
    opener->triggerEvent = HYTriggerEventTypeStartAtShowDidStart;
    const auto scene = show->layerSetManager->createLayerSetFromCurrentLayerStack();
    scene->appendLayerSetting({HYLayerSetMemberLayerSetting::Action::Live}, closer);
    scene->recallOnShowEnd = true;
    show->layerSetManager->insertLayerSet(scene, 0);
    const auto undo = show->undoManager();
    endTurn();
    undo->removeAllActions();
    opener->name = "Correction";
    {
        const ChangesFromElsewhere phone;
        show->startShow();
    }
    ASSERT_TRUE(spinUntil([&] { return opener->requestedSetting() != nullptr; }, 30000));
    show->stopShow();
    ASSERT_TRUE(spinUntil([&] { return closer->requestedSetting() && reel->reel->isClosed; }, 30000));
    EXPECT_EQ(undo->undoActionName(), "Rename Layer");
    undo->undo();
    EXPECT_NE(opener->name(), "Correction");
    EXPECT_FALSE(undo->canUndo());
}

TEST_F(Commands, UndoChangesNoFormatOnAir) {
    for (const bool isWholeShow : {true, false}) {
        SCOPED_TRACE(isWholeShow);
        const auto show = smallShow();
        const auto reel = addReel(*show, "Reel", isWholeShow);
        const auto settings = show->showController->showSettings;
        const auto undo = show->undoManager();
        endTurn();
        undo->removeAllActions();
        settings->width = 640;
        isWholeShow ? show->startShow() : reel->start();
        ASSERT_TRUE(records(*reel));
        undo->undo();
        EXPECT_EQ(settings->width(), 640);
        isWholeShow ? show->stopShow() : reel->stop();
        ASSERT_TRUE(spinUntil([&] { return undo->canUndo(); }, 30000));
        undo->undo();
        EXPECT_EQ(settings->width(), 320);
    }
}

TEST_F(Commands, UndoLeavesARunningOutputWhatItSends) {
    const auto show = smallShow();
    const auto reel = addReel(*show, "Reel", false);
    const auto sound = reel->audioProvider();
    const auto undo = show->undoManager();
    endTurn();
    undo->removeAllActions();
    sound->changeWithUndo([&] { sound->selectAudioMix(HYAudioNoMix); });
    reel->start();
    undo->undo(); // it still begins
    EXPECT_FALSE(sound->hasAudio());
    ASSERT_TRUE(records(*reel));
    undo->undo();
    EXPECT_FALSE(sound->hasAudio());
    reel->stop();
    ASSERT_TRUE(spinUntil([&] { return undo->canUndo(); }, 30000));
    undo->undo();
    EXPECT_TRUE(sound->hasAudio());
}

// The choice of the source is left alone, and so the step before it is the next one.
TEST_F(Commands, UndoTakesNoSourceAwayFromARunningOutput) {
    const auto show = smallShow();
    const auto reel = addReel(*show, "Reel", false);
    const auto picture = reel->videoProvider();
    const auto undo = show->undoManager();
    endTurn();
    undo->removeAllActions();
    const auto source = testing::addPicture(show, "Guest", {16, 9}, Qt::red);
    endTurn();
    picture->changeWithUndo([&] { picture->selectVideoSourceWithIdentifier(source->identifier()); });
    endTurn();
    reel->start();
    ASSERT_TRUE(records(*reel));
    while (undo->canUndo()) undo->undo();
    EXPECT_TRUE(show->sourceRepository->sources.contains(source));
    EXPECT_EQ(picture->videoSource(), source);
}

TEST_F(Commands, DuringTheCountdownOptionCallsItOff) {
    const auto show = smallShow();
    show->showController->showSettings->startOffset = 1000;
    const std::pair<uint32_t, HYLiveState> presses[] = {{KeyCodes::Option, HYLiveState::Preview},
                                                        {KeyCodes::Option, HYLiveState::Off},
                                                        {0, HYLiveState::Preview},
                                                        {0, HYLiveState::Live}};
    for (const auto& [flags, state] : presses) {
        show->commands()->startOrStopShow(flags);
        EXPECT_EQ(show->showController->showState(), state);
    }
}

TEST_F(Commands, TheWarningNamesWhatWillNotStartUntilItIsSuppressed) {
    const auto show = smallShow();
    EXPECT_TRUE(validateShowStartFor({})->reason.contains("no output destination"));
    EXPECT_FALSE(validateShowStartFor({addReel(*show, "Fine", true)}));
    addReel(*show, "Spare", false);
    const auto empty = addReel(*show, "Empty", true);
    empty->settings->setValueForKey("isLoaded", false);
    EXPECT_EQ(validateShowStartFor(show->outputDestinationManager->toArray())->reason,
              "These output destinations will not start:\n• \"Spare\" is not set to start with the show.\n"
              "• \"Empty\" is not set up completely.");

    const auto early = addReel(*show, "Early", false);
    early->start();
    ASSERT_TRUE(records(*early));
    EXPECT_FALSE(validateShowStartFor({early})) << "it runs already";
    early->logError("The reel is torn.", "Glue it.");
    const auto twin = addReel(*show, "Early", true), other = addReel(*show, "Other", true);
    for (const auto& muted : {twin, other})
        muted->troubles->tell("mix", {.text = "Muted", .kind = Trouble::Kind::Event});
    twin->start(), other->start();
    ASSERT_TRUE(records(*twin) && records(*other));
    NamedTroubles microphone;
    microphone.add("Mic", {.text = "It is gone"});
    early->troubles->tell("sound", {.text = "“Mic”: It is gone", .kind = Trouble::Kind::Event});
    EXPECT_EQ(validateShowStartFor({early, twin, other}, microphone)->reason,
              "This is wrong now:\n• “Mic”: It is gone\n• “Early”: The reel is torn. Glue it.\n"
              "• “Early (2)”, “Other”: Muted");
    for (const auto& each : {twin, other}) each->stop(), show->outputDestinationManager->removeOutputDestination(each);
    show->outputDestinationManager->stopAll(); // at half-time
    const auto runsOn = [](const Trouble& told) { return told.text == "Still turning"; };
    EXPECT_TRUE(spinUntil([&] { return std::ranges::any_of(early->troubles->shown(), runsOn); }, 30000));
    const auto question = validateShowStartFor({early});
    EXPECT_FALSE(question && question->reason.contains("Still turning")) << "the second half wants it to";
    early->stop();

    QStringList warnings;
    Alert::setAnswerer([&](Alert& alert) {
        warnings.append(alert.informativeText);
        alert.isSuppressed = warnings.size() == 2;
        return int(Alert::FirstButton);
    });
    for (int round = 0; round < 4; ++round) {
        if (round == 3) empty->settings->setValueForKey("isLoaded", true);
        show->startShow();
        testing::hearAnswers();
    }
    ASSERT_EQ(warnings.size(), 3);
    EXPECT_TRUE(warnings[1].contains("Spare"));
    EXPECT_FALSE(warnings[2].contains("Spare")) << "the user knows that one";
    EXPECT_TRUE(warnings[2].contains("Empty")) << "and not what is wrong";
    UserDefaults::standard().remove("HYSuppressOutputDestinationNotReadyAlert");
}

TEST_F(Commands, WhatFailsAtTheStartIsToldInFront) {
    const auto show = smallShow();
    const auto torn = addReel(*show, "Torn", true);
    torn->reel->refusal = Error::describing("test", 1, "No tape.");
    show->startShow();
    const QStringList expected{"Not everything has gone live with the show"};
    EXPECT_TRUE(spinUntil([&] { return asked == expected; }, 30000));
    torn->start(); // by hand: the row tells
    spinUntil([] { return false; }, 300);
    EXPECT_EQ(asked, expected);
}

TEST_F(Commands, WhatWillNotGoLiveIsToldOnItsOwnShowsWindow) {
    const auto show = smallShow(), other = blank();
    addReel(*show, "Spare", false);
    QWidget window, others;
    giveWindow(show, &window);
    giveWindow(other, &others);
    window.setWindowTitle("Morning");
    window.show();
    others.show();
    others.activateWindow();
    Alert::setAnswerer({});
    setHasDisplay(true);
    show->startShow();
    setHasDisplay(false);
    const auto* warning = window.findChild<QWidget*>("alert");
    ASSERT_TRUE(warning && warning->isVisible());
    EXPECT_FALSE(warning->isModal()) << "it holds nothing up";
    EXPECT_EQ(warning->windowTitle(), "Morning") << "it may lie over the other";
}

TEST_F(Commands, AShowTellsOfTheSourcesThatItUsesAndOfItsOutputs) {
    const auto show = smallShow();
    const auto troubles = show->attachment<ShowTroubles>();
    const auto layer = testing::addLayer(*show, "singlevideo");
    const auto source = testing::addPicture(show, "Logo", {16, 9}, Qt::red);
    const auto texts = [&] {
        QStringList told;
        for (const NamedTrouble& one : troubles->shown()) told.append(one.text());
        return told;
    };
    const auto tells = [&](const QStringList& expected) {
        return spinUntil([&] { return texts() == expected; }, 5000);
    };
    for (int round = 0; round < 2; ++round)
        addReel(*show, "Reel", false)->troubles->tell("tape", {.text = "Thin", .kind = Trouble::Kind::Event});
    source->troubles->tell("file", {.text = "Gone", .weight = Trouble::Weight::Error, .kind = Trouble::Kind::Event});
    EXPECT_TRUE(tells({"“Reel”, “Reel (2)”: Thin"})) << "nothing uses the logo";

    layer->editSetting()->setSource(source, "hyIn_VideoSourceAImage");
    EXPECT_TRUE(tells({"“Logo”: Gone", "“Reel”, “Reel (2)”: Thin"}));
    EXPECT_EQ(troubles->ofLayers().value(layer->identifier()).toolTip(), "“Logo”: Gone");

    const auto other = testing::addLayer(*show, "singlevideo");
    const auto isToldOf = [&](const QStringList& layers) {
        return spinUntil([&] { return troubles->ofLayers().keys() == layers; }, 5000);
    };
    other->editSetting()->setSource(source, "hyIn_VideoSourceAImage");
    QStringList both{layer->identifier(), other->identifier()};
    both.sort();
    EXPECT_TRUE(isToldOf(both));
    other->editSetting()->setSource(nullptr, "hyIn_VideoSourceAImage");
    EXPECT_TRUE(isToldOf({layer->identifier()}));
    source->setName("Sign");
    EXPECT_TRUE(tells({"“Sign”: Gone", "“Reel”, “Reel (2)”: Thin"}));
    source->troubles->withdraw("file");
    EXPECT_TRUE(tells({"“Reel”, “Reel (2)”: Thin"}));
    EXPECT_TRUE(troubles->ofLayers().isEmpty());
    layer->callReport("lights", "The lights don't answer");
    EXPECT_TRUE(tells({"“Single Video”: The lights don't answer", "“Reel”, “Reel (2)”: Thin"}));
    EXPECT_EQ(troubles->ofLayers().value(layer->identifier()).toolTip(), "The lights don't answer");
    layer->callReport("lights", {});
    EXPECT_TRUE(tells({"“Reel”, “Reel (2)”: Thin"}));

    addReel(*show, "Reel (2)", false);
    const QStringList apart{"Reel", "Reel (3)", "Reel (2)"};
    EXPECT_EQ(titlesApart(show->outputDestinationManager->toArray()), apart) << "none has the name of another";
}

// Else each photo of a folder that is dropped into the show would wait for all others.
TEST_F(Commands, ASourceThatComesAsksNothingOfThoseThatAreThere) {
    const auto show = smallShow();
    const auto known = make<AskedSource>(show);
    show->sourceRepository->insertSource(known);
    const int before = known->timesAsked.load();
    testing::addPicture(show, "Next", {16, 9}, Qt::red);
    EXPECT_EQ(known->timesAsked.load(), before);
}

// Where nobody sits beside it, as in a lecture hall.
TEST_F(Commands, TheLogTellsTheNextMorningWhatRanAndWhatWasWrong) {
    const auto show = smallShow();
    const auto hall = addReel(*show, "Hall", false);
    const auto troubles = show->attachment<ShowTroubles>();
    const auto tells = [&](const QString& text, bool does) {
        const auto isIt = [&](const NamedTrouble& one) { return one.trouble.text == text; };
        return spinUntil([&] { return std::ranges::any_of(troubles->shown(), isIt) == does; }, 10000);
    };
    ::testing::internal::CaptureStderr();
    hall->start();
    EXPECT_TRUE(records(*hall));
    for (const QString text : {"3 s wait", "4 s wait"}) {
        hall->troubles->tell("tape", {.text = text});
        EXPECT_TRUE(tells(text, true));
    }
    const auto side = addReel(*show, "Side", false);
    side->troubles->tell("tape", {.text = "4 s wait"});
    const auto isShared = [](const NamedTrouble& one) { return one.names.size() == 2; };
    EXPECT_TRUE(spinUntil([&] { return std::ranges::any_of(troubles->shown(), isShared); }, 10000));
    for (const auto& each : {hall, side}) each->troubles->withdraw("tape");
    EXPECT_TRUE(tells("4 s wait", false));
    hall->stop();
    EXPECT_TRUE(spinUntil([&] { return !hall->isActive(); }, 10000));
    const QString log = QString::fromStdString(::testing::internal::GetCapturedStderr());
    for (const char* line :
         {"<ReelOutput \"Hall\"> has started\n", "Trouble: “Hall”: 3 s wait\n", "Trouble: “Side”: 4 s wait\n",
          "Over: “Hall”: 4 s wait\n", "<ReelOutput \"Hall\"> has stopped\n"})
        EXPECT_EQ(log.count(line), 1) << line << log.toStdString();
    EXPECT_FALSE(log.contains("Trouble: “Hall”: 4 s wait")) << "each second another line";
}

TEST_F(Commands, OutputsAreSavedAndThoseOfOlderShowsConverted) {
    auto show = smallShow();
    const QString uuid = addReel(*show, "Master", true)->uuid();
    ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
    show->close();
    show = open(path);
    endTurn();
    const auto read =
        std::static_pointer_cast<ReelOutput>(show->outputDestinationManager->outputDestinationForUUID(uuid));
    ASSERT_TRUE(read);
    EXPECT_TRUE(read->shouldStartOnBatchStart());
    EXPECT_EQ(read->restored, 1);
    EXPECT_FALSE(show->isDocumentEdited());
    show->close();
    EXPECT_TRUE(read->isCleanedUp());

    editStored([](QVariantMap& document) {
        document["documentState"] = QVariantMap{{"recordSettings", QVariantMap{{"startOnShowStart", true}}}};
    });
    ASSERT_TRUE(storeShow(open(path), url, HYDocument::Save));
    const QVariantMap state = stored(path)["documentState"].toMap();
    EXPECT_FALSE(state.contains("recordSettings"));
    ASSERT_EQ(state["outputDestinations"].toList().size(), 1);
    EXPECT_TRUE(state["outputDestinations"].toList()[0].toMap()["recordSettings"].toMap()["startOnShowStart"].toBool());
}

TEST_F(Commands, ClosingAsksAndQuittingWaitsForWhatIsWritten) {
    const auto closed = smallShow(), staying = smallShow();
    const auto first = addReel(*closed, {}, false), second = addReel(*staying, {}, false);
    for (const auto& output : {first, second}) {
        output->start();
        ASSERT_TRUE(records(*output));
    }
    answers = {"Continue Show", "Close Document", "Don't Save"};
    EXPECT_FALSE(closes(closed));
    EXPECT_TRUE(first->isLive());
    EXPECT_TRUE(closes(closed));

    LaunchSteps::run(LaunchSteps::ShouldTerminate);
    EXPECT_TRUE(first->reel->isClosed && second->reel->isClosed);
    second->start();
    EXPECT_FALSE(second->isActive());
}

TEST_F(Commands, APlainHotKeyIsForTheShowInFrontAndOthersAreForAll) {
    const auto behind = smallShow(), inFront = smallShow();
    for (const auto& show : {behind, behind, inFront, inFront}) testing::addLayer(*show, "lowerthirds");
    const QKeyEvent plain(QEvent::KeyPress, Qt::Key_1, {}), function(QEvent::KeyPress, Qt::Key_F5, {});
    for (const auto& show : {behind, inFront}) {
        show->layers->layers()[0]->trigger = NMHotkey::hotkeyWithEvent(plain);
        show->layers->layers()[1]->trigger = NMHotkey::hotkeyWithEvent(function);
    }
    LaunchSteps::run(LaunchSteps::WillFinishLaunching);
    HYMenu menu;
    ASSERT_EQ(controller.currentDocument(), inFront);
    const auto isOn = [](const auto& show, int index) {
        return show->layers->layers()[index]->requestedSetting() != nullptr;
    };
    const auto states = [&] {
        return QList<bool>{isOn(inFront, 0), isOn(behind, 0), isOn(inFront, 1), isOn(behind, 1)};
    };
    const QList<bool> before = states();
    EXPECT_TRUE(menu.performKeyEquivalent(plain, KeyRoute::Show));
    EXPECT_EQ(states(), QList<bool>({!before[0], before[1], before[2], before[3]}));
    EXPECT_TRUE(menu.performKeyEquivalent(function, KeyRoute::MenuThenShows));
    EXPECT_EQ(states(), QList<bool>({!before[0], before[1], !before[2], !before[3]}));
    HYMenu::setTriggerHandler({});
}

} // namespace

} // namespace vela
