#include "app/window/editors/inputs/InputAddresses.h"

#include "app/core/layers/HYVideoLayer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/show/RemoteAddresses.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"
#include "app/window/editors/inputs/HYParameterViewController.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Menu.h"

namespace vela {

// All but what would end the value of a query, or change it.
static QString encoded(const QString& text) {
    return QString::fromLatin1(QUrl::toPercentEncoding(text, "!$'()*/:=?@"));
}

static QVariant plainValue(const QVariant& value) {
    if (value.typeId() == QMetaType::QColor) {
        const auto color = value.value<QColor>();
        const auto part = [](double amount) { return std::round(amount * 1e6) / 1e6; };
        return QVariantMap{{"red", part(color.redF())},
                           {"green", part(color.greenF())},
                           {"blue", part(color.blueF())},
                           {"alpha", part(color.alphaF())}};
    }
    return stringValue(value) || value.typeId() == QMetaType::Bool || doubleValue(value) ? value : QString();
}

InputAddresses::InputAddresses(const EditedInput& input) : key_(input.key) {
    const auto show = input.document.lock();
    const auto object = input.representedHYObject.lock();
    if (!show) return;
    if (const auto setting = std::dynamic_pointer_cast<HYVideoLayerSetting>(object); setting && setting->layer()) {
        const QString layer = setting->layer()->identifier();
        layerEndpoint_ = apiEndpointForLayer(show->identifier(), layer);
        endpoint_ = apiEndpointForLayerVariant(show->identifier(), layer, setting->identifier());
        renderer_ = setting;
    } else if (const auto source = std::dynamic_pointer_cast<HYSource>(object); source && source->composition()) {
        endpoint_ = apiEndpointForSource(show->identifier(), source->identifier());
        renderer_ = source->composition();
    }
}

QString InputAddresses::readURL() const {
    if (!exist()) return {};
    return httpUrlForEndpoint(endpoint_ +
                              "?include=data.attributes.input-values&fields%5Binput-values%5D=" + encoded(key_));
}

QString InputAddresses::changeURL(const QVariant& value) const {
    const auto update = writeJson(QVariantMap{{"input-values", QVariantMap{{key_, plainValue(value)}}}});
    return exist() && update ? readURL() + "&update=" + encoded(QString::fromUtf8(*update)) : QString();
}

QVariant InputAddresses::currentValue() const {
    if (!renderer_ || isSecretInputKey(key_)) return {};
    if (!renderer_->ports().sourceInputKeys.contains(key_)) return renderer_->valueForInputKey(key_);
    const auto source = renderer_->sourceForInputKey(key_);
    return source ? source->identifier() : QString();
}

QString InputAddresses::signalEndpoint() const {
    return isOfVariant() ? layerEndpoint_ + "/signals/" + QString::fromLatin1(QUrl::toPercentEncoding(key_))
                         : QString();
}

void addCopyItem(QMenu& menu, const QString& title, const QString& text) {
    auto* item = new MenuItem(title, {}, {}, &menu);
    item->setHandler([text](MenuItem&) { text.isEmpty() ? beep() : copyToClipboard(text); });
    menu.addAction(item);
}

} // namespace vela
