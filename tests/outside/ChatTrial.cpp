#include "../../app/kinds/social/source/tests/SocialSourceTest.h"
#include "../broadcast/Broadcast.h"
#include "libs/accounts/store/NMDataStore.h"
#include "libs/accounts/web/YouTubeQuota.h"
#include "platform/testing/VirtualDesktop.h"
#include "rehearsal/SteeredProgram.h"

#include <QThread>
#include <ranges>

namespace vela::testing {
namespace {

constexpr int rate = 25;

// How many frames the list of comments stands still, and how many it moves, by turns, from the first comment on. It
// begins with a stand.
QList<int> standsAndMoves(const QString& recording) {
    constexpr int side = 96, size = side * side, visible = 8, dark = 40, shortestStand = 3;
    const QByteArray pictures =
        outputOf("ffmpeg -v fatal -i " + recording + " -vf crop=iw*0.36:ih*0.8:iw*0.6:ih*0.15,scale=" +
                 QStringLiteral("%1:%1:flags=area -fps_mode passthrough -pix_fmt gray -f rawvideo -").arg(side));
    const auto pixel = [&](qsizetype at) { return int(uint8_t(pictures[at])); };
    // Between a list that leaves as a whole and the next one.
    const auto isEmpty = [&](qsizetype at) {
        return std::ranges::all_of(std::views::iota(at, at + size), [&](qsizetype i) { return pixel(i) < dark; });
    };
    const auto moves = [&](qsizetype at) {
        return isEmpty(at) || std::ranges::any_of(std::views::iota(at, at + size), [&](qsizetype i) {
                   return std::abs(pixel(i) - pixel(i - size)) > visible;
               });
    };
    qsizetype at = size;
    while (at + size <= pictures.size() && isEmpty(at)) at += size;
    QList<int> turns{0};
    for (; at + size <= pictures.size(); at += size) {
        const bool isMoving = turns.size() % 2 == 0;
        if (moves(at) == isMoving) {
            ++turns.last();
        } else if (!isMoving && turns.size() > 1 && turns.last() < shortestStand) { // it was slow for a moment
            const int slow = turns.takeLast();
            turns.last() += slow + 1;
        } else {
            turns.append(1);
        }
    }
    return turns;
}

// The real program is signed in to a platform on this machine, and has the chat of a broadcast on air.
struct ChatTrial : SocialSourceTest {
    const VirtualDesktop desktop;
    const QTemporaryDir place;

    QString storeShow() {
        show->showController->showSettings->width = 1280;
        show->showController->showSettings->height = 720;
        show->showController->showSettings->frameRate = MediaTime(1, rate);
        const auto source = addSource();
        source->setAccount(ann);
        source->service->start(chat("a"));
        show->attachment<CommentStore>()->insertCommentsLayer();
        addRecording(*show, place.path(), "chat.mov");
        DocumentTest::endTurn();
        const QString package = place.filePath("Chat.hyshow");
        EXPECT_TRUE(vela::storeShow(show, QUrl::fromLocalFile(package), HYDocument::SaveTo));
        show->close();
        NMDataStore::shared().waitUntilSaved();
        return package;
    }
    int answersWithMessages() const {
        QStringList pages;
        for (const auto& request : youTube.server.requests("/youtube/v3/liveChat/messages"))
            if (const QString page = request.fields.value("pageToken"); page.toInt() > 0 && !pages.contains(page))
                pages.append(page);
        return int(pages.size());
    }
};

TEST_F(ChatTrial, EachCommentThatIsShownCanBeRead) {
    const QString package = storeShow();
    SteeredProgram program(place.filePath("home"), package, {{YouTubeQuota::DailyUnits, 1'000'000'000}});
    ASSERT_TRUE(program.isRunning());
    const QString recording = program.pathsIn("/output-destinations").values().value(0);
    program.ask(recording + "/setLive", "POST");
    ASSERT_TRUE(spinUntil([&] { return program.attribute(recording, "live-state") == "live"; }, 60'000));
    QThread::sleep(2);

    constexpr int bursts = 3;
    for (int burst = 0; burst < bursts; ++burst) {
        for (int i = 0; i < 400; ++i)
            youTube.postChatMessage("a", QStringLiteral("Viewer %1").arg(i),
                                    QStringLiteral("%1 %2").arg(burst).arg(i) + QString(" wonderful").repeated(i % 7));
        ASSERT_TRUE(spinUntil([&] { return answersWithMessages() > burst; }, 60'000)); // it has asked for what follows
    }
    EXPECT_EQ(answersWithMessages(), bursts) << "The messages came in more answers.";
    for (int i = 0; i < 40; ++i) { // others come one by one
        program.ask("/comments", "POST", {{"comment", QStringLiteral("%1 hello").arg(i)}, {"user-name", "Ada"}});
        QThread::msleep(400);
    }
    EXPECT_EQ(program.quit().toStdString(), "");

    const QList<int> turns = standsAndMoves(place.filePath("chat.mov"));
    QStringList told;
    for (qsizetype i = 0; i < turns.size(); ++i)
        told.append(QStringLiteral("%1 %2").arg(i % 2 ? "moves" : "stands").arg(turns[i] / double(rate), 0, 'f', 2));
    qInfo("%s", qPrintable(told.join(", ")));
    EXPECT_GE(turns.size(), 2 * (bursts + 3));
    for (qsizetype i = 1; i + 1 < turns.size(); ++i) {
        if (i % 2)
            EXPECT_LE(turns[i], 0.6 * rate);
        else
            EXPECT_GE(turns[i], 3 * rate);
    }
}

} // namespace
} // namespace vela::testing
