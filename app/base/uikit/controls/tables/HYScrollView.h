#pragma once

#include <QScrollArea>
#include <functional>

namespace vela {

// A scroll area that may hand turns of the wheel on to what it lies in.
class HYScrollView : public QScrollArea {
    Q_OBJECT
public:
    explicit HYScrollView(QWidget* parent = nullptr);
    // False hands the event on.
    std::function<bool(const QWheelEvent&)> shouldScroll;

protected:
    void wheelEvent(QWheelEvent* event) override;
};

// Never scrolls by the wheel.
class HYEventForwardingScrollView : public HYScrollView {
    Q_OBJECT
public:
    explicit HYEventForwardingScrollView(QWidget* parent = nullptr);
};

} // namespace vela
