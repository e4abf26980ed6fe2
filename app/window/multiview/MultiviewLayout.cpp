#include "app/window/multiview/MultiviewLayout.h"

#include "platform/data/Bundle.h"
#include "platform/data/PropertyList.h"

namespace vela {

namespace {

MultiviewLayout layoutOf(const QVariantMap& stored) {
    const QVariantMap dimensions = stored["layoutDimensions"].toMap();
    MultiviewLayout layout{stored["layoutName"].toString(),
                           stored["layoutIdentifier"].toString(),
                           {dimensions["layoutWidth"].toDouble(), dimensions["layoutHeight"].toDouble()}};
    for (const QVariant& entry : stored["screenAreas"].toList()) {
        const QVariantMap area = entry.toMap();
        layout.areas.append({area["originX"].toDouble(), area["originY"].toDouble(), area["sizeWidth"].toDouble(),
                             area["sizwHeight"].toDouble()});
    }
    return layout;
}

} // namespace

const QList<MultiviewLayout>& MultiviewLayout::all() {
    static const QList<MultiviewLayout> layouts = [] {
        QList<MultiviewLayout> read;
        const auto file = readPropertyListFile(Bundle::main().resource("MultiviewLayouts", "plist"));
        if (!file) return read;
        read = {{"Automatic", automatic}, {"-"}};
        for (const QVariant& entry : file->root.toList()) read.append(layoutOf(entry.toMap()));
        return read;
    }();
    return layouts;
}

QList<QRectF> MultiviewLayout::frames(QSizeF container, QSizeF video) const {
    const QSizeF size = QSizeF(video.width() * dimensions.width(), video.height() * dimensions.height())
                            .scaled(container, Qt::KeepAspectRatio);
    const QRectF whole = QRectF({(container.width() - size.width()) / 2, 0}, size).toAlignedRect();
    const double across = whole.width() / dimensions.width(), down = whole.height() / dimensions.height();
    QList<QRectF> frames;
    for (const QRectF& area : areas)
        frames.append({whole.x() + area.x() * across, whole.bottom() - (area.y() + area.height()) * down,
                       area.width() * across, area.height() * down});
    return frames;
}

QList<QRectF> MultiviewLayout::automaticFrames(QSizeF container, QSizeF video, int count, bool exposesFirst) {
    QList<QRectF> frames;
    double top = 0;
    if (exposesFirst && count > 0) {
        top = std::floor(container.width() * video.height() / video.width());
        frames.append({0, 0, container.width(), top});
    }
    const int rest = count - int(frames.size());
    if (top >= container.height()) return frames + QList<QRectF>(rest, QRectF(-10, -10, 5, 5)); // out of sight

    int columns = 1;
    QSizeF cell(0, 0);
    for (int tried = 1; tried <= rest; ++tried) {
        const int rows = (rest + tried - 1) / tried;
        const QSizeF fitted =
            video.scaled(container.width() / tried, (container.height() - top) / rows, Qt::KeepAspectRatio);
        if (fitted.width() <= cell.width() + 1e-9) continue;
        cell = fitted;
        columns = tried;
    }
    const double left = (container.width() - columns * cell.width()) / 2;
    for (int i = 0; i < rest; ++i)
        frames.append({{left + i % columns * cell.width(), top + i / columns * cell.height()}, cell});
    return frames;
}

} // namespace vela
