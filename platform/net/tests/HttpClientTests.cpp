#include "platform/data/FileDescriptor.h"
#include "platform/net/HttpTransfer.h"
#include "platform/testing/LocalServer.h"
#include "platform/testing/Testing.h"

#include <QTemporaryDir>
#include <arpa/inet.h>
#include <deque>
#include <future>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <poll.h>
#include <sys/socket.h>

using namespace vela;
using vela::testing::LocalServer;
using vela::testing::spinUntil;
using Client = LocalServer::Client;
using Request = LocalServer::Request;

namespace {

QByteArray contents(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

QString writeFile(const QTemporaryDir& folder, const QByteArray& data) {
    QFile file(folder.filePath(QStringLiteral("file")));
    EXPECT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(data);
    return file.fileName();
}

} // namespace

TEST(HttpClient, SendsWhatIsAskedAndAnswersOnceOnTheQueue) {
    LocalServer server([](const Request&, Client& client) { client.answer(200, "hello", {"X-Kind: a", "x-kind: b"}); });
    const Queue queue(QStringLiteral("answers"));
    std::promise<Result<HttpAnswer>> promise;
    std::atomic<int> calls = 0;
    sendRequest({.url = server.url("/a b?q=1"), .method = "DELETE", .headers = {{"X-Empty", ""}}, .body = "body"},
                queue, [&](Result<HttpAnswer> answer) {
                    EXPECT_TRUE(queue.isCurrent());
                    if (!calls++) promise.set_value(answer);
                });
    auto answer = promise.get_future().get();
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->status, 200);
    EXPECT_EQ(answer->body, "hello");
    EXPECT_EQ(answer->headers.value("X-KIND"), "a, b");
    auto request = server.requests().value(0);
    EXPECT_EQ(request.method, "DELETE");
    EXPECT_EQ(request.target, "/a%20b?q=1");
    EXPECT_EQ(request.body, "body");
    EXPECT_TRUE(request.headers.contains("x-empty"));
    queue.sync([] {});
    EXPECT_EQ(calls, 1);
}

TEST(HttpClient, TakesEveryStatusForAnAnswer) {
    for (int status : {204, 304, 400, 401, 404, 500}) {
        const QByteArray body = status == 204 || status == 304 ? "" : "{\"error\": 1}";
        LocalServer server([&](const Request&, Client& client) { client.answer(status, body); });
        auto answer = sendRequestAndWait({.url = server.url("/")});
        ASSERT_TRUE(answer) << status << qPrintable(answer.error().localizedDescription());
        EXPECT_EQ(answer->status, status);
        EXPECT_EQ(answer->body, body);
    }
}

TEST(HttpClient, KeepsSecretsFromOtherHosts) {
    LocalServer other([](const Request&, Client& client) { client.answer(200, "other"); });
    LocalServer first([&](const Request& request, Client& client) {
        if (request.target == "/here") return client.answer(200, "here");
        client.answer(302, {}, {"Location: " + (request.target == "/away" ? other.url("/").toUtf8() : "/here")});
    });
    const HttpHeaders secrets{{"Authorization", "Bearer s3cret"}, {"Cookie", "id=s3cret"}, {"X-Plain", "1"}};

    ASSERT_EQ(sendRequestAndWait({.url = first.url("/near"), .headers = secrets})->body, "here");
    EXPECT_EQ(first.requests().value(1).headers.value("authorization"), "Bearer s3cret");

    auto answer = sendRequestAndWait({.url = first.url("/away"), .headers = secrets});
    ASSERT_EQ(answer->body, "other");
    EXPECT_EQ(answer->url, QUrl(other.url("/")));
    auto headers = other.requests().value(0).headers;
    EXPECT_FALSE(headers.contains("authorization"));
    EXPECT_FALSE(headers.contains("cookie"));
    EXPECT_TRUE(headers.contains("x-plain"));
}

TEST(HttpClient, NoServerElsewhereRedirectsToThisMachine) {
    const LocalServer here([](const Request&, Client& client) { client.answer(200, "here"); });
    // A proxy plays the other servers.
    const LocalServer elsewhere([&](const Request& request, Client& client) {
        if (request.target == "http://b.test/there") return client.answer(200, "there");
        const QByteArray port = QByteArray::number(here.port());
        client.answer(302, {}, {"Location: " + QUrl(request.target).query().toUtf8().replace("PORT", port)});
    });
    qputenv("http_proxy", elsewhere.url().toUtf8());
    const auto ask = [](const char* target) {
        return sendRequestAndWait({.url = QUrl(QStringLiteral("http://a.test/?") + target)});
    };
    EXPECT_EQ(ask("http://b.test/there").valueOr({}).body, "there");
    for (const char* target : {"http://127.0.0.1:PORT/", "http://localhost.:PORT/", "//2130706433:PORT/",
                               "http://[::ffff:127.0.0.1]:PORT/", "http://b.test/?http://127.0.0.1:PORT/"})
        EXPECT_EQ(ask(target).error().code(), UrlErrorBadServerResponse) << target;
    qunsetenv("http_proxy");
    EXPECT_TRUE(here.requests().isEmpty());
}

TEST(HttpClient, RepeatsARedirectedRequestAsItsStatusDemands) {
    struct {
        int status;
        QByteArray method, methodAfter;
    } cases[] = {{301, "POST", "GET"},  {302, "POST", "GET"}, {303, "PATCH", "GET"},
                 {307, "POST", "POST"}, {308, "PUT", "PUT"},  {302, "PATCH", "PATCH"}};
    QTemporaryDir folder;
    const QString file = writeFile(folder, "from a file");
    for (auto& [status, method, methodAfter] : cases) {
        LocalServer server([&](const Request& request, Client& client) {
            if (request.target == "/b")
                client.answer(200);
            else
                client.answer(status, "moved", {"Location: /b"});
        });
        ASSERT_TRUE(sendRequestAndWait({.url = server.url("/a"), .method = method, .bodyFile = file}));
        auto second = server.requests().value(1);
        EXPECT_EQ(second.method, methodAfter) << status;
        EXPECT_EQ(second.body, methodAfter == "GET" ? "" : "from a file") << status;
    }
}

TEST(HttpClient, ErrorsNameTheHostButNoSecrets) {
    LocalServer server([](const Request& request, Client& client) {
        if (request.target.startsWith("/cut")) client.write("HTTP/1.1 200 OK\r\nContent-Length: 1000\r\n\r\nhalf");
        if (request.target.startsWith("/file")) client.answer(302, {}, {"Location: file:///etc/passwd?s3cret"});
        if (request.target.startsWith("/round")) client.answer(302, {}, {"Location: /round?s3cret"});
        if (request.target.startsWith("/noise")) client.write("s3cret\r\n\r\n");
        if (request.target.startsWith("/slow")) client.waitForEnd();
        if (request.target.startsWith("/long")) client.answer(200, QByteArray(2000, 'x'));
    });
    const QString base = server.url().replace("127.0.0.1", "us3cret:pws3cret@127.0.0.1");
    struct {
        QString url;
        int code;
    } cases[] = {
        {base + "/cut?s3cret", UrlErrorNetworkConnectionLost},
        {base + "/nothing?s3cret", UrlErrorNetworkConnectionLost},
        {base + "/file?s3cret", UrlErrorUnsupportedUrl},
        {base + "/round?s3cret", UrlErrorTooManyRedirects},
        {base + "/noise?s3cret", UrlErrorBadServerResponse},
        {base + "/slow?s3cret", UrlErrorTimedOut},
        {base + "/long?s3cret", UrlErrorDataLengthExceedsMaximum},
        {"http://us3cret:pws3cret@127.0.0.1:1/?s3cret", UrlErrorCannotConnectToHost},
        {"ftp://s3cret@127.0.0.1/", UrlErrorUnsupportedUrl},
        {"file:///etc/passwd", UrlErrorUnsupportedUrl},
        {"s3cret", UrlErrorBadUrl},
        {"", UrlErrorBadUrl},
    };
    for (auto& [url, code] : cases) {
        auto error = sendRequestAndWait({.url = url, .timeout = Seconds(0.3), .sizeLimit = 1000}).error();
        EXPECT_TRUE(error.is(UrlErrorDomain, code)) << qPrintable(url) << " gave " << error.code();
        QString texts = error.localizedDescription() + error.userInfo().value(ErrorURLKey).toUrl().toString();
        EXPECT_FALSE(texts.contains("s3cret")) << qPrintable(texts);
        EXPECT_FALSE(error.localizedDescription().isEmpty());
    }
}

TEST(HttpClient, GivesWhatArrivedBeforeTheConnectionBroke) {
    LocalServer server(
        [](const Request&, Client& client) { client.write("HTTP/1.1 200 OK\r\nContent-Length: 1000\r\n\r\nhalf"); });
    auto error = sendRequestAndWait({.url = server.url("/")}).error();
    EXPECT_EQ(error.userInfo().value(HttpReceivedDataKey).toByteArray(), "half");
}

TEST(HttpClient, RefusesFieldsThatWouldAddOthers) {
    LocalServer server([](const Request&, Client& client) { client.answer(200); });
    for (const HttpHeaders& headers : {HttpHeaders{{"A", "b\r\nC: d"}}, HttpHeaders{{"A: b\r\nC", "d"}}})
        EXPECT_EQ(sendRequestAndWait({.url = server.url("/"), .headers = headers}).error().code(), UrlErrorBadUrl);
    EXPECT_EQ(sendRequestAndWait({.url = server.url("/"), .method = "GET / HTTP/1.1\r\nA:"}).error().code(),
              UrlErrorBadUrl);
    EXPECT_TRUE(server.requests().isEmpty());
}

TEST(HttpClient, AnswersTheServersQuestionForAPassword) {
    LocalServer server([](const Request& request, Client& client) {
        if (request.headers.contains("authorization"))
            client.answer(200, "camera");
        else
            client.answer(401, "who?", {"WWW-Authenticate: Digest realm=\"cam\", nonce=\"1\", qop=\"auth\""});
    });
    auto answer = sendRequestAndWait({.url = server.url("/").replace("127.0.0.1", "me:a%40b@127.0.0.1")});
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->body, "camera");
    EXPECT_TRUE(server.requests().value(1).headers.value("authorization").contains("username=\"me\""));
}

// Each connection answers once. Then nothing gets through any more, and nobody tells, as when a VPN has come up.
TEST(HttpClient, NoOtherRequestIsLostWithADeadConnection) {
    const Seconds usual = std::exchange(HttpTransfer::longestDeafness, Seconds(1));
    const FileDescriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(listen(listener, 4), 0);
    sockaddr_in place{};
    socklen_t size = sizeof place;
    ASSERT_EQ(getsockname(listener, reinterpret_cast<sockaddr*>(&place), &size), 0);
    const QUrl url(QStringLiteral("http://127.0.0.1:%1/").arg(ntohs(place.sin_port)));
    const auto answers = std::make_shared<std::atomic<int>>(0);
    std::deque<FileDescriptor> connections;
    for (int number = 1; number <= 2; ++number) {
        sendRequest({.url = url}, Queue::global(), [answers](const Result<HttpAnswer>& answer) {
            if (answer && answer->body == "here") ++*answers;
        });
        pollfd caller{listener, POLLIN, 0};
        ASSERT_EQ(poll(&caller, 1, 10'000), 1) << "request " << number << " has no connection";
        const int connection = connections.emplace_back(accept4(listener, nullptr, nullptr, SOCK_CLOEXEC));
        char request[4096];
        ASSERT_GT(recv(connection, request, sizeof request, 0), 0);
        sock_filter nothing{BPF_RET | BPF_K, 0, 0, 0};
        const sock_fprog letsThrough{1, &nothing};
        ASSERT_EQ(setsockopt(connection, SOL_SOCKET, SO_ATTACH_FILTER, &letsThrough, sizeof letsThrough), 0);
        const QByteArray answer = "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nhere";
        ASSERT_EQ(send(connection, answer.constData(), size_t(answer.size()), MSG_NOSIGNAL), answer.size());
        ASSERT_TRUE(spinUntil([&] { return *answers == number; }));
    }
    HttpTransfer::longestDeafness = usual;
}

TEST(HttpClient, CancelEndsARequestOnce) {
    LocalServer server([](const Request&, Client& client) { client.waitForEnd(); });
    std::atomic<int> calls = 0;
    Error error;
    auto task =
        sendRequest({.url = server.url("/"), .timeout = Seconds(0)}, Queue::main(), [&](Result<HttpAnswer> answer) {
            calls++;
            error = answer.error();
        });
    ASSERT_TRUE(spinUntil([&] { return server.requests().size() == 1; }));
    task.cancel();
    task.cancel();
    ASSERT_TRUE(spinUntil([&] { return calls > 0; }));
    EXPECT_TRUE(error.is(UrlErrorDomain, UrlErrorCancelled));
    spinUntil([&] { return calls > 1; }, 50);
    EXPECT_EQ(calls, 1);
    EXPECT_TRUE(spinUntil([&] { return !task; }));
}

TEST(HttpClient, UploadsAFileWithProgress) {
    QTemporaryDir folder;
    const QByteArray data(20 << 20, 'v');
    const QString path = writeFile(folder, data);
    LocalServer server([](const Request&, Client& client) { client.answer(204, {}, {"Upload-Offset: 1"}); });
    std::vector<qint64> steps;
    std::optional<Result<HttpAnswer>> answer;
    sendRequest(
        {.url = server.url("/up"), .method = "PATCH", .bodyFile = path}, Queue::main(),
        [&](Result<HttpAnswer> result) { answer = result; },
        [&](qint64 done, qint64 total) {
            EXPECT_EQ(total, data.size());
            steps.push_back(done);
        });
    ASSERT_TRUE(spinUntil([&] { return answer.has_value(); }, 20000));
    ASSERT_TRUE(*answer);
    EXPECT_EQ((*answer)->status, 204);
    EXPECT_EQ(server.requests().value(0).method, "PATCH");
    EXPECT_EQ(server.requests().value(0).body, data);
    ASSERT_FALSE(steps.empty());
    EXPECT_TRUE(std::ranges::is_sorted(steps));
    EXPECT_EQ(steps.back(), data.size());

    EXPECT_EQ(sendRequestAndWait({.url = server.url("/"), .method = "PUT", .bodyFile = path + "-none"}).error().code(),
              UrlErrorCannotOpenFile);
}

TEST(HttpClient, DownloadsAFileWholeOrNotAtAll) {
    QTemporaryDir folder;
    const QByteArray data(3 << 20, 'd');
    LocalServer server([&](const Request& request, Client& client) {
        if (request.target == "/whole") client.answer(200, data);
        if (request.target == "/cut") client.write("HTTP/1.1 200 OK\r\nContent-Length: 1000\r\n\r\nhalf");
        if (request.target == "/long") client.answer(200, data + data);
        if (request.target == "/missing") client.answer(404, "not here");
    });
    struct {
        QString target, path;
        int status, code;
        QByteArray file, body;
    } cases[] = {
        {"/whole", "a", 200, 0, data, ""},
        {"/cut", "b", 0, UrlErrorNetworkConnectionLost, "", ""},
        {"/missing", "c", 404, 0, "", "not here"},
        {"/whole", "no/such/folder", 0, UrlErrorCannotWriteToFile, "", ""},
        {"/long", "d", 0, UrlErrorDataLengthExceedsMaximum, "", ""},
    };
    for (auto& [target, path, status, code, file, body] : cases) {
        std::optional<Result<HttpAnswer>> answer;
        qint64 last = 0;
        downloadFile(
            {.url = server.url(target), .sizeLimit = data.size()}, folder.filePath(path), Queue::main(),
            [&](Result<HttpAnswer> result) { answer = result; }, [&](qint64 done, qint64) { last = done; });
        ASSERT_TRUE(spinUntil([&] { return answer.has_value(); }));
        EXPECT_EQ(answer->error().code(), code) << qPrintable(target + path);
        EXPECT_EQ(answer->valueOr({}).status, status);
        EXPECT_EQ(answer->valueOr({}).body, body);
        EXPECT_EQ(contents(folder.filePath(path)), file);
        EXPECT_EQ(last, target == "/whole" && code == 0 ? data.size() : last);
    }
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files), QStringList("a"));
}

TEST(HttpClient, StreamsAnAnswerThatNeverEnds) {
    std::atomic<qint64> written = 0;
    LocalServer server([&](const Request&, Client& client) {
        client.write("HTTP/1.1 200 OK\r\nContent-Type: video\r\n\r\n");
        for (QByteArray piece(1 << 16, 'j'); client.write(piece);) written += piece.size();
    });
    const Queue queue(QStringLiteral("stream"));
    std::atomic<qint64> read = 0;
    std::atomic<int> responses = 0, ends = 0;
    std::atomic<bool> isSlow = false;
    Error error;
    auto task = streamRequest({.url = server.url("/")}, queue,
                              {[&](const HttpAnswer& head) {
                                   EXPECT_EQ(head.headers.value("content-type"), "video");
                                   responses++;
                               },
                               [&](const QByteArray& data) {
                                   while (isSlow) std::this_thread::sleep_for(std::chrono::milliseconds(1));
                                   read += data.size();
                               },
                               [&](const Error& reason) {
                                   error = reason;
                                   ends++;
                               }});
    ASSERT_TRUE(spinUntil([&] { return read > 50 << 20; }, 20000));

    // A reader that stands still holds the server back, and goes on without a gap.
    isSlow = true;
    qint64 before = -1;
    ASSERT_TRUE(spinUntil([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        return std::exchange(before, written) == written;
    }));
    EXPECT_LT(written - read, 30 << 20);
    isSlow = false;
    ASSERT_TRUE(spinUntil([&] { return written > before + (20 << 20); }, 20000));

    queue.sync([&] { task.cancel(); });
    const qint64 atCancel = read;
    ASSERT_TRUE(spinUntil([&] { return ends == 1; }));
    EXPECT_EQ(read, atCancel);
    EXPECT_EQ(responses, 1);
    EXPECT_EQ(error.code(), UrlErrorCancelled);
}

// The client's thread may still be opening the libraries.
TEST(HttpClientDeathTest, AProgramMayEndRightAfterItsFirstRequest) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    for (int pause = 0; pause <= 40; pause += 4) {
        const auto requestAndEnd = [pause] {
            sendRequest({.url = QUrl("https://127.0.0.1:1/")}, Queue::global(), [](Result<HttpAnswer>) {});
            std::this_thread::sleep_for(std::chrono::milliseconds(pause));
            std::exit(0);
        };
        EXPECT_EXIT(requestAndEnd(), ::testing::ExitedWithCode(0), "") << pause;
    }
}
