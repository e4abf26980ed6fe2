#pragma once

#include "platform/object/Object.h"

namespace vela {

class HYSourceTemplate;
struct SourceTemplateRecord;

// What remote control can make. Each descriptor has "id" and "name"; a detail descriptor adds "parameters", and is
// none for an unknown identifier. All can be written as JSON. From any thread: they wait for the main one.

QVariantList layerTypeDescriptors();
std::optional<QVariantMap> layerTypeDetailDescriptorForIdentifier(const QString& identifier);
QVariantList sourceTypeDescriptors();
std::optional<QVariantMap> sourceTypeDetailDescriptorForIdentifier(const QString& identifier);
QVariantList outputDestinationTypeDescriptors();
std::optional<QVariantMap> outputDestinationTypeDetailDescriptorForIdentifier(const QString& identifier);

// An entry of the catalogue of sources. Main thread.
struct SourceType {
    QString identifier;
    Ref<HYSourceTemplate> sourceTemplate;
    std::shared_ptr<const SourceTemplateRecord> fileKind; // for films and images, which are made from a file

    static std::optional<SourceType> withIdentifier(const QString& identifier);
    QVariantList parameters() const;
};

} // namespace vela
