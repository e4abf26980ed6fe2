#include "platform/data/Folders.h"
#include "platform/testing/LocalServer.h"
#include "platform/testing/Testing.h"
#include "platform/web/WebEngine.h"

#include <QCoreApplication>
#include <QDir>
#include <QImage>
#include <QProcess>
#include <QTemporaryDir>
#include <QWidget>
#include <csignal>
#include <cstdio>
#include <gtest/gtest.h>
#include <unistd.h>

namespace vela {
namespace {

using testing::LocalServer;

bool eventually(const std::function<bool()>& condition) {
    return testing::spinUntil(condition, 60'000);
}

void serve(const LocalServer::Request& request, LocalServer::Client& client) {
    const QByteArray page = "<body style='margin:0'><div style='width:50px;height:50px;background:#ff000080'></div>";
    if (request.target == "/white")
        return client.answer(200, "<body style='margin:0;background:white'>" + page + "Text",
                             {"Content-Type: text/html"});
    if (request.target == "/silent") return client.waitForEnd();
    if (request.target == "/worker.js")
        return client.answer(200, "onmessage = ({data}) => fetch(data, {mode: 'no-cors'})",
                             {"Content-Type: text/javascript"});
    if (request.target == "/file") return client.answer(200, "%PDF-1.4", {"Content-Type: application/pdf"});
    if (request.target == "/away") return client.answer(302, {}, {"Location: /back?code=7"});
    client.answer(request.target == "/broken"    ? 503
                  : request.target == "/refused" ? 403
                                                 : 200,
                  page, {"Content-Type: text/html"});
}

class WebPages : public ::testing::Test {
protected:
    void open(const WebPage::Options& options = {}) {
        page = WebEngine::shared()->makePage(options);
        page->onFinish = [this] { outcome = "finished"; };
        page->onFailure = [this](const QString& text) {
            outcome = "failed";
            reason = text;
        };
    }
    std::string load(const QString& path) {
        page->load(Granted<QUrl>::ofProgram(path.startsWith('/') ? server.url(path) : path));
        return nextOutcome();
    }
    std::string nextOutcome() {
        outcome.clear();
        eventually([&] { return !outcome.empty(); });
        return outcome;
    }
    void killRenderer() {
        ASSERT_GT(page->rendererProcess(), 0);
        kill(pid_t(page->rendererProcess()), SIGKILL);
        EXPECT_EQ(nextOutcome(), "failed");
    }
    QVariant run(const QString& script) {
        std::optional<QVariant> answer;
        page->evaluate(script, [&](const QVariant& value, const QString& error) {
            answer = error.isEmpty() ? value : "error " + error;
        });
        EXPECT_TRUE(eventually([&] { return answer.has_value(); }));
        return answer.value_or(QVariant());
    }

    LocalServer server{serve};
    std::unique_ptr<WebPage> page;
    std::string outcome;
    QString reason;
};

TEST_F(WebPages, DrawsAPartWithItsTransparency) {
    open({.isTransparent = true});
    page->view()->resize(200, 100);
    page->showOffScreen();
    ASSERT_EQ(load("/"), "finished");
    QImage picture(40, 40, QImage::Format_ARGB32_Premultiplied);
    const auto shows = [&](QRgb color) {
        picture.fill(0);
        page->draw(picture, {30, 30});
        return picture.pixel(19, 19) == color;
    };
    EXPECT_TRUE(eventually([&] { return shows(0x80800000); })) << std::hex << picture.pixel(19, 19);
    EXPECT_EQ(picture.pixel(20, 20), 0u);

    ASSERT_EQ(load("/white"), "finished");
    EXPECT_TRUE(eventually([&] { return !shows(0) && picture.pixel(20, 20) == 0xffffffff; }));
    const quint64 before = page->pictureNumber();
    run("document.body.style.background = ''; document.querySelector('div').style.background = '#0000ff80'");
    EXPECT_TRUE(eventually([&] { return page->pictureNumber() > before && shows(0x80000080); }));

    // A page of another site gets another renderer, and so does the same after a crash.
    ASSERT_EQ(load(server.url("/", "localhost")), "finished");
    EXPECT_TRUE(eventually([&] { return shows(0x80800000); })) << std::hex << picture.pixel(19, 19);
    killRenderer();
    ASSERT_EQ(load(server.url("/", "localhost")), "finished");
    run("document.querySelector('div').style.background = '#00ff0080'");
    EXPECT_TRUE(eventually([&] { return shows(0x80008000); })) << std::hex << picture.pixel(19, 19);
}

TEST_F(WebPages, ScriptsAnswerPostMessagesAndOpenNoDialog) {
    open({.messageHandler = "panel", .startScript = "window.three = 3"});
    QVariant message;
    page->onMessage = [&](const QVariant& body) { message = body; };
    ASSERT_EQ(load("/"), "finished");
    EXPECT_EQ(run("alert('x'); prompt('y'); [{x: three}];"), QVariant(QVariantList{QVariantMap{{"x", 3}}}));
    EXPECT_TRUE(run("window.missing()").toString().startsWith("error TypeError"));
    run("panel.postMessage({type: 'changed'})");
    EXPECT_TRUE(eventually([&] { return message.toMap().value("type") == "changed"; }));
}

TEST_F(WebPages, AQuestionIsForTheOwnerButNotWhetherItMayBeLeft) {
    open();
    page->view()->resize(200, 100);
    page->showOffScreen();
    ASSERT_EQ(load("/"), "finished");
    EXPECT_EQ(run("confirm('Reset?')"), false);
    QString question;
    page->onQuestion = [&](const QString& text) {
        question = text;
        return true;
    };
    EXPECT_EQ(run("confirm('Reset \"A & <B>\"?')"), true);
    EXPECT_EQ(question, "Reset \"A & <B>\"?");

    page->onQuestion = {};
    run("window.onbeforeunload = event => { event.preventDefault(); return event.returnValue = 'Stay'; };"
        "document.body.onmouseup = () => window.isPressed = true;");
    ASSERT_TRUE(eventually([&] { // a page that nobody has touched asks nothing, and a new one feels nothing at first
        for (const bool isDown : {true, false}) page->sendMouseButton(isDown, {20, 20}, Qt::LeftButton, {});
        return run("window.isPressed") == true;
    }));
    EXPECT_EQ(load("/white"), "finished");
}

TEST_F(WebPages, TellsWhatBecameOfALoad) {
    open();
    EXPECT_EQ(load("/refused"), "finished");
    EXPECT_EQ(load("/broken"), "failed");
    EXPECT_EQ(load("http://127.0.0.1:2/"), "failed");
    EXPECT_EQ(load("http://nobody.invalid/"), "failed");
    EXPECT_TRUE(reason.startsWith("No server can be reached")) << qPrintable(reason); // that is our proxy's word
    EXPECT_FALSE(qgetenv("QTWEBENGINE_CHROMIUM_FLAGS").contains("proxy")) << "a browser that we start would use it";
    open({.timeOut = 0.2});
    EXPECT_EQ(load("/silent"), "failed");
}

TEST_F(WebPages, AnotherPlaceInItsDocumentIsShownWithoutLoading) {
    open({.timeOut = 20});
    ASSERT_EQ(load("/"), "finished");
    run("window.score = 3");
    for (const char* path : {"/#/4", "/#/5"}) {
        EXPECT_EQ(load(path), "finished");
        EXPECT_TRUE(page->url().toString().endsWith(path));
    }
    EXPECT_EQ(run("score"), 3);
    EXPECT_EQ(load("/"), "finished"); // from "/#/5"
    EXPECT_EQ(run("window.score ?? 0"), 0);
    killRenderer();
    EXPECT_EQ(load("/#/6"), "finished");
    EXPECT_EQ(run("document.querySelectorAll('div').length"), 1);
}

TEST_F(WebPages, WhatABrokenServerShowsIsNoDocumentToMoveIn) {
    std::atomic<bool> isBroken = true;
    LocalServer mended([&](const LocalServer::Request&, LocalServer::Client& client) {
        client.answer(isBroken ? 503 : 200, isBroken ? "<p>Sorry" : "<h1>Score", {"Content-Type: text/html"});
    });
    open({.timeOut = 20});
    EXPECT_EQ(load(mended.url("/#/4")), "failed");
    EXPECT_EQ(load(mended.url("/#/5")), "failed");
    isBroken = false;
    EXPECT_EQ(load(mended.url("/#/6")), "finished");
    EXPECT_EQ(run("document.body.innerText"), "Score");
    EXPECT_TRUE(page->url().toString().endsWith("/#/6"));
}

TEST_F(WebPages, APageThatWasJustThereFailsWhenItsServerHasItNoMore) {
    std::atomic<int> status = 404; // with which some servers send all their pages
    LocalServer results([&](const LocalServer::Request&, LocalServer::Client& client) {
        client.answer(status, "<h1>Results", {"Content-Type: text/html"});
    });
    open();
    EXPECT_EQ(load(results.url("/")), "finished");
    for (const int next : {200, 403, 422}) {
        status = next;
        EXPECT_EQ(load(results.url("/")), "finished") << next;
    }
    for (const int next : {404, 429}) {
        status = next;
        EXPECT_EQ(load(results.url("/")), "failed") << next;
        EXPECT_TRUE(reason.contains(QString::number(next))) << qPrintable(reason);
    }
}

TEST_F(WebPages, AFileInPlaceOfAPageIsToldAtOnceAndOneBehindALinkLeavesThePage) {
    open();
    EXPECT_EQ(load("/file"), "failed");
    EXPECT_EQ(reason, "That is a file, not a page.");
    ASSERT_EQ(load("/"), "finished");
    outcome.clear();
    run("location = '/file'");
    EXPECT_TRUE(eventually([&] { return server.requests().size() >= 3; }));
    EXPECT_FALSE(testing::spinUntil([&] { return !outcome.empty(); }, 1000)) << outcome;
    EXPECT_EQ(run("document.querySelectorAll('div').length"), 1);
}

TEST_F(WebPages, ARedirectCanBeKeptFromItsServer) {
    open();
    QUrl redirect;
    page->onNavigation = [&](const Granted<QUrl>& url, bool isRedirect) {
        if (isRedirect) redirect = *url;
        return !isRedirect;
    };
    page->load(Granted<QUrl>::ofProgram(server.url("/away")));
    ASSERT_TRUE(eventually([&] { return redirect.query() == "code=7"; }));
    load("/");
    for (const auto& request : server.requests()) EXPECT_FALSE(request.target.startsWith("/back"));
}

TEST_F(WebPages, OneThatBeganOnThisMachineReachesAllOfIt) {
    LocalServer other(serve);
    open();
    ASSERT_EQ(load("/"), "finished");
    const QString address = other.url("/from");
    run(QStringLiteral("new Image().src = '%1Picture'; new WebSocket('%2Socket'); "
                       "new Worker('/worker.js').postMessage('%1Worker');")
            .arg(address, QString(address).replace("http", "ws")));
    EXPECT_TRUE(eventually([&] { return other.requests().size() == 3; })) << other.requests().size();
}

TEST_F(WebPages, AScriptIsAnsweredWhenItsRendererIsKilled) {
    open();
    ASSERT_EQ(load("/"), "finished");
    QString error;
    page->evaluate("for (;;);", [&](const QVariant&, const QString& text) { error = text; });
    killRenderer();
    EXPECT_FALSE(error.isEmpty());
    EXPECT_EQ(load("/"), "finished");
}

TEST_F(WebPages, AHungPageFailsAndCanBeLoadedAgain) {
    open({.longestHang = 12}); // a new renderer may need seconds until it answers
    ASSERT_EQ(load("/"), "finished");
    page->evaluate("for (;;);");
    EXPECT_EQ(nextOutcome(), "failed");
    EXPECT_EQ(load("/"), "finished");
}

TEST_F(WebPages, OneThatWasOffScreenIsNeverHidden) {
    open();
    page->showOffScreen();
    ASSERT_EQ(load("/"), "finished");
    run("window.changes = 0; document.addEventListener('visibilitychange', () => ++changes)");
    QWidget window;
    page->view()->setParent(&window);
    page->view()->show();
    window.show();
    window.showMinimized();
    EXPECT_FALSE(testing::spinUntil([&] { return run("changes") != 0; }, 1000));
    page->showOffScreen();
    EXPECT_EQ(run("changes"), 0);
}

TEST_F(WebPages, SiteDataAreSharedUntilRemovedButNotWithPrivatePages) {
    const QString stored = "document.cookie + '|' + (localStorage.b ?? '')";
    open();
    load("/");
    run("document.cookie = 'a=1; max-age=999'; localStorage.b = 2");
    const auto first = std::move(page);
    open({.isPrivate = true});
    load("/");
    EXPECT_EQ(run(stored), "|");
    open();
    load("/");
    EXPECT_TRUE(eventually([&] { return run(stored) == "a=1|2"; }));

    first->onFinish = {};
    const QDir data(applicationSupportFolder() + "/WebData");
    const QString cache = data.filePath(data.entryList(QDir::Dirs | QDir::NoDotAndDotDot).last() + "/Many");
    QDir().mkpath(cache);
    for (int i = 0; i < 20'000; ++i) QFile(cache + '/' + QString::number(i)).open(QIODevice::WriteOnly);
    WebEngine::shared()->removeAllSiteData();
    EXPECT_TRUE(QFile::exists(cache)) << "the main thread has waited for that";
    ASSERT_EQ(nextOutcome(), "finished");
    EXPECT_EQ(run(stored), "|");
    EXPECT_TRUE(eventually([&] { return !QFile::exists(cache); }));
}

// The other half of the next test. Root has no sandbox, so it is somebody else.
TEST(WebModule, DISABLED_IsWantedWhereNoPageCanBeIsolated) {
    const uid_t user = geteuid();
    ASSERT_EQ(seteuid(user ? user : 65534), 0);
    const bool isOpen = WebEngine::shared();
    ASSERT_EQ(seteuid(user), 0);
    EXPECT_FALSE(isOpen);
    EXPECT_TRUE(WebEngine::obstacle().contains("user namespaces"));
}

TEST(WebModule, StaysClosedWhereNoPageCanBeIsolated) {
    // Nobody else may enter this run's own folder, and the other half has only the group in common with us.
    const QTemporaryDir folder("/tmp/velaCastTests-XXXXXX");
    const auto forGroup = QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner | QFile::ReadGroup | QFile::ExeGroup;
    QFile refusal(folder.filePath("unshare"));
    ASSERT_TRUE(refusal.open(QFile::WriteOnly) && refusal.write("#!/bin/sh\nexit 1\n") > 0);
    refusal.close();
    ASSERT_TRUE(refusal.setPermissions(forGroup) && QFile::setPermissions(folder.path(), forGroup));
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert("PATH", folder.path() + ':' + environment.value("PATH"));
    environment.remove("QTWEBENGINE_DISABLE_SANDBOX");
    QProcess program;
    program.setProcessEnvironment(environment);
    program.start(QCoreApplication::applicationFilePath(),
                  {"--gtest_also_run_disabled_tests", "--gtest_filter=*DISABLED_IsWanted*"});
    EXPECT_TRUE(program.waitForFinished(120'000));
    EXPECT_TRUE(program.exitStatus() == QProcess::NormalExit && program.exitCode() == 0)
        << program.readAllStandardOutput().constData();
}

// What the next test starts: a program in which somebody signs in, if he has not before.
TEST_F(WebPages, DISABLED_SignsIn) {
    qputenv("XDG_DATA_HOME", qgetenv("VELA_TEST_PATH"));
    open();
    ASSERT_EQ(load("/"), "finished");
    std::puts(run("document.cookie").toString().isEmpty() ? "signs in" : "is signed in");
    std::fflush(stdout);
    run("for (let i = 0; i < 600; ++i) document.cookie = 'session' + i + '=1'"); // so many are written at once
    testing::spinUntil([] { return false; }, 1000);
}

TEST_F(WebPages, WhoHasSignedInIsSoWhenTheProgramIsStartedAnew) {
    const QTemporaryDir data;
    auto environment = QProcessEnvironment::systemEnvironment();
    environment.insert("VELA_TEST_PATH", data.path());
    for (const char* told : {"signs in", "is signed in"}) {
        QProcess program;
        program.setProcessEnvironment(environment);
        program.start(QCoreApplication::applicationFilePath(),
                      {"--gtest_also_run_disabled_tests", "--gtest_filter=*DISABLED_SignsIn"});
        ASSERT_TRUE(program.waitForFinished(120'000));
        EXPECT_TRUE(program.readAllStandardOutput().contains(told)) << told;
    }
}

} // namespace
} // namespace vela
