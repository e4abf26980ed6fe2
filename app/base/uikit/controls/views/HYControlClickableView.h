#pragma once

#include <QIcon>
#include <QWidget>

namespace vela {

// Whether this press stands for a right click: the left button with the control key.
bool isControlClick(const QMouseEvent& event);
// Sends the right click that the press stands for, with its context menu event, to the view.
void sendRightClick(QWidget* view, const QMouseEvent& press);

class HYControlClickableView : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;

protected:
    void mousePressEvent(QMouseEvent*) override;
};

// A row's view that knows whether the pointer is over it.
class HYMouseTrackingCellView : public QWidget {
    Q_OBJECT
public:
    explicit HYMouseTrackingCellView(QWidget* parent = nullptr);
    bool mouseInside() const { return mouseInside_; }

Q_SIGNALS:
    void mouseInsideChanged(bool isInside);

protected:
    // For subclasses that look different then.
    virtual void mouseInsideDidChange() { update(); }
    bool event(QEvent*) override;

private:
    void setMouseInside(bool isInside);
    bool mouseInside_ = false;
};

// A picture stretched over the whole view.
class NMImageBackgroundView : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;
    void setBackgroundImageName(const QString& name); // nobody calls it yet

protected:
    void paintEvent(QPaintEvent*) override;

private:
    QString name_ = QStringLiteral("FilterHeadingBackground");
};

} // namespace vela
