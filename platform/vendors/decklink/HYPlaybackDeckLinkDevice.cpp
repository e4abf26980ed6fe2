#include "platform/vendors/decklink/HYPlaybackDeckLinkDevice.h"

#include "platform/data/Values.h"

namespace vela {

QVariantMap HYPlaybackDeckLinkDevice::dictionaryRepresentation() const {
    return {{"modelName", modelName}, {"displayName", displayName}, {"identifier", identifier}};
}

QString HYPlaybackDeckLinkDevice::description() const {
    return QStringLiteral("%1<0x%2>: %3, %4, %5")
        .arg(className(), QString::number(quintptr(this), 16), modelName, displayName, QString::number(identifier));
}

Ref<HYPlaybackTemplateDeckLinkDevice>
HYPlaybackTemplateDeckLinkDevice::withDictionaryRepresentation(const QVariantMap& record) {
    const auto model = stringValue(record["modelName"]), name = stringValue(record["displayName"]);
    const auto number = integerValue(record["identifier"]);
    return model && name && number ? make<HYPlaybackTemplateDeckLinkDevice>(*model, *name, int32_t(*number)) : nullptr;
}

} // namespace vela
