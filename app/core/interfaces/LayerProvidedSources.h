#pragma once

#include "platform/object/Value.h"

#include <QByteArray>
#include <atomic>

namespace vela {

class HYProtocolRenderer;
class RenderedSource;
class Show;

// The sources that templates bring along for their inputs, one for all renderers of a template. Safe from any thread.
class LayerProvidedSources {
public:
    virtual ~LayerProvidedSources() = default;
    // Made from the picture when there is none yet; null when the bytes are no picture.
    virtual Ref<RenderedSource> sourceForInput(const QString& templateIdentifier, const QString& inputKey,
                                               const QByteArray& picture) = 0;
    virtual Ref<RenderedSource> sourceWithIdentifier(const QString& identifier) = 0;
    // Makes the renderer's default sources of the files in its template. A new one gets its own; one that is restored
    // takes those that its show has already.
    virtual void provideEmbeddedSources(HYProtocolRenderer& renderer, Show& show, bool isNew) = 0;

    // Null until the layers have set theirs, at launch.
    static LayerProvidedSources* shared() { return shared_; }
    static void setShared(LayerProvidedSources* sources) { shared_ = sources; }

private:
    static inline std::atomic<LayerProvidedSources*> shared_ = nullptr;
};

} // namespace vela
