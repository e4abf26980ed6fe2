#pragma once

#include <QWidget>
#include <functional>

namespace vela {

// The frame of a show's window. It begins in the middle of the screen, and scrolls what gets the keyboard into sight.
class HYDocumentWindow : public QWidget {
public:
    HYDocumentWindow();

    // Whether anything of it is on a screen, whenever that may have changed.
    std::function<void(bool isVisible)> didChangeOcclusion;
    std::function<void()> didBecomeKey;

protected:
    bool focusNextPrevChild(bool next) override;
    void showEvent(QShowEvent*) override;
    void changeEvent(QEvent* event) override;
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void fitScreens();
    void scrollIntoSight(QWidget* view);
};

} // namespace vela
