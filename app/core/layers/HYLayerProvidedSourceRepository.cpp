#include "app/core/layers/HYLayerProvidedSourceRepository.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "app/core/show/Show.h"
#include "app/core/sources/kinds/HYImageVideoSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/composition/Port.h"
#include "platform/data/Files.h"
#include "platform/data/Values.h"
#include "platform/graphics/PictureFile.h"

#include <QImage>
#include <QUuid>

namespace vela {

static const bool provided =
    (LayerProvidedSources::setShared(&HYLayerProvidedSourceRepository::sharedRepository()), true);

HYLayerProvidedSourceRepository& HYLayerProvidedSourceRepository::sharedRepository() {
    static auto& shared = *new HYLayerProvidedSourceRepository;
    return shared;
}

Ref<RenderedSource> HYLayerProvidedSourceRepository::sourceForInput(const QString& templateIdentifier,
                                                                    const QString& inputKey,
                                                                    const QByteArray& picture) {
    if (picture.isEmpty()) return nullptr;
    // The key tells pictures apart: another version of the template may have another one.
    const QString key = QStringLiteral("%1.%2.%3").arg(templateIdentifier, inputKey).arg(qHash(picture));
    std::lock_guard lock(mutex_);
    if (sourcesByComposition_.contains(key)) return sourcesByComposition_[key];
    const QImage image = strangersPicture(picture);
    const auto source = image.isNull() ? nullptr : HYImageVideoSource::withImage(nullptr, image, {});
    sourcesByComposition_.insert(key, source);
    if (!source) return nullptr;
    source->isLayerProvided = true;
    sourcesByIdentifier_.insert(source->identifier(), source);
    return source;
}

Ref<RenderedSource> HYLayerProvidedSourceRepository::sourceWithIdentifier(const QString& identifier) {
    std::lock_guard lock(mutex_);
    return sourcesByIdentifier_.value(identifier);
}

static Ref<HYFileReference> extractFile(const HYCompositionTemplate& from, const QString& inputKey, const Show& show) {
    const auto data = dataValue(from.rootValueForKey(HYProtocolPropertyFileDataPrefix + inputKey));
    if (!data) return nullptr;
    // Templates come from anybody: the name must not lead anywhere.
    const QString name = from.rootValueForKey(HYProtocolPropertyFileNamePrefix + inputKey).toString().section(u'/', -1);
    return show.fileRepository->addFileReferenceWithData(*data, isPlainFileName(name) ? name : "Layer Provided.txt");
}

// The first source that a show makes for an input has the same identifier at every opening, and is found by it.
static QString firstIdentifier(const HYCompositionTemplate& from, const QString& inputKey) {
    const QString name = QStringLiteral("%1.%2.%3").arg(from.compositionIdentifier(), inputKey).arg(from.version());
    return QUuid::createUuidV5(QUuid(), name).toString(QUuid::WithoutBraces).toUpper();
}

void HYLayerProvidedSourceRepository::provideEmbeddedSources(HYProtocolRenderer& renderer, Show& show, bool isNew) {
    if (!renderer.compositionTemplate()) return;
    const HYCompositionTemplate& from = *renderer.compositionTemplate();
    for (const QString& key : renderer.ports().sourceInputKeys) {
        if (!from.rootValueForKey(HYProtocolPropertyFileDataPrefix + key).isValid()) continue;
        const QString identifier = firstIdentifier(from, key);
        const auto first = show.sourceRepository->sourceForIdentifier(identifier);
        Ref<HYSource> source = isNew ? nullptr : first;
        if (!source) {
            const auto file = extractFile(from, key, show);
            source = file ? show.sourceRepository->loader.createSourceWithFileReference(file) : nullptr;
            if (!source) continue;
            if (!first) source->setIdentifier(identifier);
            const QVariant mode = from.rootValueForKey(HYProtocolPropertyMovieSourcePropertyPlaybackMode + key);
            if (isNumber(mode) && source->hasKey("playbackMode")) source->setValueForKey("playbackMode", mode);
            source->isLayerProvided = true;
            show.sourceRepository->insertSource(source);
        }
        renderer.setDefaultSource(source, key);
    }
}

void HYLayerProvidedSourceRepository::provideEmbeddedFiles(HYVideoLayerSetting& setting) {
    for (const QString& key : setting.ports().fileReferenceInputKeys)
        if (const auto file = extractFile(*setting.compositionTemplate(), key, *setting.layer()->document()))
            setting.setInput({.file = file}, key);
}

} // namespace vela
