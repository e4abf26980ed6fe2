#include "app/base/uikit/controls/kit/FormRow.h"
#include "app/remote/tests/RemoteTest.h"
#include "app/remote/views/HYPrefsRemoteControl.h"
#include "app/remote/views/HYPrefsRemoteControlPasswordPopover.h"
#include "app/remote/views/HYRemoteControlAccessViewController.h"
#include "libs/qrcode/QRCode.h"
#include "platform/ui/Popover.h"

#include <QCheckBox>
#include <QClipboard>
#include <QGuiApplication>
#include <QLabel>
#include <QLineEdit>
#include <QTest>

using namespace vela;
using namespace vela::testing;

using RemoteViews = RemoteTest;

TEST_F(RemoteViews, ThePasswordIsTypedWhileTheServerIsOff) {
    const auto pane = make<HYPrefsRemoteControl>(server);
    pane->view()->show();
    EXPECT_EQ(pane->checkbox->checkState(), Qt::Checked);
    EXPECT_FALSE(pane->passwordField->isEnabled());
    EXPECT_EQ(pane->serverDetails->text(),
              "Server running on:\n" + server->baseURL().toString() + '\n' + server->baseIP());

    pane->checkbox->click();
    EXPECT_EQ(pane->checkbox->checkState(), Qt::Unchecked);
    EXPECT_EQ(pane->serverDetails->text(), "Server stopped");
    QTest::keyClicks(pane->passwordField, "secret");
    pane->checkbox->click();
    EXPECT_EQ(pane->checkbox->checkState(), Qt::Checked);
    EXPECT_EQ(get(D).status, 401);
    EXPECT_EQ(get(D + "?pw=secret").status, 200);

    pane->checkbox->click();
    pane->passwordField->selectAll();
    QTest::keyClick(pane->passwordField, Qt::Key_Backspace);
    EXPECT_FALSE(HYHTTPSecurityProvider::shared().hasPassword());
}

TEST_F(RemoteViews, OnlyADigestIsCopied) {
    const auto pane = make<HYPrefsRemoteControl>(server);
    pane->view()->show();
    pane->perform("showPasswordPopover:", {pane->passwordField});
    const auto content = pane->passwordPopover->content();
    QGuiApplication::clipboard()->setText("before");
    content->perform("copyToClipboard:", {});
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "before");
    EXPECT_TRUE(pane->passwordPopover->isShown());

    HYHTTPSecurityProvider::shared().password = "abc";
    content->perform("copyToClipboard:", {});
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_FALSE(pane->passwordPopover->isShown());
}

TEST_F(RemoteViews, TheCodeLeadsToTheShowByAddressWhileTheServerRuns) {
    const auto access = make<HYRemoteControlAccessViewController>(show, server);
    access->view()->show();
    const QString address = QStringLiteral("http://%1:%2/#/documents/%3")
                                .arg(server->baseIP(), QString::number(server->baseURL().port()), show->identifier());
    const auto leadsTo = [&](const QString& wantedAddress) {
        const QImage wanted = PixelBuffer::image(qrCode(wantedAddress, QRCorrection::Medium));
        const QImage shown = access->qrCodeRemoteControlImageView->pixmap().toImage();
        return shown.scaled(wanted.size()).convertToFormat(wanted.format()) == wanted;
    };
    EXPECT_TRUE(leadsTo(address));
    HYHTTPSecurityProvider::shared().password = "late"; // as when it is read a moment later
    EXPECT_TRUE(spinUntil([&] { return leadsTo(address + "?pw=late"); }));
    server->setEnabled(false);
    EXPECT_TRUE(access->qrCodeRemoteControlImageView->pixmap().isNull());
}

TEST_F(RemoteViews, BookmarksThatLeadNowhereAreToldUntilThePortIsFree) {
    const int usual = server->baseURL().port();
    const auto second = make<HYHTTPServer>(make<HYHTTPContextProvider>(), usual);
    const Ref<ViewController> views[] = {make<HYPrefsRemoteControl>(second),
                                         make<HYRemoteControlAccessViewController>(show, second)};
    const auto tellIt = [&](const Ref<ViewController>& each) {
        return std::ranges::any_of(each->view()->findChildren<FormRow*>(),
                                   [&](auto* row) { return row->error().contains(QString::number(usual)); });
    };
    EXPECT_TRUE(std::ranges::all_of(views, tellIt));
    server->cleanup();
    second->cleanup();
    second->setEnabled(true);
    EXPECT_EQ(second->baseURL().port(), usual);
    EXPECT_TRUE(std::ranges::none_of(views, tellIt));
    second->cleanup();
}
