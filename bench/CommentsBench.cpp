// A new comment, and scrolling, in a comments window that holds 20,000, against one that holds 200. Both are painted.
#include "Ratios.h"
#include "app/core/document/HYDocument.h"
#include "app/kinds/social/views/HYCommentsViewController.h"

#include <QAbstractScrollArea>
#include <QApplication>
#include <QScrollBar>

using namespace vela;

namespace {

struct List {
    explicit List(int comments) {
        controller->view()->resize(420, 560);
        controller->view()->show();
        for (int i = 0; i < comments; ++i) add();
        paint();
    }
    ~List() { show->cleanup(); }
    void add() {
        ++count;
        const QString text = QString::number(count) + QString(" lorem ipsum").repeated(1 + count % 8);
        store->addComments({HYComment::commentWithMessage(text, "Ada", QDateTime::currentDateTimeUtc(), {})});
    }
    void scroll() {
        QScrollBar* bar = controller->view()->findChild<QAbstractScrollArea*>()->verticalScrollBar();
        bar->setValue(bar->value() == 0 ? bar->maximum() / 2 : bar->value() + bar->singleStep() * 3);
        paint();
    }
    static void paint() {
        for (int turn = 0; turn < 2; ++turn) QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }

    const Ref<HYDocument> show = make<HYDocument>();
    const Ref<CommentStore> store = show->attachment<CommentStore>();
    const Ref<HYCommentsViewController> controller = make<HYCommentsViewController>(store);
    int count = 0;
};

} // namespace

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    List small(200), large(20000);

    Ratios arriving, scrolling;
    const auto arriveIn = [&](const char* name, List& list) {
        return arriving.add(name, [&list] {
            list.add();
            list.paint();
        });
    };
    const int arriveSmall = arriveIn("arrive among 200", small), arriveLarge = arriveIn("arrive among 20,000", large);
    arriving.run(51);
    const int scrollSmall = scrolling.add("scroll among 200", [&] { small.scroll(); });
    const int scrollLarge = scrolling.add("scroll among 20,000", [&] { large.scroll(); });
    scrolling.run(51);
    const bool arrivesFast = arriving.atMost(arriveLarge, arriveSmall, 2);
    return scrolling.atMost(scrollLarge, scrollSmall, 1.25) && arrivesFast ? 0 : 1;
}
