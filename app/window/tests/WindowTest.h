#pragma once

#include "DocumentTest.h"
#include "app/window/DocumentWindows.h"
#include "app/window/HYDocumentWindowController.h"
#include "platform/ui/Menu.h"

namespace vela::testing {

// A show with its window.
struct WindowTest : DocumentTest {
    Ref<HYDocument> show;

    void SetUp() override {
        DocumentTest::SetUp();
        setHasDisplay(true);
    }
    void TearDown() override {
        DocumentTest::TearDown();
        setHasDisplay(false);
    }

    void reopen() {
        show = open(path);
        show->showWindows();
    }
    Ref<DocumentWindows> windows() const { return show->attachment<DocumentWindows>(); }
    HYDocumentWindowController& window() const { return *windows()->windowController; }
    template <typename T = QWidget> T* find(const QString& name) const {
        return dynamic_cast<T*>(window().window()->findChild<QWidget*>(name));
    }

    // The title of the action's menu item, in brackets while it is disabled.
    QString offered(const QString& action) const {
        MenuItem item(action, action);
        Responder* target = Actions::target(action, window().window());
        const bool isEnabled = target && target->validate(action, item);
        return isEnabled ? item.title() : '(' + item.title() + ')';
    }
    bool isEnabled(const QString& action) const { return !offered(action).startsWith('('); }
    void choose(const QString& action) const {
        ASSERT_TRUE(isEnabled(action)) << qPrintable(action);
        Actions::send(action, {window().window()});
        endTurn();
    }
};

} // namespace vela::testing
