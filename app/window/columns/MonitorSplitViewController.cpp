#include "app/window/columns/MonitorSplitViewController.h"

#include "app/window/columns/MonitorView.h"

#include <QApplication>
#include <QMouseEvent>

namespace vela {

class MonitorSplitViewController::Column : public QWidget {
public:
    Column(QWidget* upper, MonitorView* monitor, QWidget* lower, QWidget* grip)
        : upper_(upper), lower_(lower), monitor_(monitor) {
        upper->setParent(this);
        lower->setParent(this);
        monitor->didChangeHeight = [self = QPointer<Column>(this)] {
            if (self) self->layOut();
        };
        if (!grip) return;
        grip->installEventFilter(this);
        grip->setCursor(Qt::SplitVCursor);
        for (QWidget* button : grip->findChildren<QWidget*>())
            if (button->focusPolicy() != Qt::NoFocus) button->setCursor(Qt::ArrowCursor);
    }

    void layOut() {
        if (!upper_ || !lower_) return;
        const int around = upper_->minimumSizeHint().height();
        const int wanted =
            std::max(chosenHeight ? chosenHeight : monitor_->naturalHeight(width()), monitor_->leastHeight());
        const int picture = std::clamp(wanted, 0, std::max(0, height() - around - LeastListHeight));
        const int divider = around + qRound(picture * monitor_->openness());
        upper_->setGeometry(0, 0, width(), divider);
        lower_->setGeometry(0, divider, width(), height() - divider);
    }

    int chosenHeight = 0; // of the picture; 0 until the user has dragged
    std::function<void()> didMoveDivider;

protected:
    void resizeEvent(QResizeEvent*) override { layOut(); }

    bool eventFilter(QObject*, QEvent* event) override {
        const auto* mouse = dynamic_cast<QMouseEvent*>(event);
        if (!mouse) return false;
        const int y = mouse->globalPosition().toPoint().y();
        if (event->type() == QEvent::MouseButtonPress && mouse->button() == Qt::LeftButton) {
            drag_ = Drag{y, monitor_->height()};
            return true;
        }
        if (!drag_) return false;
        if (event->type() == QEvent::MouseMove) dragTo(y);
        if (event->type() == QEvent::MouseButtonRelease && std::exchange(drag_, {})->hasMoved) didMoveDivider();
        return true;
    }

private:
    static constexpr int LeastListHeight = 200;
    struct Drag {
        int pressedAt, heightBefore;
        bool hasMoved = false;
    };

    void dragTo(int y) {
        drag_->hasMoved |= std::abs(y - drag_->pressedAt) >= QApplication::startDragDistance();
        if (!drag_->hasMoved || monitor_->isCollapsed()) return;
        chosenHeight = std::max(1, drag_->heightBefore + y - drag_->pressedAt);
        layOut();
    }

    const QPointer<QWidget> upper_, lower_;
    MonitorView* const monitor_;
    std::optional<Drag> drag_;
};

QWidget* MonitorSplitViewController::split(const Ref<ViewController>& upper, MonitorView* monitor,
                                           const Ref<ViewController>& lower, QWidget* grip) {
    addChild(upper);
    addChild(lower);
    column_ = new Column(upper->view(), monitor, lower->view(), grip);
    column_->didMoveDivider = [this] { userDidMoveDivider(); };
    return column_;
}

QList<int> MonitorSplitViewController::paneSizes() const {
    return {column_->chosenHeight};
}

void MonitorSplitViewController::setPaneSizes(const QList<int>& sizes) {
    column_->chosenHeight = sizes.first();
    column_->layOut();
}

} // namespace vela
