#pragma once

#include "platform/object/Property.h"
#include "platform/ui/Actions.h"

#include <QPointer>
#include <QWidget>

namespace vela {

// Builds one view and keeps it in step with the object that it represents. Made on any thread; the view is built when
// first asked for, on the main thread, and freed there with its controller.
class ViewController : public Object, public Responder {
public:
    ViewController();
    ~ViewController() override;
    static void dispose(Object* object); // on the main thread

    Property<Ref<Object>> representedObject{this, "representedObject"};
    Property<QString> title{this, "title"};

    QWidget* view();
    bool isViewLoaded() const { return !view_.isNull(); }
    // In front of the user, as far as the window system tells.
    bool isVisible() const { return view_ && view_->isVisible(); }

    // A child belongs to this controller. With a container its view fills it.
    void addChild(const Ref<ViewController>& child, QWidget* container = nullptr);
    void removeChild(const Ref<ViewController>& child);
    void removeAllChildren();
    const QList<Ref<ViewController>>& children() const { return children_; }
    Ref<ViewController> parentController() const { return parent_.lock(); }

    // What the view would like to measure; popovers and panels follow it.
    QSize preferredContentSize() const { return preferredSize_; }
    void setPreferredContentSize(const QSize& size);
    // Runs when the preferred size changes.
    std::function<void(const QSize&)> onPreferredContentSize;

protected:
    // Answers a new view. It has no parent yet.
    virtual QWidget* loadView();
    virtual void viewDidLoad() {}
    // Around the moments when the view comes to the screen and leaves it.
    virtual void viewWillAppear() {}
    virtual void viewDidAppear() {}
    virtual void viewDidDisappear() {}

private:
    friend class ViewWatcher;
    QPointer<QWidget> view_;
    QList<Ref<ViewController>> children_;
    Weak<ViewController> parent_;
    QSize preferredSize_;
};

// Frees a widget, from the main thread. One that has been on the screen goes when its events are over.
void deleteWidget(QWidget* widget);

} // namespace vela
