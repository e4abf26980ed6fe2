#pragma once

#include "app/core/interfaces/LayerProvidedSources.h"

#include <QHash>
#include <mutex>

namespace vela {

class HYVideoLayerSetting;

// The sources and files that templates bring along for their inputs. A picture that is an input's default value gives
// one source for the whole process, which is kept here; an embedded file gives one that belongs to the layer's show.
class HYLayerProvidedSourceRepository : public LayerProvidedSources {
public:
    static HYLayerProvidedSourceRepository& sharedRepository();

    Ref<RenderedSource> sourceForInput(const QString& templateIdentifier, const QString& inputKey,
                                       const QByteArray& picture) override;
    Ref<RenderedSource> sourceWithIdentifier(const QString& identifier) override;

    void provideEmbeddedSources(HYProtocolRenderer& renderer, Show& show, bool isNew) override;
    // Gives a new variant the files that its template has for inputs that take a path.
    static void provideEmbeddedFiles(HYVideoLayerSetting& setting);

private:
    std::mutex mutex_;
    QHash<QString, Ref<RenderedSource>> sourcesByComposition_, sourcesByIdentifier_;
};

} // namespace vela
