#pragma once

#include "app/base/keys/NMHotkey.h"

#include <memory>

namespace vela {

// Layers and variants store these numbers as their show trigger.
enum HYTriggerEventType : qint64 {
    HYTriggerEventTypeToggleOnEvent = -1,
    HYTriggerEventTypeNone = 0,
    HYTriggerEventTypeStartAtShowDidStart = 1,
    HYTriggerEventTypeStartAtShowWillEnd = 2,
    HYTriggerEventTypeStopAtShowWillEnd = 3,
    HYTriggerEventTypeStopAtShowDidEnd = 4,
};

// Why layers, variants and layer sets should act now: a key was pressed, or the show reached a moment. A value.
class HYTriggerEvent {
public:
    static HYTriggerEvent triggerEventWithEvent(const QKeyEvent& event);
    static HYTriggerEvent triggerEventForStartAtShowDidStart() { return {HYTriggerEventTypeStartAtShowDidStart}; }
    static HYTriggerEvent triggerEventForStartAtShowWillEnd() { return {HYTriggerEventTypeStartAtShowWillEnd}; }
    static HYTriggerEvent triggerEventForStopAtShowWillEnd() { return {HYTriggerEventTypeStopAtShowWillEnd}; }
    static HYTriggerEvent triggerEventForStopAtShowDidEnd() { return {HYTriggerEventTypeStopAtShowDidEnd}; }
    // None for "no trigger" and for key presses; any other number is taken as it is.
    static std::optional<HYTriggerEvent> triggerEventForTriggerEventType(qint64 type);

    HYTriggerEventType eventType() const { return eventType_; }
    const QKeyEvent* representedEvent() const { return representedEvent_.get(); } // null unless a key was pressed
    // Whether this is a press of that key; never of the empty one.
    bool isPressOf(const NMHotkey& hotkey) const;

    // The two triggers at the end of the show are one group; each of the others is its own.
    bool inSameTriggerEventGroupWithEventType(qint64 type) const;
    bool inSameTriggerEventGroupWithEvent(const HYTriggerEvent& other) const {
        return inSameTriggerEventGroupWithEventType(other.eventType_);
    }

    QString stringValue() const; // for the user
    QString debugDescription() const;

private:
    HYTriggerEvent(HYTriggerEventType type) : eventType_(type) {}

    HYTriggerEventType eventType_;
    std::shared_ptr<const QKeyEvent> representedEvent_;
};

} // namespace vela
