#pragma once

#include "platform/ui/Popover.h"

namespace vela {

class HYAudioMixConfiguration;

// The settings of a mix's compressor. The user can drag them off into a window, which has the mix's identifier and
// stays until it is closed or the mix is gone; only one of those is open at a time. Main thread.
class DynamicsPopover : public Object {
public:
    explicit DynamicsPopover(const Ref<HYAudioMixConfiguration>& mix) : mix_(mix) {}
    // Opens it at the control, or closes it.
    void toggle(QWidget* at);
    bool isShown() const { return popover_ && popover_->isShown(); }
    // Those windows of that very mix: shows of one origin have mixes of the same identifiers.
    static QList<QWidget*> windowsOf(const HYAudioMixConfiguration& mix);

private:
    const Weak<HYAudioMixConfiguration> mix_;
    Ref<Popover> popover_;
};

} // namespace vela
