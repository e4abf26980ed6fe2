#include "layers/LayerPasteboard.h"

#include "layers/HYVideoLayer.h"
#include "layers/LayerDictionaries.h"
#include "show/Show.h"
#include "sources/repository/HYSourceRepository.h"

#include <QRandomGenerator>

namespace vela {

static qint64 documentHash(const Show& show) {
    static const size_t ofThisRun = QRandomGenerator::global()->generate64();
    return qint64(qHashMulti(ofThisRun, quintptr(&show), show.uniqueIdentifier()) >> 1);
}

QVariantMap layerPasteboardPropertyList(const HYVideoLayer& layer) {
    const auto show = layer.document();
    if (!show) return {};
    const QVariantMap dried = layer.dictionaryRepresentation();
    LayerDependencies needed;
    for (const QVariant& setting : dried["layerSettings"].toList()) needed.addThoseOfSetting(setting.toMap());
    QVariantList sources;
    for (const auto& source : show->sourceRepository->sources())
        if (needed.sources.contains(source->identifier())) sources.append(source->pasteboardPropertyList());

    QVariantMap item{{"Document", documentHash(*show)}, {"DehydratedLayer", dried}, {"DehydratedSources", sources}};
    if (const QUrl url = show->fileURL(); !url.isEmpty()) item["DocumentPath"] = url.toString(QUrl::FullyEncoded);
    return item;
}

bool isFromDocument(const QVariantMap& pasteboardPropertyList, const Show& show) {
    return pasteboardPropertyList["Document"] == documentHash(show);
}

} // namespace vela
