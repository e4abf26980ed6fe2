#pragma once

#include "platform/frames/SampleBuffer.h"
#include "platform/object/Value.h"

namespace vela {

class HYAudioDataProvider;

class HYAudioDataProviderDelegate {
public:
    virtual ~HYAudioDataProviderDelegate() = default;
    // Called for each buffer, on the provider's own thread, one at a time.
    virtual void providerDidOutputAudioSampleBuffer(HYAudioDataProvider& provider, const SampleBufferRef& buffer) = 0;

    // For providers that deliver ahead of time: frames there is room for, frames waiting to be played, and the time of
    // what is heard now, given how many frames the provider has delivered.
    virtual uint32_t availablePrefetchAudioSampleSize() const { return 0; }
    virtual uint32_t prefetchedAudioSamples() const { return 0; }
    virtual MediaTime currentPlaybackTimeWithSampleReferenceCount(int64_t) const { return MediaTime::zero(); }
};

// Gives sound as it comes.
class HYAudioDataProvider {
public:
    virtual ~HYAudioDataProvider() = default;
    // Delegates are held weakly. Once one is removed no further call of it begins.
    virtual void addAudioDelegate(const Ref<HYAudioDataProviderDelegate>& delegate) = 0;
    virtual void removeAudioDelegate(const HYAudioDataProviderDelegate* delegate) = 0;
};

} // namespace vela
