#include "app/core/layers/LayerDictionaries.h"
#include "app/core/layers/LayerPasteboard.h"
#include "app/core/layers/tests/LayersTest.h"
#include "app/core/sources/kinds/HYNoneVideoSource.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/ThreadChecks.h"

#include <QBuffer>
#include <QImage>

namespace vela::testing {

using Stack = LayersTest;

TEST_F(Stack, ALiveLayerComesBackFromUndoAsItWas) {
    const auto setHotKeys = [](const Layer& layer) {
        layer->settings().last()->triggerHotKey = hotkey(Qt::Key_G);
        layer->trigger = hotkey(Qt::Key_L);
        layer->inputTriggers = {{"x", hotkey(Qt::Key_X)}};
    };
    setHotKeys(addLayer()); // one press may switch several layers
    Weak<HYVideoLayer> first;
    {
        const Layer layer = addLayer(3);
        first = layer;
        layer->settings()[1]->setSource(addCamera(), videoA);
        layer->settings()[1]->setName("Guest");
        setHotKeys(layer);
        layer->userControlVolume = 0.3f;
        layer->backgroundColorName = "Red";
        layer->settingsController->setSelectionIndex(0);
        layer->changeLiveSetting(layer->settings()[1]);
    }
    addLayer();
    const QVariantList before = stack.propertyListRepresentationOfLayers();
    stack.removeLayers({1});
    EXPECT_TRUE(first.expired());
    EXPECT_EQ(undo->undoActionName(), "Delete Layer");
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(stack.layers().size(), 2);
        EXPECT_TRUE(stack.arrangement()->onAir.isEmpty());
        undo->undo();
        EXPECT_EQ(stack.propertyListRepresentationOfLayers(), before);
        EXPECT_EQ(stack.arrangement()->onAir, QList<int>{1});
        undo->redo();
    }
    undo->undo();
    stack.layers()[1]->name = "Other";
    EXPECT_EQ(undo->undoActionName(), "Rename Layer");
}

TEST_F(Stack, WhatAScriptHasDeletedOnAirComesBackOffAir) {
    addLayer()->toggleActiveState();
    endTurn();
    {
        const ChangesFromElsewhere script;
        const ChangesFromElsewhere canBeBroughtBack(undo);
        stack.removeLayers({0});
    }
    EXPECT_EQ(undo->undoActionName(), "Delete Layer (Remote)");
    undo->undo();
    ASSERT_EQ(stack.layers().size(), 1);
    EXPECT_FALSE(stack.layers()[0]->requestedSetting());
}

TEST_F(Stack, UndoTakesAwayNothingThatOthersHavePutOnAir) {
    show->sourceRepository->uses.addHolder(show->layers);
    const Layer score = addLayer();
    stack.layersController->setSelectedObjects({score});
    const Layer copy = stack.duplicateLayer();
    endTurn();
    const Setting variant = score->addSetting();
    endTurn();
    const auto camera = make<Camera>(show);
    camera->scheduleVideoFrame(std::make_shared<NMNSImageFrame>(QImage(4, 4, QImage::Format_RGB32)));
    show->sourceRepository->insertSource(camera);
    endTurn();
    {
        const ChangesFromElsewhere phone;
        copy->editSetting()->setSource(camera, videoA);
        copy->changeLiveSetting(copy->editSetting());
        score->changeLiveSetting(variant);
    }
    QStringList told;
    const Token token =
        NotificationCenter::shared().observe(UndoManagerDidPassOverNotification, [&](Notification& step) {
            told.append(step.userInfo.value(UndoManagerStepNameKey).toString());
        });
    while (undo->canUndo()) undo->undo();
    EXPECT_EQ(told, (QStringList{camera->name(), variant->name(), copy->name()}));
    EXPECT_EQ(stack.layers(), (QList{copy, score}));
    EXPECT_TRUE(score->liveSetting() == variant && copy->liveSetting());
    EXPECT_TRUE(show->sourceRepository->sources.contains(camera));

    const Layer own = stack.duplicateLayer();
    own->toggleActiveState();
    endTurn();
    undo->undo();
    EXPECT_FALSE(stack.layers().contains(own)) << "that was put on air here";
}

TEST_F(Stack, MovesAreUndoneExactly) {
    const Layer layer = addLayer(4);
    for (int more = 0; more < 3; ++more) addLayer();
    const auto layers = stack.layers();
    const auto settings = layer->settings();
    struct {
        int from, place, lands;
    } cases[] = {{0, 3, 2}, {0, 4, 3}, {3, 0, 0}, {2, 1, 1}, {1, 1, 1}, {1, 2, 1}, {1, 9, 1}};
    for (const auto [from, place, lands] : cases) {
        stack.rearrangeLayers(from, place);
        layer->rearrangeSettings(from, place);
        ASSERT_EQ(undo->canUndo(), from != lands);
        for (int round = 0; round < 2; ++round) {
            EXPECT_EQ(stack.layers()[lands], layers[from]);
            EXPECT_EQ(layer->settings()[lands], settings[from]);
            undo->undo();
            EXPECT_EQ(stack.layers(), layers);
            EXPECT_EQ(layer->settings(), settings);
            if (round == 0 && from != lands) undo->redo();
        }
    }
}

TEST_F(Stack, CopiesHaveNamesAndIdentifiersOfTheirOwn) {
    const Layer original = addLayer(2);
    EXPECT_EQ(addLayer()->name(), "Title 2");
    original->toggleActiveState();
    stack.layersController->setSelectionIndex(0);
    EXPECT_EQ(stack.selectedSetting(), original->settings()[1]);
    const Layer copy = stack.duplicateLayer();
    EXPECT_EQ(stack.layers().mid(0, 2), (QList{copy, original}));
    EXPECT_EQ(copy->name(), "Title Copy");
    EXPECT_FALSE(copy->liveSetting());
    EXPECT_EQ(copy->settings()[1]->valueForInputKey("x"), 1);
    stack.selectPreviousSetting();
    EXPECT_EQ(stack.selectedSetting(), copy->settings()[0]);

    stack.insertDriedLayers({{0, {{"layerTemplateIdentifier", "gone"}}}, {1, original->dictionaryRepresentation()}});
    QSet<QString> identifiers;
    for (const Layer& layer : stack.layers()) identifiers << layer->identifier() << layer->settings()[0]->identifier();
    EXPECT_EQ(identifiers.size(), 8);
    EXPECT_EQ(stack.layers()[1], copy);
}

TEST_F(Stack, ALayerComesOffAirAndWithoutTheHotKeysOfOthers) {
    const auto other = newShow();
    const Layer original = addLayer(2);
    original->trigger = hotkey(Qt::Key_1);
    original->settings()[1]->triggerHotKey = hotkey(Qt::Key_2);
    original->inputTriggers = {{"x", hotkey(Qt::Key_3)}};
    original->toggleActiveState();
    original->settingsController->setSelectionIndex(0);
    const QVariantMap copied = original->dictionaryRepresentation();
    const auto keysOf = [](const Layer& layer) {
        return QList{layer->trigger(), layer->settings()[1]->triggerHotKey(), layer->inputTriggers()["x"]};
    };
    EXPECT_EQ(keysOf(stack.duplicateLayer()), QList<NMHotkey>(3));

    const Layer first = other->layers->insertDriedLayers({{0, copied}}).value(0);
    EXPECT_EQ(first->liveState(), HYLiveState::Off);
    EXPECT_EQ(keysOf(first), keysOf(original));
    const Layer second = other->layers->insertDriedLayers({{0, copied}}).value(0);
    EXPECT_EQ(keysOf(second), QList<NMHotkey>(3));
    for (const Layer& copy : {first, second}) EXPECT_EQ(copy->editSetting(), copy->settings()[0]);
}

TEST_F(Stack, CompositionsKnowTheNumberThatTheShowHasNow) {
    const Layer layer = addLayer(1, {{"hyIn_DocumentIdentifier", "string"}});
    layer->changeLiveSetting(layer->editSetting());
    ASSERT_EQ(layer->liveState(), HYLiveState::Live);
    undo->removeAllActions();
    show->uniqueIdentifier = 77;
    EXPECT_EQ(layer->editSetting()->valueForInputKey("hyIn_DocumentIdentifier"), "77");
    EXPECT_EQ(layer->valueForInputKey("hyIn_DocumentIdentifier"), "77") << "on air";
    EXPECT_FALSE(undo->canUndo());
}

TEST_F(Stack, WhatCannotBeMadeOrUnderstoodIsWrittenBack) {
    const QVariantMap unmadeSource{{"class", "NoSuchSource"}, {"identifier", "S"}};
    const auto withSource = [](QVariantMap layer, const QString& source) {
        QVariantMap setting = layer["layerSettings"].toList()[0].toMap(), values = setting["inputValues"].toMap();
        values["later"] = 1;
        setting.insert(
            {{"inputValues", values}, {"future", 1}, {"inputValuesOfSources", QVariantMap{{videoA, source}}}});
        layer.insert({{"future", 2}, {"layerSettings", QVariantList{QVariantMap{{"name", "no values"}}, setting}}});
        return layer;
    };
    QVariantMap missing = withSource(addLayer()->dictionaryRepresentation(), "T");
    missing["layerTemplateVersion"] = 7.0;
    const QVariantList stored{addLayer()->dictionaryRepresentation(), missing, "junk",
                              withSource(addLayer()->dictionaryRepresentation(), "S")};

    const auto other = newShow();
    other->sourceRepository->loader.readSources({unmadeSource});
    QList<double> progress;
    std::jthread([&] {
        const MainThreadStandIn reader;
        other->layers->loadLayersFromArray(stored, [&](double done) { progress << done; });
    }).join();
    EXPECT_EQ(progress, (QList{0.25, 0.5, 0.75, 1.0}));
    ASSERT_EQ(other->layers->layers().size(), 2);
    EXPECT_FALSE(other->undoManager()->canUndo());
    QVariantMap needed;
    const QVariantList written = other->layers->propertyListRepresentationOfLayers(&needed);
    EXPECT_EQ(written.mid(1), stored.mid(1));
    EXPECT_TRUE(needed["sources"].toStringList().contains("S") && needed["sources"].toStringList().contains("T"));
    EXPECT_EQ(needed["layerTemplates"].toStringList().size(), 2);

    other->layers->layers()[1]->editSetting()->setSource(nullptr, videoA);
    EXPECT_NE(other->layers->propertyListRepresentationOfLayers()[3], stored[3]);
    other->undoManager()->undo();
    EXPECT_EQ(other->layers->propertyListRepresentationOfLayers()[3], stored[3]);
}

TEST_F(Stack, TellsAndEndsTheUsesOfASource) {
    const auto camera = addCamera();
    const Layer layer = addLayer(2);
    for (const Setting& setting : layer->settings()) setting->setSource(camera, videoA);
    const auto uses = stack.uses(camera);
    ASSERT_EQ(uses.size(), 2);
    EXPECT_EQ(uses[1].segments.mid(0, 2), (QStringList{"Title", "Variant 2"}));
    endTurn();
    uses[1].unuse();
    EXPECT_EQ(layer->settings()[1]->sourceForInputKey(videoA), HYNoneVideoSource::sharedNoneSource());
    EXPECT_EQ(layer->layerSettingsUsingSource(*camera).size(), 1);
    undo->undo();
    EXPECT_EQ(stack.uses(camera).size(), 2);

    const QVariantMap moved =
        layerDictionaryByUpdatingSourceIdentifiers(layer->dictionaryRepresentation(), {{camera->identifier(), "new"}});
    EXPECT_EQ(moved["layerSettings"].toList()[1].toMap()["inputValuesOfSources"].toMap()[videoA], "new");
}

TEST_F(Stack, ALayerFromElsewhereLeavesTheEditedOneOpen) {
    {
        const ChangesFromElsewhere phone;
        const Layer only = addLayer();
        EXPECT_EQ(stack.selectedLayer(), only);
    }
    const Layer edited = addLayer();
    int changes = 0;
    const Token token = stack.observe("selectedSetting", New, [&](const Change&) { ++changes; });
    {
        const ChangesFromElsewhere phone;
        ASSERT_TRUE(stack.insertLayerTemplate(edited->layerTemplate(), 0));
    }
    EXPECT_EQ(stack.layers().indexOf(edited), 2);
    EXPECT_EQ(stack.selectedLayer(), edited);
    EXPECT_EQ(changes, 0);
}

TEST_F(Stack, ACopiedLayerCarriesItsSourcesAndKnowsItsShow) {
    addCamera();
    const auto used = addCamera();
    const Layer layer = addLayer();
    layer->editSetting()->setSource(used, videoA);
    const QVariantMap item = readPropertyList(*writePropertyList(layerPasteboardPropertyList(*layer)))->root.toMap();
    ASSERT_EQ(item["DehydratedSources"].toList().size(), 1);
    EXPECT_EQ(item["DehydratedSources"].toList()[0].toMap()["identifier"], used->identifier());
    const auto twin = newShow();
    twin->uniqueIdentifier = show->uniqueIdentifier();
    show->uniqueIdentifier = Show::newUniqueIdentifier(); // "Save As"
    EXPECT_TRUE(isFromDocument(item, *show));
    EXPECT_FALSE(isFromDocument(item, *twin));
}

TEST_F(Stack, EmbeddedMediaStayInsideTheShowAndAreMadeOnce) {
    QImage image(4, 4, QImage::Format_RGB32);
    image.fill(Qt::red);
    QBuffer picture;
    image.save(&picture, "PNG");
    const Layer layer = addLayer(2, {{"list_TypeFilePath", "string"}},
                                 {{"hy_FileData_" + videoA, picture.data()},
                                  {"hy_FileName_" + videoA, "../../logo.png"},
                                  {"hy_FileData_list_TypeFilePath", QByteArray("a,b")},
                                  {"hy_FileName_list_TypeFilePath", ".."}});
    const auto source = std::dynamic_pointer_cast<HYSource>(layer->editSetting()->sourceForInputKey(videoA));
    ASSERT_TRUE(source && source->isLayerProvided());
    EXPECT_EQ(layer->editSetting()->fileReferenceForInputKey("list_TypeFilePath")->filename(), "Layer Provided.txt");
    QVariantMap needed;
    const QVariantList stored = stack.propertyListRepresentationOfLayers(&needed);
    EXPECT_TRUE(needed["sources"].toStringList().isEmpty());
    EXPECT_EQ(needed["fileReferences"].toStringList().size(), 1);
    EXPECT_EQ(stack.duplicateLayer()->editSetting()->sourceForInputKey(videoA), source);

    const auto other = newShow();
    other->layers->loadLayersFromArray(stored + stored);
    ASSERT_EQ(other->sourceRepository->sources.size(), 1);
    EXPECT_EQ(other->layers->uses(other->sourceRepository->sources.at(0)).size(), 4);
}

TEST_F(Stack, EveryLayerOfTheApplicationIsStoredAndReadAlike) {
    auto& repository = HYLayerTemplateRepository::sharedLayerTemplateRepository();
    ASSERT_TRUE(spinUntil([&] { return repository.templatesLoaded(); }, 30000));
    const auto camera = addCamera();
    for (const char* name : {"singlevideo", "audioonly", "pipwindow", "logo", "videoswitcher", "lowerthirds"}) {
        const Layer layer =
            stack.insertLayerTemplate(repository.layerTemplate(QStringLiteral("com.nemba.marbeck.layer.") + name), 0);
        ASSERT_TRUE(layer) << name;
        layer->toggleActiveState();
        render(*layer);
        render(*layer->editSetting());
    }
    EXPECT_FALSE(stack.uses(camera).isEmpty()); // chosen by itself
    const QVariantList stored = stack.propertyListRepresentationOfLayers();
    stack.cleanup();
    stack.loadLayersFromArray(readPropertyList(*writePropertyList(stored))->root.toList());
    EXPECT_EQ(stack.arrangement()->onAir.size(), 6);
    EXPECT_EQ(*writePropertyList(stack.propertyListRepresentationOfLayers(), PropertyListFormat::Xml),
              *writePropertyList(stored, PropertyListFormat::Xml));
}

} // namespace vela::testing
