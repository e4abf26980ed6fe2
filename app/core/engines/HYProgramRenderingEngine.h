#pragma once

#include "app/core/engines/ShowEngine.h"
#include "app/core/rendering/HYRenderedVideoFrame.h"
#include "platform/object/Property.h"
#include "platform/threads/EngineDrift.h"

namespace vela {

class HYProgramRenderingEngine;
class ProgramClock;
class ProgramComposer;

// Somebody who takes every frame of the program: the way to the outputs.
class HYProgramRenderingEngineDelegate {
public:
    virtual ~HYProgramRenderingEngineDelegate() = default;
    // On the program's thread, without the rendering lock. The next frame waits for it: keep the frame and return.
    virtual void didRenderFrame(HYProgramRenderingEngine& engine, const RenderedFrameRef& frame) = 0;
};

// The clock of a show. For each slot of the frame rate it draws the live layers into one picture and hands that to the
// outputs; a picture that came too late stands for all the slots that it took. It sets the show's master render time
// and asks the preview engine for a pass. The rendering lock, which it holds while it draws, is the layer stack's.
class HYProgramRenderingEngine : public ShowEngine {
public:
    // Takes size and frame rate from the show's settings, when there are any.
    explicit HYProgramRenderingEngine(const Ref<Show>& document);
    ~HYProgramRenderingEngine() override;

    // The duration of a frame, from the next slot on. What is no positive time changes nothing.
    void adjustFrameRate(const MediaTime& frameDuration);
    MediaTime frameRate() const;

    // The frame that is being drawn is still delivered. Then the clock and the preview go on, but nothing is drawn or
    // delivered, and time stamps stand still. One unpause ends any number of pauses.
    void pauseRenderingWaitUntilPaused(bool wait, double timeout) override;
    void unpauseRendering() override;

    // Held weakly. When `remove` has returned, no call is running or begins, unless it was called from inside one.
    void addProgramRenderingDelegate(const Ref<HYProgramRenderingEngineDelegate>& delegate);
    void removeProgramRenderingDelegate(const HYProgramRenderingEngineDelegate* delegate);
    // The first frame that was made of the latest picture; null before there is one.
    RenderedFrameRef lastRenderedVideoFrame() const;
    // Frames delivered so far, repeated ones included.
    uint64_t totalFrameCount() const { return totalFrameCount_; }

    // For the compositions of the next frame that has a live layer: `data` with the type as "id". From any thread.
    void storeEvent(const QString& type, const QVariantMap& data = {});

    // The picture of the live layers at that master time, as the clock asks for it in each slot; null without memory.
    // For an engine that is never started, always from the same thread.
    PixelBufferRef renderOutputAtTime(double time);

    // Which part of a frame's time the drawing takes. Changes on the main thread, twice a second at most.
    Property<double> workLoad{this, "workLoad", 0.0, &HYProgramRenderingEngine::workLoadDidChange};
    // How far the time stamps have fallen behind the host's clock.
    EngineDrift drift;

private:
    friend class ProgramComposer;
    enum class Pause { None, Requested, Paused };

    void renderingLoop() override;
    void renderSlot(MediaTime& timeStamp);
    void deliver(const PixelBufferRef& picture, int64_t copies, MediaTime& timeStamp);
    void reportWorkLoad(uint64_t begin, uint64_t end);
    void workLoadDidChange();
    QVariantList takeEvents();

    double workLoadBefore_ = 0; // the main thread's

    // The thread's alone.
    const std::unique_ptr<ProgramClock> clock_;
    const std::unique_ptr<ProgramComposer> composer_;
    uint64_t lastRenderDurationUpdateCPUTime_ = 0;

    // Under the state's mutex.
    Pause pause_ = Pause::None;
    MediaTime frameRate_{1, 30};
    RenderedFrameRef lastRenderedVideoFrame_;
    QVariantList collectedEvents_;

    std::atomic<uint64_t> totalFrameCount_ = 0;
    std::recursive_mutex deliveryMutex_; // held while delegates are called
    WeakList<HYProgramRenderingEngineDelegate> renderedFrameDelegates_;
};

} // namespace vela
