#include "app/core/show/Reach.h"
#include "app/core/show/Show.h"
#include "app/core/show/ShowAttachment.h"
#include "app/window/DocumentWindows.h"
#include "app/window/HYDocumentWindowController.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/UndoManager.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"

#include <QPlainTextEdit>

namespace vela {

namespace {

// On one line, and without characters that could make it look like something else.
QString lineFor(const Reach& reach) {
    QString line = (reach.purpose + ": " + reach.target).simplified();
    for (QChar& character : line)
        if (!character.isPrint() && !character.isSurrogate()) character = u'\uFFFD';
    return line;
}

// Asks about all that a show wants to reach and the user has not allowed yet: when it is opened, and when the user
// starts something that is held back.
class ReachQuestion : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;

    void activate() override {
        if (hasDisplay()) {
            refused_ = NotificationCenter::shared().observe(this, ReachWasRefused, show().get(), [this](Notification&) {
                if (ChangesFromElsewhere::areHere()) return; // nobody here has asked for it
                answered_.clear();
                showWindows();
            });
            return;
        }
        for (const Reach& reach : Reach::heldBackIn(*show()))
            velaLog(LogGeneral, 1,
                    QStringLiteral("\"%1\" may not do this, unless the user default %2 is true: %3")
                        .arg(show()->displayName(), ShowsMayReachEverything, lineFor(reach)));
    }

    void showWindows() override {
        Queue::main().async([self = refOf(this)] { self->ask(); }); // when the show's window is there
    }

    void takeOver(ShowAttachment& before) override { answered_ = static_cast<ReachQuestion&>(before).answered_; }

private:
    void ask() {
        const auto owner = show();
        QList<Reach> reaches = owner && !owner->documentIsClosing() ? Reach::heldBackIn(*owner) : QList<Reach>();
        reaches.removeIf([&](const Reach& each) { return answered_.contains(each); });
        if (reaches.isEmpty() || std::exchange(isAsking_, true)) return;
        Alert alert(
            QStringLiteral("May \"%1\" do this?").arg(owner->displayName()),
            "This show comes from elsewhere, or was last saved by an earlier version. It wants to reach beyond itself. "
            "Allow it only if you know where the show comes from; all else in it works either way.",
            {"Don't Allow", "Allow"});
        alert.cancelButton = 0; // also that of Return
        alert.accessoryView = listOf(reaches);
        const auto windows = owner->attachment<DocumentWindows>();
        const auto controller = windows ? windows->windowController : nullptr;
        const auto take = [self = refOf(this), reaches](int answer, bool) {
            self->isAsking_ = false;
            if (answer == Alert::SecondButton) Reach::allow(reaches);
            self->answered_ += reaches;
            self->ask(); // more may have come meanwhile, such as a drawing from a slow disk
        };
        alert.beginSheet(controller ? controller->window() : nullptr, take);
    }

    static QWidget* listOf(const QList<Reach>& reaches) {
        QStringList lines;
        for (const Reach& reach : reaches) lines.append(lineFor(reach));
        auto* list = new QPlainTextEdit(lines.join('\n'));
        list->setObjectName("reaches");
        list->setReadOnly(true);
        list->setFixedSize(440, 120);
        return list;
    }

    QList<Reach> answered_; // until the user starts something that is held back
    bool isAsking_ = false;
    Token refused_;
};

const bool added = addShowAttachment<ReachQuestion>();

} // namespace

} // namespace vela
