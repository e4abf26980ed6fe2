#include "app/remote/mcp/MCPListings.h"

#include "app/core/document/HYDocument.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/sets/HYLayerSet.h"
#include "app/core/layers/templates/HYLayerTemplate.h"
#include "app/core/outputs/HYOutputDestination.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/show/HYShowController.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/SourceControls.h"
#include "app/core/sources/SourceKind.h"
#include "app/remote/HYHTTPContextProvider.h"
#include "app/remote/resources/ApiTroubles.h"
#include "platform/data/Json.h"

namespace vela::mcp {

namespace {

using Provider = HYHTTPContextProvider;

QVariant textOrNull(const QString& text) {
    return text.isNull() ? jsonNull() : text;
}

QStringList sorted(QStringList keys) {
    keys.sort();
    return keys;
}

template <typename T, typename Describe> QVariantList entries(const QList<Ref<T>>& objects, Describe describe) {
    QVariantList list;
    for (const Ref<T>& object : objects) list.append(describe(*object));
    return list;
}

template <typename List, typename Describe>
Payload listOfDocument(const QString& documentID, const QString& member, List list, Describe describe) {
    const auto document = Provider::documentWithIdentifier(documentID);
    if (!document) return {};
    return QVariantMap{{member, entries(list(document), describe)}};
}

QVariantMap documentEntry(const HYDocument& document) {
    return {{"id", document.identifier()},
            {"troubles", apiTroubles(document)},
            {"title", document.displayName()},
            {"isLive", isOnAir(document.showController->showState)}};
}

QVariantMap filterEntry(const HYFilter& filter) {
    const auto& kind = filter.compositionTemplate();
    return {{"id", filter.identifier()},
            {"name", kind ? kind->name() : QString()},
            {"signalKeys", sorted(filter.ports().signalInputKeys)}};
}

QVariantMap sourceEntry(const HYSource& source) {
    QVariantMap entry{{"id", source.identifier()},
                      {"name", textOrNull(source.name())},
                      {"type", SourceKind::classNameOf(source)},
                      {"troubles", apiTroubles(*source.troubles())},
                      {"availableActions", source.availableActions()},
                      {"isMediaControllable", dynamic_cast<const HYMediaControllable*>(&source) != nullptr},
                      {"filters", entries(source.filters(), filterEntry)}};
    if (const auto composition = source.composition())
        entry["signalKeys"] = sorted(composition->ports().signalInputKeys);
    return entry;
}

QVariantMap outputEntry(const HYOutputDestination& output) {
    return {{"id", output.uuid()},
            {"title", textOrNull(output.title())},
            {"type", output.kind().representedType},
            {"isLive", output.isLive()},
            {"troubles", apiTroubles(*output.troubles())},
            {"isReadyToGoLive", output.canBegin()},
            {"isAPIStartStoppable", output.isAPIStartStoppable()}};
}

QVariantMap layerSetEntry(const HYLayerSet& set) {
    return {{"id", set.identifier()}, {"name", set.name()}, {"isActive", set.isActive()}};
}

} // namespace

QVariantMap layerEntry(const HYVideoLayer& layer) {
    const auto live = layer.liveSetting();
    QVariantMap entry{
        {"id", layer.identifier()},
        {"name", layer.name()},
        {"isLive", live != nullptr},
        {"liveVariantID", live ? QVariant(live->identifier()) : jsonNull()},
        {"variantIDs", entries(layer.settings(), [](const HYVideoLayerSetting& each) { return each.identifier(); })}};
    if (const QString type = layer.layerTemplate()->compositionIdentifier(); !type.isEmpty()) entry["type"] = type;
    return entry;
}

QVariantMap listDocumentsPayload() {
    return {{"documents", entries(Provider::documents(), documentEntry)}};
}

Payload documentSummaryPayload(const QString& documentID) {
    const auto document = Provider::documentWithIdentifier(documentID);
    if (!document) return {};
    QVariantMap summary = documentEntry(*document);
    summary["layerCount"] = Provider::layersFromDocument(document).size();
    summary["sourceCount"] = Provider::sourcesFromDocument(document).size();
    summary["outputDestinationCount"] = Provider::outputDestinationsFromDocument(document).size();
    summary["layerSetCount"] = Provider::layerSetsFromDocument(document).size();
    return summary;
}

Payload listLayersPayload(const QString& documentID) {
    return listOfDocument(documentID, "layers", Provider::layersFromDocument, layerEntry);
}

Payload listLayerVariantsPayload(const QString& documentID, const QString& layerID) {
    const auto layer = Provider::layerFromDocument(Provider::documentWithIdentifier(documentID), layerID);
    if (!layer) return {};
    const auto variantEntry = [live = layer->liveSetting()](const HYVideoLayerSetting& variant) {
        return QVariantMap{{"id", variant.identifier()},
                           {"name", variant.name()},
                           {"isLive", &variant == live.get()},
                           {"signalKeys", sorted(variant.ports().signalInputKeys)},
                           {"sourceInputKeys", sorted(variant.ports().sourceInputKeys)}};
    };
    return QVariantMap{{"variants", entries(Provider::variantsFromLayer(layer), variantEntry)}};
}

Payload listSourcesPayload(const QString& documentID) {
    return listOfDocument(documentID, "sources", Provider::sourcesFromDocument, sourceEntry);
}

Payload listOutputDestinationsPayload(const QString& documentID) {
    return listOfDocument(documentID, "outputDestinations", Provider::outputDestinationsFromDocument, outputEntry);
}

Payload listLayerSetsPayload(const QString& documentID) {
    return listOfDocument(documentID, "layerSets", Provider::layerSetsFromDocument, layerSetEntry);
}

} // namespace vela::mcp
