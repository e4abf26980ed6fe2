#include "platform/net/HttpClient.h"

#include "platform/net/HttpThread.h"

#include <QSaveFile>
#include <future>

namespace vela {

namespace {

constexpr qint64 MostInMemory = 256 << 20;

// Gathers the whole answer in memory. Its two calls are made on the HTTP thread.
class WholeAnswer : public HttpTransfer {
public:
    WholeAnswer(const HttpRequest& request, HttpCompletion completion, HttpProgress progress = {})
        : HttpTransfer(request),
          limit_(request.sizeLimit.value_or(MostInMemory)),
          completion_(std::move(completion)),
          progress_(std::move(progress)) {}

private:
    void responded(const HttpAnswer& head) override { answer_ = head; }
    bool received(QByteArrayView bytes) override {
        if (answer_.body.size() + bytes.size() > limit_)
            fail(UrlErrorDataLengthExceedsMaximum);
        else
            answer_.body.append(bytes);
        return true;
    }
    void sent(qint64 done, qint64 total) override {
        if (progress_) progress_(done, total);
    }
    void ended(const Error& error) override {
        if (!error) return completion_(std::move(answer_));
        QVariantMap info = error.userInfo();
        if (!answer_.body.isEmpty()) info.insert(HttpReceivedDataKey, answer_.body);
        completion_(Error(error.domain(), error.code(), info));
    }

    const qint64 limit_;
    HttpAnswer answer_;
    HttpCompletion completion_;
    HttpProgress progress_;
};

// Hands the answer on in pieces, and holds the server back while too much of it waits on the queue.
class StreamedAnswer : public HttpTransfer, public std::enable_shared_from_this<StreamedAnswer> {
public:
    StreamedAnswer(const HttpRequest& request, const Queue& queue, HttpStreamHandlers handlers)
        : HttpTransfer(request), queue_(queue), handlers_(std::move(handlers)) {}

    void willCancel() override { isCancelled_ = true; }

private:
    static constexpr qint64 MostWaiting = 4 << 20;

    void responded(const HttpAnswer& head) override {
        queue_.async([self = shared_from_this(), head] {
            if (!self->isCancelled_ && self->handlers_.response) self->handlers_.response(head);
        });
    }
    bool received(QByteArrayView bytes) override {
        if (waiting_ >= MostWaiting) return false;
        waiting_ += bytes.size();
        queue_.async([self = shared_from_this(), data = bytes.toByteArray()] { self->handOn(data); });
        return true;
    }
    void ended(const Error& error) override {
        queue_.async([self = shared_from_this(), error] {
            auto handlers = std::exchange(self->handlers_, {});
            if (handlers.end) handlers.end(error);
        });
    }
    void handOn(const QByteArray& data) {
        if (!isCancelled_ && handlers_.data) handlers_.data(data);
        const qint64 before = waiting_.fetch_sub(data.size());
        if (before >= MostWaiting && before - data.size() < MostWaiting)
            HttpThread::shared().resume(shared_from_this());
    }

    const Queue queue_;
    HttpStreamHandlers handlers_; // touched on the queue alone
    std::atomic<qint64> waiting_{0};
    std::atomic<bool> isCancelled_{false};
};

// The caller's functions, which are called and freed on the caller's queue.
class Caller {
public:
    Caller(const Queue& queue, HttpCompletion completion, HttpProgress progress)
        : queue_(queue), calls_(std::make_shared<Calls>(std::move(completion), std::move(progress))) {}

    void complete(Result<HttpAnswer> answer) const {
        queue_.async([calls = calls_, answer = std::move(answer)]() mutable {
            auto [completion, progress] = std::exchange(*calls, {});
            if (completion) completion(std::move(answer));
        });
    }
    void report(qint64 done, qint64 total) {
        const auto now = Clock::now();
        if (done != total && now - lastReport_ < std::chrono::milliseconds(50)) return;
        lastReport_ = now;
        queue_.async([calls = calls_, done, total] {
            if (calls->second) calls->second(done, total);
        });
    }

private:
    using Calls = std::pair<HttpCompletion, HttpProgress>;

    Queue queue_;
    std::shared_ptr<Calls> calls_;
    Clock::time_point lastReport_;
};

// Writes a streamed answer into a file, on a queue of its own.
struct Download {
    Download(const QString& path, std::optional<qint64> sizeLimit, Caller caller)
        : file(path), sizeLimit(sizeLimit), caller(std::move(caller)) {}

    void respond(const HttpAnswer& head) {
        answer = head;
        if (!head.isSuccess()) return;
        bool isKnown = false;
        const qint64 length = head.headers.value("Content-Length").toLongLong(&isKnown);
        if (isKnown) total = length;
        if (!file.open(QIODevice::WriteOnly)) fail(UrlErrorCannotWriteToFile);
    }
    void receive(const QByteArray& data) {
        if (failure) return;
        done += data.size();
        const qint64 most = answer.isSuccess() ? std::numeric_limits<qint64>::max() : MostInMemory;
        if (done > sizeLimit.value_or(most)) return fail(UrlErrorDataLengthExceedsMaximum);
        if (!answer.isSuccess())
            answer.body += data;
        else if (file.write(data) != data.size())
            fail(UrlErrorCannotWriteToFile);
        else
            caller.report(done, total);
    }
    void end(const Error& error) {
        if (!failure) failure = error;
        if (!failure && answer.isSuccess() && !file.commit()) fail(UrlErrorCannotWriteToFile);
        if (failure)
            caller.complete(failure);
        else
            caller.complete(answer);
    }
    void fail(UrlErrorCode code) {
        failure = urlError(code, answer.url);
        task.cancel();
    }

    QSaveFile file;
    const std::optional<qint64> sizeLimit;
    Caller caller;
    HttpTask task;
    HttpAnswer answer;
    Error failure;
    qint64 done = 0, total = -1;
};

} // namespace

HttpTask sendRequest(const HttpRequest& request, const Queue& queue, HttpCompletion completion, HttpProgress sent) {
    const bool wantsProgress = bool(sent);
    auto caller = std::make_shared<Caller>(queue, std::move(completion), std::move(sent));
    HttpProgress report;
    if (wantsProgress) report = [caller](qint64 done, qint64 total) { caller->report(done, total); };
    return HttpThread::shared().start(std::make_shared<WholeAnswer>(
        request, [caller](Result<HttpAnswer> answer) { caller->complete(std::move(answer)); }, std::move(report)));
}

Result<HttpAnswer> sendRequestAndWait(const HttpRequest& request) {
    auto answer = std::make_shared<std::promise<Result<HttpAnswer>>>();
    HttpThread::shared().start(std::make_shared<WholeAnswer>(
        request, [answer](Result<HttpAnswer> result) { answer->set_value(std::move(result)); }));
    return answer->get_future().get();
}

HttpTask downloadFile(const HttpRequest& request, const QString& path, const Queue& queue, HttpCompletion completion,
                      HttpProgress received) {
    auto download =
        std::make_shared<Download>(path, request.sizeLimit, Caller(queue, std::move(completion), std::move(received)));
    HttpRequest plain = request;
    plain.headers.set("Accept-Encoding", "identity"); // so that the length is known, and files arrive as they are
    auto transfer = std::make_shared<StreamedAnswer>(
        plain, Queue(QStringLiteral("HTTP download")),
        HttpStreamHandlers{[download](const HttpAnswer& head) { download->respond(head); },
                           [download](const QByteArray& data) { download->receive(data); },
                           [download](const Error& error) { download->end(error); }});
    download->task = HttpTask(transfer);
    return HttpThread::shared().start(transfer);
}

HttpTask streamRequest(const HttpRequest& request, const Queue& queue, HttpStreamHandlers handlers) {
    return HttpThread::shared().start(std::make_shared<StreamedAnswer>(request, queue, std::move(handlers)));
}

void HttpTask::cancel() const {
    auto transfer = transfer_.lock();
    if (!transfer) return;
    transfer->willCancel();
    HttpThread::shared().cancel(transfer);
}

} // namespace vela
