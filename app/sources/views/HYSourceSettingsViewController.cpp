#include "views/HYSourceSettingsViewController.h"

#include "sources/HYSource.h"
#include "ui/Popover.h"

#include <QEvent>

namespace vela {

namespace {

// Tells when rows of a view have come or gone.
class LayoutWatcher : public QObject {
public:
    LayoutWatcher(QWidget* view, std::function<void()> changed) : QObject(view), changed_(std::move(changed)) {
        view->installEventFilter(this);
    }
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::LayoutRequest) changed_();
        return false;
    }

private:
    const std::function<void()> changed_;
};

} // namespace

Ref<Show> HYSourceSettingsViewController::document() const {
    const auto shown = source();
    return shown ? shown->show() : nullptr;
}

void HYSourceSettingsViewController::viewDidLoad() {
    new LayoutWatcher(view(), [weak = weakOf(this)] {
        const auto self = weak.lock();
        if (const auto listener = self ? self->delegate.lock() : nullptr)
            listener->initialInspectorHeightDidChange(*self);
    });
    sourceObservation_ = representedObject.observe(this, [this](const auto&) { updateView(); });
    updateView();
}

void HYSourceSettingsViewController::cleanUp() {
    closeCurrentPopover();
}

void HYSourceSettingsViewController::presentPopup(const Ref<ViewController>& content, QWidget* control) {
    closeCurrentPopover();
    popover_ = make<Popover>(content, Popover::Behavior::SemiTransient);
    popover_->onClose = [weak = weakOf(this)] {
        const auto self = weak.lock();
        if (!self) return;
        self->popoverWillClose();
        self->popover_ = nullptr;
    };
    popover_->show(control ? control : view(), Popover::Edge::Right);
}

bool HYSourceSettingsViewController::closeCurrentPopover() {
    const auto popover = popover_;
    if (!popover || !popover->isShown()) return false;
    popover->close();
    return true;
}

} // namespace vela
