#pragma once

#include "platform/net/HttpHeaders.h"
#include "platform/object/Result.h"
#include "platform/threads/Queue.h"

#include <QUrl>

// Requests to web servers. They may be made on any thread and run side by side on a thread of their own.
//
//     sendRequest({.url = url, .timeout = Seconds(30)}, Queue::main(), [](Result<HttpAnswer> answer) { ... });
//
// Every answer of a server counts as one, 401 and 500 too. Errors are failures to get an answer, in UrlErrorDomain with
// the codes below; their texts never hold a query, a user or a password. Redirects are followed to http and https, and
// the fields "Authorization" and "Cookie" stay with the server that they were meant for.

namespace vela {

class HttpTransfer;

struct HttpRequest {
    QUrl url; // a user and a password in it answer the server's question for them
    QByteArray method = "GET";
    HttpHeaders headers;
    QByteArray body;
    QString bodyFile;                // sent in place of `body`, and read while it is sent
    Seconds timeout{60};             // how long nothing may move in either direction; 0 waits for ever
    bool ignoresCaches = false;      // asks caches on the way to fetch the answer anew; there is none on this side
    std::optional<qint64> sizeLimit; // a longer body is an error. If not set: 256 MB in memory, none in files
};

struct HttpAnswer {
    int status = 0;
    HttpHeaders headers;
    QByteArray body; // unpacked
    QUrl url;        // where it came from after all redirects
    bool isSuccess() const { return status >= 200 && status < 300; }
};

// A request on its way. Copies name the same one, and dropping them all lets it go on.
class HttpTask {
public:
    HttpTask() = default;
    explicit HttpTask(const std::shared_ptr<HttpTransfer>& transfer) : transfer_(transfer) {}
    // Ends the request with the error UrlErrorCancelled, unless it has ended already. Returns at once.
    void cancel() const;
    explicit operator bool() const { return !transfer_.expired(); }

private:
    std::weak_ptr<HttpTransfer> transfer_;
};

// Called exactly once.
using HttpCompletion = std::function<void(Result<HttpAnswer> answer)>;
// Called now and then, and with the last byte. `total` is -1 while it is unknown.
using HttpProgress = std::function<void(qint64 done, qint64 total)>;

// Handlers run on the queue, which must be a serial one when there is more than the completion. What had arrived of a
// body before an error stands in the error's user info under HttpReceivedDataKey.
HttpTask sendRequest(const HttpRequest& request, const Queue& queue, HttpCompletion completion, HttpProgress sent = {});

// Waits for the answer; not for the main thread.
Result<HttpAnswer> sendRequestAndWait(const HttpRequest& request);

// Puts the body of a successful answer into the file, which appears when it is complete. Other answers come with their
// body and make no file.
HttpTask downloadFile(const HttpRequest& request, const QString& path, const Queue& queue, HttpCompletion completion,
                      HttpProgress received = {});

// An answer in pieces, which may never end. The server waits when the handlers are slower than it.
struct HttpStreamHandlers {
    std::function<void(const HttpAnswer& head)> response; // status and headers
    std::function<void(const QByteArray& bytes)> data;    // not called any more after `cancel` on the queue
    std::function<void(const Error& error)> end;          // once, last; the error is empty when the server ended it
};
HttpTask streamRequest(const HttpRequest& request, const Queue& queue, HttpStreamHandlers handlers);

inline const QString HttpReceivedDataKey = QStringLiteral("receivedData");

// Codes in UrlErrorDomain.
enum UrlErrorCode {
    UrlErrorCancelled = -999,
    UrlErrorBadUrl = -1000,
    UrlErrorTimedOut = -1001,
    UrlErrorUnsupportedUrl = -1002,
    UrlErrorCannotFindHost = -1003,
    UrlErrorCannotConnectToHost = -1004,
    UrlErrorNetworkConnectionLost = -1005,
    UrlErrorTooManyRedirects = -1007,
    UrlErrorNotConnectedToInternet = -1009,
    UrlErrorBadServerResponse = -1011,
    UrlErrorDataLengthExceedsMaximum = -1103,
    UrlErrorSecureConnectionFailed = -1200,
    UrlErrorServerCertificateUntrusted = -1202,
    UrlErrorCannotOpenFile = -3001, // the file to send
    UrlErrorCannotWriteToFile = -3003,
};

} // namespace vela
