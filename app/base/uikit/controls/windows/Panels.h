#pragma once

#include "platform/ui/Popover.h"

namespace vela {

// A window without a frame that flashes at a click, but not at a drag: for choosing a part of the screen.
class HYBorderlessWindow : public QWidget {
    Q_OBJECT
public:
    explicit HYBorderlessWindow(QWidget* parent = nullptr);

protected:
    void mousePressEvent(QMouseEvent*) override { scheduleFlash_ = true; }
    void mouseMoveEvent(QMouseEvent*) override { scheduleFlash_ = false; }
    void mouseReleaseEvent(QMouseEvent*) override;
    void paintEvent(QPaintEvent*) override;

private:
    bool scheduleFlash_ = false, isFlashing_ = false;
};

// A small window that stays above its owner, and is always as large as its content. With an identifier it remembers its
// place.
class HYAutoResizingPanel : public QWidget {
    Q_OBJECT
public:
    HYAutoResizingPanel(QWidget* owner, QWidget* contentView, const QString& title, const QString& identifier = {});

protected:
    void moveEvent(QMoveEvent*) override;
};

namespace HYPopover {

// Follows the size of the view, which it takes over.
Ref<Popover> autoResizingPopoverWithContentView(QWidget* view);

enum Content : quint64 { ShowSettings = 1, RemoteDeviceSetups = 2, SourceTemplates = 3, LayerTemplates = 4 };
// Of the window that the popover becomes when it is dragged off; empty for other numbers.
QString titleForContent(quint64 content);

} // namespace HYPopover

} // namespace vela
