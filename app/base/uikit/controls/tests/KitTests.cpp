#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Card.h"
#include "app/base/uikit/controls/kit/FigureLabel.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/kit/Picker.h"
#include "app/base/uikit/controls/kit/WarningRow.h"
#include "platform/testing/Testing.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/TextField.h"
#include "platform/ui/Views.h"

#include <QApplication>
#include <QListWidget>
#include <QTest>
#include <QVBoxLayout>
#include <gmock/gmock.h>

namespace vela {
namespace {

struct Feed : Object {
    vela::Property<int> mode{this, "mode", 0}, latency{this, "latency", 120};
    vela::Property<QString> host{this, "host", "example.org"}, device{this, "device", "b"};
    ListProperty<QString> devices{this, "devices", {"a"}};
    Computed<bool> isCaller{this, "isCaller", {"mode"}, [this] { return mode() == 0; }};

    Result<void> validateValueForKey(const QString& key, QVariant& value) override {
        if (key == "host" && value.toString().contains(' ')) return Error::describing("Feed", 1, "No blanks.");
        return {};
    }
};
struct BetterFeed : Feed {};
struct BestFeed : BetterFeed {};

struct FeedPane : ViewController {
    QWidget* loadView() override {
        Form form(this);
        form.choice("Mode:", "mode", {"Caller", "Listener"});
        form.text("Host:", "host").shownIf("isCaller").note("Whom to call.");
        form.number("Latency of the whole way:", "latency", 20, 8000, "ms").enabledIf("isCaller");
        form.gap();
        form.choiceFollowing("Device:", "device", "devices");
        return form.view();
    }
};
struct BetterFeedPane : FeedPane {};

class Kit : public ::testing::Test {
protected:
    static void SetUpTestSuite() { HYTheme::sharedTheme().applyToApplication(); }
    void SetUp() override {
        pane->representedObject = feed;
        pane->view()->resize(400, 300);
        pane->view()->show();
    }
    template <typename T> T* find(const QString& name) { return pane->view()->findChild<T*>(name); }
    FormRow* rowOf(const QString& name) { return qobject_cast<FormRow*>(find<QWidget>(name)->parent()); }
    void type(const QString& name, const QString& text) {
        find<TextField>(name)->selectAll();
        QTest::keyClicks(find<TextField>(name), text);
        QTest::keyClick(find<TextField>(name), Qt::Key_Return);
    }

    const Ref<Feed> feed = make<Feed>();
    const Ref<FeedPane> pane = make<FeedPane>();
};

TEST_F(Kit, AFormRefusesAValueAtItsFieldAndSaysWhy) {
    const struct {
        const char *key, *typed, *stored, *error;
    } cases[] = {{"latency", "9000", "120", "Must be between 20 and 8000."},
                 {"latency", "20", "20", ""},
                 {"host", "a b", "example.org", "No blanks."},
                 {"host", "ab", "ab", ""}};
    for (const auto& [key, typed, stored, error] : cases) {
        type(key, typed);
        EXPECT_EQ(feed->valueForKey(key).toString(), stored) << typed;
        EXPECT_EQ(find<TextField>(key)->text(), stored) << typed;
        EXPECT_EQ(rowOf(key)->error(), error) << typed;
    }
    QTest::keyClicks(find<TextField>("host"), "c");
    EXPECT_EQ(feed->host(), "ab") << "written when editing ends";
}

TEST_F(Kit, WhatIsBeingTypedOutlivesAChangeFromElsewhere) {
    const std::tuple<const char*, QVariant, const char*> cases[] = {{"host", "phone", "typed"}, {"latency", 30, "40"}};
    for (const auto& [key, elsewhere, typed] : cases) {
        auto* field = find<TextField>(key);
        field->selectAll();
        QTest::keyClicks(field, typed);
        feed->setValueForKey(key, elsewhere);
        EXPECT_EQ(field->text(), typed);
        QTest::keyClick(field, Qt::Key_Return);
        EXPECT_EQ(feed->valueForKey(key).toString(), typed);
        feed->setValueForKey(key, elsewhere);
        EXPECT_EQ(field->text(), elsewhere.toString());
    }
}

// The widgets may stay for the rest of the event in which the controller goes.
TEST_F(Kit, AControllerThatHasGoneHearsNoMoreOfItsObject) {
    struct Listener : ViewController {
        QWidget* loadView() override {
            Form form(this);
            form.text("Host:", "host").follow("mode", [heard = heard](const QVariant&) { ++*heard; });
            return form.view();
        }
        const std::shared_ptr<int> heard = std::make_shared<int>(0);
    };
    auto listener = make<Listener>();
    const auto heard = listener->heard;
    listener->representedObject = feed;
    listener->view()->show();
    feed->mode = 1;
    EXPECT_EQ(*heard, 2);
    listener.reset();
    feed->mode = 2;
    EXPECT_EQ(*heard, 2);
}

TEST_F(Kit, AFormFollowsItsObjectAndTheNextOne) {
    feed->mode = 1;
    EXPECT_EQ(find<PopUpButton>("mode")->currentText(), "Listener");
    EXPECT_FALSE(find<TextField>("host")->isVisible());
    EXPECT_FALSE(find<TextField>("latency")->isEnabled());
    EXPECT_EQ(find<PopUpButton>("device")->currentIndex(), -1);
    feed->devices.append("b");
    EXPECT_EQ(find<PopUpButton>("device")->currentText(), "b");

    const auto other = make<Feed>();
    pane->representedObject = other;
    EXPECT_TRUE(find<TextField>("host")->isVisible());
}

TEST_F(Kit, TheViewOfTheMostDerivedModelCounts) {
    addView<BetterFeed, BetterFeedPane>("first");
    addView<Feed, FeedPane>("first");
    addView<Feed, FeedPane>("second");
    addView<BetterFeed, BetterFeedPane>("second");
    for (const char* role : {"first", "second"}) {
        EXPECT_EQ(viewFor(feed, role)->className(), "FeedPane");
        EXPECT_EQ(viewFor(feed, role)->representedObject(), feed);
        EXPECT_EQ(viewFor(make<BestFeed>(), role)->className(), "BetterFeedPane");
        EXPECT_FALSE(viewFor(make<Object>(), role));
    }
}

TEST_F(Kit, FiguresKeepTheirWidthWhileTheyCount) {
    const QFont font = themeFont(Font::Clock);
    EXPECT_DOUBLE_EQ(FigureLabel::widthOf("11:11 FPS", font), FigureLabel::widthOf("40 08 FPS", font));
}

TEST_F(Kit, APickerSearchesStepsAndChooses) {
    Picker picker;
    picker.setItems({PickerItem::heading("Local"),
                     {.title = "Camera", .hasInfo = true},
                     {.title = "Card", .isEnabled = false},
                     PickerItem::heading("Screens"),
                     {.title = "Screen Capture"}});
    QStringList heard;
    picker.onChoose = [&](const PickerItem& item) { heard += item.title; };
    picker.onInfo = [&](const PickerItem&, const QRect&) { heard += "info"; };
    picker.show();
    for (auto key : {Qt::Key_Return, Qt::Key_Down, Qt::Key_Down, Qt::Key_Return})
        QTest::keyClick(picker.searchField(), key);
    EXPECT_EQ(picker.searchField()->accessibleDescription(), "Screen Capture") << "screen readers tell it";
    QWidget* rows = picker.list()->viewport();
    for (const QPoint& point : {picker.rowRect(2).center(), picker.rowRect(1).topRight() + QPoint(-15, 18)})
        QTest::mouseClick(rows, Qt::LeftButton, {}, rows->mapFrom(&picker, point));
    QTest::keyClicks(picker.searchField(), "cam");
    EXPECT_EQ(picker.shownItems().size(), 2) << "with its heading only";
    QTest::keyClick(picker.searchField(), Qt::Key_Return);
    EXPECT_EQ(heard, QStringList({"Screen Capture", "info", "Camera"}));
}

TEST_F(Kit, APickerIsSearchedByTheWordsOfItsUsers) {
    Picker picker;
    picker.setItems({{.title = "Audio", .words = "microphone"},
                     {.title = "Social Media"},
                     {.title = "Media Playlist", .words = "songs"},
                     {.title = "Fullscreen", .words = "display second"},
                     {.title = "Café", .words = "crop"}});
    const std::pair<QString, QString> cases[] = {
        {"crop", "Café"},         {"media", "Media Playlist"},  {"cafe", "Café"},
        {"screen", "Fullscreen"}, {"second dis", "Fullscreen"}, {"songs display", ""}};
    for (const auto& [search, best] : cases) {
        picker.searchField()->setText(search);
        EXPECT_EQ(picker.shownItems().value(picker.selectedRow()).title, best) << search.toStdString();
    }
}

TEST_F(Kit, AWarningRowGrowsWithItsText) {
    Card card;
    auto* warning = new WarningRow;
    card.column()->addWidget(new HeaderStrip("Outputs"));
    card.column()->addWidget(warning);
    card.column()->addStretch();
    card.resize(300, 200);
    card.show();
    EXPECT_FALSE(warning->isVisible());
    warning->setMessage(WarningRow::Kind::Warning, "Reconnected.");
    QApplication::processEvents();
    EXPECT_EQ(warning->height(), 30);
    warning->setMessage(WarningRow::Kind::Error, QString(120, 'x'), "Trying again");
    EXPECT_TRUE(testing::spinUntil([&] { return warning->height() > 60; }));
    EXPECT_EQ(card.width(), 300);
}

} // namespace
} // namespace vela
