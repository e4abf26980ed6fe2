// What the longest frame costs the program's thread while both comment layers get the worst that viewers can write.
// Processor time, so that it means something on a busy machine too.
#include "app/core/document/HYDocument.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/kinds/social/comments/CommentStore.h"
#include "platform/composition/PlugInHost.h"
#include "platform/data/Bundle.h"

#include <QApplication>
#include <QDir>
#include <QThread>

using namespace vela;

namespace {

struct LongestFrame : HYProgramRenderingEngineDelegate {
    void didRenderFrame(HYProgramRenderingEngine&, const RenderedFrameRef&) override {
        timespec spent;
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &spent);
        const double now = double(spent.tv_sec) * 1e3 + double(spent.tv_nsec) / 1e6;
        milliseconds = std::max(milliseconds.load(), now - std::exchange(before, now));
        ++frames;
    }
    double within(int count) {
        milliseconds = 0;
        for (const int last = frames + count; frames < last; QThread::msleep(5)) QCoreApplication::processEvents();
        return milliseconds;
    }
    double before = 0;
    std::atomic<double> milliseconds = 0;
    std::atomic<int> frames = 0;
};

// Some letters of each of the scripts from Armenian to Khmer.
QString manyScripts() {
    QString text;
    for (const char16_t first :
         {0x561, 0x5d0, 0x627, 0x915, 0x995, 0xa15, 0xa95, 0xb15, 0xc15, 0xd15, 0xe01, 0x10d0, 0x1200, 0x1780})
        text += QString(QChar(first)) + QChar(first + 1) + QChar(first + 2) + ' ';
    return text + "字 한 😀";
}

} // namespace

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    const QDir plugIns(Bundle::main().plugInsPath());
    for (const QString& name : plugIns.entryList({"*.plugin"}, QDir::Dirs))
        (void)PlugInHost::shared().load(plugIns.filePath(name));
    const auto show = make<HYDocument>();
    const auto store = show->attachment<CommentStore>();
    store->insertCommentsLayer();
    store->insertSingleCommentLayer();
    if (!store->hasCommentsLayer()) qFatal("The layers were not found.");
    show->activate();
    const auto longest = std::make_shared<LongestFrame>();
    show->programRenderingEngine->addProgramRenderingDelegate(longest);
    longest->within(45);

    const struct {
        const char* name;
        QString text;
        int count;
    } cases[] = {{"a plain comment", "Greetings from the harbour", 1},
                 {"many scripts", manyScripts().repeated(8), 1},
                 {"2,000 at once", "Greetings from the harbour", 2000},
                 {"2,000 in many scripts", manyScripts().repeated(8), 2000}};
    const double slot = show->programRenderingEngine->frameRate().seconds() * 1e3;
    bool isInTime = true;
    for (const auto& [name, text, count] : cases) {
        QList<Ref<HYComment>> comments;
        for (int i = 0; i < count; ++i)
            comments.append(HYComment::commentWithMessage(QString::number(i) + ' ' + text, text.left(12),
                                                          QDateTime::currentDateTimeUtc(), {}));
        Queue::main().async([store, comments] {
            store->addComments(comments);
            store->switchLive(comments.first());
        });
        const double cost = longest->within(60);
        std::printf("%s: %.1f ms, %.2f of a frame\n", name, cost, cost / slot);
        isInTime &= cost < slot;
    }
    show->cleanup();
    return isInTime ? 0 : 1;
}
