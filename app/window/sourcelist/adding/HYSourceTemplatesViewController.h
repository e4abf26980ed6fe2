#pragma once

#include "platform/ui/ViewController.h"

#include <map>

namespace vela {

class HYSourceTemplate;
class Picker;
class Popover;
class RemoteResourcesJob;
class Show;
struct PickerItem;

// Lets the user choose what to add to the sources panel, or drag it there: a source, a group, or files.
class HYSourceTemplatesViewController : public ViewController {
public:
    // Panels and drags belong to `panelView`, which stays when the popover has closed.
    HYSourceTemplatesViewController(const Ref<Show>& document, QWidget* panelView)
        : document_(document), panelView_(panelView) {}

    QString groupIdentifierToInsertSource; // empty: that of the source's category
    std::function<void()> closePopover;

protected:
    QWidget* loadView() override;
    void viewWillAppear() override;
    void viewDidDisappear() override;

private:
    void updateItems();
    PickerItem itemFor(const Ref<HYSourceTemplate>& sourceTemplate) const;
    void instantiate(const HYSourceTemplate& sourceTemplate);
    void drag(const HYSourceTemplate& sourceTemplate);
    void showHelp(const HYSourceTemplate& sourceTemplate, const QRect& button);
    void downloadOrRemovePackage(const HYSourceTemplate& sourceTemplate);

    struct Download {
        Ref<RemoteResourcesJob> job;
        Token observer;
    };

    const Weak<Show> document_;
    const QPointer<QWidget> panelView_;
    Picker* picker_ = nullptr;
    Ref<Popover> help_;
    std::map<QString, Download> downloads_; // by type identifier
    Token templatesObserver_;
};

} // namespace vela
