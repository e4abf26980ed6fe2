// Sources and their filters, for remote control.
#include "app/base/files/HYFileRepository.h"
#include "app/base/keys/HYMediaCommand.h"
#include "app/core/document/HYDocument.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "app/core/show/Reach.h"
#include "app/core/sources/AudibleSource.h"
#include "app/core/sources/SourceControls.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/base/InputUndo.h"
#include "app/core/sources/kinds/RemoteFilePath.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/repository/SourceAddresses.h"
#include "app/core/sources/templates/HYSourceTemplate.h"
#include "app/core/undo/HYUndoManager.h"
#include "app/remote/HYHTTPContextProvider.h"
#include "app/remote/HYHTTPSecurityProvider.h"
#include "app/remote/ShowActions.h"
#include "app/remote/TypeCatalogues.h"
#include "app/remote/api/ApiType.h"
#include "app/remote/resources/ApiTroubles.h"
#include "app/remote/resources/RendererValues.h"
#include "app/remote/server/RemoteExchange.h"
#include "platform/data/FileLooks.h"
#include "platform/data/Json.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/object/Try.h"
#include "platform/web/WebAddress.h"

#include <map>

namespace vela {

namespace {

// Tells undo and open editors which of a composition's inputs have changed. `source` is the one that it belongs to.
void changeInputs(const Ref<HYDocument>& document, const Ref<HYSource>& source, const Ref<HYProtocolRenderer>& live,
                  const QStringList& keys, const Block& change) {
    std::map<QString, InputState> before;
    for (const QString& key : keys)
        if (!live->ports().signalInputKeys.contains(key)) before[key] = InputState::of(*live, key);
    change();
    for (const auto& [key, state] : before) {
        InputUndo(document, source, live).didEdit(key, state);
        tellEditors(*live, key);
    }
}

// ---- Filters

QVariantMap filterAttributes(const ApiObject& object) {
    const auto filter = object.as<HYFilter>();
    const auto& kind = filter->compositionTemplate();
    QVariantMap attributes = apiAttributesOfRenderer(*filter, *object.document());
    attributes["name"] = kind ? kind->name() : QString();
    attributes["composition-id"] = kind ? kind->compositionIdentifier() : filter->compositionIdentifier();
    return attributes;
}

Result<void> updateFilter(const ApiObject& object, const QVariantMap& attributes) {
    const auto filter = object.as<HYFilter>();
    TRY(const QVariantMap values, usableInputValues(*filter, attributes.value("input-values"), object.document()));
    changeInputs(object.document(), nullptr, filter, values.keys(),
                 [&] { applySentInputValues(*filter, values, object.document()); });
    return {};
}

const bool addedFilters = addApiType({
    .name = "filters",
    .parent = "sources",
    .notFound = "Filter not found: ",
    .isListedByParent = true,
    .members =
        [](const ApiObject& source) {
            return apiMembers(HYHTTPContextProvider::filtersFromSource(source.as<HYSource>()));
        },
    .attributes = filterAttributes,
    .update = updateFilter,
    .actions = {{"signals/*", [](const ApiObject& filter,
                                 const QString& key) { return triggerFilterSignal(*filter.as<HYFilter>(), key); }}},
    .observeMembers = [](const ApiObject& source,
                         const Block& changed) { return observeKeyPaths(*source.object, {"filters"}, changed); },
    .observe =
        [](const ApiObject& filter, const Block& changed) {
            return observeKeyPaths(*filter.object, inputValueKeyPaths(*filter.as<HYFilter>()), changed);
        },
});

// ---- Sources

QString apiRepresentationOfTallyState(HYTallyState state) {
    return state % 10 ? QString() : QStringList{"off", "in-use", "preview", "effect", "program"}.value(state / 10);
}

QVariantMap sourceAttributes(const ApiObject& object) {
    const auto source = object.as<HYSource>();
    QVariantMap attributes{{"name", source->name()},
                           {"source-type", source->typeIdentifier()},
                           {"video", source->hasVideo()},
                           {"audio", source->hasAudio()},
                           {"summary", source->summaryLine()},
                           {"troubles", apiTroubles(*source->troubles())},
                           {"is-static", source->type() == HYVideoSourceType::Still},
                           {"is-hidden", source->hideFromSourceRepository()}};
    if (const auto* player = dynamic_cast<const HYMediaControllable*>(source.get())) {
        attributes["supported-media-control-commands"] =
            HYMediaCommand::stringsFromBitmask(player->supportedMediaControls());
        attributes["available-media-control-commands"] =
            HYMediaCommand::stringsFromBitmask(player->availableMediaControls());
    }
    source->addSourceSpecificAPIData(attributes);
    if (const auto composition = source->composition())
        attributes.insert(apiAttributesOfRenderer(*composition, *object.document()));
    if (const QStringList actions = source->availableActions(); !actions.isEmpty())
        attributes["available-actions"] = actions;
    attributes["tally-state"] = apiRepresentationOfTallyState(source->tallyState());
    const auto audible = AudibleSource::audioSourceOf(source);
    attributes["gain"] = audible ? QVariant(audible->gain()) : jsonNull();
    return attributes;
}

Error unreadable(const QString& path) {
    return apiError(422, "The file cannot be read: " + path);
}

// `current` has what the source tells now, so that a client may send back what it has read.
Result<void> checkWritable(const QVariantMap& attributes, const QVariantList& parameters, const QVariantMap& current) {
    const auto takes = [&](const QString& key) {
        return std::ranges::any_of(parameters, [&](auto& each) { return each.toMap()["key"] == key; });
    };
    const auto changedText = [&](const QString& key) {
        return takes(key) && attributes.value(key) != current.value(key) ? stringValue(attributes.value(key))
                                                                         : std::nullopt;
    };
    if (changedText("arguments") && !HYHTTPSecurityProvider::shared().isProtected())
        return apiError(403, "The arguments can be set only when remote control has a password.");
    if (const auto address = changedText("website-url")) {
        const QUrl page = webAddressFromText(withoutLogin(*address)); // as the source will have it
        const bool isWebPage = page.isEmpty() || page.scheme() == "http" || page.scheme() == "https";
        if (!isWebPage) return apiError(403, "Only http and https pages can be opened from here.");
        const bool mayOpenAny = HYHTTPSecurityProvider::shared().isProtected() ||
                                UserDefaults::standard().boolValue(ShowsMayReachEverything);
        if (!page.isEmpty() && !isOfTheWeb(page) && !mayOpenAny)
            return apiError(403, "Pages of this computer can be opened only when remote control has a password.");
    }
    if (const auto path = changedText("filepath")) {
        const QString file = pathFromRemoteControl(*path);
        const bool isThere = file.startsWith('/') && presenceOfFile(file) == FilePresence::There;
        const auto isFolder = [file] { return QFileInfo(file).isDir(); };
        if (!isThere || (!takes("playlistItems") && lookAtFile(file, briefPatience, isFolder).value_or(false)))
            return unreadable(*path);
    }
    return {};
}

// After `checkChoices`.
void write(const Ref<HYSource>& source, QVariantMap attributes, const Ref<HYDocument>& document) {
    const auto composition = source->composition();
    if (!composition) return source->updateWithAPIData(attributes);
    const QVariantMap values =
        usableInputValues(*composition, attributes.value("input-values"), document).valueOr(QVariantMap());
    attributes["input-values"] = values;
    changeInputs(document, source, composition, values.keys(), [&] { source->updateWithAPIData(attributes); });
}

Result<Ref<HYSource>> makeSource(const SourceType& type, const QString& path, const Ref<HYDocument>& document) {
    if (!type.fileKind) {
        const auto source = type.sourceTemplate->instantiateNewSource(document);
        if (!source) return apiError(409, "Failed to create source of type '" + type.identifier + "'.");
        source->setName(document->sourceRepository->createUniqueSourceName(type.sourceTemplate->name));
        // A playlist of a folder or list keeps its films as that is kept, where they are.
        if (!path.isEmpty()) source->setValueForKey("referenceMode", int(HYFileReferenceModeAbsolutePath));
        return source;
    }
    const auto file = document->fileRepository->addFileReferenceWithFileURL(
        QUrl::fromLocalFile(pathFromRemoteControl(path)), HYFileReferenceModeAbsolutePath);
    const auto source = file ? type.fileKind->makeWithFile(document, file) : nullptr;
    // What comes from a slow disk tells later whether it can be shown.
    if (source && (!source->isKnown() || source->hasAudio() || !source->expectedVideoFrameSize().isEmpty()))
        return source;
    if (source) source->cleanup();
    return unreadable(path);
}

// What is named but not there is refused: otherwise the device that a source has already would go on air in its place.
Result<void> checkChoices(const HYSource& source, const QVariantMap& attributes, const Ref<HYDocument>& document) {
    if (const auto composition = source.composition())
        if (const auto usable = usableInputValues(*composition, attributes.value("input-values"), document); !usable)
            return usable.error();
    const auto* choosing = dynamic_cast<const HYSourceChoosing*>(&source);
    const auto checked = choosing ? choosing->checkChoices(attributes) : Result<void>();
    return checked ? checked : apiError(422, checked.error().localizedDescription());
}

Result<ApiType::Created> createSource(const ApiObject& show, QVariantMap attributes) {
    TRY(const QString identifier, requiredText(attributes, "source-type"));
    const auto type = SourceType::withIdentifier(identifier);
    if (!type) return apiError(422, "Unknown source type: " + identifier);
    if (!type->sourceTemplate->enabled) return apiError(409, "This source type cannot be used now: " + identifier);
    const Result<QString> path = requiredText(attributes, "filepath");
    if (type->fileKind && !path) return path.error();
    const QVariantList parameters = type->parameters();
    TRY(checkWritable(attributes, parameters, {}));

    const auto document = show.document();
    TRY(const Ref<HYSource> source, makeSource(*type, path.valueOr({}), document));
    if (source->composition())
        attributes["input-values"] = withDirectParameters(attributes, "input-values", parameters);
    if (const auto checked = checkChoices(*source, attributes, document); !checked) {
        source->cleanup();
        return checked.error();
    }
    if (type->fileKind) attributes.remove("filepath");
    document->sourceRepository->insertSource(source);
    const SourceUndoDisabled partOfTheInsertion(*source);
    write(source, attributes, document);
    return ApiType::Created{{source->identifierWithDocument(*document), source}};
}

Result<void> updateSource(const ApiObject& object, const QVariantMap& attributes) {
    const auto source = object.as<HYSource>();
    QVariantMap current;
    source->addSourceSpecificAPIData(current);
    Result<void> allowed = checkWritable(attributes, SourceKind::of(*source).apiParameterDescriptions(), current);
    if (allowed) allowed = checkChoices(*source, attributes, object.document());
    if (allowed) write(source, attributes, object.document());
    return allowed;
}

Result<void> removeSource(const ApiObject& object) {
    const auto source = object.as<HYSource>();
    HYSourceRepository& repository = *object.document()->sourceRepository;
    if (source->hideFromSourceRepository || source->isApplicationProvided || source->isLayerProvided ||
        !repository.sources.contains(source))
        return apiError(403, "This source is hidden or provided, and cannot be deleted.");
    repository.uses.tryRemove({source}, [](const auto&) { return true; });
    if (const auto undo = object.document()->undoManager()) undo->setActionName("Delete Source");
    return {};
}

ApiType::Action onSource(Result<void> (*perform)(HYSource&, const QString&)) {
    return [perform](const ApiObject& source, const QString& argument) {
        return perform(*source.as<HYSource>(), argument);
    };
}

Result<void> openWebBrowser(HYSource& source, const QString&) {
    return performSourceAction(source, "openwebbrowser");
}

std::vector<Token> observeSource(const ApiObject& object, const Block& changed) {
    const auto source = object.as<HYSource>();
    QStringList keyPaths{"name",          "tallyState",        "hasVideo",
                         "hasAudio",      "isAvailableForUse", "hideFromSourceRepository",
                         "troubles.shown"};
    keyPaths += source->undoablePropertiesAndActionNames().keys();
    for (const Field& field : *SourceKind::of(*source).fields)
        if (!field.apiKey.isEmpty()) keyPaths.append(field.key);
    for (const char* key : {"isPaused", "fileReference"})
        if (source->hasKey(key)) keyPaths.append(key);
    if (const auto composition = source->composition())
        for (const QString& keyPath : inputValueKeyPaths(*composition)) keyPaths.append("composition." + keyPath);
    keyPaths.removeDuplicates();
    return observeKeyPaths(*source, keyPaths, changed);
}

const bool addedSources = addApiType({
    .name = "sources",
    .parent = "documents",
    .singular = "source",
    .notFound = "Source not found: ",
    .isListedByParent = true,
    .members =
        [](const ApiObject& show) {
            const auto document = show.document();
            return apiMembers(HYHTTPContextProvider::sourcesFromDocument(document),
                              [&](const HYSource& source) { return source.identifierWithDocument(*document); });
        },
    .find =
        [](const ApiObject& show, const QString& id) {
            const auto document = show.document();
            const auto source = HYHTTPContextProvider::sourceFromDocument(document, id);
            return source ? std::optional(ApiMember{source->identifierWithDocument(*document), source}) : std::nullopt;
        },
    .attributes = sourceAttributes,
    .create = createSource,
    .update = updateSource,
    .remove = removeSource,
    .actions = {{"signals/*", onSource(triggerSourceSignal)},
                {"media-control/*", onSource(performSourceMediaControl)},
                {"actions/*", onSource(performSourceAction)},
                {"openwebbrowser", onSource(openWebBrowser)}},
    .observeMembers =
        [](const ApiObject& show, const Block& changed) {
            return observeKeyPaths(*show.document()->sourceRepository, {"sources"}, changed);
        },
    .observe = observeSource,
});

} // namespace

} // namespace vela
