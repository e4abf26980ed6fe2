#pragma once

#include "app/base/uikit/values/HYAudioMeterValues.h"
#include "app/core/outputs/HYWriterOutputDestination.h"

namespace vela {

// An output as the multiview and image wells see it: like a hidden source that can't be changed. One is made wherever
// it is needed, so compare the outputs. Used on the main thread; "videoFrame" changes on the thread that brings it.
class HYOutputDestinationAsSource : public Object, public HYProgramRenderingEngineDelegate, public HYSourceDelegate {
public:
    explicit HYOutputDestinationAsSource(const Ref<HYOutputDestination>& output);
    ~HYOutputDestinationAsSource() override;

    // The output, which is not kept: null once it has gone.
    Ref<HYOutputDestination> outputDestination() const { return output_.lock(); }
    QString identifier() const { return identifier_; }
    QString name() const;
    bool hasVideo() const;
    bool hasAudio() const;
    bool hideFromSourceRepository() const { return true; }

    // Only read. The tally is that of the program while the output is live; the picture moves while this is active.
    Property<HYTallyState> tallyState{this, "tallyState", HYTallyStateOff};
    Property<bool> hasPTZSupport{this, "hasPTZSupport"};
    ListProperty<QVariant> ptzPositions{this, "ptzPositions"};
    Property<VideoFrameRef> videoFrame{this, "videoFrame"};
    // What feeds the output in place of the program, while this is active. From any thread.
    Ref<HYSource> videoSource() const { return videoSource_().lock(); }
    // Of the mix that the output takes; none without one.
    std::optional<HYAudioMeterValues> levelMeterAverage() const;

    // Calls nest. A source that feeds the output runs for the preview meanwhile.
    void activate();
    void deactivate();

    void didRenderFrame(HYProgramRenderingEngine& engine, const RenderedFrameRef& frame) override;
    void videoSourceDidReceiveFrame(HYSource& source, const VideoFrameRef& frame) override;

protected:
    void setup() override;

private:
    Ref<HYVideoProvider> videoProvider() const;
    Ref<HYAudioProvider> audioProvider() const;
    void connect();
    void disconnect();

    const Weak<HYOutputDestination> output_;
    const QString identifier_;
    int activations_ = 0;
    Weak<HYProgramRenderingEngine> engine_;
    Property<Weak<HYSource>> videoSource_{this, "videoSource"};
    Token stateToken_, choiceToken_;
};

} // namespace vela
