#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class HYSourceRepositoryOutlineView;
class Menu;
class Show;
class SourceCommands;
class SourceOutline;

// The sources panel: the first column of a show's window, with its header strip.
//
// It answers the actions "showSourceTemplates:", "removeSelectedSourceItems:", "contextMenuRemoveSource:",
// "contextMenuRemoveGroup:", "contextMenuDuplicateSource:", "renameSource:", "renameGroup:", "newGroup:",
// "toggleSourceExpanded:", "revealSourceInFinder:", "addFilterToSource:", "copySourcesAPIEndpointToClipboard:",
// "addMedia:", "addVideoSource:", "addAudioSource:", "addScreenCaptureSource:" and "addWindowCaptureSource:". The
// window hands on to it those of its menus, with `answers`, `validate` and `perform`.
class HYSourceRepositoryViewController : public ViewController {
public:
    explicit HYSourceRepositoryViewController(const Ref<Show>& document); // on the main thread
    ~HYSourceRepositoryViewController() override;
    // When the window goes away.
    void cleanup();

    // A selected group counts with all of its sources.
    bool hasSelectedSources() const;
    QVariantMap dictionaryRepresentationOfVolatileState() const;
    void restoreVolatileStateFromDictionaryRepresentation(const QVariantMap& state);

    HYSourceRepositoryOutlineView* sourcesView() const;

protected:
    void setup() override;
    QWidget* loadView() override;

private:
    Menu* makeContextMenu(QWidget* parent);

    const Weak<Show> document_;
    QWidget* column_ = nullptr; // until it is the view
    Ref<SourceOutline> outline_;
    Ref<SourceCommands> commands_;
};

} // namespace vela
