#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class HeaderStrip;
class MonitorView;
class Show;

// A pane with a header strip and, below it, a picture of the show. A click on the header folds the picture away.
class MonitorViewController : public ViewController {
public:
    explicit MonitorViewController(const Ref<Show>& document) : document_(document) {}
    // Lets go of the engine, and observes nothing any more.
    virtual void cleanup();

    MonitorView* monitor();
    HeaderStrip* header();
    bool isCollapsed();
    void setCollapsed(bool collapsed, bool animated = true);

    QVariantMap volatileStateDictionaryRepresentation();
    void restoreVolatileStateFromDictionaryRepresentation(const QVariantMap& state);

protected:
    Ref<Show> document() const { return document_.lock(); }
    // For `loadView`; more may be added to its layout.
    QWidget* makeView(const QColor& background, int leastPictureWidth);
    virtual void didChangeCollapsed() {}

    std::vector<Token> observations_;

private:
    const Weak<Show> document_;
    HeaderStrip* header_ = nullptr;
    MonitorView* monitor_ = nullptr;
};

} // namespace vela
