// A show with its engines, and layers made up on the spot.
#pragma once

#include "app/core/engines/HYPreviewRenderingEngine.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/templates/HYLayerTemplate.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/tests/Compositions.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/HYSourceCategory.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/data/PropertyList.h"

#include <QFile>
#include <QTemporaryDir>

namespace vela::testing {

class Stage {
public:
    explicit Stage(Ref<Show> played = make<Show>()) : show(std::move(played)) {
        show->sourceRepository = make<HYSourceRepository>(show);
        show->layers = make<LayerStack>(show);
        show->programRenderingEngine = program = make<HYProgramRenderingEngine>(show);
        show->previewRenderingEngine = preview = make<HYPreviewRenderingEngine>(QSize(64, 36), show);
        program->recalibrateWithSize({64, 36});
        preview->addDelegate(viewer);
    }
    ~Stage() {
        program->cleanup();
        preview->cleanup();
        show->layers->cleanup();
        show->sourceRepository->cleanup();
    }

    // Has these ports, fills the picture with the colour, if there is one, and brings the file of a picture along.
    Ref<HYLayerTemplate> layerTemplate(const QList<PassedPort>& ports, const QString& color = {},
                                       const QByteArray& picture = {}) {
        const QString name = QStringLiteral("test.%1").arg(++templates_);
        QVariantMap root = compositionDictionary(
            ports,
            {{"name", name}, {HYProtocolPropertyLayerIdentifier, name}, {"protocols", QVariantList{HYProtocolLayer}}});
        if (!color.isEmpty()) {
            const QVariantMap stored{
                {"class", "StoredPicture"}, {"key", "picture"}, {"state", QVariantMap{{"data", picture}}}};
            QVariantMap patch = root["rootPatch"].toMap(), state = patch["state"].toMap();
            const QVariantMap values{{"color", color}, {"width", 4000}, {"height", 4000}};
            const QVariantMap fill{
                {"class", "Rectangle"}, {"key", "fill"}, {"state", QVariantMap{{"customInputPortStates", values}}}};
            state["nodes"] = state["nodes"].toList() << fill;
            if (!picture.isEmpty()) state["nodes"] = state["nodes"].toList() << stored;
            patch["state"] = state;
            root["rootPatch"] = patch;
        }
        QFile file(folder_.filePath(name + ".qtz"));
        file.open(QIODevice::WriteOnly);
        file.write(writePropertyList(root).valueOr({}));
        file.close();
        return HYCompositionTemplate::withCompositionURL<HYLayerTemplate>(QUrl::fromLocalFile(file.fileName()));
    }
    // On top of the others, and selected.
    Ref<HYVideoLayer> addLayer(const QList<PassedPort>& ports, const QString& color = {}) {
        return show->layers->insertLayerTemplate(layerTemplate(ports, color), 0);
    }
    Ref<HYVideoLayer> addLiveLayer(const QList<PassedPort>& ports, const QString& color = {}) {
        const auto layer = addLayer(ports, color);
        layer->changeLiveSetting(layer->editSetting());
        return layer;
    }
    Ref<HYSource> addSource() {
        struct BlankSource : HYSource {
            using HYSource::HYSource;
            HYSourceCategory category() const override { return {}; }
        };
        const Ref<HYSource> source = make<BlankSource>(show);
        show->sourceRepository->insertSource(source);
        return source;
    }
    // For a program that is not started.
    PixelBufferRef frame() { return program->renderOutputAtTime(time_ += 0.04); }

    const Ref<Show> show;
    Ref<HYProgramRenderingEngine> program;
    Ref<HYPreviewRenderingEngine> preview;
    const Ref<HYRenderingEngineDelegate> viewer = std::make_shared<HYRenderingEngineDelegate>(); // of the preview

private:
    QTemporaryDir folder_;
    int templates_ = 0;
    double time_ = 0;
};

// A port whose value can be read back after a render, by `seen`.
inline PassedPort watched(const QString& input, const QString& type = "boolean") {
    return {input, type, "seen_" + input};
}
inline QVariant seen(const Ref<HYRenderer>& renderer, const QString& input) {
    return renderer->valueForOutputKey("seen_" + input);
}

inline QColor colorOf(const Image& picture) {
    return picture ? picture.toImage().pixelColor(5, 5) : QColor();
}

} // namespace vela::testing
