#pragma once

#include <QObject>
#include <QSize>

class QWidget;

namespace vela {

// Asks the window manager to keep a window's proportions while the user resizes it. Belongs to the window. Where there
// is no X server to ask, the window is resized freely.
class AspectLock : public QObject {
public:
    explicit AspectLock(QWidget* window);

    // `extra` is what the window has beside the content that keeps the proportions, such as a menu bar.
    void setAspect(QSize aspect, QSize extra = {0, 0});

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void tellWindowManager() const;

    QWidget* const window_;
    QSize aspect_, extra_;
};

} // namespace vela
