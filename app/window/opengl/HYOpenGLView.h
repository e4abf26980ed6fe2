#pragma once

#include "platform/object/Object.h"
#include "platform/ui/pictures/PictureOverlay.h"

#include <QPointer>
#include <QWindow>

namespace vela {

class ScenePainter;

// The overlay that a graphics card draws: a window that lies on a widget for as long as that is shown, lets the pointer
// through, and has holes where other widgets lie on it. It follows the user's choice of card. When the card fails it
// goes, until the widget is shown anew or a card is chosen. Belongs to the widget. Main thread.
class HYOpenGLView : public QObject {
public:
    explicit HYOpenGLView(QWidget* widget);
    ~HYOpenGLView() override;
    // May outlive the view.
    std::shared_ptr<PictureOverlay> overlay() const;

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    class Overlay;

    void commonInit();
    void openWindow();
    void followWidget();
    void end();

    QWidget* const widget_;
    const std::shared_ptr<Overlay> overlay_;
    std::shared_ptr<ScenePainter> painter_;
    QPointer<QWindow> window_;
    QPointer<QWidget> topLevel_;
    Token virtualScreenDidChangeObserver_;
};

} // namespace vela
