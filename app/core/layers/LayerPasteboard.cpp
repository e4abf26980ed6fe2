#include "app/core/layers/LayerPasteboard.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerDictionaries.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/Show.h"
#include "app/core/sources/base/InputRecords.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/repository/HYSourceRepository.h"

namespace vela {

static void removeSecretInputs(QVariant& value) {
    if (value.typeId() == QMetaType::QVariantMap) {
        value = withoutSecretInputs(value.toMap());
    } else if (value.typeId() == QMetaType::QVariantList) {
        QVariantList list = value.toList();
        std::ranges::for_each(list, removeSecretInputs);
        value = list;
    }
}

QVariantMap withoutSecretInputs(QVariantMap stored) {
    stored.removeIf([](QVariantMap::iterator entry) { // which account is chosen is no secret
        return isSecretInputKey(entry.key()) && !entry.key().endsWith(HYProtocolSuffixTypeAccount);
    });
    for (QVariant& value : stored) removeSecretInputs(value);
    return stored;
}

QVariantMap layerPasteboardPropertyList(const HYVideoLayer& layer) {
    const auto show = layer.document();
    if (!show) return {};
    const QVariantMap dried = layer.dictionaryRepresentation();
    LayerDependencies needed;
    for (const QVariant& setting : dried["layerSettings"].toList()) needed.addThoseOfSetting(setting.toMap());
    QStringList shown; // in the show's order
    for (const auto& source : show->sourceRepository->sources())
        if (needed.sources.contains(source->identifier())) shown.append(source->identifier());
    QVariantList files;
    for (const auto& setting : layer.settings()) files += filesForPasteboard(*setting);
    QVariantMap item{{"DehydratedLayer", dried},
                     {"DehydratedSources", DocumentSources(*show).pasteboardPropertyLists(shown)}};
    if (!files.isEmpty()) item[inputFilesKey] = files;
    if (const QUrl url = show->fileURL(); !url.isEmpty()) item["DocumentPath"] = url.toString(QUrl::FullyEncoded);
    return fromDocument(withoutSecretInputs(item), *show);
}

QVariantMap fromDocument(QVariantMap pasteboardPropertyList, const Show& show) {
    pasteboardPropertyList["Document"] = show.layers->number;
    return pasteboardPropertyList;
}

bool isFromDocument(const QVariantMap& pasteboardPropertyList, const Show& show) {
    return pasteboardPropertyList["Document"] == show.layers->number;
}

} // namespace vela
