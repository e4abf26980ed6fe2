#include "app/base/uikit/controls/HYTheme.h"
#include "app/core/show/Show.h"
#include "app/kinds/network/HYFFmpegSource.h"
#include "app/kinds/network/HYSRTSource.h"
#include "app/kinds/network/views/HYSourceLogViewController.h"
#include "platform/testing/Pictures.h"
#include "platform/testing/Testing.h"
#include "platform/ui/Button.h"
#include "platform/ui/TextField.h"
#include "platform/ui/Views.h"

#include <QListWidget>
#include <QTest>
#include <gtest/gtest.h>

namespace vela {
namespace {

using testing::spinUntil;

struct NetworkSettings : ::testing::Test {
    static void SetUpTestSuite() { HYTheme::sharedTheme().applyToApplication(); }
    template <typename Kind> Ref<Kind> open() {
        const auto source = make<Kind>(show);
        source->setupAsNewSource();
        pane = viewFor(source);
        pane->view()->setFixedWidth(210);
        pane->view()->show();
        return source;
    }
    void type(const QString& key, const QString& text) {
        auto* field = pane->view()->findChild<TextField*>(key);
        field->selectAll();
        QTest::keyClicks(field, text);
        QTest::keyClick(field, Qt::Key_Return);
    }
    const Ref<Show> show = make<Show>();
    Ref<ViewController> pane;
};

TEST_F(NetworkSettings, OnlyWhatTheUserTypedOrAllowedIsAgreed) {
    const auto source = open<HYFFmpegSource>();
    source->updateWithAPIData({{"arguments", "-i a -y /tmp/overwritten"}});
    type("ffmpegArguments", "'open");
    ASSERT_TRUE(source->needsAgreement()) << "a refused text allows nothing";
    testing::checkPictures(*pane->view(), "FFmpegSource");
    pane->view()->findChild<Button*>("agree:")->click();
    EXPECT_FALSE(source->needsAgreement());
    type("ffmpegArguments", "-i b");
    EXPECT_EQ(source->ffmpegArguments(), "-i b");
    EXPECT_FALSE(source->needsAgreement());
    source->cleanup();
}

TEST_F(NetworkSettings, TheLogFollowsItsSource) {
    const auto source = open<HYSRTSource>();
    type("passphrase", "short");
    EXPECT_EQ(source->passphrase(), "");
    EXPECT_EQ(pane->view()->findChild<TextField*>("passphrase")->echoMode(), QLineEdit::Password);
    const auto log = make<HYSourceLogViewController>();
    log->representedObject = source;
    log->view()->show();
    const auto* lines = log->view()->findChild<QListWidget*>();
    pane->view()->findChild<Button*>("reconnect:")->click();
    ASSERT_TRUE(spinUntil([&] { return lines->count() == 1; }));
    EXPECT_TRUE(lines->item(0)->text().endsWith("No host is given."));
    testing::checkPictures(*pane->view(), "SRTSource");
    log->view()->findChild<Button*>("clearLog:")->click();
    EXPECT_EQ(lines->count(), 0);
    source->cleanup();
}

} // namespace
} // namespace vela
