// Layer sets, for remote control.
#include "app/core/document/HYDocument.h"
#include "app/core/layers/sets/HYLayerSet.h"
#include "app/core/layers/sets/HYLayerSetManager.h"
#include "app/core/undo/HYUndoManager.h"
#include "app/remote/HYHTTPContextProvider.h"
#include "app/remote/api/ApiType.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

using Member = HYLayerSetMemberLayerSetting;

QVariantMap attributes(const ApiObject& object) {
    const auto set = object.as<HYLayerSet>();
    return {{"name", set->name()}, {"is-active", set->isActive()}, {"members", set->apiRepresentationOfMembers()}};
}

// Of several for one layer the last counts.
QList<Ref<Member>> usableMembers(const QVariantList& sent, const Ref<HYDocument>& document) {
    QList<Ref<Member>> members;
    for (const QVariant& each : sent) {
        const QVariantMap entry = mapValue(each).value_or(QVariantMap());
        const auto text = [&](const QString& key) { return stringValue(entry.value(key)); };
        const auto layer = HYHTTPContextProvider::layerFromDocument(document, text(Member::apiLayerIDKey).value_or(""));
        const auto variant = text(Member::apiVariantKey);
        const auto member =
            layer ? Member::settingWithLayer(layer, text(Member::apiActionKey).value_or(""), variant) : nullptr;
        if (!member) continue;
        const auto named = member->action().variant;
        if (named && !HYHTTPContextProvider::variantFromLayer(layer, *named)) continue;
        members.removeIf([&](const Ref<Member>& other) { return other->layer() == layer; });
        members.append(member);
    }
    return members;
}

void write(HYLayerSet& set, const QVariantMap& attributes, const Ref<HYDocument>& document) {
    if (const auto name = stringValue(attributes.value("name")); name && !name->isEmpty()) set.name = *name;
    const auto members = listValue(attributes.value("members"));
    if (members && *members != set.apiRepresentationOfMembers()) set.members = usableMembers(*members, document);
}

Result<ApiType::Created> create(const ApiObject& show, const QVariantMap& attributes) {
    const auto document = show.document();
    const auto set = document->layerSetManager->createLayerSetFromCurrentLayerStack();
    write(*set, attributes, document);
    document->layerSetManager->appendLayerSet(set);
    return ApiType::Created{{set->identifier, set}};
}

Result<void> update(const ApiObject& object, const QVariantMap& attributes) {
    write(*object.as<HYLayerSet>(), attributes, object.document());
    return {};
}

Result<void> removeSet(const ApiObject& object) {
    const auto document = object.document();
    document->layerSetManager->removeLayerSet(object.as<HYLayerSet>());
    if (const auto undo = document->undoManager()) undo->setActionName("Delete Layer Set");
    return {};
}

Result<void> recall(const ApiObject& object, const QString&) {
    object.as<HYLayerSet>()->recall();
    return {};
}

const bool added = addApiType({
    .name = "layer-sets",
    .parent = "documents",
    .notFound = "Layer set not found: ",
    .isListedByParent = true,
    .members =
        [](const ApiObject& show) { return apiMembers(HYHTTPContextProvider::layerSetsFromDocument(show.document())); },
    .attributes = attributes,
    .create = create,
    .update = update,
    .remove = removeSet,
    .actions = {{"recall", recall}},
    .observeMembers =
        [](const ApiObject& show, const Block& changed) {
            return observeKeyPaths(*show.document()->layerSetManager, {"layerSets"}, changed);
        },
    .observe =
        [](const ApiObject& set, const Block& changed) {
            return observeKeyPaths(*set.object, {"name", "isActive"}, changed);
        },
});

} // namespace

} // namespace vela
