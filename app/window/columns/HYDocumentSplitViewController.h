#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class Show;

// Panes of a show's window with dividers between them. Where the user has put these is remembered among the user
// defaults, for each show under the name of the view.
class HYDocumentSplitViewController : public ViewController {
public:
    HYDocumentSplitViewController(const Ref<Show>& document, const QString& name) : document_(document), name_(name) {}
    Ref<Show> document() const { return document_.lock(); }
    QString autosaveName() const;

protected:
    void viewDidLoad() override;
    virtual QList<int> paneSizes() const = 0;
    // As they were stored, which may be anything.
    virtual void setPaneSizes(const QList<int>& sizes) = 0;
    void userDidMoveDivider();

private:
    QString defaultsKey() const { return "NSSplitView Subview Frames " + autosaveName(); }
    void restorePaneSizes();

    const Weak<Show> document_;
    const QString name_;
    Token identifierToken_;
    bool hasOwnSizes_ = false;
};

} // namespace vela
