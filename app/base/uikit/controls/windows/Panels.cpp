#include "app/base/uikit/controls/windows/Panels.h"

#include "platform/ui/WindowController.h"

#include <QPainter>
#include <QTimer>
#include <QVBoxLayout>

namespace vela {

HYBorderlessWindow::HYBorderlessWindow(QWidget* parent) : QWidget(parent, Qt::Tool | Qt::FramelessWindowHint) {
    setAttribute(Qt::WA_TranslucentBackground);
}

void HYBorderlessWindow::mouseReleaseEvent(QMouseEvent*) {
    if (!std::exchange(scheduleFlash_, false)) return;
    isFlashing_ = true;
    update();
    QTimer::singleShot(100, this, [this] {
        isFlashing_ = false;
        update();
    });
}

void HYBorderlessWindow::paintEvent(QPaintEvent*) {
    if (isFlashing_) QPainter(this).fillRect(rect(), QColor(0, 0, 0, 64));
}

HYAutoResizingPanel::HYAutoResizingPanel(QWidget* owner, QWidget* contentView, const QString& title,
                                         const QString& identifier)
    : QWidget(owner, Qt::Tool) {
    setWindowTitle(title);
    setObjectName(identifier);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSizeConstraint(QLayout::SetFixedSize); // its left and top edges stay
    layout->addWidget(contentView);
    adjustSize();
    if (identifier.isEmpty() || !restoreWindowFrame(this, identifier)) placeNewWindow(this);
}

void HYAutoResizingPanel::moveEvent(QMoveEvent*) {
    if (isVisible() && !objectName().isEmpty()) saveWindowFrame(this, objectName());
}

namespace {

class Holder : public ViewController {
public:
    explicit Holder(QWidget* view) : held_(view) {}

protected:
    QWidget* loadView() override { return held_; }

private:
    QWidget* const held_;
};

} // namespace

Ref<Popover> HYPopover::autoResizingPopoverWithContentView(QWidget* view) {
    auto content = make<Holder>(view);
    content->view(); // from now on it belongs to its holder
    return make<Popover>(content, Popover::Behavior::Transient);
}

QString HYPopover::titleForContent(quint64 content) {
    switch (content) {
    case ShowSettings:
        return QStringLiteral("Show Settings");
    case RemoteDeviceSetups:
        return QStringLiteral("Remote Device Setups");
    case SourceTemplates:
        return QStringLiteral("Source Templates");
    case LayerTemplates:
        return QStringLiteral("Layer Templates");
    default:
        return {};
    }
}

} // namespace vela
