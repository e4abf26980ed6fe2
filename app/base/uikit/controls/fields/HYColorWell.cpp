#include "app/base/uikit/controls/fields/HYColorWell.h"

#include "app/base/uikit/controls/fields/ColorPicker.h"
#include "app/base/uikit/controls/windows/Panels.h"
#include "platform/ui/Binding.h"
#include "platform/ui/Popover.h"

#include <QPainter>

namespace vela {

namespace {

const bool isBindable = [] {
    addBindableAspect(
        HYColorWell::staticMetaObject, "value",
        {[](QWidget* well, const QVariant& value) { static_cast<HYColorWell*>(well)->setColor(value.value<QColor>()); },
         [](QWidget* well) { return QVariant(static_cast<HYColorWell*>(well)->color()); },
         [](QWidget* well, bool, std::function<void()> changed) {
             return QObject::connect(static_cast<HYColorWell*>(well), &HYColorWell::colorPicked, well,
                                     std::move(changed));
         }});
    return true;
}();

} // namespace

HYColorWell::HYColorWell(QWidget* parent) : Button(QString(), QString(), parent) {
    setToolTip(QStringLiteral("Choose a color"));
    connect(this, &Button::clicked, this, &HYColorWell::showPicker);
}

HYColorWell::~HYColorWell() {
    if (popover_) popover_->close();
}

void HYColorWell::setColor(const QColor& color) {
    color_ = color.isValid() ? color : QColor(Qt::transparent);
    if (picker_) picker_->setColor(color_);
    update();
}

bool HYColorWell::isActive() const {
    return popover_ && popover_->isShown();
}

void HYColorWell::showPicker() {
    if (isActive()) return popover_->close();
    picker_ = new ColorPicker;
    picker_->setColor(color_);
    connect(picker_, &ColorPicker::colorPicked, this, [this](const QColor& color) {
        color_ = color;
        update();
        Q_EMIT colorPicked(color);
    });
    popover_ = HYPopover::autoResizingPopoverWithContentView(picker_);
    popover_->show(this, Popover::Edge::Bottom);
}

void HYColorWell::paintEvent(QPaintEvent* event) {
    Button::paintEvent(event);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setOpacity(isEnabled() ? 1 : 0.5);
    ColorPicker::drawSwatch(painter, QRectF(rect()).adjusted(5, 5, -5, -5), color_);
}

} // namespace vela
