// What a user has set is kept, and can be taken back: a walk over every property of sources, outputs, layers and
// variants of all kinds, through what the menus do with them.
#include "Machine.h"
#include "app/core/document/ShowChanges.h"
#include "app/core/layers/templates/HYLayerTemplate.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/outputs/HYOutputDestinationTemplate.h"
#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/templates/HYFilterTemplateRepository.h"
#include "app/core/sources/base/SourceFilters.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/templates/HYSourceTemplate.h"
#include "app/core/sources/templates/HYSourceTemplatesRepository.h"
#include "app/core/undo/HYUndoManager.h"
#include "libs/foundation/Strings.h"
#include "platform/threads/MainThread.h"

#include <list>

namespace vela::testing {
namespace {

enum Use : unsigned { Undo = 1, Duplicate = 2, Paste = 4, Delete = 8, Save = 16, Template = 32, Show = 64 };
const std::map<Use, const char*> nameOf{{Undo, "undo and redo"},           {Duplicate, "a duplicate"},
                                        {Paste, "a copy in another show"}, {Delete, "undo of its deletion"},
                                        {Save, "saving and opening"},      {Template, "a show from a template"},
                                        {Show, "whoever shows it"}};

// What is not kept, and what a user meets, or why it is meant so. Whoever mends one takes it out. A property may have
// its class in front.
const struct {
    const char* properties;
    unsigned uses;
    const char* why;
} notKept[] = {
    // Ctrl+Z takes back the step before it instead, of
    {"backgroundColorName triggerEvent", Undo, "the colour of a layer, and \"Event\" of a layer or variant"},
    {"audioCodec videoCodecType", Undo, "the codec of a stream or recording"},
    {"recordMode recordFormat recordFormatQuality recordInterval", Undo, "how a series of pictures is written"},
    {"captureSystemAudio captureWindowAudio gain gainActive", Undo, "the sound of a screen or window"},
    {"invertKeyMatte multipliesFill", Undo, "how a card's key and fill go together"},
    {"audioDeviceUID audioDeviceVolume", Undo, "where and how loud the host hears a guest"},
    {"channelTitle chosenTitle enableSuperHearts is360 isLowLatency isSpherical locale preferredBroadcast "
     "preferredBroadcastEndEventWithShowEnd preferredChannel preferredDestinationGroupIdentifier "
     "preferredDestinationIdentifier preferredServerName privacy receiveComments shouldStarBeTweeted "
     "selectedStreamingService.title videoDescription videoTitle",
     Undo, "what a platform is told of a broadcast"},
    // What a user meets later.
    {"keyingMode videoInputConnection videoScalingMode", Duplicate | Save | Template,
     "what was set before a card was chosen is as it was at first"},
    {"ambientStream", Undo | Duplicate | Save | Template, "a stream to Facebook is an ordinary one again"},
    {"HYCompositionVideoSource", Duplicate, "nothing happens for a placeholder that was added by hand"},
    // Meant so.
    {"name", Duplicate | Paste, "a copy gets a name of its own"},
    {"trigger", Duplicate | Paste, "a copy doesn't take part in what a key does"},
    {"triggerHotKey", Duplicate, "nor does that of a variant"},
    {"HYVideoLayerSetting.triggerEvent", Duplicate, "at a moment of the show one variant enters"},
    {"callID", Duplicate | Template, "a link leads one guest to one show"},
    {"submitPublicURL", Undo, "it is agreed to in a sheet, and withdrawn by a button"},
    {"keepActive", Undo, "only feeds offer it, and there it can be taken back"},
    {"loopActive restartOnLiveActive", Duplicate | Paste | Delete | Save | Template,
     "nobody can set them while \"Non-Stop\" is off"},
    {"videoDataSettings.videoSizeWidth videoDataSettings.videoSizeHeight", Duplicate | Save | Template,
     "nobody can type a size that follows the source"},
    {"delayActive delayTime", Duplicate | Paste | Delete | Save | Template,
     "the delay is that of a microphone, and these sources have none"},
};

// What nobody sets by hand, though it is stored.
const QStringList states =
    QString("identifier uuid uuidString storedName ownName nameFallback sourceNumber compositionIdentifier displayName "
            "hideFromSourceRepository needsAgreement gainStorage audioPan naggUserAboutStreamSharing")
        .split(' ');

// The other switch, half of the range, another text; invalid for what is none of these.
QVariant another(const QVariant& value) {
    if (value.typeId() == QMetaType::Bool) return !value.toBool();
    if (value.typeId() == QMetaType::QString) return value.toString() == "x" ? "y" : "x";
    if (value.metaType() == QMetaType::fromType<NMHotkey>())
        return QVariant::fromValue(NMHotkey(value.value<NMHotkey>().isEmpty() ? 1 : 2, 0));
    if (!isNumericVariant(value)) return {};
    const double number = value.toDouble();
    if (value.typeId() == QMetaType::Double || value.typeId() == QMetaType::Float)
        return number == 0 ? 0.5 : number / 2;
    return qlonglong(number > 0 ? number - 1 : number + 1);
}

bool isSame(const QVariant& a, const QVariant& b) {
    return a == b || (isNumericVariant(a) && isNumericVariant(b) && std::abs(a.toDouble() - b.toDouble()) < 1e-6);
}

std::string textOf(const QVariant& value) {
    const bool isKey = value.metaType() == QMetaType::fromType<NMHotkey>();
    return '"' + (isKey ? value.value<NMHotkey>().debugDescription() : value.toString()).toStdString() + '"';
}

// A variant's inputs are set as the editor does it.
HYVideoLayerSetting* variantWithInput(Object& thing, const QString& path) {
    auto* variant = dynamic_cast<HYVideoLayerSetting*>(&thing);
    return variant && variant->isPlainInput(path) ? variant : nullptr;
}
QVariant valueOf(Object& thing, const QString& path) {
    const auto* variant = variantWithInput(thing, path);
    return variant ? variant->valueForInputKey(path) : thing.valueForKeyPath(path);
}
void give(Object& thing, const QString& path, const QVariant& value) {
    auto* variant = variantWithInput(thing, path);
    if (!variant) return void(thing.setValueForKeyPath(path, value));
    variant->inputUndo.beginStep(path);
    variant->setValue(value, path);
    variant->inputUndo.endStep(path);
}

QVariantMap recordOf(const Object& thing) {
    if (const auto* source = dynamic_cast<const HYSource*>(&thing)) return source->dictionaryRepresentation();
    if (const auto* output = dynamic_cast<const HYOutputDestination*>(&thing))
        return output->dictionaryRepresentation();
    if (const auto* layer = dynamic_cast<const HYVideoLayer*>(&thing)) return layer->dictionaryRepresentation();
    return dynamic_cast<const HYVideoLayerSetting&>(thing).dictionaryRepresentation();
}

// With those of the settings and services that are part of it.
QStringList propertiesOf(Object& thing, const QString& before = {}) {
    QStringList keys = thing.keys(), paths;
    if (thing.hasKey("name") && !keys.contains("name")) keys.append("name");
    if (const auto* variant = dynamic_cast<HYVideoLayerSetting*>(&thing)) keys += variant->ports().visibleInputKeys;
    for (const QString& key : keys) {
        if (states.contains(key)) continue;
        if (key == "streamRTMPSettings" && thing.className() != "HYCustomStreamingService") continue; // the platform's
        const QVariant value = valueOf(thing, key);
        const auto part = value.value<Ref<Object>>();
        if (part && (part->className().contains("Settings") || part->className().contains("Service")))
            paths += propertiesOf(*part, before + key + '.');
        else if (another(value).isValid())
            paths.append(before + key);
    }
    return paths;
}

// What windows and phones show of a thing, also what it works out from the properties of others. They look again only
// when they are told: so each value is the one that was there when its observers heard of it last.
class Shown {
public:
    explicit Shown(const Ref<Object>& thing) : thing_(thing) {
        const QStringList answers{"name",  "hasVideo", "hasAudio", "summaryLine",      "isAvailableForUse",
                                  "ready", "summary",  "missing",  "readyForStreaming"};
        for (const QString part : {"", "settings.", "settings.selectedStreamingService."}) {
            const auto owner = part.isEmpty() ? thing : thing->valueForKeyPath(part.chopped(1)).value<Ref<Object>>();
            if (!owner) break;
            for (const QString& key : owner->keys() + answers)
                if (another(owner->valueForKey(key)).isValid()) follow(part + key);
        }
    }
    QString className() const { return thing_->className(); }
    // Those of which observers have not heard, with what they show instead.
    std::map<QString, QVariant> takeOutdated() {
        std::map<QString, QVariant> outdated;
        const auto look = [&] {
            outdated.clear();
            for (const auto& [path, value] : *values_)
                if (!isSame(value, thing_->valueForKeyPath(path))) outdated[path] = value;
            return outdated.empty();
        };
        if (!look()) spinUntil(look, 3000); // another thread may be about to tell
        for (const auto& [path, value] : outdated) (*values_)[path] = thing_->valueForKeyPath(path);
        return outdated;
    }

private:
    void follow(const QString& path) {
        const auto look = [thing = thing_.get(), path, values = std::weak_ptr(values_)] {
            if (const auto kept = values.lock()) (*kept)[path] = thing->valueForKeyPath(path);
        };
        look();
        tokens_.push_back(
            thing_->observe(path, New, [look](const Change&) { dispatch_async_to_main_if_needed(look); }));
    }

    const Ref<Object> thing_;
    const std::shared_ptr<std::map<QString, QVariant>> values_ = std::make_shared<std::map<QString, QVariant>>();
    std::vector<Token> tokens_;
};

class Kept : public DocumentTest {
protected:
    Machine machine;
    Ref<HYDocument> show;
    struct Thing {
        QString identifier, className;
        QVariantMap values; // that were given to it
    };
    std::vector<Thing> things;
    std::map<QString, std::map<Use, std::string>> losses; // what became of a class's property

    void SetUp() override {
        DocumentTest::SetUp();
        Alert::setAnswerer([](Alert&) { return Alert::FirstButton; });
        machine.plugCamera("1");
        machine.plugSound("Desk", 4, 4);
        using enum NMWebServiceProvider;
        for (const auto platform : {youtube, twitch, facebook, periscope, boxCast, screen9})
            NMAccountManager::shared().accounts.append(make<NMAccount>(platform, QUuid::createUuid()));
        machine.launch();
        show = blank();
        show->showController->showSettings->width = 320;
        show->showController->showSettings->height = 180;
        addThings();
        endTurn();
    }
    void addThings() {
        QList<Ref<HYSource>> sources;
        auto& kindsOfSource = HYSourceTemplatesRepository::sharedSourceTemplatesRepository();
        kindsOfSource.loadSourceTemplates();
        for (const auto& each : kindsOfSource.sourceTemplatesArrayController->content())
            if (const auto kind = std::static_pointer_cast<HYSourceTemplate>(each);
                kind->role == HYSourceTemplate::Role::Source)
                sources.append(kind->instantiateNewSource(show));
        for (const char* file : {"Film.mov", "Mark.png"})
            sources.append(show->sourceRepository->loader.createSourceWithFileReference(
                show->fileRepository->addFileReferenceWithData("nothing", file)));
        for (const auto& source : sources) {
            if (!source) continue;
            show->sourceRepository->insertSource(source);
            things.push_back({source->identifier(), source->className()});
        }
        for (const auto* kind : HYOutputDestinationTemplate::all()) {
            if (kind->name.isEmpty()) continue;
            for (int service = 0, services = 1; service < services; ++service) { // a stream for each platform
                const auto output = show->outputDestinationManager->addOutputDestination(*kind);
                things.push_back({output->uuid(), output->className()});
                const QVariantList offered = output->valueForKeyPath("settings.streamingServices").toList();
                services = std::max(services, int(offered.size()));
                output->setValueForKeyPath("settings.selectedStreamingService", offered.value(service));
            }
        }
        const auto kindsOfLayer =
            HYLayerTemplateRepository::sharedLayerTemplateRepository().templatesController()->content();
        for (const auto& kind : kindsOfLayer) {
            const auto layer = show->layers->insertLayerTemplate(std::dynamic_pointer_cast<HYLayerTemplate>(kind), 0);
            if (!layer) continue;
            things.push_back({layer->identifier(), layer->className()});
            things.push_back({layer->editSetting()->identifier(), layer->editSetting()->className()});
            layer->addSetting(); // the last one can't be deleted
        }
    }

    Ref<Object> find(const QString& identifier) const {
        if (const auto source = show->sourceRepository->sourceForIdentifier(identifier)) return source;
        if (const auto output = show->outputDestinationManager->outputDestinationForUUID(identifier)) return output;
        for (const auto& layer : show->layers->layers()) {
            if (layer->identifier() == identifier) return layer;
            if (const auto variant = layer->settingWithIdentifier(identifier)) return variant;
        }
        return nullptr;
    }
    Ref<Object> duplicate(const Ref<Object>& thing) const {
        if (const auto source = std::dynamic_pointer_cast<HYSource>(thing)) {
            QVariantMap copy = source->dictionaryRepresentation();
            copy["identifier"] = UUIDString();
            return DocumentSources(*show).addSourcesFromPropertyList({copy}).sources.value(0);
        }
        if (const auto output = std::dynamic_pointer_cast<HYOutputDestination>(thing))
            return show->outputDestinationManager->duplicateOutputDestination(output);
        if (const auto variant = std::dynamic_pointer_cast<HYVideoLayerSetting>(thing))
            return variant->layer()->addLayerSetting(variant);
        show->layers->layersController->setSelectedObjects({thing});
        return show->layers->duplicateLayer();
    }
    // Null for what can't be copied into another show by itself.
    static Ref<Object> paste(const Ref<Object>& thing, HYDocument& other) {
        if (const auto source = std::dynamic_pointer_cast<HYSource>(thing))
            return DocumentSources(other)
                .addSourcesFromPropertyList({source->pasteboardPropertyList()})
                .sources.value(0);
        const auto layer = std::dynamic_pointer_cast<HYVideoLayer>(thing);
        return layer ? other.layers->insertDriedLayers({{0, layer->dictionaryRepresentation()}}).value(0) : nullptr;
    }
    void remove(const Ref<Object>& thing) const {
        if (const auto source = std::dynamic_pointer_cast<HYSource>(thing))
            show->sourceRepository->uses.tryRemove({source}, [](const auto&) { return true; });
        else if (const auto output = std::dynamic_pointer_cast<HYOutputDestination>(thing))
            show->outputDestinationManager->removeOutputDestination(output);
        else if (const auto variant = std::dynamic_pointer_cast<HYVideoLayerSetting>(thing))
            variant->layer()->removeLayerSetting(variant);
        else
            show->layers->removeLayers({int(show->layers->layers().indexOf(thing))});
    }

    void isNotKept(Use use, const QString& property, const std::string& what) {
        losses[property].try_emplace(use, what);
    }
    // Fails for what is not in the list above, and for what is there and kept.
    void compareWithList() const {
        std::map<QString, unsigned> met;
        for (const auto& [property, uses] : losses)
            for (const auto& [use, what] : uses) {
                bool isKnown = false;
                for (const auto& each : notKept)
                    for (const QString& name : QString(each.properties).split(' '))
                        if ((each.uses & use) && ('.' + property).endsWith('.' + name)) {
                            isKnown = true;
                            met[each.why + name] |= use;
                        }
                EXPECT_TRUE(isKnown) << property.toStdString() << " is not kept by " << nameOf.at(use) << ": " << what;
            }
        for (const auto& each : notKept)
            for (const QString& name : QString(each.properties).split(' '))
                EXPECT_EQ(met[each.why + name], each.uses) << name.toStdString() << " is kept now: take it out";
    }
    void compare(Use use, const Thing& thing, const Ref<Object>& now) {
        if (!now) return isNotKept(use, thing.className, "all of it");
        for (const auto& [path, value] : thing.values.asKeyValueRange())
            if (const QVariant kept = valueOf(*now, path); !isSame(kept, value))
                isNotKept(use, thing.className + '.' + path, textOf(value) + " became " + textOf(kept));
    }

    // Gives the property another value, takes that back, and gives it again. False when it takes none, or when that is
    // neither stored nor a step: then it is a state of the program.
    bool change(Object& thing, const QString& path) {
        const auto undo = show->undoManager();
        undo->endTurn();
        undo->removeAllActions();
        const QVariantMap record = recordOf(thing);
        const QVariant before = valueOf(thing, path);
        give(thing, path, another(before));
        const QVariant after = valueOf(thing, path);
        if (isSame(before, after)) return false;
        undo->endTurn();
        if (!undo->canUndo() && differenceOfShows(record, recordOf(thing)).isNull()) {
            give(thing, path, before);
            return false;
        }
        undo->undo();
        const QVariant undone = valueOf(thing, path);
        undo->redo();
        const QVariant redone = valueOf(thing, path);
        if (!isSame(undone, before) || !isSame(redone, after))
            isNotKept(Undo, thing.className() + '.' + path,
                      textOf(before) + ", then " + textOf(after) + ", undone " + textOf(undone) + ", redone " +
                          textOf(redone));
        if (!isSame(redone, after)) give(thing, path, after);
        return true;
    }
};

TEST_F(Kept, WhatWasSetOutlastsWhatTheMenusDo) {
    std::list<Shown> shown;
    for (const Thing& thing : things) shown.emplace_back(find(thing.identifier));
    for (Thing& thing : things) {
        const auto object = find(thing.identifier);
        for (const QString& path : propertiesOf(*object))
            if (change(*object, path)) thing.values[path];
        endTurn();
        for (Shown& each : shown)
            for (const auto& [value, former] : each.takeOutdated())
                isNotKept(Show, each.className() + '.' + value,
                          textOf(former) + " stays there after changes of " + thing.className.toStdString());
    }
    shown.clear();
    for (Thing& thing : things) // one value may have changed another
        for (auto [path, value] : thing.values.asKeyValueRange()) value = valueOf(*find(thing.identifier), path);

    const auto other = blank();
    const auto undo = show->undoManager();
    for (const Thing& thing : things) {
        undo->removeAllActions();
        compare(Duplicate, thing, duplicate(find(thing.identifier)));
        undo->endTurn();
        undo->undo();
        if (const auto copy = paste(find(thing.identifier), *other)) compare(Paste, thing, copy);
        remove(find(thing.identifier));
        EXPECT_FALSE(find(thing.identifier)) << thing.className.toStdString();
        undo->endTurn();
        undo->undo();
        compare(Delete, thing, find(thing.identifier));
        endTurn();
    }

    const QUrl model = QUrl::fromLocalFile(folder.filePath("News.hytemplate"));
    ASSERT_TRUE(storeTemplate(show, model, {}));
    ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
    show->close();
    for (const Use use : {Save, Template}) {
        show = use == Save ? open(path)
                           : await([&](auto done) { controller.newDocumentWithTemplateURL(model, {}, done); });
        ASSERT_TRUE(show);
        for (const Thing& thing : things) compare(use, thing, find(thing.identifier));
        show->close();
    }

    compareWithList();
}

// Whatever the kind: its producer may stand still, and what a filter is to hide is seen until it is drawn.
TEST_F(Kept, TheLastPictureOfEachKindOfSourceFollowsItsFilters) {
    auto& filters = HYFilterTemplateRepository::sharedFilterTemplateRepository();
    ASSERT_TRUE(spinUntil([&] { return filters.templatesLoaded(); }, 60000));
    const auto crop = filters.templateForCompositionIdentifier("com.nemba.velacast.filter.crop");
    QImage picture(64, 36, QImage::Format_RGB32);
    picture.fill(Qt::red);
    double time = 1000;
    int kinds = 0;
    for (const Thing& thing : things) {
        const auto source = std::dynamic_pointer_cast<HYSource>(find(thing.identifier));
        if (!source || !source->isVideoSource()) continue;
        SCOPED_TRACE(thing.className.toStdString());
        source->activateForRenderingTarget(HYRenderingTargetProgram);
        const auto shows = [&](double part) { // some bring pictures of their own
            return spinUntil(
                [&] {
                    if (!source->unfilteredVideoFrame()) // or its film was broken, or its window gone
                        source->setVideoFrameAndApplyFilter(std::make_shared<NMNSImageFrame>(picture));
                    source->cycleWithLayerTime(time += 0.04, 0.04);
                    const auto shown = source->videoFrame(), whole = source->unfilteredVideoFrame();
                    return shown && whole && shown->videoSize().width() == int(whole->videoSize().width() * part);
                },
                20000);
        };
        EXPECT_TRUE(shows(1));
        const auto filter = source->filterChain().addNewFilterFromTemplate(crop);
        filter->setValue(50, "left");
        EXPECT_TRUE(shows(0.5));
        filter->setValue(75, "left");
        EXPECT_TRUE(shows(0.25));
        source->filterChain().removeFilterAtIndex(0);
        EXPECT_TRUE(shows(1));
        source->deactivateForRenderingTarget(HYRenderingTargetProgram);
        ++kinds;
    }
    EXPECT_GT(kinds, 12);
}

} // namespace
} // namespace vela::testing
