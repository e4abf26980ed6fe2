#include "../../../writers/tests/WriterTest.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/fields/HYDoubleClickableTextField.h"
#include "app/base/uikit/controls/kit/FormRow.h"
#include "app/base/uikit/controls/kit/Picker.h"
#include "app/base/uikit/controls/kit/WarningRow.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/kinds/streaming/HYStreamWriterOutputDestination.h"
#include "app/kinds/writers/recording/HYRecordingManager.h"
#include "app/kinds/writers/views/HYRecordingsViewController.h"
#include "app/kinds/writers/views/RecordingPreview.h"
#include "app/window/mixer/AudioProviderChooser.h"
#include "app/window/mixer/HYAudioControl.h"
#include "app/window/mixer/HYAudioMixConfigurationManagerWindowController.h"
#include "app/window/outputlist/HYOutputDestinationStackTableViewController.h"
#include "app/window/outputlist/OutputStatusViewController.h"
#include "libs/mediawriters/testservers/Servers.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Button.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"
#include "platform/ui/tests/Answers.h"

#include <QAbstractItemView>
#include <QTest>

using namespace vela;
using namespace vela::testing;
using ::testing::HasSubstr;

namespace {

struct SlowSettings : HYOutputDestinationSettings {
    using HYOutputDestinationSettings::HYOutputDestinationSettings;
    bool ready() const override { return true; }
};

// Ends when it is told to, as a stream whose platform takes its time.
struct SlowOutput : HYOutputDestination {
    using HYOutputDestination::HYOutputDestination;
    Ref<HYOutputDestinationSettings> makeSettings() override { return make<SlowSettings>(context()); }
    void beginRun(bool, const Done& begun) override { begun({}); }
    void endRun(const Error&, bool, const Done& done) override { ended = done; }
    bool showsItsSteps() const override { return true; }
    Done ended;
};

// Begins when it is told to, too, and has a status.
struct SlowStart : SlowOutput {
    using SlowOutput::SlowOutput;
    void beginRun(bool, const Done& done) override { begun = done; }
    Done begun;
};

struct SlowSettingsView : ViewController {
    QWidget* loadView() override {
        auto* field = new QLineEdit;
        field->setObjectName("slow");
        return field;
    }
};

struct SlowStatusView : ViewController {
    QWidget* loadView() override { return new QWidget; }
};

const bool added = addOutputKind<SlowOutput>({.representedType = "SlowOutput", .settingsKey = "slowSettings"}) &&
                   addOutputKind<SlowStart>({.representedType = "SlowStart", .settingsKey = "slowSettings"}) &&
                   addView<SlowSettings, SlowSettingsView>() && addView<SlowStart, SlowStatusView>(StatusRole);

// The list of a running show, worked as a user would. With VELA_GALLERY it leaves pictures in that folder.
struct OutputList : WriterTest {
    Ref<HYOutputDestinationStackTableViewController> list;

    void SetUp() override {
        HYTheme::sharedTheme().applyToApplication();
        WriterTest::SetUp();
        UserDefaults::standard().setValue("HYShareStreamingWithNembaDontShowAgain", true); // it asks after a second
        list = make<HYOutputDestinationStackTableViewController>(show);
        list->view()->resize(407, 1000);
        list->view()->show();
    }
    void TearDown() override {
        list->cleanup();
        WriterTest::TearDown();
    }
    Ref<HYOutputDestination> addKind(const QString& className) {
        const auto output = manager->addOutputDestination(*HYOutputDestinationTemplate::forClassName(className));
        endTurn();
        return output;
    }
    template <typename T = QWidget> T* find(const QString& name = {}, QWidget* within = nullptr) {
        for (T* widget : (within ? within : list->view())->findChildren<T*>())
            if (widget->isVisibleTo(widget->window()) && widget->objectName().endsWith(name)) return widget;
        throw std::runtime_error("Nothing is shown with the name " + name.toStdString());
    }
    void click(const QString& name) {
        find<QAbstractButton>(name)->click();
        hearAnswers();
        endTurn();
    }
    void type(const QString& name, const QString& text) {
        auto* field = find<QLineEdit>(name);
        field->selectAll();
        QTest::keyClicks(field, text);
        QTest::keyClick(field, Qt::Key_Return);
        endTurn();
    }
    void choose(const QString& name, const QString& title, QWidget* within = nullptr) {
        auto* popUp = find<PopUpButton>(name, within);
        const int index = popUp->findText(title, Qt::MatchContains);
        ASSERT_GE(index, 0) << qPrintable(title);
        popUp->setCurrentIndex(index);
        Q_EMIT popUp->activated(index);
        endTurn();
    }
    std::string chosen(const QString& name) { return find<PopUpButton>(name)->currentText().toStdString(); }
    std::string errorOf(const QString& name) {
        return static_cast<FormRow*>(find(name)->parentWidget())->error().toStdString();
    }
    void undo() {
        show->undoManager()->undo();
        endTurn();
    }
    void openAdvanced() {
        for (auto* button : list->view()->findChildren<Button*>())
            if (button->action() == "discloseAdvancedSettings:") return button->click();
    }
    void picture(const QString& name, QWidget* view = nullptr) {
        const QString gallery = qEnvironmentVariable("VELA_GALLERY");
        if (gallery.isEmpty()) return;
        QTest::qWait(1500);
        (view ? view : list->view())->grab().save(gallery + '/' + name + ".png");
    }
};

} // namespace

TEST_F(OutputList, AddsRenamesDuplicatesAndRemovesWithUndo) {
    picture("empty");
    EXPECT_FALSE(find("minusButtonClicked:")->isEnabled());
    click("showOutputDestinationRepository:");
    Picker* picker = nullptr;
    for (QWidget* window : QApplication::topLevelWidgets())
        if (auto* found = window->findChild<Picker*>()) picker = found;
    ASSERT_TRUE(picker);
    picture("picker", picker->window());
    QTest::keyClicks(picker->searchField(), "fullscr");
    QTest::keyClick(picker->searchField(), Qt::Key_Return);
    endTurn();
    ASSERT_EQ(manager->toArray().size(), 1);
    ASSERT_TRUE(list->hasSelection());
    EXPECT_EQ(chosen("screenName"), "Automatic");

    list->renameSelectedOutputDestination();
    type("title", "Stage");
    list->duplicateSelectedOutputDestination();
    endTurn();
    EXPECT_EQ(manager->toArray().value(1)->title().toStdString(), "Stage");
    click("minusButtonClicked:");
    EXPECT_EQ(manager->toArray().size(), 1);

    for (const int count : {2, 1, 1}) {
        undo();
        EXPECT_EQ(find<OutlineView>()->rowCount(), count);
    }
    EXPECT_EQ(find<QLineEdit>("title")->text().toStdString(), "Fullscreen");
}

TEST_F(OutputList, ANameThatIsBeingTypedOutlivesTrouble) {
    const auto output = addKind("HYFullscreenOutputDestination");
    auto* title = find<QLineEdit>("title");
    for (const char* last : {"1", "2"}) {
        QTest::mouseDClick(title, Qt::LeftButton);
        QTest::keyClicks(title, "Stage ");
        output->logError(QString("Screen %1 is gone.").arg(last), "Connect it.");
        endTurn();
        QTest::keyClicks(title, last);
        QFocusEvent leaving(QEvent::FocusOut, Qt::TabFocusReason);
        if (*last == '1')
            QTest::keyClick(title, Qt::Key_Return);
        else
            QApplication::sendEvent(title, &leaving);
        endTurn();
        EXPECT_EQ(output->title().toStdString(), std::string("Stage ") + last);
        EXPECT_EQ(title->text(), output->title());
    }
}

TEST_F(OutputList, RowsAreAsHighAsWhatTheyShowAndRememberIt) {
    const auto fullscreen = addKind("HYFullscreenOutputDestination");
    addKind("HYAudioOutputDestination");
    addImages("Still");
    picture("kinds");
    auto* rows = find<OutlineView>();
    const QVariantMap open = list->volatileStateDictionaryRepresentation();
    fullscreen->detailsViewIsCollapsed = true;
    EXPECT_TRUE(eventually([&] { return rows->rectOf(0).height() == 53; }));

    fullscreen->logError("The screen is gone.", "Connect it.");
    EXPECT_TRUE(eventually([&] { return rows->rectOf(0).height() > 83; }));
    EXPECT_TRUE(eventually([&] { return list->view()->findChild<QWidget*>("attention")->isVisible(); }));
    picture("trouble");
    click("acknowledge");
    EXPECT_TRUE(eventually([&] { return rows->rectOf(0).height() == 53; }));
    EXPECT_TRUE(eventually([&] { return !list->view()->findChild<QWidget*>("attention")->isVisible(); }));

    list->restoreVolatileStateFromDictionaryRepresentation(open);
    EXPECT_TRUE(eventually([&] { return rows->rectOf(0).height() > 130; }));
}

TEST_F(OutputList, ChoicesOfPictureAndSoundAreUndone) {
    const auto output = addRecording();
    openAdvanced();
    choose("videoSelection", "Mark");
    EXPECT_EQ(output->videoProvider()->displayName().toStdString(), "Mark");
    choose("audioMix", "None");
    EXPECT_FALSE(output->audioProvider()->hasAudio());
    choose("audioMix", "None"); // no step

    undo();
    EXPECT_EQ(output->audioProvider()->playedMix(), 0u);
    EXPECT_EQ(chosen("audioMix"), "Program Mix");
    EXPECT_EQ(show->undoManager()->undoActionName().toStdString(), "Change Video Source");
    undo();
    EXPECT_EQ(chosen("videoSelection"), "Program Output");
    EXPECT_EQ(find<QLineEdit>("videoSizeWidth")->text().toStdString(), "320");
    show->undoManager()->redo();
    EXPECT_EQ(chosen("videoSelection"), "Mark");
}

TEST_F(OutputList, MixesAreMadeRenamedAndDeleted) {
    const auto output = addRecording();
    auto* mixes = find<PopUpButton>("audioMix");
    QTest::keyClick(mixes, Qt::Key_End);
    EXPECT_TRUE(mixes->view()->isVisible());
    EXPECT_EQ(output->audioProvider()->playedMix(), 0u);
    mixes->hidePopup();
    choose("audioMix", "Create New Audio Mix");
    const auto mix = output->audioProvider()->mixConfiguration();
    ASSERT_TRUE(mix && !mix->isMasterMixConfiguration() && mix->isPersisted());
    QWidget* window = HYAudioMixConfigurationManagerWindowController::shared().window();
    window->show();
    picture("mix", window);

    EXPECT_TRUE(find<QAbstractButton>("mute", window)->accessibleName().endsWith(", mute")) << "of which layer";
    find<QAbstractButton>("mute", window)->click();
    EXPECT_TRUE(mix->layerRepresentations.at(0)->mute());
    EXPECT_TRUE(find<HYAudioControl>("volume", window)->isMuted());
    EXPECT_FALSE(find<HYAudioControl>("volume", window)->isEnabled());
    find<QAbstractButton>("solo", window)->click();
    EXPECT_FALSE(find<HYAudioControl>("volume", window)->isMuted());

    const auto send = [&](const QString& action) {
        Actions::target(action, find("audioMix", window))->perform(action, {});
        hearAnswers();
    };
    for (const QString name : {"Guests", "Program Mix", ""}) {
        Alert::setAnswerer([&](Alert& alert) {
            static_cast<QLineEdit*>(alert.accessoryView.data())->setText(name);
            return Alert::FirstButton;
        });
        send("renameSelectedAudioMix:");
        endTurn();
        EXPECT_TRUE(eventually([&] { return chosen("audioMix") == "Guests"; }));
        EXPECT_EQ(mix->title(), "Guests");
    }
    const QVariant rows = mix->dictionaryRepresentation()["layerRepresentations"];
    for (const auto answer : {Alert::FirstButton, Alert::SecondButton}) {
        EXPECT_EQ(output->audioProvider()->mixConfiguration(), mix);
        Alert::setAnswerer([&](Alert&) { return answer; });
        send("deleteSelectedAudioMix:");
        endTurn();
    }
    EXPECT_EQ(find<PopUpButton>("audioMix", window)->currentText().toStdString(), "Program Mix");
    EXPECT_TRUE(eventually([&] { return chosen("audioMix") == "Program Mix"; }));
    show->undoManager()->undo();
    const auto again = output->audioProvider()->mixConfiguration();
    EXPECT_EQ(again->title(), "Guests");
    EXPECT_EQ(again->dictionaryRepresentation()["layerRepresentations"], rows);
    show->undoManager()->redo();
    EXPECT_TRUE(output->audioProvider()->mixConfiguration()->isMasterMixConfiguration());
    show->undoManager()->undo();
    EXPECT_EQ(output->audioProvider()->mixConfiguration()->title(), "Guests");
    show->close();
    EXPECT_TRUE(eventually([&] { return !window->isVisible(); }));
}

TEST_F(OutputList, RecordPaneChecksWhatIsTyped) {
    const auto settings = addRecording()->recordSettings();
    const auto video = settings->streamAdvancedSettings->videoDataSettings();
    openAdvanced();
    choose("videoCodecType", "H.264");
    EXPECT_EQ(chosen("videoHProfileLevelName"), "Auto");
    choose("videoHProfileLevelName", "High 4 1");
    EXPECT_EQ(video->videoHProfileLevelName().toStdString(), "H264_High_4_1");
    choose("videoHProfileLevelName", "Auto");
    EXPECT_TRUE(video->videoHProfileLevelName().isEmpty());
    choose("frameRateOption", "29.97");
    EXPECT_EQ(video->frameRateOption(), 29u);
    EXPECT_FALSE(find("videoSizeWidth")->isEnabled());
    choose("videoSizeType", "Custom");
    type("videoSizeWidth", "99999");
    EXPECT_EQ(video->videoSizeWidth(), 320);
    EXPECT_NE(errorOf("videoSizeWidth"), "");

    type("recordLocation", "/nowhere");
    EXPECT_EQ(errorOf("recordLocation"), "Invalid destination path.");
    EXPECT_TRUE(eventually([&] { return find("startOrStopOutputDestination:")->isEnabled(); }))
        << "it would begin in the usual folder";
    picture("record");
    undo();
    EXPECT_EQ(errorOf("recordLocation"), "");
    choose("videoCodecType", "ProRes");
    EXPECT_THROW(find("videoDataRate"), std::runtime_error);

    answers = QStringList{"Keep record on show start"};
    click("startOnShowStart");
    EXPECT_EQ(asked.size(), 1);
    EXPECT_TRUE(settings->startOnShowStart());
    EXPECT_TRUE(find<QAbstractButton>("startOnShowStart")->isChecked());
}

TEST_F(OutputList, RecordingShowsItsStatusAndJoinsTheRecentOnes) {
    auto& recent = HYRecordingManager::sharedManager();
    recent.removeAllEntries();
    const auto output = addRecording();
    click("startOrStopOutputDestination:");
    ASSERT_TRUE(eventually([&] { return output->isLive() && output->outputDispatcher->frameCounter() > 2; }));
    EXPECT_THAT(find<QLabel>("URL")->text().toStdString(), HasSubstr("Take"));
    picture("recording");
    output->settings->stopOnShowEnd = false;
    manager->stopAll();
    EXPECT_TRUE(eventually([&] { return output->troubles->gravest().text == "Still recording"; }));

    find<OutlineView>()->selectRows({0});
    answers = QStringList{"Cancel", "Remove Entry"};
    click("minusButtonClicked:");
    EXPECT_TRUE(output->isLive());
    click("startOrStopOutputDestination:");
    ASSERT_TRUE(eventually([&] { return recent.arrangedObjects.size() == 1; }));
    EXPECT_TRUE(find("recordLocation"));

    const auto recordings = make<HYRecordingsViewController>();
    auto* rows = static_cast<OutlineView*>(recordings->view());
    rows->show();
    EXPECT_TRUE(eventually([&] { return find<QLabel>("facts", rows)->text().contains("00:00"); }));
    picture("recent", rows);

    const QTemporaryDir elsewhere; // where the recording might have gone on
    const QString file = recent.arrangedObjects().first().toLocalFile(), further = elsewhere.filePath("Take 2.mov");
    ASSERT_TRUE(copyItem(file, further));
    const auto preview = make<RecordingPreview>();
    preview->show({elsewhere.filePath("pulled out.mov"), file, further});
    EXPECT_TRUE(eventually([&] { return preview->path() == file; }));
    EXPECT_TRUE(eventually([&] { return preview->path() == further && !preview->isPlaying(); }));
    preview->show({});

    recent.addEntry({{HYFileWriterOutputDestinationDidStopNotificationURLKey, QUrl::fromLocalFile(further)},
                     {RecordingEarlierFilesKey, QVariant::fromValue(QList<QUrl>{QUrl::fromLocalFile(file)})}});
    rows->selectRows({0});
    recordings->perform("open:", {});
    EXPECT_TRUE(existingWindowWithTitle("Take 2.mov")) << "the preview, which plays both";
    QTest::keyClick(rows, Qt::Key_Delete, Qt::ControlModifier);
    hearAnswers();
    EXPECT_EQ(rows->rowCount(), 0);
    EXPECT_EQ(files().size(), 1);
}

TEST_F(OutputList, WhatStillEndsCanBeStartedAgain) {
    const auto output = std::static_pointer_cast<SlowOutput>(addKind("SlowOutput"));
    auto* button = find<Button>("startOrStopOutputDestination:");
    const struct {
        const char* title;
        HYLiveState state;
    } presses[] = {{"Stop", HYLiveState::Live},
                   {"Start", HYLiveState::LiveShutdown},
                   {"Stop", HYLiveState::LiveShutdown},
                   {"Start", HYLiveState::LiveShutdown},
                   {"Stop", HYLiveState::LiveShutdown}};
    for (const auto& [title, state] : presses) {
        button->click();
        EXPECT_EQ(button->title(), title);
        EXPECT_EQ(output->liveState(), state);
    }
    output->ended({});
    EXPECT_EQ(output->liveState(), HYLiveState::Live);
    EXPECT_EQ(button->title(), "Stop");
    button->click();
    output->ended({});
    EXPECT_EQ(button->title(), "Start");
}

// A stream would run with the account that was chosen before, and its row name the other.
TEST_F(OutputList, NothingIsSetWhileAStreamStarts) {
    const auto output = std::static_pointer_cast<SlowStart>(addKind("SlowStart"));
    EXPECT_TRUE(find("slow")->isEnabled());
    click("startOrStopOutputDestination:");
    EXPECT_FALSE(find("slow")->isEnabled());
    output->begun({});
    EXPECT_THROW(find("slow"), std::runtime_error);
    click("startOrStopOutputDestination:");
    EXPECT_TRUE(find("slow")->isEnabled()) << "for the next start";
    output->ended({});
}

TEST_F(OutputList, ReconnectingCanBeSwitchedOff) {
    const auto output =
        std::static_pointer_cast<HYStreamWriterOutputDestination>(addKind("HYStreamWriterOutputDestination"));
    auto* box = find<QAbstractButton>("shouldSelectedStreamingServiceAutomaticallyReconnect");
    ASSERT_TRUE(box && box->isChecked());
    box->click();
    EXPECT_FALSE(output->streamSettings()->shouldSelectedStreamingServiceAutomaticallyReconnect());
}

TEST_F(OutputList, StreamIsSetUpFromAProfileAndShowsItsStatus) {
    RtmpServer server;
    const auto output =
        std::static_pointer_cast<HYStreamWriterOutputDestination>(addKind("HYStreamWriterOutputDestination"));
    EXPECT_FALSE(find("startOrStopOutputDestination:")->isEnabled());
    EXPECT_TRUE(find("startOrStopOutputDestination:")->accessibleDescription().startsWith(output->title()))
        << "screen readers tell which of several it starts";
    chosenPath = folder.filePath("profile.xml");
    QFile profile(chosenPath);
    profile.open(QIODevice::WriteOnly);
    profile.write(QStringLiteral("<flashmedialiveencoder_profile><output><rtmp><url>rtmp://127.0.0.1:%1/live</url>"
                                 "<stream>show</stream></rtmp></output></flashmedialiveencoder_profile>")
                      .arg(server.port())
                      .toUtf8());
    profile.close();
    choose("streamingServices", "Import FMLE");
    ASSERT_TRUE(eventually([&] { return find("startOrStopOutputDestination:")->isEnabled(); }));
    EXPECT_EQ(chosen("streamingServices"), "Custom RTMP Server");
    EXPECT_EQ(find<QLineEdit>("password")->echoMode(), QLineEdit::Password);
    EXPECT_EQ(find<QLineEdit>("streamKey")->echoMode(), QLineEdit::Password);
    const auto settings = output->streamSettings()->selectedStreamingService()->streamRTMPSettings();
    const QString address = settings->ingestServerUrlString;
    EXPECT_EQ(find<QLineEdit>("ingestServerUrlString")->echoMode(), QLineEdit::Normal);
    settings->ingestServerUrlString = address + "/show"; // the key
    EXPECT_EQ(find<QLineEdit>("ingestServerUrlString")->echoMode(), QLineEdit::Password);
    settings->ingestServerUrlString = address;
    find<QLineEdit>("streamKey")->actions().last()->trigger();
    EXPECT_EQ(find<QLineEdit>("streamKey")->echoMode(), QLineEdit::Normal);
    openAdvanced();
    EXPECT_EQ(find<PopUpButton>("videoCodecType")->count(), 1);
    picture("stream");

    click("startOrStopOutputDestination:");
    ASSERT_TRUE(eventually([&] { return output->liveState() == HYLiveState::Live; }));
    const auto says = [this](const char* line, const QString& text) {
        return eventually([&] { return find<QLabel>(line)->text() == text; });
    };
    EXPECT_TRUE(says("streamStatusMessage", "Normal"));
    picture("streaming");
    server.kill();
    EXPECT_TRUE(says("streamStatusMessage", "Not connected."));
    EXPECT_TRUE(says("encoderStatusMessage", "Waits for the connection."));
    server.start();
    EXPECT_TRUE(says("streamStatusMessage", "Normal"));
    click("startOrStopOutputDestination:");
    EXPECT_TRUE(eventually([&] { return !output->isActive(); }));
    EXPECT_EQ(find<QLineEdit>("streamKey")->echoMode(), QLineEdit::Password);
}
