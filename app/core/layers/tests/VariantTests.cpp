#include "app/core/layers/AttributeClipboard.h"
#include "app/core/layers/tests/LayersTest.h"
#include "app/core/rendering/templates/CompositionReach.h"
#include "app/core/sources/kinds/HYCompositionVideoSource.h"
#include "app/core/sources/kinds/HYNoneVideoSource.h"
#include "app/core/sources/templates/HYAnimationTemplateRepository.h"
#include "platform/composition/PlugInHost.h"
#include "platform/data/Bundle.h"
#include "platform/data/PropertyList.h"
#include "platform/ui/Desktop.h"

namespace vela::testing {

using Variants = LayersTest;

TEST_F(Variants, TheLiveOneComesBackFromUndoAndTheLastOneStays) {
    const Layer layer = addLayer(2);
    layer->toggleActiveState();
    const QVariantMap before = layer->dictionaryRepresentation();
    endTurn();
    layer->removeEditSetting();
    EXPECT_EQ(layer->liveState(), HYLiveState::Off);
    layer->removeEditSetting();
    layer->removeLayerSetting(layer->editSetting());
    EXPECT_EQ(layer->settings().size(), 1);
    undo->undo();
    EXPECT_EQ(layer->dictionaryRepresentation(), before);
    EXPECT_TRUE(layer->settings()[1]->isLiveSetting());
}

TEST_F(Variants, OneThatStillWaitsForItsPictureGoesWithoutTheOneOnAir) {
    const Layer layer = addLayer(3);
    const auto late = addCamera();
    late->scheduleVideoFrame(nullptr);
    layer->settings()[2]->setSource(late, videoA);
    layer->changeLiveSetting(layer->settings()[0]);
    layer->changeLiveSetting(layer->settings()[2]);
    ASSERT_TRUE(layer->isWaiting());
    endTurn();
    layer->removeLayerSetting(layer->settings()[2]);
    EXPECT_EQ(layer->requestedSetting(), layer->settings()[0]);
    EXPECT_TRUE(layer->liveState() == HYLiveState::Live && !layer->isWaiting());
    undo->undo();
    EXPECT_EQ(layer->requestedSetting(), layer->settings().value(2));
}

TEST_F(Variants, AddressesOfPicturesAreAskedAboutWhereAShowBringsThemAlong) {
    ASSERT_TRUE(PlugInHost::shared().load(Bundle::main().plugInsPath() + "/QCNMImageImporter.plugin"));
    const QVariantMap importer{{"class", "QCPlugInPatch"}, {"identifier", "QCNMImageImporterPlugIn"}, {"key", "i"}};
    const QVariantMap address{{"node", "i"}, {"port", "inputImageLocation"}, {"key", "Address"}};
    const QVariantMap macro{{"nodes", QVariantList{importer}}, {"publishedInputPorts", QVariantList{address}}};
    const QString path = folder_.filePath("logo.qtz"), identifier = UUIDString();
    ASSERT_TRUE(
        writePropertyListFile(path, QVariantMap{{"hy_LayerIdentifier", identifier},
                                                {"hy_LayerVersion", 1.0},
                                                {"rootPatch", QVariantMap{{"class", "Macro"}, {"state", macro}}}}));
    auto& repository = HYLayerTemplateRepository::sharedLayerTemplateRepository();
    repository.addTemplateAtURL(QUrl::fromLocalFile(path));
    const auto logo = repository.layerTemplate(identifier);
    const Setting own = stack.insertLayerTemplate(logo, 0)->editSetting();
    own->setValue("http://a.test/own.png", "Address");
    QVariantMap stored = own->dictionaryRepresentation();

    const Ref<Show> other = newShow();
    const Layer layer = other->layers->insertLayerTemplate(logo, 0);
    EXPECT_TRUE(HYVideoLayerSetting::withDictionaryRepresentation(layer, stored));
    EXPECT_TRUE(Reach::heldBackIn(*other).isEmpty()) << "it was saved here";
    stored["inputValues"] = QVariantMap{{"Address", "http://a.test/strangers.png"}};
    const Setting strangers = HYVideoLayerSetting::withDictionaryRepresentation(layer, stored);
    const QList<Reach> held{{"Load a picture", "http://a.test/strangers.png"}};
    EXPECT_EQ(Reach::heldBackIn(*other), held);
    EXPECT_FALSE(arePicturesHeldBack(*own));
    EXPECT_TRUE(arePicturesHeldBack(*strangers));
    Reach::allow(held);
    EXPECT_FALSE(arePicturesHeldBack(*strangers));

    HYAnimationTemplateRepository::sharedAnimationTemplateRepository().addTemplate(logo);
    const auto source = make<HYCompositionVideoSource>(other);
    EXPECT_TRUE(source->setupWithProperties({{"identifier", source->identifier()},
                                             {"compositionIdentifier", identifier},
                                             {"inputValues", QVariantMap{{"Address", "http://a.test/source.png"}}}}));
    EXPECT_EQ(Reach::heldBackIn(*other), (QList<Reach>{{"Load a picture", "http://a.test/source.png"}}));

    {
        const ChangesFromElsewhere script;
        source->updateWithAPIData({{"input-values", QVariantMap{{"Address", "http://a.test/sent.png"}}}});
    }
    const auto copy = make<HYCompositionVideoSource>(other);
    QVariantMap copied = source->dictionaryRepresentation();
    copied["identifier"] = copy->identifier();
    EXPECT_TRUE(copy->setupWithProperties(copied));
    EXPECT_FALSE(arePicturesHeldBack(*source->composition())) << "a copy brings nothing along";
    copy->cleanup();
    source->cleanup();
}

TEST_F(Variants, UndoOfTheListLeavesTheOneThatGoesOnAirNext) {
    const Layer layer = addLayer(4);
    const QString second = layer->settings()[1]->identifier();
    const std::function<void()> changes[] = {[&] { layer->addSetting(); }, [&] { layer->removeEditSetting(); },
                                             [&] { layer->removeLayerSetting(layer->settings()[2]); },
                                             [&] { layer->rearrangeSettings(3, 0); }};
    for (const auto& change : changes)
        for (const bool hasChosenSince : {false, true}) {
            layer->settingsController->setSelectionIndex(1);
            change();
            endTurn();
            if (hasChosenSince) layer->settingsController->setSelectionIndex(2);
            const QString chosen = layer->editSetting()->identifier(), expected = hasChosenSince ? chosen : second;
            undo->undo();
            EXPECT_EQ(layer->editSetting()->identifier(), expected) << &change - changes << hasChosenSince;
            undo->redo();
            EXPECT_EQ(layer->editSetting()->identifier(), chosen) << &change - changes << hasChosenSince;
            undo->undo();
            EXPECT_EQ(layer->editSetting()->identifier(), expected) << &change - changes << hasChosenSince;
        }
}

TEST_F(Variants, AnEditThatTheCompositionCorrectsCanBeTakenBack) {
    const Layer layer = addLayer(1, {{"limit", "number", "hySet_x", 100.0}, {"isOver", "boolean", "hySetSignal_x"}});
    const Setting setting = layer->editSetting();
    const auto draw = [&] {
        setting->setValueForSignalInputKeysForType(false, *setting);
        render(*setting);
    };
    const auto correct = [&](bool isOver) {
        const ChangesFromElsewhere byItself;
        setting->setValue(isOver, "isOver");
    };
    draw();
    for (const bool isLater : {false, true}) {
        setting->inputUndo.beginStep("x");
        setting->setValue(150.0, "x");
        setting->inputUndo.endStep("x");
        if (isLater) draw();
        correct(true);
        draw();
        ASSERT_EQ(setting->valueForInputKey("x"), 100.0);
        correct(false);
        endTurn();
        undo->undo();
        draw();
        EXPECT_EQ(setting->valueForInputKey("x"), isLater ? 100.0 : 0.0) << "on its own it is no part of the edit";
    }
}

TEST_F(Variants, AreNamedByTheUserTheCompositionOrTheirNumber) {
    const Layer layer = addLayer(2, {{"text", "string", "hyOut_SettingName", "Ada"}});
    const Setting setting = layer->editSetting();
    QStringList names;
    const Token token =
        setting->observe("name", Initial, [&](const Change& change) { names << change.value<QString>(); });
    render(*setting);
    setting->updateNameFallback(*setting);
    setting->setValueForKey("name", "Intro");
    EXPECT_EQ(layer->addSetting()->name(), "Intro Copy");
    undo->undo();
    EXPECT_EQ(names, (QStringList{"Variant 2", "Ada", "Intro", "Ada"}));
}

TEST_F(Variants, NewOnesOfAStoredLayerGetNumbersThatNoneHas) {
    const Layer layer = addLayer(3);
    layer->removeLayerSetting(layer->settings()[0]);
    const Layer stored = layer->layerWithDuplicatedSettings();
    ASSERT_TRUE(stored);
    EXPECT_EQ(stored->settings()[1]->name(), "Variant 3");
    EXPECT_EQ(stored->addSetting()->name(), "Variant 4");
}

TEST_F(Variants, BeginWithTheLatestSourceThatTheUserDoesNotShowYet) {
    const auto chosen = [&] {
        return addLayer(1, {}, {{"hy_InputAutoSelection", videoA}})->editSetting()->sourceForInputKey(videoA);
    };
    addCamera()->isApplicationProvided = true;
    EXPECT_EQ(chosen(), nullptr);
    const auto first = addCamera(), latest = addCamera();
    show->sourceRepository->uses.addHolder(show->layers);
    for (const auto& next : {latest, first, latest}) EXPECT_EQ(chosen(), next);
}

TEST_F(Variants, QuickEditsAreOneStep) {
    const Setting setting = addLayer()->editSetting();
    render(*setting);
    const auto values = [&] {
        return std::pair(setting->valueForInputKey("x").toInt(), setting->valueForInputKey("y").toInt());
    };
    for (const double value : {1.0, 2.0})
        for (const char* key : {"x", "y"}) setting->setValue(value, key);
    endTurn();
    drain(0.21);
    setting->setValue(3.0, "x");
    for (const int before : {2, 0}) {
        undo->undo();
        EXPECT_EQ(values(), std::pair(before, before));
    }
    EXPECT_FALSE(undo->canUndo());
    EXPECT_EQ(undo->redoActionName(), "Change Value");
    undo->redo();
    EXPECT_EQ(values(), std::pair(2, 2));
}

TEST_F(Variants, UndoFindsOneThatWasDeletedAndHasComeBack) {
    const Setting setting = addLayer()->editSetting();
    render(*setting);
    setting->setValue(2.0, "x");
    endTurn();
    stack.removeLayers({0});
    while (undo->canUndo()) undo->undo();
    ASSERT_EQ(stack.layers().size(), 1);
    EXPECT_EQ(stack.layers()[0]->editSetting()->valueForInputKey("x"), 0);
}

TEST_F(Variants, TypingIsOneStep) {
    const Setting setting = addLayer()->editSetting();
    InputUndo& recorder = setting->inputUndo;
    render(*setting);
    EXPECT_FALSE(recorder.beginStep("unknown"));
    recorder.endStep("x");
    for (const double last : {0.0, 5.0}) {
        ASSERT_TRUE(recorder.beginStep("x"));
        for (const double value : {1.0, last}) setting->setValue(value, "x");
        recorder.endStep("x");
        EXPECT_EQ(undo->canUndo(), last != 0);
    }
    undo->undo();
    EXPECT_EQ(setting->valueForInputKey("x"), 0);
}

TEST_F(Variants, WhatAScriptWritesWhileSomebodyTypesStays) {
    const Setting setting = addLayer()->editSetting();
    render(*setting);
    double written = 2;
    for (const bool isTyped : {false, true}) {
        ASSERT_TRUE(setting->inputUndo.beginStep("x"));
        if (isTyped) setting->setValue(1.0, "x");
        {
            const ChangesFromElsewhere script;
            setting->setValue(++written, "x");
        }
        setting->inputUndo.endStep("x");
        EXPECT_EQ(undo->canUndo(), isTyped);
    }
    undo->undo();
    EXPECT_EQ(setting->valueForInputKey("x"), written);
    EXPECT_FALSE(undo->canUndo());
}

TEST_F(Variants, UndoBringsBackTheFileAndNotOnlyItsPath) {
    const QString key = "list_TypeFilePath";
    const Setting setting = addLayer(1, {{key, "string"}})->editSetting();
    render(*setting);
    const auto first = show->fileRepository->addFileReferenceWithData("1", "a.txt");
    setting->setInput({.file = first}, key);
    endTurn();
    setting->setInput({.file = show->fileRepository->addFileReferenceWithData("2", "b.txt")}, key);
    undo->undo();
    EXPECT_EQ(setting->fileReferenceForInputKey(key), first);
    first->fileURL = QUrl::fromLocalFile("/moved/a.txt");
    EXPECT_EQ(setting->valueForInputKey(key), "/moved/a.txt");
    EXPECT_TRUE(undo->canRedo());
}

TEST_F(Variants, AttributesArePastedIntoTheirOwnKindOnly) {
    const Layer layer = addLayer(2);
    const Setting from = layer->settings()[1], to = layer->settings()[0];
    const auto camera = addCamera();
    from->setSource(camera, videoA);
    copyAttributesToPasteboard(*from, QStringList{"x"}, "Place");
    EXPECT_FALSE(canPasteAttributesFromPastboard(*addLayer()->editSetting()));
    EXPECT_EQ(attributeGroupFromPastboard(*to), "Place");
    pasteAttributesFromPastboard(*to);
    EXPECT_EQ(to->valueForInputKey("x"), 1);
    EXPECT_FALSE(to->usesSource(*camera));

    copyAttributesToPasteboard(*from);
    pasteAttributesFromPastboard(*to, QStringList{videoA});
    EXPECT_TRUE(to->usesSource(*camera));
    EXPECT_EQ(to->valueForInputKey("y"), 0);
}

TEST_F(Variants, CopiedAttributesHoldNoPassword) {
    const Layer layer = addLayer(2, {{"key_TypePassword", "string"}});
    const Setting from = layer->settings()[1], to = layer->settings()[0];
    from->setValueFromPropertyList("s3cret", "key_TypePassword");
    to->setValueFromPropertyList("its own", "key_TypePassword");
    copyAttributesToPasteboard(*from);
    pasteAttributesFromPastboard(*to);
    EXPECT_EQ(to->valueForInputKey("x"), 1);
    EXPECT_EQ(to->valueForInputKey("key_TypePassword"), "its own");
}

TEST_F(Variants, PastedAttributesLeaveTheVariantItsIdentity) {
    const QString comment = "hyIn_LiveComment", list = "list_TypeFilePath";
    const Layer layer =
        addLayer(2, {{"hyIn_RuntimeIdentifier", "string"}, {comment, "structure"}, {list, "string", {}, ""}});
    const Setting from = layer->settings()[1], to = layer->settings()[0];
    from->setValue(QVariantMap{{"Comment", "taken off air since"}}, comment);
    const auto file = show->fileRepository->addFileReferenceWithData("a,b", "list.csv");
    from->setInput({.file = file}, list);
    copyAttributesToPasteboard(*from);
    pasteAttributesFromPastboard(*to);
    EXPECT_EQ(to->valueForInputKey("x"), 1);
    EXPECT_EQ(to->valueForInputKey("hyIn_RuntimeIdentifier"), to->identifier());
    EXPECT_FALSE(to->valueForInputKey(comment).isValid());
    EXPECT_EQ(to->fileReferenceForInputKey(list), file) << "with the path alone it would not be saved";
}

TEST_F(Variants, ATextThatLooksLikeAttributesBringsNoFiles) {
    const QString list = "list_TypeFilePath";
    const Setting setting = addLayer(1, {{list, "string", {}, ""}})->editSetting();
    const QVariantMap file{{"identifier", "secret"},
                           {"filename", "hostname"},
                           {"originalURL", "file:///etc/hostname"},
                           {"referenceMode", 1},
                           {"wasChosenHere", true}};
    const QVariantMap record{{"compositionIdentifier", setting->compositionIdentifier()},
                             {"inputValues", QVariantMap{{"x", 1.0}, {list, "/etc/hostname"}}},
                             {"files", QVariantMap{{list, "secret"}}},
                             {"inputFileReferencesDehydrated", QVariantList{file}}};
    copyToClipboard(QString::fromUtf8(*writePropertyList(record, PropertyListFormat::Xml))); // as any page may
    pasteAttributesFromPastboard(*setting);
    EXPECT_EQ(setting->valueForInputKey("x"), 1);
    EXPECT_EQ(setting->valueForInputKey(list), "");
    EXPECT_FALSE(show->fileRepository->fileReferenceForIdentifier("secret"));
}

TEST_F(Variants, BeginWithTheFirstSoundThatAHandBrings) {
    const QString sound = "hyIn_Sound_TypeAudio", videoB = "hyIn_VideoSourceBImage";
    const Layer layer = addLayer(1, {{sound, "image"}, {videoB, "image"}}, {{"hy_UseAudioFromSource", sound}});
    const Setting setting = layer->editSetting();
    const auto film = addCamera(), another = addCamera();
    setting->setSource(film, videoB);
    const Setting copy = layer->addSetting();
    EXPECT_FALSE(setting->sourceForInputKey(sound) || copy->sourceForInputKey(sound)) << "nobody has chosen";
    setting->setInput({.source = HYNoneVideoSource::sharedNoneSource()}, videoA);
    EXPECT_FALSE(setting->sourceForInputKey(sound)) << "nothing has no sound";
    for (const auto& next : {film, another}) setting->setInput({.source = next}, videoA);
    EXPECT_EQ(setting->sourceForInputKey(sound), film);
}

TEST_F(Variants, BeginWithTheSoundOfAFilmAsSoonAsThatIsRead) {
    struct Film : Camera {
        using Camera::Camera;
        void setIsRead(bool isRead) { isKnown_ = isRead; }
        bool hasAudio() const override { return isKnown(); }
    };
    const QString sound = "hyIn_Sound_TypeAudio";
    const Setting setting = addLayer(1, {{sound, "image"}}, {{"hy_UseAudioFromSource", sound}})->editSetting();
    const auto film = make<Film>(show);
    film->setIsRead(false);
    setting->setInput({.source = film}, videoA);
    endTurn();
    EXPECT_FALSE(setting->sourceForInputKey(sound));
    film->setIsRead(true);
    EXPECT_EQ(setting->sourceForInputKey(sound), film);
    undo->undo();
    EXPECT_FALSE(setting->sourceForInputKey(sound) || setting->sourceForInputKey(videoA));
    EXPECT_FALSE(undo->canUndo()) << "it was one step";
}

} // namespace vela::testing
