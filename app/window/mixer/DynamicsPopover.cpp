#include "app/window/mixer/DynamicsPopover.h"

#include "app/base/uikit/controls/windows/Panels.h"
#include "app/core/audio/mixes/HYAudioMixConfiguration.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/WindowController.h"

namespace vela {

static constexpr const char* mixProperty = "mix"; // the very one

QList<QWidget*> DynamicsPopover::windowsOf(const HYAudioMixConfiguration& mix) {
    QList<QWidget*> windows = windowsWithIdentifier(mix.identifier);
    windows.removeIf([&](QWidget* each) { return each->property(mixProperty) != QVariant(quintptr(&mix)); });
    return windows;
}

static void openPanel(const HYAudioMixConfiguration& mix, QWidget* settings, QWidget* owner, const QPoint& place) {
    auto* panel = new HYAutoResizingPanel(owner, settings, mix.title() + " Dynamics", mix.identifier);
    panel->setAttribute(Qt::WA_DeleteOnClose);
    panel->setProperty(mixProperty, quintptr(&mix));
    const auto closeWithMix = [panel = QPointer(panel)](uint32_t mixID) {
        if (mixID != HYAudioNoMix) return;
        dispatch_async_to_main_if_needed([panel] {
            if (panel) panel->close();
        });
    };
    const auto observation = std::make_shared<Token>(mix.mixID.observe(&mix, closeWithMix));
    QObject::connect(panel, &QObject::destroyed, [observation] {});
    panel->move(place);
    panel->show();
}

void DynamicsPopover::toggle(QWidget* at) {
    if (isShown()) return popover_->close();
    const auto mix = mix_.lock();
    if (!mix || !at) return;
    for (QWidget* window : windowsOf(*mix)) window->close();

    const auto makeSettings = [](const HYAudioMixConfiguration& mix) {
        QWidget* settings = mix.dynamicsEffectViewWithSize({150, 150});
        return settings ? settings : new QWidget;
    };
    popover_ = HYPopover::autoResizingPopoverWithContentView(makeSettings(*mix));
    popover_->setDetachable(true, mix->title() + " Dynamics");
    popover_->onDetach = [popover = popover_.get(), mix = mix_, owner = QPointer(at->window()), makeSettings] {
        const QPoint place = popover->window()->pos();
        popover->close();
        if (const auto known = mix.lock()) openPanel(*known, makeSettings(*known), owner, place);
    };
    popover_->show(at, Popover::Edge::Right);
}

} // namespace vela
