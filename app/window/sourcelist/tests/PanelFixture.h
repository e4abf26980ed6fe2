// A sources panel on the screen, for a bare show.
#pragma once

#include "app/core/sources/tests/RepositoryFixture.h"
#include "app/window/sourcelist/HYSourceRepositoryViewController.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryCellView.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryOutlineView.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Menu.h"

namespace vela::testing {

class PanelTest : public RepositoryTest {
protected:
    PanelTest() {
        undo->setGroupsByEvent(true);
        panel = make<HYSourceRepositoryViewController>(show);
        panel->view()->resize(248, 900);
        panel->view()->show();
        list = panel->sourcesView();
    }
    ~PanelTest() override {
        Alert::setAnswerer({});
        panel->cleanup();
        repository->cleanup();
    }

    // "Video(a b c) Audio(d)"
    void fill() const {
        for (const char* name : {"a", "b", "c"}) add(name);
        add("d", int(HYSourceCategory::Audio));
    }
    // A source by its name, or a group.
    Ref<Object> item(const QString& name) const {
        for (const HYSourceGroup& each : repository->groups.sourceGroups())
            if (each.groupItem->name() == name) return each.groupItem;
        return find(name);
    }
    void select(const QStringList& names) const {
        QList<int> rows;
        for (const QString& name : names) rows.append(list->rowOf(item(name)));
        list->selectRows(rows);
    }
    HYSourceRepositoryCellView* cellOf(const Ref<Object>& source) const {
        return qobject_cast<HYSourceRepositoryCellView*>(list->viewAt(list->rowOf(source)));
    }
    // Ends the step that is being made, and answers its name.
    std::string lastStep() const {
        EXPECT_TRUE(spinUntil([this] { return undo->groupingLevel() == 0; }));
        return undo->canUndo() ? undo->undoActionName().toStdString() : "nothing";
    }

    Ref<HYSourceRepositoryViewController> panel;
    HYSourceRepositoryOutlineView* list = nullptr;
};

} // namespace vela::testing
