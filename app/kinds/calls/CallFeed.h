#pragma once

#include "app/core/outputs/providers/HYVideoProvider.h"

namespace vela {

class HYAudioMixConfiguration;
class HYAudioProvider;
class MixReader;
class RTSRemoteCommunicator;

// Carries pictures and a mix into a call room with the least delay, for as long as it lives. It follows the provider
// to another mix. Made on the main thread; its work goes on while that is busy.
class CallFeed : public Object {
public:
    CallFeed(std::shared_ptr<RTSRemoteCommunicator> room, const Ref<HYAudioProvider>& audioProvider);
    ~CallFeed() override;

    // From any thread; never waits.
    void addFrame(const FrameSupplier& supplier);

protected:
    void setup() override;

private:
    void sendSound();

    const std::shared_ptr<RTSRemoteCommunicator> room_;
    const Ref<HYAudioProvider> audioProvider_;
    const Queue pictureQueue_{QStringLiteral("CallFeed.pictures"), Queue::Serial, Queue::Quality::UserInitiated};
    const Queue soundQueue_{QStringLiteral("CallFeed.sound"), Queue::Serial, Queue::Quality::UserInteractive};
    std::atomic<int> framesInFlight_ = 0;
    Timer timer_;

    // The sound queue's.
    Ref<HYAudioMixConfiguration> mix_;
    std::unique_ptr<MixReader> reader_;
    uint64_t begin_ = 0;
};

} // namespace vela
