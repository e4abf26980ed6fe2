#pragma once

#include "StoredShows.h"
#include "app/base/files/HYFileRepository.h"
#include "app/core/document/HYDocument.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "app/core/sources/kinds/HYImageVideoSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"

#include <QBuffer>
#include <QImage>

namespace vela::testing {

inline Ref<HYSource> addPicture(const Ref<Show>& show, const QString& name, QSize size, const QColor& color) {
    QImage picture(size, QImage::Format_RGB32);
    picture.fill(color);
    QBuffer png;
    picture.save(&png, "PNG");
    const auto file = show->fileRepository->addFileReferenceWithData(png.data(), name + ".png");
    const Ref<HYSource> source = HYImageVideoSource::withFileReference(show, file);
    show->sourceRepository->insertSource(source);
    return source;
}

// On top, and off. `kind` is the end of a built-in layer's identifier.
inline Ref<HYVideoLayer> addLayer(Show& show, const QString& kind) {
    auto& templates = HYLayerTemplateRepository::sharedLayerTemplateRepository();
    const auto older = templates.layerTemplate("com.nemba.marbeck.layer." + kind);
    return show.layers->insertLayerTemplate(older ? older : templates.layerTemplate("com.nemba.velacast.layer." + kind),
                                            0);
}

// A blue picture, a lower third and a green logo, all live.
inline void fillNewsShow(const Ref<HYDocument>& show) {
    addLayer(*show, "singlevideo")
        ->editSetting()
        ->setSource(addPicture(show, "Studio", {160, 90}, Qt::blue), "hyIn_VideoSourceAImage");
    addLayer(*show, "lowerthirds");
    addLayer(*show, "logo")
        ->editSetting()
        ->setSource(addPicture(show, "Mark", {32, 32}, Qt::green), "hyGroup_Logo__Image");
    for (const auto& layer : show->layers->layers()) layer->changeLiveSetting(layer->editSetting());
}

} // namespace vela::testing
