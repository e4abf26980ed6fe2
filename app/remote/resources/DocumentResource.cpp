// Shows, for remote control.
#include "app/core/document/HYDocument.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/document/ShowCommands.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowMetadata.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/remote/HYHTTPContextProvider.h"
#include "app/remote/api/ApiType.h"
#include "app/remote/resources/ApiTroubles.h"
#include "app/remote/resources/LiveStateText.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

QVariantMap attributes(const ApiObject& show) {
    const auto document = show.document();
    const HYShowMetadata& metadata = *document->showController->showMetadata;
    const HYOutputDestinationManager& outputs = *document->outputDestinationManager;
    const auto text = [](const QString& value) { return value.isNull() ? jsonNull() : value; };
    const auto state = [](HYLiveState value) { return QVariantMap{{"live-state", liveStateText(value)}}; };
    return {{"name", document->displayName()},
            {"troubles", apiTroubles(*document)},
            {"live-state", liveStateText(document->showController->showState)},
            {"metadata", QVariantMap{{"title", metadata.displayShowTitle()},
                                     {"show", text(metadata.album)},
                                     {"artist", text(metadata.artist)},
                                     {"comments", text(metadata.comments)}}},
            {"record", state(outputs.recordState)},
            {"stream", state(outputs.streamState)},
            {"playout", state(outputs.playoutState)},
            {"fullscreen", state(outputs.fullscreenState)}};
}

Result<void> update(const ApiObject& show, const QVariantMap& attributes) {
    HYShowMetadata& metadata = *show.document()->showController->showMetadata;
    const QVariantMap sent = mapValue(attributes.value("metadata")).value_or(QVariantMap());
    // Who sends back what he has read gives the show no name of its own.
    const auto title = stringValue(sent.value("title"));
    if (title && *title != metadata.displayShowTitle()) metadata.title = *title;
    if (const auto album = stringValue(sent.value("show"))) metadata.album = *album;
    return {};
}

ApiType::Action command(std::function<void(ShowCommands&)> perform) {
    return [perform](const ApiObject& show, const QString&) {
        perform(*show.document()->commands());
        return Result<void>();
    };
}

// Two may press at once, or one twice. The second press cuts neither the countdown nor the end of the show short.
bool hasJustBegun(const ApiObject& show, const QString& action, double pressedAt) {
    const auto commands = show.document()->commands();
    const HYLiveState state = commands->showState();
    const bool isBegun = state == HYLiveState::Preview ? action != "setOff" : state == HYLiveState::LiveShutdown;
    return isBegun && !commands->wasStateSeen(pressedAt);
}

std::vector<Token> observe(const ApiObject& show, const Block& changed) {
    const auto document = show.document();
    std::vector<Token> tokens;
    const auto add = [&](Object& object, const QStringList& keys) {
        std::ranges::move(observeKeyPaths(object, keys, changed), std::back_inserter(tokens));
    };
    add(*document, {"displayName"});
    add(*document->showController, {"showState"});
    if (const auto record = document->attachment<ShowTroubles>()) add(*record, {"shown"});
    add(*document->showController->showMetadata, {"title", "album", "artist", "comments"});
    add(*document->outputDestinationManager, {"recordState", "streamState", "playoutState", "fullscreenState"});
    return tokens;
}

const bool added = addApiType({
    .name = "documents",
    .singular = "document",
    .notFound = "Document not found: ",
    .members = [](const ApiObject&) { return apiMembers(HYHTTPContextProvider::documents()); },
    .find = [](const ApiObject&, const QString& id) -> std::optional<ApiMember> {
        const auto document = HYHTTPContextProvider::documentWithIdentifier(id); // also by a number that it had before
        return document ? std::optional(ApiMember{document->identifier(), document}) : std::nullopt;
    },
    .attributes = attributes,
    .update = update,
    .actions = {{"setLive", command(&ShowCommands::startShow)},
                {"setOff", command(&ShowCommands::stopShow)},
                {"toggleLive", command([](ShowCommands& commands) { commands.startOrStopShow(0); })}},
    .hasJustBegun = hasJustBegun,
    .observeMembers =
        [](const ApiObject&, const Block& changed) {
            return observeKeyPaths(HYDocumentController::sharedDocumentController(),
                                   {"documents", "documents.uniqueIdentifier"}, changed);
        },
    .observe = observe,
});

} // namespace

} // namespace vela
