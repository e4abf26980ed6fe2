#include "app/core/sources/repository/SourceAddresses.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/interfaces/LayerProvidedSources.h"
#include "app/core/rendering/templates/CompositionReach.h"
#include "app/core/show/Show.h"
#include "app/core/sources/base/InputRecords.h"
#include "app/core/sources/kinds/HYNoneVideoSource.h"
#include "app/core/sources/kinds/RemoteFilePath.h"
#include "platform/data/Values.h"

#include <QRegularExpression>

namespace vela {

// An identifier may begin with digits, too, so each is first looked for as it is.
HYProtocolRenderer::SourceLookup addressedSourcesOf(const Ref<Show>& show) {
    return [find = sourcesOf(show)](QString address) -> Ref<RenderedSource> {
        static const QRegularExpression number(QStringLiteral("^\\d+-"));
        for (qsizetype length = 1; length > 0; address.remove(0, length)) {
            if (auto source = find(address)) return source;
            auto* provided = LayerProvidedSources::shared();
            if (auto source = provided ? provided->sourceWithIdentifier(address) : nullptr) return source;
            length = number.match(address).capturedLength();
        }
        return nullptr;
    };
}

void applySentInputValues(HYProtocolRenderer& renderer, QVariantMap values, const Ref<Show>& show) {
    const InputsTogether oneFrame;
    for (const QString& key : renderer.ports().fileReferenceInputKeys) {
        const QString path = pathFromRemoteControl(values.value(key).toString());
        if (!path.startsWith('/') || !show || !show->fileRepository) continue;
        values.remove(key);
        const auto had = renderer.fileReferenceForInputKey(key);
        if (had && had->fileURL().toLocalFile() == path) continue; // sent back as read
        renderer.setInput({.file = show->fileRepository->addFileReferenceWithFileURL(QUrl::fromLocalFile(path),
                                                                                     HYFileReferenceModeAbsolutePath)},
                          key);
    }
    for (const Reach& picture : picturesNamedIn(renderer.compositionTemplate(), values)) picture.wasEntered(show);
    // Who wants no sound doesn't want that of the first picture either.
    for (const QString& key : renderer.ports().audioInputKeys)
        if (const auto sent = stringValue(values.value(key)); sent && sent->isEmpty())
            values[key] = HYNoneSourceIdentifier;
    renderer.applyInputValues(values, addressedSourcesOf(show));
}

} // namespace vela
