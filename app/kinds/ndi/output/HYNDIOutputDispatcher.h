#pragma once

#include "app/core/outputs/dispatch/HYOutputDispatcher.h"

namespace vela {

class NMMONDIWriter;

// A dispatcher that, as it starts, gives its writer the description of what is going to be sent. Receivers choose their
// format by how long a picture lasts, so they are always told a usual duration.
class HYNDIOutputDispatcher : public HYOutputDispatcher {
public:
    HYNDIOutputDispatcher(const Ref<HYOutputDestinationContext>& context, const Ref<HYVideoProvider>& videoProvider,
                          const Ref<NMMONDIWriter>& writer, const Ref<HYAudioProvider>& audioProvider,
                          unsigned frameRateOption);

    void startWithCompletionHandler(Completion handler) override;

protected:
    MediaTime toldDuration(const MediaTime& duration) override;

private:
    const Ref<HYOutputDestinationContext> context_;
    const Weak<HYVideoProvider> videoProvider_;
    const unsigned frameRateOption_;
    MediaTime usualDuration_, latestDuration_; // of pictures
};

} // namespace vela
