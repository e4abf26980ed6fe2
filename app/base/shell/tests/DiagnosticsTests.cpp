#include "app/base/shell/diagnostics/DiagnosticsSetup.h"
#include "app/base/shell/diagnostics/HYDiagnosticsHelper.h"
#include "app/base/shell/diagnostics/NMDiagnostics.h"

#include "app/base/shell/diagnostics/CrashReports.h"
#include "libs/networking/WebAddresses.h"
#include "platform/data/Json.h"
#include "platform/data/UserDefaults.h"
#include "platform/testing/Testing.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"

#include <QApplication>
#include <QDesktopServices>
#include <QDialog>
#include <QDir>
#include <QSize>
#include <QTemporaryDir>
#include <QTextBrowser>
#include <csignal>
#include <gtest/gtest.h>

namespace vela {

TEST(HYDiagnosticsHelper, TellsValuesAsText) {
    const auto text = [](const QVariant& value) { return HYDiagnosticsHelper::getDescriptionForObjectValue(value); };
    EXPECT_EQ(text("11.2"), "11.2");
    EXPECT_EQ(text(QByteArray("Größe")), "Größe");
    EXPECT_TRUE(text(QByteArray("\xff\xfe")).isNull());
    EXPECT_TRUE(text(12).isNull());
    EXPECT_TRUE(text({}).isNull());
    const QDateTime date(QDate(2024, 2, 29), QTime(12, 0));
    EXPECT_EQ(text(date), QLocale().toString(date.date(), QLocale::ShortFormat));
    EXPECT_TRUE(text(QVariantMap{{"level", qInf()}}).isNull()) << "JSON cannot hold it";

    const QVariantMap settings{{"date", QDateTime(QDate(2024, 2, 29), QTime(12, 0), Qt::UTC)},
                               {"list", QVariantList{1, true, QVariantMap{{"size", QSize(1, 2)}}}}};
    const QString json = text(settings);
    EXPECT_TRUE(json.contains('\n')) << "to be read by people";
    EXPECT_EQ(readJson(json.toUtf8()).valueOr({}),
              QVariant(QVariantMap{{"date", "2024-02-29 12:00:00 +0000"},
                                   {"list", QVariantList{1, true, QVariantMap{{"size", jsonNull()}}}}}));
}

class Diagnostics : public ::testing::Test {
protected:
    void SetUp() override {
        UserDefaults::standard().remove(permission_);
        UserDefaults::standard().setValue(NMDiagnosticsHasLaunched, true);
    }
    void TearDown() override { UserDefaults::standard().remove(permission_); }
    QString content(const QString& name) {
        QStringList runs = QDir(folder_.path()).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
        QFile file(folder_.filePath(runs.value(0) + '/' + name));
        return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
    }

    const QString permission_ = QStringLiteral("NMDiagnosticsPermission");
    QTemporaryDir folder_;
};

TEST_F(Diagnostics, KeepNothingAgainstTheUsersWill) {
    {
        NMDiagnostics diagnostics(folder_.path());
        diagnostics.log("early");
        diagnostics.configurePermission([] { return false; });
        diagnostics.reportErrorWithMessage("late");
    }
    {
        NMDiagnostics next(folder_.path());
        next.configurePermission([] { return ADD_FAILURE() << "asked twice", true; });
        next.log("later");
    }
    EXPECT_TRUE(QDir(folder_.path()).isEmpty());
}

TEST_F(Diagnostics, KeepTheRunWithItsConfiguration) {
    NMDiagnostics diagnostics(folder_.path());
    diagnostics.reportEventWithName("ShowStarted", {{"Duration", "12"}});
    diagnostics.configurePermission([] { return true; });
    diagnostics.reportError(Error("Twitch", 401, {{ErrorURLKey, "https://nemba.example?token=secret"}}));
    diagnostics.reportError({});
    diagnostics.setCustomMetadataWithString("one", "Layers");
    diagnostics.setCustomMetadataWithString("two", "Layers");
    diagnostics.flush();
    const QStringList records = content("records.json").split('\n', Qt::SkipEmptyParts);
    ASSERT_EQ(records.size(), 2);
    EXPECT_EQ(readJson(records[0].toUtf8())->toMap().value("properties").toMap().value("Duration"), "12");
    EXPECT_EQ(readJson(records[1].toUtf8())->toMap().value("code"), 401);
    EXPECT_FALSE(records[1].contains("secret"));
    EXPECT_EQ(readJson(content("configuration.json").toUtf8()).valueOr({}), QVariant(QVariantMap{{"Layers", "two"}}));

    UserDefaults::standard().setValue(permission_, false); // in the preferences
    diagnostics.log("private");
    diagnostics.flush();
    EXPECT_EQ(content("records.json").count('\n'), 2);
}

TEST_F(Diagnostics, LeaveAReportOfACrash) {
    // The test runs anew in a process of its own, which has to find the same file.
    ::testing::GTEST_FLAG(death_test_style) = "threadsafe";
    if (!qEnvironmentVariableIsSet("VELA_CRASH_REPORT"))
        qputenv("VELA_CRASH_REPORT", folder_.filePath("crash").toUtf8());
    const QString path = qEnvironmentVariable("VELA_CRASH_REPORT");
    EXPECT_EXIT(
        {
            std::signal(SIGSEGV, SIG_DFL); // in place of a sanitizer's handler, which would be called next
            writeCrashReportsTo(path);
            std::raise(SIGSEGV);
        },
        ::testing::KilledBySignal(SIGSEGV), "");
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QByteArray report = file.readAll();
    EXPECT_TRUE(report.startsWith("Segmentation fault\n")) << report.constData();
    EXPECT_GT(report.count('\n'), 3) << report.constData();
}

TEST_F(Diagnostics, LeaveTheFirstLaunchAlone) {
    UserDefaults::standard().remove(NMDiagnosticsHasLaunched);
    int asked = 0;
    const auto ask = [&] { return ++asked, std::nullopt; };
    for (const int askedAfter : {0, 1}) {
        NMDiagnostics(folder_.path()).configurePermission(ask);
        EXPECT_EQ(asked, askedAfter);
    }
    EXPECT_TRUE(QDir(folder_.path()).isEmpty());
}

TEST_F(Diagnostics, AskOnceAndOnlyOkIsConsent) {
    int button = 0, asked = 0;
    qsizetype offered = 0;
    const auto before = Alert::setAnswerer([&](Alert& alert) {
        EXPECT_EQ(alert.messageText, "Keep Anonymous Diagnostics?");
        offered = alert.buttons.size();
        return ++asked, Alert::FirstButton + button;
    });
    setHasDisplay(true);
    for (button = 0; button < 3; ++button) {
        UserDefaults::standard().remove(permission_);
        for (int launch = 0; launch < 2; ++launch) askForDiagnosticsPermission();
        EXPECT_EQ(asked, button) << "not before the launch goes on";
        ASSERT_TRUE(testing::spinUntil([&] { return UserDefaults::standard().isStored(permission_); }));
        bool isOver = false;
        Queue::main().async([&] { isOver = true; });
        ASSERT_TRUE(testing::spinUntil([&] { return isOver; }));
        EXPECT_EQ(asked, button + 1);
        EXPECT_EQ(UserDefaults::standard().boolValue(permission_), button == 0);
    }
    for (const bool hasServers : {true, false}) { // whose page the third button opens
        setHasMakersServers(hasServers);
        presentAlertWithMessageText("Keep Anonymous Diagnostics?", {});
        EXPECT_EQ(offered, hasServers ? 3 : 2);
    }
    Alert::setAnswerer(before);
    setHasDisplay(false);
}

TEST_F(Diagnostics, QuittingIsNoAnswer) {
    setHasDisplay(true);
    bool isOver = false;
    const Timer quit(Queue::main(), Seconds(0.05), [&] {
        auto* question = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        if (question) question->done(0);
        isOver |= question != nullptr;
    });
    askForDiagnosticsPermission();
    ASSERT_TRUE(testing::spinUntil([&] { return isOver; }));
    EXPECT_FALSE(UserDefaults::standard().isStored(permission_));
    setHasDisplay(false);
}

TEST(ExceptionReport, SaysWhatIsMissing) {
    const QString plain = exceptionReportText(Exception("NSRangeException"));
    EXPECT_TRUE(plain.contains("\nReason: No reason provided\nThread: ")) << plain.toStdString();
    EXPECT_TRUE(plain.contains("\nUser Info: No user info available\n\nStacktrace:\n")) << plain.toStdString();
}

TEST(ExceptionReport, GoesIntoAMailWhole) {
    QTextBrowser mailProgram; // its slot takes URLs
    QUrl mail;
    QObject::connect(&mailProgram, &QTextBrowser::sourceChanged, [&](const QUrl& url) { mail = url; });
    QDesktopServices::setUrlHandler("mailto", &mailProgram, "setSource");
    sendExceptionReport(Exception("NSRangeException", "1 & 2 = 3", {{"index", 3}}));
    QDesktopServices::unsetUrlHandler("mailto");
    EXPECT_TRUE(mail.query(QUrl::FullyDecoded).contains("Reason: 1 & 2 = 3\n")) << mail.toString().toStdString();
}

} // namespace vela
