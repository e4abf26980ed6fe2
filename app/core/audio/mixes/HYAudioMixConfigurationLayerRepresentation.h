#pragma once

#include "app/core/interfaces/AudioLayer.h"
#include "platform/object/Property.h"

#include <QVariantMap>

namespace vela {

// How one layer is heard in one mix.
class HYAudioMixConfigurationLayerRepresentation : public Object {
public:
    explicit HYAudioMixConfigurationLayerRepresentation(const Ref<AudioLayer>& layer);

    Property<bool> mute{this, "mute"};
    Property<bool> solo{this, "solo"}; // heard although muted, and only soloed layers are
    Property<double> volume{this, "volume", 1.0};

    const QString& layerIdentifier() const { return layerIdentifier_; }
    Ref<AudioLayer> layer() const { return layer_.lock(); }

    QVariantMap dictionaryRepresentation() const;
    // False, and nothing changes, for the record of another layer.
    bool restoreWithDictionary(const QVariantMap& record);
    QString description() const override;

private:
    const Weak<AudioLayer> layer_;
    const QString layerIdentifier_;
};

} // namespace vela
