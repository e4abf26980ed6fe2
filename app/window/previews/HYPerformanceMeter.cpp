#include "app/window/previews/HYPerformanceMeter.h"

#include "platform/threads/MainThread.h"
#include "platform/ui/Images.h"

#include <QPainter>
#include <QPointer>

namespace vela {

void HYPerformanceMeter::setDelegate(const Ref<Object>& delegate) {
    token_.reset();
    if (!delegate) return setLoad(0);
    token_ = delegate->observe("workLoad", New | Initial, [self = QPointer(this)](const Change& change) {
        dispatch_async_to_main_if_needed([self, load = change.value<double>()] {
            if (self) self->setLoad(load);
        });
    });
}

void HYPerformanceMeter::setLoad(double load) {
    const int level = load > 0 ? std::min(5, int(6 * std::min(1.0, load))) : 0;
    if (std::exchange(level_, level) != level) update();
}

void HYPerformanceMeter::paintEvent(QPaintEvent*) {
    const QIcon image = imageNamed(QStringLiteral("RenderPerformance%1").arg(level_));
    QRectF place({}, imageSize(image).scaled(size(), Qt::KeepAspectRatio));
    place.moveCenter(QRectF(rect()).center());
    QPainter painter(this);
    drawImage(painter, place, image);
}

} // namespace vela
