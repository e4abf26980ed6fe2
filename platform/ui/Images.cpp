#include "platform/ui/Images.h"

#include "platform/data/Bundle.h"

#include <QCache>
#include <QIconEngine>
#include <QPainter>
#include <QPixmapCache>
#include <QSvgRenderer>
#include <QWidget>
#include <atomic>
#include <cmath>
#include <mutex>

namespace vela {

namespace {

struct Drawing {
    const QSizeF size;
    const std::function<void(QPainter&)> draw;
    const int number; // names its pixels in the cache
};

class DrawnIcon : public QIconEngine {
public:
    explicit DrawnIcon(std::shared_ptr<const Drawing> drawing) : drawing_(std::move(drawing)) {}

    QIconEngine* clone() const override { return new DrawnIcon(drawing_); }
    QString key() const override { return QStringLiteral("velaDrawnIcon"); }
    bool isNull() override { return drawing_->size.isEmpty(); }
    QList<QSize> availableSizes(QIcon::Mode, QIcon::State) override { return {drawing_->size.toSize()}; }
    QSize actualSize(const QSize& size, QIcon::Mode, QIcon::State) override {
        return drawing_->size.scaled(size, Qt::KeepAspectRatio).toSize();
    }
    void paint(QPainter* painter, const QRect& rect, QIcon::Mode mode, QIcon::State state) override {
        const double scale = painter->device()->devicePixelRatio();
        QRectF target(QPointF(), drawing_->size.scaled(rect.size(), Qt::KeepAspectRatio));
        target.moveCenter(QRectF(rect).center());
        const QPixmap picture = pixmap((target.size() * scale).toSize(), mode, state);
        painter->drawPixmap(target, picture, picture.rect());
    }
    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State) override {
        const QSize pixels = drawing_->size.scaled(size, Qt::KeepAspectRatio).toSize();
        if (pixels.isEmpty()) return {};
        const bool isDisabled = mode == QIcon::Disabled;
        const QString key = QStringLiteral("velaImage %1 %2 %3 %4")
                                .arg(drawing_->number)
                                .arg(pixels.width())
                                .arg(pixels.height())
                                .arg(isDisabled);
        QPixmap picture;
        if (QPixmapCache::find(key, &picture)) return picture;
        QImage image(pixels, QImage::Format_ARGB32_Premultiplied);
        image.fill(Qt::transparent);
        QPainter painter(&image);
        painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
        painter.scale(pixels.width() / drawing_->size.width(), pixels.height() / drawing_->size.height());
        if (isDisabled) painter.setOpacity(0.4);
        drawing_->draw(painter);
        painter.end();
        picture = QPixmap::fromImage(image);
        QPixmapCache::insert(key, picture);
        return picture;
    }

private:
    const std::shared_ptr<const Drawing> drawing_;
};

QIcon iconFromSvg(const QString& path, bool isTemplate) {
    struct Source {
        explicit Source(const QString& path) : renderer(path) {}
        std::mutex mutex; // the renderer draws for one thread at a time
        QSvgRenderer renderer;
    };
    auto source = std::make_shared<Source>(path);
    if (!source->renderer.isValid()) return {};
    const QSizeF size = source->renderer.defaultSize();
    return highResolutionImage(
        size,
        [source, size](QPainter& painter) {
            std::lock_guard lock(source->mutex);
            source->renderer.render(&painter, QRectF(QPointF(), size));
        },
        isTemplate);
}

QIcon loadImage(const QString& name) {
    const Bundle& bundle = Bundle::main();
    if (const QString path = bundle.resource(name, "svg", "images/symbols"); !path.isEmpty())
        return iconFromSvg(path, true);
    if (const QString path = bundle.resource(name, "svg", "images/pictures"); !path.isEmpty())
        return iconFromSvg(path, false);
    return {};
}

// Controls ask for tinted and resized pictures each time they draw. The last ones are kept, and their pixels with them.
QIcon kept(const QIcon& image, quint64 change, const std::function<QIcon()>& make) {
    static std::mutex mutex;
    static QCache<std::pair<qint64, quint64>, QIcon> icons(500);
    const std::pair key(image.cacheKey(), change);
    {
        std::lock_guard lock(mutex);
        if (const QIcon* found = icons.object(key)) return *found;
    }
    const QIcon made = make();
    std::lock_guard lock(mutex);
    icons.insert(key, new QIcon(made));
    return made;
}

} // namespace

QIcon highResolutionImage(const QSizeF& size, std::function<void(QPainter&)> draw, bool isTemplate) {
    static std::atomic<int> count{0};
    if (size.isEmpty()) return {};
    QIcon icon(new DrawnIcon(std::make_shared<const Drawing>(size, std::move(draw), ++count)));
    icon.setIsMask(isTemplate);
    return icon;
}

QIcon imageNamed(const QString& name, const QSizeF& size, const QColor& color) {
    static std::mutex mutex;
    static QHash<QString, QIcon> images;
    if (name.isEmpty() || name.contains('/')) return {};
    QIcon image;
    {
        std::lock_guard lock(mutex);
        auto found = images.find(name);
        if (found == images.end()) found = images.insert(name, loadImage(name));
        image = *found;
    }
    if (!size.isEmpty() && size != imageSize(image)) image = imageByResizingToSize(image, size);
    return imageTintedWithColor(image, color);
}

QSizeF imageSize(const QIcon& image) {
    QSize largest(0, 0);
    for (const QSize& size : image.availableSizes())
        if (size.width() > largest.width()) largest = size;
    return largest;
}

QIcon imageTintedWithColor(const QIcon& image, const QColor& color) {
    if (image.isNull() || !color.isValid()) return image;
    return kept(image, quint64(1) << 63 | color.rgba(), [&] {
        const QSizeF size = imageSize(image);
        return highResolutionImage(size, [image, color, size](QPainter& painter) {
            drawImage(painter, QRectF(QPointF(), size), image);
            painter.setCompositionMode(QPainter::CompositionMode_SourceAtop);
            painter.fillRect(QRectF(QPointF(), size), color);
        });
    });
}

QIcon imageByResizingToSize(const QIcon& image, const QSizeF& size) {
    if (image.isNull() || size.isEmpty()) return {};
    return kept(image, quint64(size.width() * 16) << 31 | quint64(size.height() * 16), [&] {
        auto draw = [image, size](QPainter& painter) { drawImage(painter, QRectF(QPointF(), size), image); };
        return highResolutionImage(size, draw, image.isMask());
    });
}

void drawImage(QPainter& painter, const QRectF& rect, const QIcon& image, double opacity) {
    const QSizeF own = imageSize(image);
    if (own.isEmpty() || rect.isEmpty()) return;
    const QTransform transform = painter.deviceTransform();
    const QSizeF pixels(rect.width() * std::hypot(transform.m11(), transform.m12()),
                        rect.height() * std::hypot(transform.m21(), transform.m22()));
    const QPixmap picture = image.pixmap(own.scaled(pixels, Qt::KeepAspectRatioByExpanding).toSize(), 1.0);
    const double before = painter.opacity();
    const auto hints = painter.renderHints();
    painter.setOpacity(before * opacity);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawPixmap(rect, picture, picture.rect());
    painter.setOpacity(before);
    painter.setRenderHints(hints);
}

QImage bitmapOf(const QIcon& image, double resolution) {
    const QSizeF size = imageSize(image);
    QImage bitmap((size * resolution).toSize(), QImage::Format_ARGB32_Premultiplied);
    if (bitmap.isNull()) return {};
    bitmap.fill(Qt::transparent);
    bitmap.setDevicePixelRatio(resolution);
    QPainter painter(&bitmap);
    drawImage(painter, QRectF(QPointF(), size), image);
    return bitmap;
}

QIcon contentImageWithBounds(QWidget* view, const QRect& bounds, double alpha) {
    const QPixmap picture = view->grab(bounds.isEmpty() ? view->rect() : bounds);
    const QSizeF size = picture.deviceIndependentSize();
    return highResolutionImage(size, [picture, size, alpha](QPainter& painter) {
        painter.setOpacity(painter.opacity() * alpha);
        painter.drawPixmap(QRectF(QPointF(), size), picture, picture.rect());
    });
}

} // namespace vela
