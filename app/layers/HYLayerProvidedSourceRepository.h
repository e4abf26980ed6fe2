#pragma once

#include "protocols/LayerProvidedSources.h"

#include <QHash>
#include <mutex>

namespace vela {

class HYVideoLayer;
class HYVideoLayerSetting;

// The sources and files that templates bring along for their inputs. A picture that is an input's default value gives
// one source for the whole process, which is kept here; an embedded file gives one that belongs to the layer's show.
class HYLayerProvidedSourceRepository : public LayerProvidedSources {
public:
    static HYLayerProvidedSourceRepository& sharedRepository();

    Ref<RenderedSource> sourceForInput(const QString& templateIdentifier, const QString& inputKey,
                                       const QByteArray& picture) override;
    Ref<RenderedSource> sourceWithIdentifier(const QString& identifier) override;

    // Makes the layer's default sources of the files in its template. A new layer gets its own; one that is restored
    // takes those that its show has already.
    static void provideEmbeddedSources(HYVideoLayer& layer, bool isNew);
    // Likewise for the inputs that take the path of a file.
    static void provideEmbeddedFiles(HYVideoLayerSetting& setting);

private:
    std::mutex mutex_;
    QHash<QString, Ref<RenderedSource>> sourcesByComposition_, sourcesByIdentifier_;
};

} // namespace vela
