#include "app/core/document/tests/DocumentTest.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/rendering/compositions/LatestComments.h"
#include "app/kinds/social/comments/StrangersInput.h"
#include "app/kinds/social/views/CommentList.h"
#include "app/kinds/social/views/HYCommentsTabViewController.h"
#include "app/kinds/social/views/HYCommentsViewController.h"
#include "app/kinds/social/views/HYCommentsWindowController.h"
#include "platform/ui/Button.h"

#include <QBuffer>
#include <QScrollBar>

using namespace vela;
using namespace vela::testing;

namespace {

using Tabs = HYCommentsTabViewController;

struct CommentsWindow : DocumentTest {
    Ref<HYDocument> show;
    Ref<CommentStore> store;
    Ref<HYCommentsWindowController> window;

    void SetUp() override {
        DocumentTest::SetUp();
        setHasDisplay(true);
        show = blank();
        show->showController->showSettings->width = 320;
        show->showController->showSettings->height = 180;
        store = show->attachment<CommentStore>();
        window = HYCommentsWindowController::showCommentsWindow(*show);
    }
    Tabs& tabs() { return static_cast<Tabs&>(*window->contentController()); }
    HYCommentsViewController& list() { return static_cast<HYCommentsViewController&>(*tabs().children().first()); }
    bool turnsTo(Tabs::Page page) {
        return spinUntil([&] { return tabs().page() == page; }, 30000);
    }
    Ref<HYComment> post(const QString& text) {
        const auto comment = HYComment::commentWithMessage(text, "Ada", QDateTime::currentDateTimeUtc(), {});
        store->addComments({comment});
        return comment;
    }
    QWidget* cellOf(const Ref<HYComment>& comment) {
        for (auto* view : window->window()->findChildren<QWidget*>())
            if (auto* cell = dynamic_cast<HYCommentsTableCellView*>(view);
                cell && cell->comment == comment && cell->isVisible())
                return cell;
        return nullptr;
    }
    bool comesIntoSight(const Ref<HYComment>& comment) {
        return spinUntil([&] { return cellOf(comment) != nullptr; }, 30000);
    }
    void press(const Ref<HYComment>& comment, const char* button) {
        ASSERT_TRUE(comesIntoSight(comment));
        cellOf(comment)->findChild<Button*>(button)->click();
    }
    bool programComesToBePlain(bool wanted) {
        return spinUntil(
            [&] {
                const auto frame = show->programRenderingEngine->latestFrame();
                if (!frame) return false;
                const QImage picture = PixelBuffer::image(frame);
                QImage plain = picture.copy();
                plain.fill(picture.pixel(0, 0));
                return (picture == plain) == wanted;
            },
            30000);
    }
};

} // namespace

TEST_F(CommentsWindow, StaysWhenTheShowIsReverted) {
    blank()->close(); // what closing needs is made, as it is at a launch
    store->insertCommentsLayer();
    ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
    const auto first = post("First"), starred = post("Starred");
    starred->isFavorite = true;
    store->switchLive(first);
    const auto session = [](const Ref<HYDocument>& of) {
        const auto list = of->layers->layers().value(0);
        return list ? list->valueForInputKey(HYProtocolInputLatestComments).toMap().value("Session").toInt() : 0;
    };
    const int before = session(show);
    EXPECT_NE(before, 0);
    const auto reverted = await([&](auto done) { controller.revertDocument(show, done); });
    ASSERT_TRUE(reverted);
    const auto now = reverted->attachment<CommentStore>();
    EXPECT_EQ(now->comments(), (QList{starred, first}));
    EXPECT_EQ(now->liveComment(), first);
    EXPECT_EQ(session(reverted), before) << "what was cleared would come back on air";
    now->addComments(
        {HYComment::commentWithMessage("Starred", "Ada", starred->date(), {})}); // as its chat is read again
    endTurn();
    EXPECT_EQ(now->comments().size(), 2);
    const auto isOpen = [] {
        return std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget* each) {
            return each->isVisible() && each->windowTitle() == "Comments: News";
        });
    };
    EXPECT_TRUE(spinUntil(isOpen));
}

TEST_F(CommentsWindow, OneClickPutsACommentOnAirAndOneTakesItOff) {
    EXPECT_EQ(HYCommentsWindowController::showCommentsWindow(*show), window);
    store->insertCommentsLayer();
    ASSERT_TRUE(spinUntil([&] { return tabs().hasCommentsLayer(); }, 30000));
    EXPECT_EQ(tabs().page(), Tabs::AddLayer);
    show->layers->layers().first()->changeLiveSetting(nullptr);
    window->window()->findChild<Button*>("insertSingleCommentLayerClicked:")->click();
    ASSERT_TRUE(turnsTo(Tabs::SelectComment));

    const auto comment = post("Hello");
    press(comment, "liveButton");
    ASSERT_TRUE(turnsTo(Tabs::LiveComment));
    EXPECT_TRUE(comment->isLive());
    EXPECT_TRUE(programComesToBePlain(false));
    const auto says = [&](const QString& text) {
        return spinUntil(
            [&] {
                const auto labels = window->window()->findChildren<QLabel*>();
                return std::ranges::any_of(labels, [&](auto* label) { return label->text() == text; });
            },
            30000);
    };
    const auto layer = show->layers->layers().first();
    EXPECT_TRUE(says("On Air"));
    const auto variant = layer->liveSetting();
    layer->changeLiveSetting(nullptr);
    EXPECT_TRUE(says("Chosen, but its layer is off"));
    layer->changeLiveSetting(variant);
    EXPECT_TRUE(says("On Air"));
    press(comment, "liveButton");
    ASSERT_TRUE(turnsTo(Tabs::SelectComment));
    EXPECT_FALSE(comment->isLive());
    EXPECT_TRUE(programComesToBePlain(true));

    show->close();
    EXPECT_FALSE(window->isVisible());
}

TEST_F(CommentsWindow, FiltersFavoritesAndCounts) {
    store->insertSingleCommentLayer();
    const auto one = post("one");
    EXPECT_EQ(list().summaryText(), "1 Comment");
    const auto two = post("two");
    press(one, "starButton");
    list().filterType = HYCommentsViewController::Favorites;
    const auto three = post("three");
    EXPECT_EQ(list().summaryText(), "1 of 3 Comments");
    EXPECT_TRUE(spinUntil([&] { return !cellOf(two); }, 30000));
    three->isFavorite = true;
    EXPECT_TRUE(comesIntoSight(three));
    EXPECT_EQ(list().summaryText(), "2 of 3 Comments");
}

TEST_F(CommentsWindow, ArrangesItsListOnceWhenAWriterIsBanned) {
    store->insertSingleCommentLayer();
    const auto kept = post("kept");
    for (int i = 0; i < 20; ++i) post(QString::number(i));
    int arranged = 0;
    const Token token = list().summaryText.observe(&list(), [&](const QString&) { ++arranged; });
    store->removeComments([&](const HYComment& each) { return &each != kept.get(); });
    EXPECT_TRUE(spinUntil([&] { return list().summaryText() == "1 Comment"; }));
    EXPECT_EQ(arranged, 1);
}

TEST_F(CommentsWindow, ScrollsToTheOldestAndKeepsItsPlaceWhenMoreCome) {
    store->insertSingleCommentLayer();
    const auto oldest = post(QString(100000, 'w'));
    Ref<HYComment> newest;
    for (int i = 0; i < 300; ++i) newest = post(QString::number(i) + QString(" word").repeated(i % 40));
    ASSERT_TRUE(comesIntoSight(newest));
    auto* area = window->window()->findChild<QAbstractScrollArea*>();
    area->verticalScrollBar()->triggerAction(QScrollBar::SliderToMaximum);
    ASSERT_TRUE(cellOf(oldest));
    const QRect place = cellOf(oldest)->geometry();
    EXPECT_LT(place.bottom(), area->viewport()->height());
    const int end = area->verticalScrollBar()->maximum();
    post("late");
    ASSERT_TRUE(spinUntil([&] { return area->verticalScrollBar()->maximum() > end; }, 30000));
    EXPECT_EQ(cellOf(oldest)->geometry(), place);
}

// Whoever reads a comment and then clicks means that one, however many come meanwhile.
TEST_F(CommentsWindow, RowsStayUnderThePointer) {
    store->insertSingleCommentLayer();
    const auto meant = post("meant");
    ASSERT_TRUE(comesIntoSight(meant));
    auto* area = window->window()->findChild<QAbstractScrollArea*>();
    const QRect place = cellOf(meant)->geometry();
    QEnterEvent enter({10, 10}, {10, 10}, {10, 10});
    QApplication::sendEvent(area, &enter);
    for (int i = 0; i < 3; ++i) post(QString::number(i));
    const auto* note = area->findChild<QLabel*>({}, Qt::FindDirectChildrenOnly);
    ASSERT_TRUE(spinUntil([&] { return note->text() == "3 new comments"; }, 30000));
    EXPECT_TRUE(note->isVisible());
    EXPECT_EQ(cellOf(meant)->geometry(), place);

    QEvent leave(QEvent::Leave);
    QApplication::sendEvent(area, &leave);
    EXPECT_FALSE(note->isVisible());
    ASSERT_TRUE(cellOf(store->comments().first()));
    EXPECT_EQ(cellOf(store->comments().first())->geometry(), place);
}

TEST(RelativeDate, CountsMinutesAndHours) {
    const QDateTime now = QDateTime::currentDateTimeUtc();
    for (const auto& [age, text] : {std::pair<qint64, const char*>{-10, "just now"},
                                    {59, "just now"},
                                    {61, "1 min ago"},
                                    {3600, "1 h ago"},
                                    {11100, "3 h 5 min ago"},
                                    {50'000'000'000, "596523 h 14 min ago"}})
        EXPECT_EQ(relativeDateText(now.addSecs(-age), now), text);
}

TEST(StrangersInput, NamesNoFileAndHasAnEnd) {
    for (const char* address : {"file:///etc/passwd", "/etc/passwd", "../x.png", "qrc:/x", "data:image/png,x"})
        EXPECT_TRUE(webAddressOrNone(QUrl(address)).isEmpty()) << address;
    EXPECT_EQ(shownText("ab😀cd", 3), "ab…");
    EXPECT_EQ(shownText("a\x01\u0085\tb\nc", 100), "a b\nc");
    EXPECT_EQ(shownText("e" + QString(90, QChar(0x301)) + "x", 100).size(), 8);
    EXPECT_EQ(shownText(QString("😀").repeated(30) + "!", 80), "😀😀😀😀!");
    const auto endless = HYComment::commentWithMessage(QString(1'000'000, 'w'), QString(1'000'000, 'n'), {}, {});
    for (const QVariant& text : endless->dictionaryRepresentation()) EXPECT_LE(text.toString().size(), 501);

    EXPECT_TRUE(authorPictureFrom("<svg xmlns='http://www.w3.org/2000/svg' width='9' height='9'/>").isNull());
    QBuffer png;
    QImage(1000, 500, QImage::Format_RGB32).save(&png, "PNG");
    EXPECT_EQ(authorPictureFrom(png.data()).size(), QSize(128, 64));
}
