#include "app/kinds/capture/web/PageClick.h"

#include "platform/data/Values.h"

#include <cmath>

namespace vela {

std::optional<PageClick> PageClick::from(const QVariantMap& mouseEvent) {
    static const QHash<QString, Qt::KeyboardModifier> modifiersByName{
        {"shift", Qt::ShiftModifier},    {"alt", Qt::AltModifier},  {"option", Qt::AltModifier},
        {"ctrl", Qt::ControlModifier},   {"cmd", Qt::MetaModifier}, {"meta", Qt::MetaModifier},
        {"control", Qt::ControlModifier}};

    const QString event = mouseEvent.value("event").toString();
    const auto x = doubleValue(mouseEvent.value("x")), y = doubleValue(mouseEvent.value("y"));
    if ((event != u"mousedown" && event != u"mouseup") || !x || !y || std::isnan(*x) || std::isnan(*y)) return {};

    const double buttons = std::trunc(doubleValue(mouseEvent.value("buttons")).value_or(1));
    PageClick click{event == u"mousedown", {std::clamp(*x, 0.0, 1.0), std::clamp(*y, 0.0, 1.0)}, Qt::LeftButton, {}};
    if (buttons == 2) click.button = Qt::RightButton;
    if (buttons == 4) click.button = Qt::MiddleButton;
    for (const QVariant& name : mouseEvent.value("modifiers").toList())
        click.modifiers |= modifiersByName.value(name.toString().toLower(), Qt::NoModifier);
    return click;
}

} // namespace vela
