#include "Screenplay.h"

#include "platform/composition/OutsideCalls.h"
#include "platform/data/Files.h"
#include "platform/data/Json.h"
#include "platform/graphics/Canvas.h"

#include <QPainter>
#include <QRegularExpression>
#include <cmath>

namespace vela {

static Error failure(const QString& text) {
    return Error::describing(CocoaErrorDomain, 3840, text);
}

Result<void> Screenplay::add(const QString& assignment, const Composition& composition) {
    static const QRegularExpression form(QStringLiteral("^([^=]+)=(.*?)(?:@([0-9.]+))?$"),
                                         QRegularExpression::DotMatchesEverythingOption);
    const auto match = form.match(assignment);
    const QString key = match.captured(1), text = match.captured(2);
    if (!match.hasMatch() || !composition.inputKeys().contains(key))
        return failure(
            QStringLiteral("There is no input %1. There are: %2").arg(key, composition.inputKeys().join(", ")));
    const QVariant type = composition.attributes().value(key).toMap().value(PortAttributeTypeKey);
    QVariant value = text;
    if (type == PortTypeImage) {
        const auto data = readFile(text);
        if (!data) return data.error();
        value = *data;
    } else if (type == PortTypeStructure) {
        const auto json = readJson(text.toUtf8());
        if (!json) return json.error();
        value = *json;
    }
    changes_.emplace(match.captured(3).toDouble(), std::pair(key, value));
    return {};
}

std::vector<QImage> Screenplay::play(const CompositionRef& composition, std::vector<double> times, QSize size,
                                     double frameRate, const QImage& background) const {
    std::sort(times.begin(), times.end());
    CompositionRenderer renderer(composition);
    const std::function<bool()> yes = [] { return true; }; // its author tries it
    const PictureLoading loading(yes);
    std::vector<QImage> pictures;
    auto change = changes_.begin();
    const auto renderAt = [&](double time) {
        for (; change != changes_.end() && change->first <= time; ++change)
            renderer.setValue(change->second.second, change->second.first);
        Canvas canvas(size);
        if (!background.isNull()) canvas.drawImage(Image(background), QRectF(QPointF(), size));
        renderer.render(canvas, time);
        return canvas.finish();
    };
    qint64 frame = 0;
    for (double time : times) {
        for (; double(frame) / frameRate < time - 1e-9; ++frame) renderAt(double(frame) / frameRate);
        pictures.push_back(PixelBuffer::image(renderAt(time)));
        if (std::abs(double(frame) / frameRate - time) < 1e-9) ++frame;
    }
    return pictures;
}

QImage contactSheet(const std::vector<QImage>& pictures) {
    if (pictures.size() == 1) return pictures[0];
    const int columns = int(std::ceil(std::sqrt(double(pictures.size())))), gap = 8;
    const int rows = int((pictures.size() + columns - 1) / columns);
    const QSize cell = pictures[0].size() + QSize(gap, gap);
    QImage sheet(cell.width() * columns - gap, cell.height() * rows - gap, QImage::Format_ARGB32_Premultiplied);
    sheet.fill(Qt::black);
    QPainter painter(&sheet);
    painter.setCompositionMode(QPainter::CompositionMode_Source);
    for (int i = 0; i < int(pictures.size()); ++i)
        painter.drawImage(i % columns * cell.width(), i / columns * cell.height(), pictures[i]);
    return sheet;
}

QImage checkerboard(QSize size) {
    const int side = std::max(8, size.height() / 36);
    QImage tile(2 * side, 2 * side, QImage::Format_RGB32), board(size, QImage::Format_RGB32);
    tile.fill(QColor(90, 90, 90));
    QPainter(&tile).fillRect(0, 0, side, side, QColor(110, 110, 110));
    QPainter painter(&tile);
    painter.fillRect(side, side, side, side, QColor(110, 110, 110));
    painter.end();
    QPainter(&board).fillRect(board.rect(), QBrush(tile));
    return board;
}

} // namespace vela
