#include "app/core/layers/AttributeClipboard.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerPasteboard.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/CompositionReach.h"
#include "app/core/show/Show.h"
#include "app/core/sources/base/InputRecords.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"
#include "platform/ui/Desktop.h"

namespace vela {

// Beside the text, which any page or program may write: with files it could name all that the user has.
static const QString filesType = QStringLiteral("com.nemba.marbeck.attributeFiles");

static QVariantMap entriesFor(const std::optional<QStringList>& inputKeys, const QVariant& dictionary) {
    QVariantMap entries = dictionary.toMap();
    if (inputKeys) entries.removeIf([&](QVariantMap::iterator entry) { return !inputKeys->contains(entry.key()); });
    return entries;
}

void copyAttributesToPasteboard(const HYVideoLayerSetting& setting, const std::optional<QStringList>& inputKeys,
                                const QString& groupName) {
    const QVariantMap stored = setting.dictionaryRepresentation();
    QVariantMap record{{"compositionIdentifier", setting.compositionIdentifier()},
                       {"inputValues", withoutSecretInputs(entriesFor(inputKeys, stored["inputValues"]))},
                       {"sources", entriesFor(inputKeys, stored["inputValuesOfSources"])}};
    const QVariantMap files = entriesFor(inputKeys, stored["inputValuesOfFileReferences"]);
    if (!files.isEmpty()) record["files"] = files;
    if (!groupName.isEmpty()) record["attributesGroup"] = groupName;
    const auto text = writePropertyList(record, PropertyListFormat::Xml);
    if (!text) return beep();
    DragItem item{{"text", QString::fromUtf8(*text)}};
    if (!files.isEmpty()) item[filesType] = filesForPasteboard(setting);
    copyToClipboard(QList<DragItem>{item});
}

// Empty unless the clipboard has attributes for this kind of layer.
static QVariantMap fittingRecord(const HYVideoLayerSetting& setting) {
    const auto list = readPropertyList(clipboardItems().value(0).value("text").toString().toUtf8());
    const QVariantMap record = list ? list->root.toMap() : QVariantMap();
    const bool fits = mapValue(record["inputValues"]) &&
                      stringValue(record["compositionIdentifier"]) == setting.compositionIdentifier();
    return fits ? record : QVariantMap();
}

bool canPasteAttributesFromPastboard(const HYVideoLayerSetting& setting) {
    return !fittingRecord(setting).isEmpty();
}

QString attributeGroupFromPastboard(const HYVideoLayerSetting& setting) {
    return fittingRecord(setting).value("attributesGroup").toString();
}

void pasteAttributesFromPastboard(HYVideoLayerSetting& setting, const std::optional<QStringList>& inputKeys) {
    const auto layer = setting.layer();
    const auto show = layer ? layer->document() : nullptr;
    if (!show) return;
    const QVariantMap record = fittingRecord(setting);
    QVariantMap values = entriesFor(inputKeys, record["inputValues"]);
    values.removeIf([&](QVariantMap::iterator entry) {
        const InputRole role = setting.ports().role(entry.key());
        return role == InputRole::Named || role == InputRole::Fed || !setting.inputKeys().contains(entry.key());
    });
    const QVariantMap sources = entriesFor(inputKeys, record["sources"]), files = record["files"].toMap();
    DocumentSources(*show).addFileReferencesFromPropertyListArray(clipboardItems().value(0)[filesType].toList());
    const InputsTogether oneFrame;
    for (const QString& key : setting.ports().fileReferenceInputKeys) { // the path alone would not be saved
        const auto file = show->fileRepository->fileReferenceForIdentifier(files[key].toString());
        if (values.take(key).isValid() && (file || !files.contains(key))) setting.setInput({.file = file}, key);
    }
    const QList<Reach> callsBefore = setting.calls();
    for (const Reach& call : setting.callsIn(values)) // another show may have brought them along
        if (!callsBefore.contains(call)) call.wasRead(show);
    for (const Reach& picture : picturesNamedIn(setting.compositionTemplate(), values)) picture.wasRead(show);
    for (const QString& key : setting.inputKeys())
        if (values.contains(key)) setting.setValueFromPropertyList(values[key], key);
    for (const QString& key : setting.ports().sourceInputKeys)
        if (const auto source = show->sourceRepository->sourceForIdentifier(sources[key].toString()))
            setting.setSource(source, key);
}

} // namespace vela
