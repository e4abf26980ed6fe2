#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

// A small window that points at a control. It follows that control and the size that its content asks for, and
// has the keyboard while it is open. A click on the control that closes it does nothing else.
class Popover : public Object {
public:
    enum class Behavior {
        ApplicationDefined, // closes when told
        Transient,          // closes at any click outside, and by Escape
        SemiTransient,      // closes at a click outside in the window that it points into, and by Escape
    };
    enum class Edge { Left, Top, Right, Bottom };

    explicit Popover(const Ref<ViewController>& content, Behavior behavior = Behavior::Transient);
    ~Popover() override;
    static void dispose(Object* object) { ViewController::dispose(object); }

    // Points at the rectangle of the widget, from its edge; turns to another edge where the screen ends.
    void show(QWidget* at, Edge edge, const QRect& rect = {});
    // Once for each time it was shown; also when the user closes it.
    void close();
    bool isShown() const;
    // Whether it lives as a window of its own by now.
    bool isDetached() const;
    // The user may drag it off into a window of that title.
    void setDetachable(bool detachable, const QString& windowTitle = {});
    void detach();
    Ref<ViewController> content() const { return content_; }
    QWidget* window() const;
    // Who gets the keys of that window: while a popover is open on it, that one, even if the window manager has not
    // given it the keyboard yet.
    static QWindow* windowWithKeysOf(QWindow* window);

    std::function<void()> onClose, onDetach;

private:
    class Frame;
    Ref<ViewController> content_;
    Behavior behavior_;
    QPointer<Frame> frame_;
    QString detachedTitle_;
    bool detachable_ = false;
};

} // namespace vela
