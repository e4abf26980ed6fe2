#pragma once

#include "ui/ViewController.h"

namespace vela {

class OutlineView;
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
    explicit HYSourceRepositoryViewController(const Ref<Show>& document);
    ~HYSourceRepositoryViewController() override;
    // When the window goes away.
    void cleanup();

    // A selected group counts with all of its sources.
    bool hasSelectedSources() const;
    QVariantMap dictionaryRepresentationOfVolatileState() const;
    void restoreVolatileStateFromDictionaryRepresentation(const QVariantMap& state);

    OutlineView* sourcesView();

protected:
    void setup() override;
    QWidget* loadView() override;

private:
    const Weak<Show> document_;
    Ref<SourceOutline> outline_;
    Ref<SourceCommands> commands_;
};

} // namespace vela
