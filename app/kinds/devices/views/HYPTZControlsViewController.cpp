#include "app/kinds/devices/views/HYPTZControlsViewController.h"

#include "app/kinds/devices/sources/HYDeviceVideoSource.h"
#include "app/window/editors/HYImageParameterView.h"
#include "app/window/editors/controls/HYXYControlView.h"
#include "platform/ui/Images.h"
#include "platform/ui/Views.h"

#include <QHBoxLayout>
#include <QPainter>

namespace vela {

namespace {

const bool added = addView<HYDeviceVideoSource, HYPTZControlsViewController>(PTZControlsViewRole);

QVariantMap panAndTiltSpeeds(QPointF offset) {
    return {{HYDevicePTZPanSpeed, offset.x() / -5}, {HYDevicePTZTiltSpeed, offset.y() / 5}};
}

QVariantMap zoomSpeed(QPointF offset) {
    return {{HYDevicePTZZoomSpeed, offset.y() * 0.5}};
}

// The pad lies over a picture, so its colours are not the theme's. A square one has four arrows, a narrow one two.
QIcon padImage(QSizeF size) {
    return highResolutionImage(size, [size](QPainter& painter) {
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        painter.setBrush(QColor(0, 0, 0, 130));
        painter.drawRoundedRect(QRectF({}, size), size.width() / 2, size.width() / 2);
        painter.setBrush(Qt::white);
        painter.translate(size.width() / 2, size.height() / 2);
        const int arrows = size.width() < size.height() ? 2 : 4;
        const double tip = size.height() / 2 - 5;
        for (int arrow = 0; arrow < arrows; ++arrow) {
            painter.drawPolygon(QPolygonF({QPointF(0, tip), QPointF(-5, tip - 7), QPointF(5, tip - 7)}));
            painter.rotate(360.0 / arrows);
        }
    });
}

} // namespace

QWidget* HYPTZControlsViewController::loadView() {
    auto* view = new QWidget;
    auto* row = new QHBoxLayout(view);
    row->setContentsMargins({});
    row->addWidget(makePad({56, 56}, panAndTiltSpeeds));
    row->addWidget(makePad({22, 56}, zoomSpeed));
    return view;
}

HYXYControlView* HYPTZControlsViewController::makePad(QSize size, QVariantMap (*speeds)(QPointF)) {
    const Weak<HYSource> weak = std::static_pointer_cast<HYSource>(representedObject());
    const auto move = [weak, speeds](QPointF offset) {
        if (const auto source = weak.lock()) source->processPTZValues(speeds(offset));
    };
    const auto stop = [move] { move({}); };
    auto* pad = new HYXYControlView;
    pad->setFixedSize(size);
    pad->setImage(padImage(size));
    pad->mouseDraggedBlock = move;
    pad->mouseUpBlock = stop;
    pad->mouseClickedBlock = [move, stop](QPointF offset) {
        move(offset);
        Queue::global().after(Seconds(0.1), stop);
    };
    return pad;
}

} // namespace vela
