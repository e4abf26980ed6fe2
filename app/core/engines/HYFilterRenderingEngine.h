#pragma once

#include "app/core/rendering/HYRenderingEngine.h"
#include "platform/frames/MediaTime.h"

#include <condition_variable>

namespace vela {

class HYFilterRenderingEngine;
class HYProtocolRenderer;
class HYSharedTextureHelper;
class RunLoopThread;

class HYFilterRenderingEngineDelegate {
public:
    virtual ~HYFilterRenderingEngineDelegate() = default;
    // On the engine's thread, after each picture whose composition wants another size than it was given.
    virtual void renderingEngineAsksForResizing(HYFilterRenderingEngine& engine, QSize size) = 0;
};

// Draws one renderer on a thread of its own, as the preview of an editor. A slow picture skips whole frames. Started
// and stopped on the main thread.
class HYFilterRenderingEngine : public HYRenderingEngine {
public:
    // The rate is the duration of a frame.
    HYFilterRenderingEngine(QSize videoSize, MediaTime frameRate);
    ~HYFilterRenderingEngine() override;

    Weak<HYFilterRenderingEngineDelegate> delegate; // set before it starts

    // Size and rate count from the next picture on. A duration that is not positive is ignored.
    void updateVideoSize(QSize size);
    void updateFrameRate(MediaTime frameRate);

    // In place of the one before. Nobody else may draw the renderer; its sources work for the preview meanwhile.
    void startRenderingWithRenderer(const Ref<HYProtocolRenderer>& renderer);
    // Waits for the picture that is being drawn. The renderer keeps its values.
    void stopRendering();
    void pauseRenderingWaitUntilPaused(bool wait, double timeout) override;
    void unpauseRendering() override;

private:
    void renderingLoop(HYProtocolRenderer& renderer);
    void renderAtTime(HYProtocolRenderer& renderer, HYSharedTextureHelper& target, double time, double duration);

    Ref<HYProtocolRenderer> renderer_;
    std::unique_ptr<RunLoopThread> thread_;
    bool shouldTriggerResetInput_ = false; // the thread's, while there is one

    std::mutex mutex_; // for the rest
    std::condition_variable changed_;
    QSize videoSize_;
    double frameDuration_ = 1.0 / 30;
    bool isRendering_ = false, isPaused_ = false, isDrawing_ = false;
};

} // namespace vela
