#pragma once

#include "platform/composition/RenderArguments.h"
#include "platform/frames/PixelBuffer.h"
#include "platform/object/Object.h"
#include "platform/object/WeakList.h"
#include "platform/threads/Queue.h"

#include <deque>

namespace vela {

class HYRenderingEngine;

// The mouse cursor that compositions ask for, as cursorWithName knows it; none when they don't ask.
using CursorName = std::optional<QString>;

// Somebody who shows an engine's pictures.
class HYRenderingEngineDelegate {
public:
    virtual ~HYRenderingEngineDelegate() = default;
    // For each new picture, on the engine's frame queue, in order. Some are left out while the delegates are several
    // behind, but never the latest.
    virtual void didRenderFrame(HYRenderingEngine&, const PixelBufferRef&) {}
    // On the main thread.
    virtual void didChangeCursor(HYRenderingEngine&, const CursorName&) {}
    // The room that it has for a picture, in pixels, so that none need be drawn larger; empty while it shows none, and
    // without an answer it takes them as large as they come. From any thread.
    virtual std::optional<QSize> room() const { return {}; }
};

// What all engines have in common: pictures go out to views, and mouse and keys come in for the compositions. Safe from
// any thread; the thread that renders never waits for a delegate.
class HYRenderingEngine : public Object {
public:
    // Null until the first frame.
    PixelBufferRef latestFrame() const;
    CursorName latestCursor() const;

    // Held weakly. One that is removed may still get a frame that was on its way.
    void addDelegate(const Ref<HYRenderingEngineDelegate>& delegate) {
        delegates_.add(delegate);
        hasNews_ = true;
    }
    void removeDelegate(const HYRenderingEngineDelegate* delegate) { delegates_.remove(delegate); }

    // `location` counts from the bottom left of a view of that size. Only mouse buttons, movements and keys are taken;
    // of movements in a row the last one stays.
    void pushEvent(const RendererEvent& event, QPointF location, QSizeF viewSize);

    virtual void pauseRenderingWaitUntilPaused(bool /*wait*/, double /*timeout*/) {}
    virtual void unpauseRendering() {}

protected:
    void setup() override;
    // The oldest event with its place, for one render; empty when none waits.
    RenderArguments popEvent();
    // How large the delegates see a picture of that size at most; empty when none of them sees it.
    QSize seenSize(QSize picture) const;
    // Makes it the latest frame, too.
    void notifyDelegatesWithFrame(const PixelBufferRef& frame, const CursorName& cursor);

private:
    WeakList<HYRenderingEngineDelegate> delegates_;
    Queue frameQueue_;
    std::atomic<int> framesOnTheirWay_ = 0;
    std::atomic<bool> hasNews_ = false; // a delegate has not heard of the latest frame

    mutable std::mutex mutex_; // for the rest
    PixelBufferRef latestFrame_;
    CursorName latestCursor_;
    std::deque<RenderArguments> events_;
};

} // namespace vela
