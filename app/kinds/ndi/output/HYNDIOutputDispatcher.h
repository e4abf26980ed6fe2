#pragma once

#include "app/core/outputs/dispatch/HYOutputDispatcher.h"

namespace vela {

class NMMONDIWriter;

// A dispatcher that, as it starts, gives its writer the description of what is going to be sent.
class HYNDIOutputDispatcher : public HYOutputDispatcher {
public:
    HYNDIOutputDispatcher(const Ref<HYOutputDestinationContext>& context, const Ref<HYVideoProvider>& videoProvider,
                          const Ref<NMMONDIWriter>& writer, const Ref<HYAudioProvider>& audioProvider,
                          unsigned frameRateOption);

    void startWithCompletionHandler(Completion handler) override;

private:
    const Ref<HYOutputDestinationContext> context_;
    const Weak<HYVideoProvider> videoProvider_;
    const unsigned frameRateOption_;
};

} // namespace vela
