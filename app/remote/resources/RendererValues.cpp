#include "app/remote/resources/RendererValues.h"

#include "app/core/document/HYDocument.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/compositions/InputLabels.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "app/core/rendering/templates/InputDescription.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/repository/SourceAddresses.h"
#include "app/remote/server/RemoteExchange.h"
#include "platform/composition/Composition.h"
#include "platform/composition/Port.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

QVariantMap withoutSecrets(QVariantMap values) {
    values.removeIf([](const QVariantMap::iterator& entry) { return isSecretInputKey(entry.key()); });
    return values;
}

// The picture that a filter works on is none of its settings.
QStringList withoutFilteredPicture(QStringList keys, const HYProtocolRenderer& renderer) {
    if (dynamic_cast<const HYFilter*>(&renderer)) keys.removeAll(CompositionInputImageKey);
    return keys;
}

QVariantMap inputValues(const HYProtocolRenderer& renderer, const HYDocument& document) {
    QVariantMap values = withoutSecrets(renderer.propertyListFromInputValues());
    for (const QString& key : withoutFilteredPicture(renderer.ports().sourceInputKeys, renderer)) {
        const auto source = std::dynamic_pointer_cast<HYSource>(renderer.sourceForInputKey(key));
        values.insert(key, source ? QVariant(source->identifierWithDocument(document)) : jsonNull());
    }
    return values;
}

QVariantList describeInputs(const HYProtocolRenderer& renderer) {
    QStringList groups{"Control", "Content", "Transition", "In Transition", "Out Transition"};
    QHash<QString, QVariantList> inputs;
    const auto& kind = renderer.compositionTemplate();
    for (const QString& key : withoutFilteredPicture(renderer.ports().visibleInputKeys, renderer)) {
        const QVariant initial = kind && !isSecretInputKey(key) ? kind->defaultValueForInputKey(key) : QVariant();
        QVariantMap description = apiInputDescription(key, renderer.attributes(), initial);
        if (const QString type = apiTypeForInputKey(key); !type.isEmpty()) description["type"] = type;
        const QString group = groupNameFromInputKey(key);
        if (!groups.contains(group)) groups.append(group);
        inputs[group].append(description);
    }
    QVariantList described;
    for (const QString& group : groups)
        if (inputs.contains(group)) described.append(QVariantMap{{"group", group}, {"inputs", inputs[group]}});
    return described;
}

// Descriptions are the larger part of a resource, and the same for all renderers of a composition.
QVariantList inputDescriptions(const HYProtocolRenderer& renderer) {
    static auto& known = *new std::map<std::weak_ptr<const Composition>, QVariantList, std::owner_less<>>;
    if (const auto found = known.find(renderer.composition()); found != known.end()) return found->second;
    std::erase_if(known, [](const auto& entry) { return entry.first.expired(); });
    return known[renderer.composition()] = describeInputs(renderer);
}

// With a mark on those that the composition hides just now.
QVariantList presentInputDescriptions(const HYProtocolRenderer& renderer) {
    QVariantList groups = inputDescriptions(renderer);
    const QStringList& keys = renderer.ports().visibleInputKeys;
    const auto isHidden = [&](const QString& key) { return renderer.hidesInput(key); };
    if (std::ranges::none_of(keys, isHidden)) return groups;
    for (QVariant& entry : groups) {
        QVariantMap group = entry.toMap();
        QVariantList inputs = group["inputs"].toList();
        for (QVariant& input : inputs) {
            QVariantMap description = input.toMap();
            if (isHidden(description["key"].toString())) description["hidden"] = true;
            input = description;
        }
        group["inputs"] = inputs;
        entry = group;
    }
    return groups;
}

bool fits(const QVariant& value, const QString& portType) {
    const bool isText = value.typeId() == QMetaType::QString, isMap = value.typeId() == QMetaType::QVariantMap;
    if (portType == PortTypeBoolean || portType == PortTypeIndex || portType == PortTypeNumber) return isNumber(value);
    if (portType == PortTypeString || portType == PortTypeImage) return isText;
    if (portType == PortTypeColor) return isMap;
    if (portType == PortTypeStructure) return isMap || value.typeId() == QMetaType::QVariantList;
    return !isJsonNull(value);
}

} // namespace

QVariantMap apiAttributesOfRenderer(const HYProtocolRenderer& renderer, const HYDocument& document) {
    return {{"input-values", inputValues(renderer, document)},
            {"output-values", apiRepresentationOfOutputValues(renderer)},
            {"input-descriptions", presentInputDescriptions(renderer)}};
}

QVariantMap apiRepresentationOfOutputValues(const HYProtocolRenderer& renderer) {
    return withoutSecrets(renderer.propertyListFromOutputValues());
}

Result<QVariantMap> usableInputValues(const HYProtocolRenderer& renderer, const QVariant& sent,
                                      const Ref<HYDocument>& document) {
    const auto find = addressedSourcesOf(document);
    const QVariantMap values = mapValue(sent).value_or(QVariantMap());
    QVariantMap usable;
    for (const QString& key : withoutFilteredPicture(renderer.inputKeys(), renderer)) {
        if (!values.contains(key)) continue;
        const InputRole role = renderer.ports().role(key);
        if (role == InputRole::Fed || role == InputRole::Named) continue;
        if (role != InputRole::Signal && !fits(values[key], renderer.portType(key))) continue;
        const QString source = role == InputRole::Source ? values[key].toString() : QString();
        if (!source.isEmpty() && !find(source)) return apiError(422, "Source not found: " + source);
        usable.insert(key, values[key]);
    }
    return usable;
}

QStringList inputValueKeyPaths(const HYProtocolRenderer& renderer) {
    QStringList keyPaths{"sources"};
    for (const QString& key : renderer.inputKeys())
        if (const InputRole role = renderer.ports().role(key);
            role != InputRole::Source && role != InputRole::Fed && role != InputRole::Signal)
            keyPaths.append("patchProxyUI." + key);
    for (const QString& key : renderer.outputKeys())
        if (key.startsWith(HYCompositionParameterPrefixHideInput)) keyPaths.append("patchProxyUI." + key);
    return keyPaths;
}

} // namespace vela
