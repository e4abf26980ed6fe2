#pragma once

#include "app/core/rendering/HYRenderingEngine.h"
#include "app/core/rendering/HYSharedTextureHelper.h"

#include <condition_variable>

namespace vela {

class RunLoopThread;
class Show;

// An engine that draws a show on a thread of its own. While it runs, the thread keeps it alive; it holds the show
// weakly and ends by itself when that has gone. The thread stays the same from the first start to `cleanup`, since
// compositions belong to the thread that first rendered them. Started, stopped and cleaned up by one thread at a time.
class ShowEngine : public HYRenderingEngine {
public:
    ~ShowEngine() override;
    Ref<Show> document() const { return document_.lock(); }

    // The engine runs when this returns. Does nothing while it runs, and after `cleanup`.
    void startRendering();
    // Returns at once; the frame that is being drawn is finished.
    void stopRendering();
    bool renderingIsRunning() const;
    // False when it still runs after so many seconds.
    bool waitUntilStopped(double timeout);
    // Stops for good. The thread is gone afterwards, unless a frame hangs: then it goes with the engine.
    virtual void cleanup();

    // Pictures have that size from the next one on. From any thread; no pause is needed.
    void recalibrateWithSize(QSize size) { videoSize_ = size; }
    QSize videoSize() const { return videoSize_; }
    // Seconds that the last frame or pass took.
    double renderDuration() const { return renderDuration_; }

protected:
    // `globalSurface`: pictures lie in memory that other processes can map.
    ShowEngine(const Ref<Show>& document, QString threadName, bool globalSurface);

    // All that the thread does from a start to the stop.
    virtual void renderingLoop() = 0;
    // A transparent picture of that size in `textureHelper_`.
    Canvas& beginPicture(QSize size);

    HYSharedTextureHelper textureHelper_; // the thread's alone
    std::atomic<double> renderDuration_ = 0;

    mutable std::mutex stateMutex_; // for these flags, and those of subclasses; never held during a frame
    std::condition_variable stateChanged_;
    bool renderingIsRunning_ = false, renderingShouldStop_ = false;

private:
    void run();

    const Weak<Show> document_;
    const QString threadName_;
    const bool globalSurface_;
    std::atomic<QSize> videoSize_{QSize()};
    std::unique_ptr<RunLoopThread> thread_;
    bool isCleanedUp_ = false;
};

} // namespace vela
