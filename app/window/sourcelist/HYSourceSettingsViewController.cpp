#include "app/window/sourcelist/HYSourceSettingsViewController.h"

#include "app/base/uikit/controls/kit/TroubleRows.h"
#include "app/core/sources/HYSource.h"
#include "platform/threads/MainThread.h"

#include <QBoxLayout>
#include <QCoreApplication>
#include <QEvent>

namespace vela {

namespace {

// Tells when rows of a view have come or gone, or may break their lines elsewhere.
class LayoutWatcher : public QObject {
public:
    LayoutWatcher(QWidget* view, std::function<void()> changed) : QObject(view), changed_(std::move(changed)) {
        view->installEventFilter(this);
    }
    bool eventFilter(QObject* view, QEvent* event) override {
        if (event->type() == QEvent::LayoutRequest) changed_();
        // Whoever gives it another width is still at work.
        if (event->type() == QEvent::Resize) QCoreApplication::postEvent(view, new QEvent(QEvent::LayoutRequest));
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
    if (auto* column = qobject_cast<QVBoxLayout*>(view()->layout()); column && source())
        column->insertWidget(0, new TroubleRows(source()->troubles, view()));
    new LayoutWatcher(view(), [weak = weakOf(this)] {
        const auto self = weak.lock();
        if (const auto listener = self ? self->delegate.lock() : nullptr)
            listener->initialInspectorHeightDidChange(*self);
    });
    observers_.push_back(representedObject.observe(this, [this](const auto&) { updateView(); }));
    updateView();
}

void HYSourceSettingsViewController::updateViewOnChange(const QStringList& keyPaths) {
    const auto update = [weak = weakOf(this)] {
        if (const auto self = weak.lock(); self && self->isViewLoaded()) self->updateView();
    };
    for (const QString& path : keyPaths)
        observers_.push_back(observe("representedObject." + path, New,
                                     [update](const Change&) { dispatch_async_to_main_if_needed(update); }));
}

void HYSourceSettingsViewController::cleanUp() {
    closeCurrentPopover();
}

void HYSourceSettingsViewController::presentPopup(const Ref<ViewController>& content, QWidget* control) {
    popover_.present(content, control ? control : view(), [this] { popoverWillClose(); });
}

} // namespace vela
