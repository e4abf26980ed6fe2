#include "Compositions.h"
#include "app/base/files/HYFileReference.h"
#include "app/core/rendering/compositions/AccountInputs.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/compositions/InputLabels.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/CompositionReach.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "app/core/show/Show.h"
#include "libs/accounts/protocols/ServiceAccount.h"
#include "platform/data/PropertyList.h"
#include "platform/graphics/Canvas.h"
#include "platform/threads/RunLoopThread.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

struct TestSource : RenderedSource {
    explicit TestSource(const QString& name) : name(name) {}
    QString identifier() const override { return name; }
    void activateForRenderingTarget(HYRenderingTarget target) override { targets.append(target); }
    void deactivateForRenderingTarget(HYRenderingTarget target) override { targets.removeOne(target); }
    const QString name;
    QList<HYRenderingTarget> targets;
};

struct TestDocument {
    Ref<RenderedSource> operator()(const QString& identifier) const {
        return identifier == source->name ? source : nullptr;
    }
    Ref<TestSource> source = std::make_shared<TestSource>("A312-camera");
};

struct TestAccount : ServiceAccount {
    QString uuidString() const override { return "6F9619FF-8B86-D011-B42D-00C04FC964FF"; }
};

void render(HYRenderer& renderer) {
    Canvas canvas({16, 9});
    ASSERT_TRUE(renderer.renderAtTime(canvas, 0));
}

} // namespace

TEST(PortClasses, FollowNamesAndTypes) {
    const PortClasses ports(*compositionOf({{"hyIn_VideoSourceAImage", "image"},
                                            {"hyIn_VideoSourceB", "number"},
                                            {"hyIn_videoSourceC", "image"},
                                            {"sound_TypeAudio", "image"},
                                            {"user_TypeAccount", "string"},
                                            {"user_TypeAccountData", "structure"},
                                            {"face_TypeAccount", "image"},
                                            {"hyIn_VideoSourceAName", "string"},
                                            {"hyIn_OnAir", "boolean"},
                                            {"hyIn_LeavingPictures", "structure"},
                                            {"hyIn_LiveComment", "structure"},
                                            {"hyIn_LayerIdentifier", "string"},
                                            {"hyIn_FrameCount", "number"},
                                            {"hyIn_Shared_score", "number", "hyOut_Shared_score"},
                                            {"title", "string", "hySet_title"},
                                            {"secretly", "string"},
                                            {"", "boolean", "hySetSignal_title"},
                                            {"", "boolean", "hySetSignal_missing"},
                                            {"", "image", "picture"}},
                                           {{"hy_HiddenInputKeys", QVariantList{"secretly", 5}},
                                            {"hy_InputAutoSelection", "title"},
                                            {"hy_SourceActivation_sound_TypeAudio", 0}}));
    EXPECT_EQ(ports.videoInputKeys, (QStringList{"hyIn_VideoSourceB", "hyIn_VideoSourceAImage"}));
    EXPECT_EQ(ports.audioInputKeys, QStringList("sound_TypeAudio"));
    EXPECT_EQ(ports.imageInputKeys, (QStringList{"hyIn_videoSourceC", "face_TypeAccount"}));
    EXPECT_EQ(ports.accountInputKeys, QStringList("user_TypeAccount"));
    QStringList fed = ports.roles.keys(InputRole::Fed);
    fed.sort();
    EXPECT_EQ(fed, (QStringList{"hyIn_LeavingPictures", "hyIn_LiveComment", "hyIn_OnAir", "hyIn_Shared_score",
                                "hyIn_VideoSourceAName", "user_TypeAccountData"}));
    EXPECT_EQ(ports.visibleInputKeys,
              (QStringList{"hyIn_VideoSourceAImage", "hyIn_VideoSourceB", "hyIn_videoSourceC", "sound_TypeAudio",
                           "user_TypeAccount", "face_TypeAccount", "title"}));
    EXPECT_EQ(ports.setSignalOutputKeys, QStringList("hySetSignal_title"));
    EXPECT_EQ(ports.imageOutputKeys, QStringList("picture"));
    EXPECT_EQ(ports.inputAutoSelectionInputKey, "title");
    EXPECT_EQ(ports.sourceActivation, (QHash<QString, double>{{"sound_TypeAudio", 0}}));
}

TEST(PortProtocol, NamesGroupsAndLabels) {
    const struct {
        const char *key, *group, *label;
    } cases[] = {
        {"hyGroup_Text_Style__big_title_TypeMultiline", "Text Style", "big title"},
        {"hyGroup_Hidden_Inputs__x", "Hidden Inputs", "x"},
        {"hyGroup_alone", "hyGroup_", "alone"},
        {"hyIn_VideoSourceCImage", "", "Source C"},
        {"hyIn_InTransitionDuration", "", "Duration"},
        {"font_TypeFontNembaSize", "", "font"},
        {"plain", "", "plain"},
    };
    for (const auto& [key, group, label] : cases) {
        EXPECT_EQ(extractParameterGroupFromInputKey(key), group) << key;
        EXPECT_EQ(labelStringForInputKey(key, {}), label) << key;
    }
    EXPECT_EQ(labelStringForInputKey("x", {{"hy_InputLabel_x", "Size"}}), "Size");
}

TEST(PortProtocol, TellsRemoteControlWhatAnInputIsFor) {
    const std::pair<const char*, const char*> cases[] = {
        {"size_TypeFontSize", "fontSize"},
        {"size_TypeFontNembaSize", "fontSizeVelaCast"},
        {"file_TypePath", "path"},
        {"file_TypeFilePath", "filePath"},
        {"time_TypeDuration", "duration"},
        {"hyIn_InTransitionDuration", "transitionDuration"},
        {"go_typesignal", ""},
        {"_TypeSignal_more", ""},
    };
    for (const auto& [key, type] : cases) EXPECT_EQ(apiTypeForInputKey(key), type) << key;
}

TEST(HYProtocolRenderer, ASignalIsOnForOneRenderOfEachTarget) {
    const auto composition = compositionOf({{"go_TypeSignal", "boolean", "went"}});
    auto variant = make<HYProtocolRenderer>(composition), layer = make<HYProtocolRenderer>(composition);
    const auto wentInProgram = [&] {
        variant->setValueForSignalInputKeysForType(true, *layer);
        render(*layer);
        return layer->valueForOutputKey("went").toBool();
    };
    const auto wentInPreview = [&] {
        variant->setValueForSignalInputKeysForType(false, *variant);
        render(*variant);
        return variant->valueForOutputKey("went").toBool();
    };
    EXPECT_FALSE(wentInProgram());
    variant->scheduleSignalForInputKey("go_TypeSignal");
    variant->scheduleSignalForInputKey("go_TypeSignal");
    EXPECT_TRUE(wentInProgram());
    EXPECT_FALSE(wentInProgram());
    EXPECT_TRUE(wentInPreview());
    EXPECT_FALSE(wentInPreview());
    // It goes on air: what its own drawing has followed is over, and what was pressed since is not.
    variant->scheduleSignalForInputKey("go_TypeSignal");
    EXPECT_TRUE(wentInPreview());
    variant->forgetSeenSignals();
    EXPECT_FALSE(wentInProgram());
    variant->scheduleSignalForInputKey("go_TypeSignal");
    variant->forgetSeenSignals();
    EXPECT_TRUE(wentInProgram());
    // A script may send back all values that it has read.
    const TestDocument document;
    variant->applyInputValues(variant->propertyListFromInputValues(), document);
    EXPECT_FALSE(wentInProgram());
    variant->applyInputValues({{"go_TypeSignal", true}}, document);
    EXPECT_TRUE(wentInProgram());
    // Without an engine that asks for signals, one that is set by hand ends as well.
    layer->setValue(true, "go_TypeSignal");
    render(*layer);
    EXPECT_EQ(layer->valueForInputKey("go_TypeSignal"), false);
}

TEST(HYProtocolRenderer, WhatIsWrittenTogetherIsDrawnTogether) {
    const auto renderer = make<HYProtocolRenderer>(compositionOf(
        {{"name", "string", "drawnName"}, {"number", "number", "drawnNumber"}, {"go_TypeSignal", "boolean", "went"}}));
    RunLoopThread program("program");
    const auto drawn = [&] {
        Semaphore isDrawn;
        program.post([&] {
            renderer->setValueForSignalInputKeysForType(true, *renderer);
            render(*renderer);
            isDrawn.give();
        });
        isDrawn.take();
        return QVariantList{renderer->valueForOutputKey("drawnName"), renderer->valueForOutputKey("drawnNumber"),
                            renderer->valueForOutputKey("went")};
    };
    drawn();
    renderer->setValue("Ann", "name");
    renderer->setValue(1.0, "number");
    {
        const InputsTogether oneFrame;
        renderer->setValue("Bob", "name");
        renderer->setValue(2.0, "number");
        EXPECT_EQ(renderer->valueForInputKey("name"), "Bob");
        EXPECT_EQ(drawn(), (QVariantList{"Ann", 1.0, false}));
    }
    EXPECT_TRUE(renderer->isDue(1, 0)) << "a filter is drawn only then";
    EXPECT_EQ(drawn(), (QVariantList{"Bob", 2.0, false}));

    const InputsTogether request;
    renderer->setValue("Cid", "name");
    renderer->scheduleSignalForInputKey("go_TypeSignal");
    EXPECT_EQ(drawn(), (QVariantList{"Cid", 2.0, true})) << "it does something with that name";
}

TEST(HYProtocolRenderer, ACompositionSetsItsOwnInputs) {
    auto renderer = make<HYProtocolRenderer>(
        compositionOf({{"title", "string"}, {"set", "boolean", "hySetSignal_title"}, {"to", "string", "hySet_title"}}));
    renderer->setValue("New", "to");
    render(*renderer);
    EXPECT_EQ(renderer->valueForInputKey("title"), "");
    renderer->setValue(true, "set");
    render(*renderer);
    EXPECT_EQ(renderer->valueForInputKey("title"), "New");
}

TEST(HYProtocolRenderer, CopiesAndStoresWhatTheUserSet) {
    const auto composition = compositionOf({{"hyIn_VideoSourceAImage", "image"},
                                            {"hyIn_OnAir", "boolean"},
                                            {"hyIn_OSVersion", "string"},
                                            {"tint", "color"},
                                            {"go_TypeSignal", "boolean"}});
    auto from = make<HYProtocolRenderer>(composition), to = make<HYProtocolRenderer>(composition);
    const TestDocument document;
    for (int instance = 0; instance < 3; ++instance) {
        EXPECT_EQ(from->valueForInputKey("hyIn_OSVersion"), "Version 14.0 (Build 23A344)");
        render(*from);
        EXPECT_EQ(from->valueForInputKey("hyIn_OSVersion"), "Version 14.0 (Build 23A344)");
        from->disposeRenderer();
    }
    from->setValue(true, "hyIn_OnAir");
    to->activateSourcesForRenderingTarget(HYRenderingTargetProgram);
    from->applyInputValues({{"hyIn_VideoSourceAImage", "A312-camera"},
                            {"tint", QVariantMap{{"red", 1}, {"green", 0}, {"blue", 0}}},
                            {"unknown", 1}},
                           document);
    from->applyInputValues({{"tint", QVariantMap{{"red", 1}}}}, document); // not a colour
    to->syncValuesFromRenderer(*from);
    EXPECT_EQ(to->sourceForInputKey("hyIn_VideoSourceAImage"), document.source);
    EXPECT_EQ(document.source->targets, QList{HYRenderingTargetProgram});
    EXPECT_EQ(to->valueForInputKey("tint"), QColor(Qt::red)); // opaque
    EXPECT_FALSE(to->valueForInputKey("hyIn_OnAir").toBool());
    EXPECT_EQ(to->propertyListFromInputValues().keys(), (QStringList{"go_TypeSignal", "tint"}));
}

TEST(HYProtocolRenderer, FilesAndAccountsGoWithTheirValues) {
    const QString file = "clip_TypeFilePath", account = "user_TypeAccount";
    const auto composition = compositionOf(
        {{file, "string", "clip"}, {account, "string", "user"}, {"user_TypeAccountData", "structure", "data"}},
        {{"hy_StaticContent", true}});
    auto variant = make<HYProtocolRenderer>(composition), layer = make<HYProtocolRenderer>(composition);
    variant->setInput(
        {.file = make<HYFileReference>(nullptr, QUrl("file:///shows/my%20clip.mov"), HYFileReferenceModeAbsolutePath)},
        file);
    const OfferedAccount ann{std::make_shared<TestAccount>(), "Twitch", "ann", {{"accountAccessToken", "hers"}}};
    AccountInputs::offer({ann});
    variant->setInput({.value = ann.account->uuidString()}, account);
    variant->setValue(QVariantMap{{"accountPassword", "secret"}}, "user_TypeAccountData");
    const QVariantMap values{{file, "/shows/my clip.mov"}, {account, TestAccount().uuidString()}};
    EXPECT_EQ(variant->propertyListFromInputValues(), values); // without the account's data

    render(*layer); // on air already
    layer->syncValuesFromRenderer(*variant);
    render(*layer);
    EXPECT_EQ(layer->fileReferenceForInputKey(file), variant->fileReferenceForInputKey(file));
    EXPECT_EQ(layer->valueForOutputKey("clip"), values[file]);
    EXPECT_EQ(layer->valueForOutputKey("user"), values[account]);
    EXPECT_EQ(layer->valueForOutputKey("data"), ann.data);
    EXPECT_FALSE(layer->isDue(1, 0));
    AccountInputs::offer({});
    EXPECT_TRUE(layer->isDue(1, 0));
    render(*layer);
    EXPECT_TRUE(layer->valueForOutputKey("data").toMap().isEmpty());
    layer->disposeRenderer();
    render(*layer);
    EXPECT_EQ(layer->valueForOutputKey("clip"), values[file]);

    variant->fileReferenceForInputKey(file)->fileURL = QUrl("file:///elsewhere/copy.mov");
    render(*layer);
    EXPECT_EQ(layer->valueForOutputKey("clip"), "/elsewhere/copy.mov");
    EXPECT_EQ(variant->valueForInputKey(file), "/elsewhere/copy.mov");

    variant->setInput({}, file);
    variant->setInput({}, account);
    layer->syncValuesFromRenderer(*variant);
    render(*layer);
    EXPECT_FALSE(layer->fileReferenceForInputKey(file));
    EXPECT_EQ(layer->propertyListFromInputValues(), (QVariantMap{{file, ""}, {account, ""}}));

    auto restored = make<HYProtocolRenderer>(composition);
    restored->setInputValuesWithPropertyList(values);
    render(*restored);
    EXPECT_EQ(restored->valueForOutputKey("user"), values[account]);
}

TEST(HYProtocolRenderer, FindsAStoredAccountByUUIDOrNameAndElseTakesTheFirstThatFits) {
    const QString key = "user_TypeAccount";
    struct Named : ServiceAccount {
        explicit Named(QString uuid) : uuid(uuid) {}
        QString uuidString() const override { return uuid; }
        QString uuid;
    };
    AccountInputs::offer({{std::make_shared<Named>("A"), "Facebook", "ann"},
                          {std::make_shared<Named>("B"), "Twitch", "bob"},
                          {std::make_shared<Named>("C"), "Twitch", "cat"}});
    QTemporaryDir folder;
    const QString path = folder.filePath("asks.qtz");
    ASSERT_TRUE(writePropertyListFile(
        path, compositionDictionary({{key, "string"}},
                                    {{"hy_InputAutoSelection", key}, {"hy_Accounts_" + key, "YouTube,Twitch"}})));
    const auto kind = HYCompositionTemplate::withCompositionURL<HYCompositionTemplate>(QUrl::fromLocalFile(path));
    const struct {
        const char *uuid, *name;
        bool mayChoose, isFromDocument;
        const char* saved;
    } cases[] = {
        {"C", "bob", false, false, "C"},   {"gone", "cat", true, false, "C"},
        {"gone", "dan", true, false, "B"}, {"gone", "dan", false, false, "gone"},
        {"C", "bob", true, true, "C"},     {"gone", "cat", true, true, "gone"}}; // a stranger may know her name
    for (const auto& [uuid, name, mayChoose, isFromDocument, saved] : cases) {
        kind->isFromDocument = isFromDocument;
        const auto renderer = make<HYProtocolRenderer>(kind);
        const QVariantMap entry{{"accountUUID", uuid}, {"accountType", "Twitch"}, {"accountUsername", name}};
        QVariantMap stored{{AccountInputs::storedKey, QVariantMap{{key, entry}}}};
        renderer->setInputValuesWithPropertyList({{key, uuid}});
        AccountInputs::autoSelectAccountFromDictionary(*renderer, stored, mayChoose);
        AccountInputs::saveAccountDataTo(stored, *renderer);
        EXPECT_EQ(stored[AccountInputs::storedKey].toMap()[key].toMap()["accountUUID"], saved) << uuid << name;
    }
    AccountInputs::offer({});
}

// Whoever has got a show from the user knows which account that is.
TEST(HYProtocolRenderer, ACompositionOfAShowGetsAnAccountOnceThatIsAllowed) {
    const QString key = "user_TypeAccount";
    const OfferedAccount ann{std::make_shared<TestAccount>(), "Twitch", "ann", {{"accountAccessToken", "hers"}}};
    AccountInputs::offer({ann});
    const QTemporaryDir folder;
    const QString path = folder.filePath("asks.qtz");
    ASSERT_TRUE(writePropertyListFile(
        path, compositionDictionary({{key, "string"}, {key + "Data", "structure", "data"}}, {{"name", "Asks"}})));
    const auto kind = HYCompositionTemplate::withCompositionURL<HYCompositionTemplate>(QUrl::fromLocalFile(path));
    kind->isFromDocument = true;
    const auto show = make<Show>();
    for (const Reach& reach : CompositionReach::of(*kind).all()) reach.wasRead(show);
    const auto renderer = make<HYProtocolRenderer>(kind);
    renderer->setInputValuesWithPropertyList({{key, ann.account->uuidString()}});
    render(*renderer);
    EXPECT_EQ(renderer->valueForOutputKey("data").toMap(), QVariantMap());
    EXPECT_TRUE(AccountInputs::areHeldBack(*renderer));
    const QList<Reach> held = Reach::heldBackIn(*show);
    ASSERT_EQ(held.size(), 1);
    EXPECT_TRUE(held[0].target.startsWith("\"Asks\"")) << held[0].target.toStdString();
    Reach::allow(held);
    EXPECT_TRUE(renderer->isDue(1, 0));
    render(*renderer);
    EXPECT_EQ(renderer->valueForOutputKey("data").toMap(), ann.data);
    AccountInputs::offer({});
}

TEST(HYProtocolRenderer, SwitchesItsSourcesInPairs) {
    auto renderer = make<HYProtocolRenderer>(
        compositionOf({{"a", "image"}, {"quiet", "image"}}, {{"hy_SourceActivation_quiet", false}}));
    const auto one = std::make_shared<TestSource>("one"), two = std::make_shared<TestSource>("two");
    renderer->setSource(one, "a");
    renderer->setSource(two, "quiet");
    renderer->activateSourcesForRenderingTarget(HYRenderingTargetProgram);
    renderer->activateSourcesForRenderingTarget(HYRenderingTargetPreview); // they are on already
    EXPECT_EQ(one->targets, QList{HYRenderingTargetProgram});
    EXPECT_TRUE(two->targets.isEmpty());
    renderer->setSource(two, "a"); // takes the place of the other one
    EXPECT_TRUE(one->targets.isEmpty());
    EXPECT_EQ(two->targets, QList{HYRenderingTargetProgram});
    EXPECT_TRUE(renderer->setSource(two, "a"));
    EXPECT_FALSE(renderer->setSource(two, ""));
    renderer->deactivateSources();
    EXPECT_TRUE(two->targets.isEmpty());
    renderer->activateSourcesForRenderingTarget(HYRenderingTargetProgram);
    EXPECT_FALSE(two->targets.isEmpty());
    renderer = nullptr; // a camera that nobody shows does not stay on
    EXPECT_TRUE(two->targets.isEmpty());
}
