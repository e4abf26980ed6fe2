#include "../choices/Machine.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/mixes/HYAudioMixConfiguration.h"
#include "app/core/audio/virtualdevices/HYVirtualAudioDeviceManager.h"
#include "app/core/document/DraggedSources.h"
#include "app/core/document/ShowChanges.h"
#include "app/core/layers/LayerPasteboard.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/ShowNumbers.h"
#include "app/core/sources/kinds/HYImageVideoSource.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/undo/HYUndoManager.h"
#include "app/kinds/capture/desktop/HYScreenCaptureVideoSource.h"
#include "app/kinds/media/playlists/HYPlaylistSource.h"
#include "app/kinds/ndi/output/HYNDIWriterOutputDestination.h"
#include "app/remote/HYHTTPContextProvider.h"
#include "app/window/layerstack/stack/LayerDrop.h"
#include "app/window/sourcelist/panel/SourceDrops.h"

namespace vela::testing {
namespace {

// Another value of the same kind for a switch, a number or a text. The other one of that is a third, or the first.
QVariant otherThan(const QVariant& value) {
    if (value.typeId() == QMetaType::Bool) return !value.toBool();
    if (value.typeId() == QMetaType::QString) return value == "Other" ? "Third" : "Other";
    return isNumericVariant(value) ? QVariant(value.toDouble() == 1 ? 0 : 1) : QVariant();
}

void change(Object& object, const QStringList& keys) {
    for (const QString& key : keys)
        if (const QVariant other = otherThan(object.valueForKey(key)); other.isValid())
            object.setValueForKey(key, other);
}

void changeInputs(HYVideoLayerSetting& variant) {
    const QVariantMap values = variant.dictionaryRepresentation()["inputValues"].toMap();
    for (auto value = values.begin(); value != values.end(); ++value)
        if (const QVariant other = otherThan(*value); other.isValid()) variant.setValue(other, value.key());
}

// Each changes all things of its kind.
const std::pair<const char*, void (*)(HYDocument&)> edits[] = {
    {"editing sources",
     [](HYDocument& show) {
         for (const auto& source : show.sourceRepository->sources())
             change(*source, source->undoablePropertiesAndActionNames().keys());
     }},
    {"editing layers",
     [](HYDocument& show) {
         for (const auto& layer : show.layers->layers()) {
             change(*layer, {"name", "backgroundColorName", "userControlVolume", "audioPan"});
             for (const auto& variant : layer->settings()) changeInputs(*variant);
         }
     }},
    {"editing mixes",
     [](HYDocument& show) {
         for (const uint32_t id : show.audioMixer->activeMixes()) {
             const auto mix = show.audioMixer->configurationForMix(id);
             change(*mix, {"title", "mute", "outputVolume"});
             for (const auto& row : mix->layerRepresentations()) change(*row, {"mute", "solo", "volume"});
         }
     }},
    {"editing outputs", [](HYDocument& show) {
         for (const auto& output : show.outputDestinationManager->toArray()) {
             change(*output, {"title_backingStore"});
             change(*output->settings(), output->settings()->dictionaryRepresentation().keys());
         }
     }}};

void undoAll(const HYDocument& show) {
    while (show.undoManager()->canUndo()) show.undoManager()->undo();
}

// Tonight's show was made from last week's by "Save As", so its things have the same identifiers, and was edited since.
class Twins : public DocumentTest {
protected:
    Machine machine;
    Ref<HYDocument> tonight, lastWeek;
    QString formerNumber; // by which scripts know tonight's, too

    void SetUp() override {
        DocumentTest::SetUp();
        ASSERT_TRUE(copyItem(qEnvironmentVariable("VELA_SOURCE_DIR") + "/tests/choices/Evening.hyshow", path));
        machine.plugCamera("1");
        machine.plugScreen(9, "HDMI-1", {0, 0, 320, 240});
        machine.launch();
        HYVirtualAudioDeviceManager::shared(); // as at the launch: it looks at its folder
        tonight = open(path);
        ASSERT_TRUE(tonight);
        tonight->sourceRepository->insertSource(make<HYPlaylistSource>(tonight));
        addPicture(tonight, "Logo", {32, 32}, Qt::green);
        tonight->outputDestinationManager->addOutputDestination(
            *HYOutputDestinationTemplate::forClassName("HYNDIWriterOutputDestination"));
        tonight->outputDestinationManager->addOutputDestination(
            *HYOutputDestinationTemplate::forClassName("HYCameraExtensionOutputDestination"), {}, 0);
        tonight->layers->layers().first()->userControlVolume = 0.5f;
        endTurn();
        ASSERT_TRUE(storeShow(tonight, url, HYDocument::Save));
        formerNumber = tonight->identifier();
        ASSERT_TRUE(storeShow(tonight, QUrl::fromLocalFile(folder.filePath("Tonight.hyshow")), HYDocument::SaveAs));
        const auto logo = last<HYImageVideoSource>(*tonight)->fileReference();
        const QUrl other = QUrl::fromLocalFile(folder.filePath("Other.png"));
        ASSERT_TRUE(copyItem(logo->pathToRead(), other.toLocalFile()));
        logo->setOriginalURL(other, HYFileReferenceModeAbsolutePath);
        for (const auto& [what, edit] : edits) {
            const QVariantMap before = tonight->changes().gather();
            edit(*tonight);
            EXPECT_FALSE(differenceOfShows(before, tonight->changes().gather()).isNull()) << what << " does nothing";
        }
        endTurn();
        tonight->undoManager()->removeAllActions();
        ASSERT_TRUE(spinUntil([&] { return seen()["is sending"] == 1; }, 30000));
    }

    // What its user and those who receive it have of tonight's show.
    QVariantMap seen() const {
        const auto output = std::dynamic_pointer_cast<HYNDIWriterOutputDestination>(
            tonight->outputDestinationManager->toArray().last());
        const QString sender = NDIStandIn::sourceNameFor(output->senderName());
        const auto senders = machine.network->makeFinder(true, {}, {})->currentSources();
        return {{"show", tonight->changes().gather()},
                {"undo", tonight->undoManager()->canUndo()},
                {"sender", sender},
                {"camera", cameraOf(*tonight)},
                {"is sending", int(std::ranges::count(senders, sender, &NDISourceRecord::name))}};
    }
    // By which browsers know the virtual camera.
    static QString cameraOf(const HYDocument& show) {
        return show.outputDestinationManager->toArray().first()->settings()->valueForKey("cameraName").toString();
    }
    void unmoved(const QString& what, const std::function<void()>& change) {
        const QVariantMap before = seen();
        change();
        endTurn();
        const QString fault = differenceOfShows(before, seen()); // null when all is well
        if (!fault.isNull()) ADD_FAILURE() << qPrintable(what + " changes the other show: " + fault);
    }
    // A drag of that source from last week's show, dropped in tonight's.
    Ref<HYSource> dropped(const Ref<HYSource>& source) const {
        const auto taken = DraggedSources(tonight, SourceDrops::dragItemsFor({source})).take();
        EXPECT_EQ(taken.size(), 1) << qPrintable(source->name());
        return taken.value(0);
    }
    template <class T> static Ref<T> last(const HYDocument& show) {
        return show.sourceRepository->sourcesWithKindOfClass<T>().last();
    }
    // Whether the desktop lets that show see the screen.
    static bool seesScreen(const HYDocument& show) {
        const auto source = last<HYScreenCaptureVideoSource>(show);
        source->activateForRenderingTarget(HYRenderingTargetProgram);
        EXPECT_TRUE(spinUntil(
            [&] { return source->isShared() || source->troubles->gravest().remedy == QString("Choose…"); }, 30000));
        source->deactivateForRenderingTarget(HYRenderingTargetProgram);
        return source->isShared();
    }
};

TEST_F(Twins, WhatIsDoneToOneShowChangesNothingInTheOther) {
    unmoved("opening", [&] { lastWeek = open(path); });
    ASSERT_TRUE(lastWeek);
    EXPECT_NE(cameraOf(*lastWeek), cameraOf(*tonight));
    EXPECT_EQ(HYHTTPContextProvider::documentWithIdentifier(formerNumber), tonight);
    const QString address = "/api/v1/documents/%1/layers/L/setOff";
    for (const auto& show : {tonight, lastWeek}) // what an Automation layer of either calls
        EXPECT_EQ(show->attachment<ShowNumbers>()->ownAddress(address.arg(formerNumber)),
                  address.arg(show->identifier()));
    lastWeek->attachment<ShowNumbers>()->take();
    EXPECT_EQ(HYHTTPContextProvider::documentWithIdentifier(formerNumber), lastWeek);
    tonight->attachment<ShowNumbers>()->take();

    for (const auto& [what, edit] : edits)
        unmoved(what, [&] {
            edit(*lastWeek); // mostly as it is tonight
            edit(*lastWeek);
        });
    unmoved("going off air", [&] {
        for (const auto& layer : lastWeek->layers->layers()) layer->changeLiveSetting(nullptr, true);
    });
    for (const bool isDeleted : {false, true})
        unmoved("pasting its layers", [&] {
            if (isDeleted) tonight->layers->removeLayers({int(tonight->layers->layers().size()) - 1});
            for (const auto& layer : lastWeek->layers->layers())
                LayerDrop(tonight, {DragItem{{HYLayerPasteboardType, layerPasteboardPropertyList(*layer)}}})
                    .pasteAtIndex(0);
            endTurn();
            const auto pasted = tonight->layers->layers().first();
            const auto row = tonight->audioMixer->masterMixConfiguration()->representationForLayer(pasted);
            EXPECT_TRUE(row && !row->mute()) << "its namesake here is muted" << (isDeleted ? ", and deleted" : "");
            undoAll(*tonight);
        });
    unmoved("dropping its sources", [&] {
        QVariantList sources;
        for (const auto& source : lastWeek->sourceRepository->sources())
            sources.append(source->pasteboardPropertyList());
        DocumentSources(*tonight).addSourcesFromPropertyList(sources);
        endTurn();
        for (const auto& source : lastWeek->sourceRepository->sources()) {
            if (source->hideFromSourceRepository()) continue;
            EXPECT_EQ(dropped(source) == tonight->sourceRepository->sourceForIdentifier(source->identifier()),
                      source->isApplicationProvided())
                << qPrintable(source->name());
        }
        endTurn();
        undoAll(*tonight);
    });
    unmoved("saving", [&] { ASSERT_TRUE(storeShow(lastWeek, url, HYDocument::Save)); });
    unmoved("deleting", [&] {
        lastWeek->layers->removeLayers({0});
        for (const auto& source : lastWeek->sourceRepository->sources())
            lastWeek->sourceRepository->removeSource(source);
        for (const auto& output : lastWeek->outputDestinationManager->toArray())
            lastWeek->outputDestinationManager->removeOutputDestination(output);
        for (const uint32_t id : lastWeek->audioMixer->activeMixes())
            lastWeek->audioMixer->destroyMixConfiguration(lastWeek->audioMixer->configurationForMix(id));
    });
    unmoved("undoing", [&] { undoAll(*lastWeek); });
    lastWeek->uniqueIdentifier = Show::newUniqueIdentifier(); // as when another show takes the one that is saved
    const QString number = lastWeek->identifier();
    unmoved("reverting", [&] { lastWeek = await([&](auto done) { controller.revertDocument(lastWeek, done); }); });
    ASSERT_TRUE(lastWeek);
    EXPECT_EQ(HYHTTPContextProvider::documentWithIdentifier(number), lastWeek) << "phones steer it by that one";

    machine.screens->setDialog(SimulatedScreens::Dialog::Refused);
    EXPECT_FALSE(seesScreen(*lastWeek));
    machine.screens->setDialog(SimulatedScreens::Dialog::Accepted);
    EXPECT_TRUE(seesScreen(*tonight));
    machine.screens->setDialog(SimulatedScreens::Dialog::None);

    tonight = await([&](auto done) { controller.revertDocument(tonight, done); });
    ASSERT_TRUE(tonight && spinUntil([&] { return seen()["is sending"] == 1; }, 30000));
    EXPECT_EQ(HYHTTPContextProvider::documentWithIdentifier(formerNumber), tonight) << "it was only read anew";
    unmoved("closing", [&] { lastWeek->close(); });
}

} // namespace
} // namespace vela::testing
