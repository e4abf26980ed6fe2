#include "app/core/document/tests/DocumentTest.h"
#include "app/kinds/social/comments/CommentStore.h"
#include "platform/net/HttpServer.h"
#include "platform/object/NotificationCenter.h"

#include <thread>

using namespace vela;
using namespace vela::testing;

namespace {

Ref<HYComment> written(const QString& text, const QString& author = "Ada", int second = 60) {
    return HYComment::commentWithMessage(text, author, QDateTime({2001, 1, 1}, {0, 0}, Qt::UTC).addSecs(second), {});
}

struct Comments : DocumentTest {
    Ref<HYDocument> smallShow() {
        const auto show = blank();
        show->showController->showSettings->width = 320;
        show->showController->showSettings->height = 180;
        endTurn();
        return show;
    }
    static bool comesToBePlain(const Show& show, bool wanted) {
        const auto isPlain = [&]() -> std::optional<bool> {
            const auto frame = show.programRenderingEngine->latestFrame();
            if (!frame) return {};
            const QImage picture = PixelBuffer::image(frame);
            QImage plain = picture.copy();
            plain.fill(picture.pixel(0, 0));
            return picture == plain;
        };
        return spinUntil([&] { return isPlain() == wanted; }, 30000);
    }
};

} // namespace

TEST(Comment, IsEqualByTextAuthorAndMoment) {
    const auto first = written("Hello"), same = written("Hello");
    same->isFavorite = true;
    same->date = same->date().toOffsetFromUtc(3600);
    EXPECT_TRUE(first->isEqual(*same));
    EXPECT_EQ(first->hash(), same->hash());
    for (const auto& other : {written("hello"), written("Hello", "Bob"), written("Hello", "Ada", 61)})
        EXPECT_FALSE(first->isEqual(*other));
    EXPECT_FALSE(written({})->isEqual(*written({})));
    EXPECT_EQ(first->dictionaryRepresentation(),
              (QVariantMap{{"Comment", "Hello"}, {"UserName", "Ada"}, {"Date", 60.0}}));
}

TEST(Comment, LoadsItsAuthorsPictureAndKeepsItAmongTheLatest) {
    QBuffer png;
    QImage(3, 2, QImage::Format_RGB32).save(&png, "PNG");
    HttpServer server({}, [&](const HttpServerRequest&, const HttpResponder& to) { to.send({200, {}, png.data()}); });
    const QUrl picture(QStringLiteral("http://127.0.0.1:%1/ada").arg(*server.start(0)));
    QList<Ref<HYComment>> comments;
    for (int i = 0; i < 202; ++i) {
        comments.append(written("Hello"));
        comments.last()->userImageURL = picture;
        comments.last()->loadUserImage();
        ASSERT_TRUE(spinUntil([&] { return comments.last()->userImage().size() == QSize(3, 2); }, 30000));
        comments.first()->loadUserImage(); // it is still looked at
    }
    for (int i = 0; i < comments.size(); ++i) EXPECT_EQ(comments[i]->userImage().isNull(), i == 1 || i == 2) << i;
}

TEST_F(Comments, AShowTakesEachOfItsOwnOnce) {
    const auto show = smallShow(), other = smallShow();
    const auto store = show->attachment<CommentStore>(), otherStore = other->attachment<CommentStore>();
    int approved = 0;
    const Token token = NotificationCenter::shared().observe(show.get(), HYNewCommentsApprovedNotification, show.get(),
                                                             [&](Notification&) { ++approved; });
    const auto one = written("one"), two = written("two");
    std::thread([&] { store->addComments({one, nullptr, two, written("one")}); }).join();
    endTurn();
    EXPECT_EQ(store->comments(), (QList{two, one}));
    EXPECT_EQ(approved, 2);
    EXPECT_TRUE(otherStore->comments().isEmpty());

    const auto onAirElsewhere = written("three");
    otherStore->addComments({onAirElsewhere});
    store->switchLive(one);
    otherStore->switchLive(onAirElsewhere);
    store->switchLive(nullptr);
    EXPECT_EQ(otherStore->liveComment(), onAirElsewhere);
    EXPECT_TRUE(onAirElsewhere->isLive() && !one->isLive());
}

TEST_F(Comments, TheLiveOneIsInTheProgramUntilItIsTakenOff) {
    const auto show = smallShow();
    const auto store = show->attachment<CommentStore>();
    store->switchLive(written("Before its layer"));
    EXPECT_FALSE(store->hasSingleCommentLayer());
    store->insertSingleCommentLayer();
    EXPECT_TRUE(store->hasSingleCommentLayer());
    EXPECT_FALSE(store->hasCommentsLayer());
    EXPECT_TRUE(comesToBePlain(*show, false));
    store->switchLive(nullptr);
    EXPECT_FALSE(store->liveComment());
    EXPECT_TRUE(comesToBePlain(*show, true));
    const auto insult = written("While it is on air");
    store->addComments({insult});
    store->switchLive(insult);
    EXPECT_TRUE(comesToBePlain(*show, false));
    store->removeComments([&](const HYComment& each) { return &each == insult.get(); });
    EXPECT_TRUE(store->comments().isEmpty());
    EXPECT_TRUE(comesToBePlain(*show, true));
}

TEST_F(Comments, NewOnesReachTheListLayerAndLeaveIt) {
    const auto show = smallShow();
    const auto store = show->attachment<CommentStore>();
    store->insertCommentsLayer();
    ASSERT_TRUE(spinUntil([&] { return show->layers->layers().first()->liveState() == HYLiveState::Live; }, 30000));
    ASSERT_TRUE(comesToBePlain(*show, true));
    store->addComments({written("Hello")});
    EXPECT_TRUE(comesToBePlain(*show, false));
    store->removeComments([](const HYComment&) { return true; });
    EXPECT_TRUE(comesToBePlain(*show, true));
}

TEST_F(Comments, TheListShowsWhatIsThereWhenItGoesOnAir) {
    const auto show = smallShow();
    const auto store = show->attachment<CommentStore>();
    const auto insult = written("Before its layer");
    store->addComments({insult});
    store->insertCommentsLayer();
    EXPECT_TRUE(comesToBePlain(*show, false));
    const auto layer = show->layers->layers().first();
    layer->changeLiveSetting(nullptr);
    ASSERT_TRUE(spinUntil([&] { return layer->liveState() == HYLiveState::Off; }, 30000));
    store->removeComments([&](const HYComment& each) { return &each == insult.get(); });
    layer->changeLiveSetting(layer->editSetting());
    const uint64_t entered = show->programRenderingEngine->totalFrameCount() + 60;
    ASSERT_TRUE(spinUntil([&] { return show->programRenderingEngine->totalFrameCount() > entered; }, 30000));
    EXPECT_TRUE(comesToBePlain(*show, true));
}
