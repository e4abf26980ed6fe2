#include "platform/graphics/Text.h"

#include "platform/graphics/Canvas.h"
#include "platform/graphics/Filters.h"
#include "platform/graphics/TextLayout.h"
#include "platform/graphics/TextPicture.h"
#include "platform/threads/Queue.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <unordered_map>

namespace vela {

namespace {

using Clock = std::chrono::steady_clock;
constexpr auto textKeptFor = std::chrono::seconds(3);
constexpr auto pictureKeptFor = std::chrono::milliseconds(500);
// A text that grows needs another picture for each frame, and none of them again.
constexpr auto passingPictureKeptFor = std::chrono::milliseconds(150);

constexpr int largestPicture = 4096, tileSide = 2048;

// What was made of one text.
struct SetText {
    struct Picture {
        double scale;
        QPointF phase;
        QRect place;
        Image image;
        Clock::time_point used;
        bool wasUsedAgain = false;
    };

    explicit SetText(const Text& text) : text(text), layout(text) {
        for (auto& letter : layout.letters) extent |= letter.controlPointRect();
        for (auto& picture : layout.pictures) extent |= picture.place;
        double outline = std::max(0., text.outlineWidth);
        extent.adjust(-outline, -outline, outline, outline);
    }

    const Text text;
    const TextLayout layout;
    QRectF extent;    // of the letters and their outline
    std::mutex mutex; // for the pictures
    std::vector<Picture> pictures;
};

FilterRef shadowOf(const Text& text, double scale) {
    if (text.shadowColor.alpha() == 0) return nullptr;
    return filters::dropShadow(text.shadowColor, text.shadowOffset * scale, text.shadowRadius * scale);
}

// Where the letters may stand whose shadow falls on that place.
QRect castersOf(const Text& text, double scale, const QRect& place) {
    return filters::dropShadow(text.shadowColor, -text.shadowOffset * scale, text.shadowRadius * scale)->extent(place);
}

// The letters that reach into that place, without shadow.
Image drawLetters(const SetText& set, const QTransform& toPixels, const QRect& place) {
    auto& text = set.text;
    double outline = std::max(0., text.outlineWidth);
    QRectF within = toPixels.inverted().mapRect(QRectF(place)).adjusted(-outline, -outline, outline, outline);
    QPainterPath letters;
    letters.setFillRule(Qt::WindingFill); // strokes of a letter may overlap
    for (auto& letter : set.layout.letters) {
        if (letter.controlPointRect().intersects(within)) letters.addPath(letter);
    }
    Canvas canvas(place.size());
    canvas.setTransform(toPixels * QTransform::fromTranslate(-place.x(), -place.y()));
    if (outline > 0) {
        canvas.stroke(letters, QPen(text.outlineColor, outline * 2, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    }
    canvas.fill(letters, text.color);
    for (auto& picture : set.layout.pictures) canvas.drawImage(picture.image, picture.place);
    return canvas.picture().transformed(QTransform::fromTranslate(place.x(), place.y()));
}

// The texts of the last seconds.
class TextCache {
public:
    static TextCache& shared() {
        static auto* cache = new TextCache; // threads may draw until the process ends
        return *cache;
    }

    QSizeF size(const Text& text) { return find(text)->layout.size; }
    bool has(const Text& text) { return bool(knownText(hashOf(text), text)); }

    std::vector<Image> pictures(const Text& text, double scale, const QPointF& phase, const QRectF& visible) {
        const SetTextRef known = find(text);
        SetText& set = *known;
        std::lock_guard lock(set.mutex);
        auto now = Clock::now();
        std::erase_if(set.pictures, [&](auto& picture) { return now - picture.used > pictureKeptFor; });
        QTransform toPixels = QTransform::fromScale(scale, scale) * QTransform::fromTranslate(phase.x(), phase.y());
        FilterRef shadow = shadowOf(text, scale);
        const QRectF possible(-1e9, -1e9, 2e9, 2e9);
        QRect all = (toPixels.mapRect(set.extent) & possible).toAlignedRect().adjusted(-1, -1, 1, 1);
        if (shadow) all = shadow->extent(all);
        QSize tile(all.width() > largestPicture ? tileSide : all.width(),
                   all.height() > largestPicture ? tileSide : all.height());
        std::vector<Image> result;
        const QRect near = (visible & QRectF(all)).toAlignedRect();
        const int firstX = all.left() + (near.left() - all.left()) / tile.width() * tile.width();
        const int firstY = all.top() + (near.top() - all.top()) / tile.height() * tile.height();
        for (int y = firstY; y <= near.bottom(); y += tile.height()) {
            for (int x = firstX; x <= near.right(); x += tile.width()) {
                QRect place = QRect({x, y}, tile) & all;
                if (!visible.intersects(place)) continue;
                auto known = std::ranges::find_if(set.pictures, [&](auto& picture) {
                    return picture.scale == scale && picture.phase == phase && picture.place == place;
                });
                if (known != set.pictures.end()) {
                    known->wasUsedAgain = true;
                    known->used = now;
                    result.push_back(known->image);
                    continue;
                }
                std::erase_if(set.pictures, [&](auto& picture) {
                    return !picture.wasUsedAgain && now - picture.used > passingPictureKeptFor;
                });
                result.push_back(
                    shadow ? drawLetters(set, toPixels, castersOf(text, scale, place)).filtered(shadow).cropped(place)
                           : drawLetters(set, toPixels, place));
                set.pictures.push_back({scale, phase, place, result.back(), now});
            }
        }
        return result;
    }

private:
    using SetTextRef = std::shared_ptr<SetText>;
    struct Entry {
        SetTextRef text;
        Clock::time_point used;
    };

    static size_t hashOf(const Text& text) {
        return qHashMulti(0, text.string, text.family, text.size, text.weight, text.color.rgba());
    }

    // A long text takes a while to set, and nobody who draws another one waits for that.
    SetTextRef find(const Text& text) {
        const size_t hash = hashOf(text);
        if (SetTextRef known = knownText(hash, text)) return known;
        auto made = std::make_shared<SetText>(text);
        if (SetTextRef known = knownText(hash, text)) return known; // another thread was faster
        std::lock_guard lock(mutex_);
        texts_.emplace(hash, Entry{made, Clock::now()});
        return made;
    }

    SetTextRef knownText(size_t hash, const Text& text) {
        std::lock_guard lock(mutex_);
        const auto now = Clock::now();
        if (now - cleaned_ > textKeptFor) clean(now);
        const auto [first, last] = texts_.equal_range(hash);
        const auto known = std::find_if(first, last, [&](auto& entry) { return entry.second.text->text == text; });
        if (known == last) return nullptr;
        known->second.used = now;
        return known->second.text;
    }

    void clean(Clock::time_point now) {
        std::vector<SetTextRef> old;
        std::erase_if(texts_, [&](auto& entry) {
            const bool isOld = now - entry.second.used > textKeptFor;
            if (isOld) old.push_back(std::move(entry.second.text));
            return isOld;
        });
        cleaned_ = now;
        // Thousands of letters are not freed in the middle of a frame.
        if (!old.empty()) Queue::global(Queue::Quality::Background).async([old = std::move(old)] {});
    }

    std::mutex mutex_;
    std::unordered_multimap<size_t, Entry> texts_;
    Clock::time_point cleaned_ = Clock::now();
};

} // namespace

QSizeF Text::layoutSize() const {
    return TextCache::shared().size(*this);
}

Image Text::image(double scale) const {
    const QRectF everything(-1e9, -1e9, 2e9, 2e9);
    auto pictures = textPictures(*this, scale, {}, everything);
    if (pictures.size() < 2) return pictures.empty() ? Image() : pictures.front();
    QRectF extent;
    for (auto& picture : pictures) extent |= picture.extent();
    Canvas canvas(extent.size().toSize());
    canvas.setTransform(QTransform::fromTranslate(-extent.x(), -extent.y()));
    for (auto& picture : pictures) canvas.drawImage(picture);
    return canvas.picture().transformed(QTransform::fromTranslate(extent.x(), extent.y()));
}

std::vector<Image> textPictures(const Text& text, double scale, const QPointF& phase, const QRectF& visible) {
    return TextCache::shared().pictures(text, scale, phase, visible);
}

bool isTextSet(const Text& text) {
    return TextCache::shared().has(text);
}

} // namespace vela
