#include "app/kinds/social/views/HYCommentsWindowController.h"

#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/windows/SharedWindows.h"
#include "app/core/document/HYDocument.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/show/ShowWindow.h"
#include "app/kinds/social/views/HYCommentsTabViewController.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/MainThread.h"

namespace vela {

namespace {

struct CommentsWindow : ShowAttachment {
    using ShowAttachment::ShowAttachment;
    void takeOver(ShowAttachment& before) override {
        const auto& former = static_cast<const CommentsWindow&>(before).commentsWindowController;
        wasOpen_ = former && former->isVisible();
    }
    void showWindows() override {
        if (std::exchange(wasOpen_, false)) HYCommentsWindowController::showCommentsWindow(*show());
    }
    void cleanup() override {
        if (const auto controller = std::exchange(commentsWindowController, nullptr)) controller->close();
    }
    Ref<HYCommentsWindowController> commentsWindowController;

private:
    bool wasOpen_ = false; // with the show in whose place this one comes
};

Ref<HYDocument> currentShow() {
    return HYDocumentController::sharedDocumentController().currentDocument();
}

void showCurrent(const ActionSender&) {
    if (const auto show = currentShow()) HYCommentsWindowController::showCommentsWindow(*show);
}

const bool kept = addShowAttachment<CommentsWindow>();
const bool added = addMenuEntry({"Window", 23, "Comments", "showCommentsWindow:"}, showCurrent,
                                [](MenuItem&) { return currentShow() != nullptr; });

} // namespace

Ref<HYCommentsWindowController> HYCommentsWindowController::showCommentsWindow(const Show& show) {
    const auto keeper = show.attachment<CommentsWindow>();
    auto& controller = keeper->commentsWindowController;
    if (!controller) controller = make<HYCommentsWindowController>(keeper->show());
    showWindowOf(*controller);
    return controller;
}

void HYCommentsWindowController::windowDidLoad() {
    const auto show = show_.lock();
    setContentController(make<HYCommentsTabViewController>(show->attachment<CommentStore>()));
    window()->setMinimumSize(360, 300);
    window()->resize(420, 560);
    setFrameAutosaveName("HYCommentsWindow");
    giveWindow(show, window());
    nameObserver_ = show->displayName.observe(
        this,
        [this](const QString& name) {
            dispatch_async_to_main_if_needed(
                [self = refOf(this), name] { self->window()->setWindowTitle("Comments: " + name); });
        },
        New | Initial);
    floatingObserver_ = UserDefaults::standard().observe(
        this, HYUserDefaultsCommentWindowFloatingMode, New | Initial, [this](const Change&) {
            dispatch_async_to_main_if_needed([self = refOf(this)] { self->updateWindowFloatingMode(); });
        });
}

void HYCommentsWindowController::updateWindowFloatingMode() {
    const QVariant wanted = UserDefaults::standard().value(HYUserDefaultsCommentWindowFloatingMode);
    const bool floats = !wanted.isValid() || wanted.toBool(), wasVisible = isVisible();
    if (floats == window()->windowFlags().testFlag(Qt::WindowStaysOnTopHint)) return;
    window()->setWindowFlag(Qt::WindowStaysOnTopHint, floats); // which hides it
    if (wasVisible) window()->show();
}

} // namespace vela
