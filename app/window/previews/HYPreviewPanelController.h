#pragma once

#include "platform/object/Property.h"
#include "platform/ui/ViewController.h"

namespace vela {

class HYPreviewPanel;
class Show;

// Opens and closes one panel of a show, and remembers with the show whether it was open, where, and how it looked. The
// panel is made when it is first shown. Main thread.
class HYPreviewPanelController : public Object {
public:
    // `panelID` is the key of its state in the show's volatile state.
    HYPreviewPanelController(const QString& panelID, const Ref<Show>& document);
    static void dispose(Object* object) { ViewController::dispose(object); }
    virtual void cleanup();

    // The window that the panel stays above, and whose actions it shares. Set before the panel is first shown.
    QPointer<QWidget> owner;

    // Only the controller writes these.
    Property<bool> previewPanelOpen{this, "previewPanelOpen", false};
    Property<bool> previewPanelFloatOnTop{this, "previewPanelFloatOnTop", false};
    Property<bool> previewPanelHideTitleBar{this, "previewPanelHideTitleBar", false};
    // Null until it was first shown.
    const Ref<HYPreviewPanel>& previewPanel() const { return previewPanel_; }

    bool isPanelInSight() const; // open and not minimised
    void showPreviewPanel();
    void closePreviewPanel();
    void togglePreviewPanelOpenState();
    void switchPreviewPanelToFullscreen(); // or back
    // Each switches over, also for a panel that is still to be made.
    void floatPanel();
    void hidePanelTitleBar();
    void updateWindowTitle();

    // Of the show's whole volatile state. Opens the panel when it was open, unless it would lie over that of another
    // show: then it waits for the user, and is stored as it was.
    void adjustUIToVolatileState(const QVariantMap& volatileState);
    virtual QVariantMap dictionaryRepresentationOfVolatileState() const;

protected:
    Ref<Show> hyDocument() const { return hyDocument_.lock(); }
    virtual QWidget* createContentView() = 0;
    virtual void configurePanel(HYPreviewPanel&) {}
    virtual QString windowTitle() const { return {}; }

private:
    void makePanel();
    QRect storedFrame() const;
    bool wouldCoverAnotherShow() const;
    void updateState();

    const QString panelID_;
    const Weak<Show> hyDocument_;
    Ref<HYPreviewPanel> previewPanel_;
    QVariantMap storedVolatileState_;
    Token fileObservation_;
};

// Posted with the controller as sender.
inline const QString HYPreviewPanelControllerWindowDidShowNotification =
    QStringLiteral("HYPreviewPanelControllerWindowDidShowNotification");
inline const QString HYPreviewPanelControllerWindowWillCloseNotification =
    QStringLiteral("HYPreviewPanelControllerWindowWillCloseNotification");

} // namespace vela
