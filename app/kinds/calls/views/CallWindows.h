#pragma once

#include "app/core/show/ShowAttachment.h"

#include <map>

namespace vela {

class HYWebRTCOutputDestination;
class WindowController;

// A show's windows for calls: the one with the settings of the guests' page, and a host window for each output, which
// closes when that stops. Main thread.
class CallWindows : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;
    void showVelaDialSettings();
    // Only while the output runs.
    static void showHostWindow(const Ref<HYWebRTCOutputDestination>& output);
    void cleanup() override;

    Ref<WindowController> velaDialDefaultsWindowController; // null until it was shown

private:
    struct HostWindow {
        Ref<WindowController> controller;
        Token stopObservation;
    };
    std::map<QString, HostWindow> hostWindows_; // by the output's uuid
};

} // namespace vela
