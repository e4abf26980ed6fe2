#include "HYLayerEntryBackgroundView.h"

#include "app/base/uikit/controls/kit/Card.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/window/layerstack/ViewCommands.h"
#include "platform/ui/Images.h"
#include "platform/ui/Menu.h"

#include <QContextMenuEvent>
#include <QPainter>
#include <QRegularExpression>

namespace vela {

namespace {

constexpr struct {
    const char* name; // as shows store it
    QRgb color;
} backgroundColors[] = {{"FernGreen", 0x35513a}, {"Cadet", 0x3d4f58},    {"SteelTeal", 0x2b5257},
                        {"Ebony", 0x454b3f},     {"Camel", 0x5c4a2e},    {"CafeAuLait", 0x5a4334},
                        {"DeepTaupe", 0x594547}, {"Eggplant", 0x553c52}, {"DarkCornflowerBlue", 0x31456f},
                        {"SpaceCadet", 0x363c58}};

// What a variant's line lays over its card: on the grey one that gives a white of 0.35.
const QColor variantShade(255, 255, 255, 17);

QColor cardColor(const QString& name, bool isObscured) {
    for (const auto& named : backgroundColors)
        if (name == QLatin1String(named.name)) return named.color;
    return isObscured ? QColor(55, 55, 55) : QColor(78, 78, 78);
}

} // namespace

void HYLayerEntryBackgroundView::addBackgroundColors(Menu& menu, const Ref<HYVideoLayer>& layer) {
    const QString selectedName = layer ? layer->backgroundColorName() : QString();
    const auto select = [&](const QString& name) {
        return whileAlive(layer.get(), [name](HYVideoLayer& colored) { colored.backgroundColorName = name; });
    };
    addCommand(menu, "None", select({}))->setState(selectedName.isEmpty());
    menu.addSeparator();
    for (const auto& named : backgroundColors) {
        const QString name = named.name;
        MenuItem* item = addCommand(menu, QString(name).replace(QRegularExpression("\\B(?=[A-Z])"), " "), select(name));
        item->setState(name == selectedName);
        item->setIcon(highResolutionImage(
            {16, 16}, [color = named.color](QPainter& painter) { painter.fillRect(0, 0, 16, 16, QColor(color)); }));
    }
}

void HYLayerEntryBackgroundView::resizeEvent(QResizeEvent*) {
    if (onResize) onResize();
}

void HYLayerEntryBackgroundView::contextMenuEvent(QContextMenuEvent* event) {
    if (Menu* menu = contextMenu ? contextMenu() : nullptr) menu->popup(event->globalPos());
}

void HYLayerEntryBackgroundView::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    type_ == LayerRow ? drawLayerRow(painter) : drawVariantRow(painter);
}

void HYLayerEntryBackgroundView::drawLayerRow(QPainter& painter) const {
    Card::draw(painter, rect(), cardColor(backgroundColorName_, isObscured_), isSelected_ ? Qt::yellow : QColor());
    if (height() == layerHeight + variantHeight) painter.fillRect(1, layerHeight, width() - 2, 1, variantShade);
}

void HYLayerEntryBackgroundView::drawVariantRow(QPainter& painter) const {
    painter.fillRect(1, 0, width() - 2, isSelected_ ? height() - 1 : 1, variantShade); // within the card's outline
    if (!isHighlighted_) return;
    painter.setPen(QPen(palette().color(QPalette::Highlight).lighter(150), 2));
    painter.drawRoundedRect(rect().adjusted(1, 1, -1, -1), 3, 3);
}

} // namespace vela
