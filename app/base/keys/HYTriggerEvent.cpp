#include "app/base/keys/HYTriggerEvent.h"

#include "platform/data/Bundle.h"
#include "platform/ui/keyboard/KeyCodes.h"

#include <QKeyEvent>

namespace vela {

namespace {

constexpr struct Texts {
    HYTriggerEventType type;
    const char *display, *debug;
} allTexts[] = {{HYTriggerEventTypeToggleOnEvent, "Toggle on Event", " representing "},
                {HYTriggerEventTypeStartAtShowDidStart, "Live on Show Start", ": start at show did start"},
                {HYTriggerEventTypeStartAtShowWillEnd, "Live on End Trigger", ": start at show will end"},
                {HYTriggerEventTypeStopAtShowWillEnd, "Off on End Trigger", ": stop at show will end"},
                {HYTriggerEventTypeStopAtShowDidEnd, "Off on Stop Trigger", ": stop at show did end"}};

const Texts* textsOf(HYTriggerEventType type) {
    const Texts* found = std::ranges::find(allTexts, type, &Texts::type);
    return found == std::end(allTexts) ? nullptr : found;
}

QString plainDescription(const HYTriggerEvent* event) {
    return QStringLiteral("<HYTriggerEvent: 0x%1>").arg(quintptr(event), 0, 16);
}

bool isEndTrigger(qint64 type) {
    return type == HYTriggerEventTypeStartAtShowWillEnd || type == HYTriggerEventTypeStopAtShowWillEnd;
}

} // namespace

HYTriggerEvent HYTriggerEvent::triggerEventWithEvent(const QKeyEvent& event) {
    HYTriggerEvent trigger(HYTriggerEventTypeToggleOnEvent);
    trigger.representedEvent_.reset(event.clone());
    return trigger;
}

std::optional<HYTriggerEvent> HYTriggerEvent::triggerEventForTriggerEventType(qint64 type) {
    if (type == HYTriggerEventTypeNone || type == HYTriggerEventTypeToggleOnEvent) return std::nullopt;
    return HYTriggerEvent(HYTriggerEventType(type));
}

bool HYTriggerEvent::isPressOf(const NMHotkey& hotkey) const {
    if (!representedEvent_ || hotkey.isEmpty()) return false;
    // Some keyboards mark function keys and the keypad among the flags, which is no part of what the user holds.
    const quint64 held = KeyCodes::modifierFlags(KeyCodes::qtModifiers(hotkey.modifierFlags()));
    return NMHotkey::hotkeyWithEvent(*representedEvent_) == NMHotkey(hotkey.keyCode(), held);
}

bool HYTriggerEvent::inSameTriggerEventGroupWithEventType(qint64 type) const {
    return isEndTrigger(type) ? isEndTrigger(eventType_) : type == eventType_;
}

QString HYTriggerEvent::stringValue() const {
    const Texts* texts = textsOf(eventType_);
    return texts ? Bundle::main().localizedString(texts->display) : plainDescription(this);
}

QString HYTriggerEvent::debugDescription() const {
    const Texts* texts = textsOf(eventType_);
    const QString key = representedEvent_ ? NMHotkey::hotkeyWithEvent(*representedEvent_).stringValue() : QString();
    return plainDescription(this) + (texts ? texts->debug : "") + key;
}

} // namespace vela
