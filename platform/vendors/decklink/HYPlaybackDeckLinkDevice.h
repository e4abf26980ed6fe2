#pragma once

#include "platform/object/Object.h"

namespace vela {

// A card as a show remembers it: the connected one, or a description that stands for it while it is away.
class HYPlaybackDeckLinkDevice : public Object {
public:
    const QString modelName, displayName;
    const int32_t identifier;

    QVariantMap dictionaryRepresentation() const;
    QString description() const override;

protected:
    HYPlaybackDeckLinkDevice(QString modelName, QString displayName, int32_t identifier)
        : modelName(std::move(modelName)), displayName(std::move(displayName)), identifier(identifier) {}
};

class HYPlaybackTemplateDeckLinkDevice : public HYPlaybackDeckLinkDevice {
public:
    HYPlaybackTemplateDeckLinkDevice(const QString& modelName, const QString& displayName, int32_t identifier)
        : HYPlaybackDeckLinkDevice(modelName, displayName, identifier) {}
    explicit HYPlaybackTemplateDeckLinkDevice(const HYPlaybackDeckLinkDevice& device)
        : HYPlaybackDeckLinkDevice(device.modelName, device.displayName, device.identifier) {}
    // Null unless the record is whole.
    static Ref<HYPlaybackTemplateDeckLinkDevice> withDictionaryRepresentation(const QVariantMap& record);
};

} // namespace vela
