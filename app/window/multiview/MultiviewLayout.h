#pragma once

#include <QList>
#include <QRectF>
#include <QString>

namespace vela {

// One way to arrange the monitors of a multiview. Frames count from the top left of the container.
struct MultiviewLayout {
    static inline const QString automatic = QStringLiteral("com.nemba.velacast.multiviewlayout.automatic");

    QString name; // "-" is a line in the menu
    QString identifier;
    QSizeF dimensions;   // in pictures of the show
    QList<QRectF> areas; // in the same unit, from the bottom left

    // The automatic one, a line, and those of the application's list; none at all when that can't be read.
    static const QList<MultiviewLayout>& all();
    // As large as it fits, in the middle of the top edge.
    QList<QRectF> frames(QSizeF container, QSizeF video) const;
    // The grid with the largest monitors; the first may stand above it in the whole width.
    static QList<QRectF> automaticFrames(QSizeF container, QSizeF video, int count, bool exposesFirst);
};

} // namespace vela
