#include "app/core/engines/FrameInputs.h"

#include "app/core/rendering/compositions/HYRenderer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "platform/data/Values.h"
#include "platform/threads/Queue.h"
#include "platform/ui/keyboard/KeyCodes.h"

#include <QGuiApplication>

namespace vela {

// Only the main thread may look at the keyboard, and no frame waits for it: this is what it last answered.
static unsigned heldModifierFlags() {
    static std::atomic<unsigned> flags = 0;
    static std::atomic<bool> isAsked = false;
    if (!isAsked.exchange(true)) {
        Queue::main().async([] {
            const bool isActive = QGuiApplication::applicationState() == Qt::ApplicationActive;
            flags = isActive ? KeyCodes::currentModifierFlags() : 0;
            isAsked = false;
        });
    }
    return flags;
}

void feedInput(HYRenderer& renderer, const QString& key, const QVariant& value) {
    if (renderer.inputKeys().contains(key)) renderer.feedValue(value, key);
}

void feedModifierKeys(HYRenderer& renderer, const RenderArguments& arguments) {
    static const std::pair<QString, unsigned> inputs[] = {
        {HYProtocolInputKeyboardModifierShift, RendererEvent::Shift},
        {HYProtocolInputKeyboardModifierAlternate, RendererEvent::Alternate},
        {HYProtocolInputKeyboardModifierControl, RendererEvent::Control},
        {HYProtocolInputKeyboardModifierCommand, RendererEvent::Command},
        {HYProtocolInputKeyboardModifierFunction, RendererEvent::Function}};
    for (const auto& [key, mask] : inputs) {
        if (!renderer.inputKeys().contains(key)) continue;
        renderer.feedValue(bool((arguments.event ? arguments.event->modifierFlags : heldModifierFlags()) & mask), key);
    }
}

std::optional<bool> outputFlag(const HYRenderer& renderer, const QString& key) {
    if (!renderer.outputKeys().contains(key)) return std::nullopt;
    return boolValue(renderer.valueForOutputKey(key)).value_or(false);
}

} // namespace vela
