#include "app/core/rendering/HYRenderingEngine.h"

#include <QScopeGuard>

namespace vela {

namespace {

// A delegate that hangs must not fill the memory with pictures.
constexpr int mostFramesOnTheirWay = 8;

bool isMovement(int type) {
    return type == RendererEvent::MouseMoved || type == RendererEvent::LeftMouseDragged ||
           type == RendererEvent::RightMouseDragged || type == RendererEvent::OtherMouseDragged;
}

bool isForCompositions(int type) {
    return (type >= RendererEvent::LeftMouseDown && type <= RendererEvent::KeyUp) ||
           (type >= RendererEvent::OtherMouseDown && type <= RendererEvent::OtherMouseDragged);
}

} // namespace

void HYRenderingEngine::setup() {
    Object::setup();
    frameQueue_ = Queue(instanceName(QStringLiteral("frameQueue")));
}

PixelBufferRef HYRenderingEngine::latestFrame() const {
    std::lock_guard lock(mutex_);
    return latestFrame_;
}

CursorName HYRenderingEngine::latestCursor() const {
    std::lock_guard lock(mutex_);
    return latestCursor_;
}

void HYRenderingEngine::pushEvent(const RendererEvent& event, QPointF location, QSizeF viewSize) {
    if (!isForCompositions(event.type)) return;
    std::lock_guard lock(mutex_);
    if (isMovement(event.type) && !events_.empty() && isMovement(events_.back().event->type)) events_.pop_back();
    events_.push_back({event, QPointF(location.x() / viewSize.width(), location.y() / viewSize.height())});
}

RenderArguments HYRenderingEngine::popEvent() {
    std::lock_guard lock(mutex_);
    if (events_.empty()) return {};
    const auto pop = qScopeGuard([this] { events_.pop_front(); });
    return events_.front();
}

QSize HYRenderingEngine::seenSize(QSize picture) const {
    QSize seen(0, 0);
    for (const auto& delegate : delegates_.all())
        if (const QSize room = delegate->room().value_or(picture); !room.isEmpty())
            seen = seen.expandedTo(picture.scaled(room, Qt::KeepAspectRatio));
    return seen;
}

void HYRenderingEngine::notifyDelegatesWithFrame(const PixelBufferRef& frame, const CursorName& cursor) {
    PixelBufferRef before = frame; // freed outside the lock
    bool hasCursorChanged;
    {
        std::lock_guard lock(mutex_);
        latestFrame_.swap(before);
        if (before != frame) hasNews_ = true;
        hasCursorChanged = std::exchange(latestCursor_, cursor) != cursor;
    }
    if (hasCursorChanged) {
        Queue::main().async([weak = weakOf(this), cursor] {
            if (const auto self = weak.lock())
                for (const auto& delegate : self->delegates_.all()) delegate->didChangeCursor(*self, cursor);
        });
    }
    if (!hasNews_ || framesOnTheirWay_ >= mostFramesOnTheirWay || delegates_.isEmpty()) return;
    hasNews_ = false;
    ++framesOnTheirWay_;
    frameQueue_.async([weak = weakOf(this), frame] {
        const auto self = weak.lock();
        if (!self) return;
        --self->framesOnTheirWay_;
        for (const auto& delegate : self->delegates_.all()) delegate->didRenderFrame(*self, frame);
    });
}

} // namespace vela
