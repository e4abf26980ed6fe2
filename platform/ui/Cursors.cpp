#include "platform/ui/Cursors.h"

#include "platform/ui/Images.h"

#include <QGuiApplication>
#include <QHash>

namespace vela {

QCursor cursorWithName(const QString& name) {
    static const QHash<QString, Qt::CursorShape> shapes{
        {"arrow", Qt::ArrowCursor},
        {"IBeam", Qt::IBeamCursor},
        {"crosshair", Qt::CrossCursor},
        {"closedHand", Qt::ClosedHandCursor},
        {"openHand", Qt::OpenHandCursor},
        {"pointingHand", Qt::PointingHandCursor},
        {"resizeLeft", Qt::SizeHorCursor},
        {"resizeRight", Qt::SizeHorCursor},
        {"resizeLeftRight", Qt::SizeHorCursor},
        {"resizeUp", Qt::SizeVerCursor},
        {"resizeDown", Qt::SizeVerCursor},
        {"resizeUpDown", Qt::SizeVerCursor},
        {"windowResizeNorthWestSouthEast", Qt::SizeFDiagCursor},
        {"windowResizeNorthEastSouthWest", Qt::SizeBDiagCursor},
        {"move", Qt::SizeAllCursor},
        {"operationNotAllowed", Qt::ForbiddenCursor},
        {"dragCopy", Qt::DragCopyCursor},
        {"dragLink", Qt::DragLinkCursor},
        {"help", Qt::WhatsThisCursor},
        {"busyButClickable", Qt::BusyCursor},
    };
    if (auto shape = shapes.find(name); shape != shapes.end()) return QCursor(*shape);
    if (name == u"plus" || name == u"minus") {
        const QIcon image = imageNamed(name + QStringLiteral("-cursor"));
        const double resolution = qGuiApp->devicePixelRatio();
        if (!image.isNull()) return QCursor(QPixmap::fromImage(bitmapOf(image, resolution)), 8, 9);
    }
    return QCursor(Qt::ArrowCursor);
}

} // namespace vela
