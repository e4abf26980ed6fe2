#include "platform/ui/ViewController.h"

#include "platform/threads/MainThread.h"

#include <QEvent>
#include <QVBoxLayout>

namespace vela {

// Hears when the view is shown and hidden.
class ViewWatcher : public QObject {
public:
    ViewWatcher(QWidget* view, ViewController* controller) : QObject(view), controller_(weakOf(controller)) {
        view->installEventFilter(this);
    }
    bool eventFilter(QObject*, QEvent* event) override {
        auto controller = controller_.lock();
        if (!controller || (event->type() != QEvent::Show && event->type() != QEvent::Hide)) return false;
        if (event->type() == QEvent::Hide) {
            controller->viewDidDisappear();
            return false;
        }
        controller->viewWillAppear();
        Queue::main().async([weak = controller_] {
            auto shown = weak.lock();
            if (shown && shown->isVisible()) shown->viewDidAppear();
        });
        return false;
    }

private:
    Weak<ViewController> controller_;
};

ViewController::ViewController() = default;

ViewController::~ViewController() {
    removeAllChildren(); // whoever else has them keeps their views
    deleteWidget(view_);
}

void ViewController::dispose(Object* object) {
    if (isMainThread()) return delete object;
    Queue::main().async([object] { delete object; });
}

QWidget* ViewController::loadView() {
    return new QWidget;
}

QWidget* ViewController::view() {
    if (view_) return view_;
    Q_ASSERT(isMainThread());
    view_ = loadView();
    if (view_->objectName().isEmpty()) view_->setObjectName(className());
    setWidget(view_);
    new ViewWatcher(view_, this);
    viewDidLoad();
    return view_;
}

void ViewController::addChild(const Ref<ViewController>& child, QWidget* container) {
    if (auto former = child->parentController()) former->children_.removeOne(child);
    child->parent_ = weakOf(this);
    children_.append(child);
    if (!container) return;
    if (!container->layout()) {
        auto* layout = new QVBoxLayout(container);
        layout->setContentsMargins(0, 0, 0, 0);
        layout->setSpacing(0);
    }
    container->layout()->addWidget(child->view());
    child->view()->show();
}

void ViewController::removeChild(const Ref<ViewController>& child) {
    if (!children_.removeOne(child)) return;
    child->parent_.reset();
    if (!child->view_) return;
    child->view_->hide();
    child->view_->setParent(nullptr);
}

void ViewController::removeAllChildren() {
    while (!children_.isEmpty()) removeChild(Ref<ViewController>(children_.last()));
}

void ViewController::setPreferredContentSize(const QSize& size) {
    preferredSize_ = size;
    if (onPreferredContentSize) onPreferredContentSize(size);
}

void deleteWidget(QWidget* widget) {
    if (!widget) return;
    // A window that is closed counts as not created again.
    const bool isClosed = widget->isWindow() && widget->testAttribute(Qt::WA_WState_ExplicitShowHide);
    if (!widget->testAttribute(Qt::WA_WState_Created) && !isClosed) return delete widget;
    // The widget has been on screen, so one of its own events, or of the window below, may be under way: it goes when
    // that is over. Whom its signals would tell has gone.
    QObjectList silenced{widget};
    for (qsizetype i = 0; i < silenced.size(); ++i) {
        silenced[i]->blockSignals(true);
        for (QObject* child : silenced[i]->children())
            if (!child->isWidgetType() || !static_cast<QWidget*>(child)->isWindow()) silenced.append(child);
    }
    widget->setObjectName({}); // nor does anybody find it
    widget->hide();
    if (!widget->isWindow()) widget->setParent(nullptr); // out of its layout
    widget->deleteLater();
}

} // namespace vela
