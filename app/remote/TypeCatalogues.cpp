#include "app/remote/TypeCatalogues.h"

#include "app/core/layers/templates/HYLayerTemplate.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "app/core/outputs/HYOutputDestinationTemplate.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/templates/HYSourceTemplate.h"
#include "app/core/sources/templates/HYSourceTemplatesRepository.h"
#include "app/remote/api/ApiType.h"
#include "app/remote/server/RemoteExchange.h"

namespace vela {

namespace {

void addUnlessEmpty(QVariantMap& descriptor, const char* key, const QString& text) {
    if (!text.isEmpty()) descriptor.insert(key, text);
}

QVariantMap withParameters(QVariantMap descriptor, const QVariantList& parameters) {
    descriptor.insert("parameters", jsonValue(parameters));
    return descriptor;
}

bool isOffered(const HYLayerTemplate& kind) {
    const QString identifier = kind.compositionIdentifier;
    return !kind.isCategoryHeadline && !kind.isDebugComposition && !identifier.isEmpty() &&
           identifier != "com.nemba.marbeck.layer.nocomposition-getmore" &&
           identifier != "com.nemba.marbeck.layer.nocomposition-import";
}

QVariantMap descriptorOf(const HYLayerTemplate& kind) {
    QVariantMap descriptor{{"id", kind.compositionIdentifier()}, {"name", kind.name()}, {"version", kind.version()}};
    addUnlessEmpty(descriptor, "tagline", kind.tagline);
    addUnlessEmpty(descriptor, "description", kind.descriptionText);
    addUnlessEmpty(descriptor, "category", kind.category);
    return descriptor;
}

QVariantMap descriptorOf(const SourceType& type) {
    const HYSourceTemplate& kind = *type.sourceTemplate;
    QVariantMap descriptor{{"id", type.identifier}, {"name", kind.name()}, {"category", kind.categoryKey()}};
    addUnlessEmpty(descriptor, "description", kind.helpText);
    return descriptor;
}

QVariantMap descriptorOf(const HYOutputDestinationTemplate& kind) {
    QVariantMap descriptor{{"id", kind.typeIdentifier}, {"name", kind.name}};
    addUnlessEmpty(descriptor, "description", kind.summary.isEmpty() ? kind.helpText : kind.summary);
    return descriptor;
}

SourceType typeOf(const Ref<HYSourceTemplate>& sourceTemplate) {
    if (sourceTemplate->role != HYSourceTemplate::Role::AddMedia)
        return {sourceTemplate->typeIdentifier, sourceTemplate};
    const bool isFilm = sourceTemplate->templateClass == "HYAddMediaSourceTemplate";
    for (const SourceTemplateRecord& record : SourceKind::allTemplates())
        if (record.makeWithFile && record.kind->className == (isFilm ? "HYMoviePlayerSource" : "HYImageVideoSource"))
            return {record.kind->typeIdentifier, sourceTemplate, std::make_shared<SourceTemplateRecord>(record)};
    return {};
}

// In the order of the picker; what the user has typed into its search field hides none.
QList<SourceType> sourceTypes() {
    const auto& list = HYSourceTemplatesRepository::sharedSourceTemplatesRepository().sourceTemplatesArrayController;
    QList<SourceType> types;
    QSet<QString> seen{QString()};
    for (const auto& entry : list->arrangedObjects() + list->content()) {
        const SourceType type = typeOf(std::static_pointer_cast<HYSourceTemplate>(entry));
        if (!seen.contains(type.identifier)) types.append(type);
        seen.insert(type.identifier);
    }
    return types;
}

bool addCatalogue(const QString& name, const QString& notFound, QVariantList (*list)(),
                  std::optional<QVariantMap> (*detail)(const QString&)) {
    return addApiType({.name = name,
                       .notFound = notFound,
                       .members =
                           [list](const ApiObject&) {
                               QList<ApiMember> members;
                               for (const QVariant& each : list())
                                   members.append({each.toMap()["id"].toString(), nullptr, each});
                               return members;
                           },
                       .find =
                           [detail](const ApiObject&, const QString& identifier) {
                               const auto found = detail(identifier);
                               return found ? std::optional(ApiMember{identifier, nullptr, *found}) : std::nullopt;
                           },
                       .attributes =
                           [](const ApiObject& entry) {
                               QVariantMap attributes = entry.value.toMap();
                               attributes.remove("id");
                               return attributes;
                           }});
}

const bool added =
    addCatalogue("layertypes", "Unknown layer type: ", layerTypeDescriptors, layerTypeDetailDescriptorForIdentifier) &&
    addCatalogue("sourcetypes", "Unknown source type: ", sourceTypeDescriptors,
                 sourceTypeDetailDescriptorForIdentifier) &&
    addCatalogue("outputdestinationtypes", "Unknown output destination type: ", outputDestinationTypeDescriptors,
                 outputDestinationTypeDetailDescriptorForIdentifier);

} // namespace

QVariantList layerTypeDescriptors() {
    return resultFromMain([] {
        const auto& list = HYLayerTemplateRepository::sharedLayerTemplateRepository().templatesController();
        QVariantList descriptors;
        QSet<const Object*> seen;
        for (const auto& entry : list->arrangedObjects() + list->content()) { // also those that a search hides
            const auto kind = std::dynamic_pointer_cast<HYLayerTemplate>(entry);
            if (!kind || !isOffered(*kind) || seen.contains(kind.get())) continue;
            seen.insert(kind.get());
            QVariantMap descriptor = descriptorOf(*kind);
            descriptor.insert("isRemoteResource", kind->isRemoteResource());
            descriptors.append(jsonValue(descriptor));
        }
        return descriptors;
    });
}

std::optional<QVariantMap> layerTypeDetailDescriptorForIdentifier(const QString& identifier) {
    return resultFromMain([&]() -> std::optional<QVariantMap> {
        const auto kind = HYLayerTemplateRepository::sharedLayerTemplateRepository().layerTemplate(identifier);
        if (!kind || !isOffered(*kind) || !kind->composition()) return {};
        return withParameters(descriptorOf(*kind), kind->apiParameterDescriptions());
    });
}

std::optional<SourceType> SourceType::withIdentifier(const QString& identifier) {
    for (const SourceType& type : sourceTypes())
        if (type.identifier == identifier) return type;
    return {};
}

QVariantList SourceType::parameters() const {
    return fileKind ? fileKind->kind->apiParameterDescriptions() : sourceTemplate->apiParameterDescriptions();
}

QVariantList sourceTypeDescriptors() {
    return resultFromMain([] {
        QVariantList descriptors;
        for (const SourceType& type : sourceTypes()) descriptors.append(descriptorOf(type));
        return descriptors;
    });
}

std::optional<QVariantMap> sourceTypeDetailDescriptorForIdentifier(const QString& identifier) {
    return resultFromMain([&] {
        const auto type = SourceType::withIdentifier(identifier);
        return type ? std::optional(withParameters(descriptorOf(*type), type->parameters())) : std::nullopt;
    });
}

QVariantList outputDestinationTypeDescriptors() {
    QVariantList descriptors;
    for (const auto* kind : HYOutputDestinationTemplate::all())
        if (!kind->name.isEmpty()) descriptors.append(descriptorOf(*kind));
    return descriptors;
}

std::optional<QVariantMap> outputDestinationTypeDetailDescriptorForIdentifier(const QString& identifier) {
    const auto* kind = HYOutputDestinationTemplate::forTypeIdentifier(identifier);
    if (!kind || kind->name.isEmpty()) return {};
    return withParameters(descriptorOf(*kind), resultFromMain([&] { return kind->parameterDescriptions(); }));
}

} // namespace vela
