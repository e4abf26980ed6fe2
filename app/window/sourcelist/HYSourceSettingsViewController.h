#pragma once

#include "app/window/sourcelist/PopoverSlot.h"
#include "platform/ui/ViewController.h"

namespace vela {

class HYSource;
class HYSourceSettingsViewController;
class Show;

class HYSourceSettingsViewControllerDelegate {
public:
    virtual ~HYSourceSettingsViewControllerDelegate() = default;
    virtual void initialInspectorHeightDidChange(HYSourceSettingsViewController& controller) = 0;
};

// The settings of a kind of source, shown in its card in the sources panel, about 200 points wide. A kind derives from
// it, builds a `Form` in `loadView` and adds itself with `addView<Source, Controller>()`. The source is the represented
// object, from before the view is loaded. The card follows the height of the view by itself.
class HYSourceSettingsViewController : public ViewController {
public:
    Weak<HYSourceSettingsViewControllerDelegate> delegate;

    // As the class for which the view was added, or one of its bases.
    template <typename T = HYSource> Ref<T> source() const { return std::static_pointer_cast<T>(representedObject()); }
    Ref<Show> document() const; // the source's

    // Refreshes what is not bound. Called when the view has loaded, and for another source.
    virtual void updateView() {}
    // The source or the window goes: closes what is open. Overrides call this too.
    virtual void cleanUp();

protected:
    void viewDidLoad() override;
    // From now on each change of these key paths of the source calls `updateView`, on the main thread.
    void updateViewOnChange(const QStringList& keyPaths);
    // Shows the content in a popover at the right of the control, in place of one that is open.
    void presentPopup(const Ref<ViewController>& content, QWidget* control);
    // False when none was open.
    bool closeCurrentPopover() { return popover_.close(); }
    virtual void popoverWillClose() {}

private:
    PopoverSlot popover_;
    std::vector<Token> observers_;
};

} // namespace vela
