#pragma once

#include "app/window/sourcelist/PopoverSlot.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryCellViewDelegate.h"
#include "platform/object/Object.h"
#include "platform/ui/Actions.h"

namespace vela {

class HYSource;
class HYSourceTemplatesViewController;
class Show;
class SourceOutline;

// What the menus and buttons of the sources panel do. Each change is one step of undo, with its name.
class SourceCommands : public Object, public HYSourceRepositoryCellViewDelegate {
public:
    struct Command {
        QString action;
        std::function<void()> run;
        Responder::Validate validate; // empty: always enabled
    };

    // The picker points at the button.
    SourceCommands(const Ref<Show>& show, Ref<SourceOutline> outline, QWidget* addSourcesButton);
    // The commands, which refer to this object.
    QList<Command> commands();
    void closePopover() { popover_.close(); }

    void cellViewAddFilter(HYSourceRepositoryCellView& cell) override;
    void cellViewConfigureFilter(HYSourceRepositoryCellView& cell, int index, QWidget* anchor) override;
    void cellViewRemoveFilter(HYSourceRepositoryCellView& cell, int index) override;
    void cellViewMoveFilter(HYSourceRepositoryCellView& cell, int from, int to) override;
    void cellViewCopyFiltersAPIEndpoint(HYSourceRepositoryCellView& cell, int index) override;

protected:
    void setup() override;

private:
    using Items = QList<Ref<Object>>;

    QList<Command> sourceCommands();
    QList<Command> groupCommands();
    QList<Command> addingCommands();
    template <typename T> QList<Ref<T>> targets() const;
    template <typename T> Ref<T> firstTarget() const;
    Ref<Show> show() const { return show_.lock(); }

    void removeSourcesAndGroups(const Items& items);
    void duplicateSource();
    void newGroup();
    void startRenaming(const Ref<Object>& item);
    void toggleSourceExpanded();
    QString pathToReveal() const; // empty when the one target has no file
    void showSourceTemplates();

    const Weak<Show> show_;
    const Ref<SourceOutline> outline_;
    QWidget* const addSourcesButton_;
    Ref<HYSourceTemplatesViewController> picker_; // kept, because a drag that begins in it outlasts its popover
    PopoverSlot popover_;
    Weak<HYSource> filteredSource_; // whose filter the popover edits
    std::vector<Token> observers_;
};

} // namespace vela
