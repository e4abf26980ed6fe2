#include "platform/net/EventStream.h"

#include "platform/net/EventParser.h"
#include "platform/net/HttpTransfer.h"

#include <mutex>

namespace vela {

namespace {

// Whether trying again can help.
bool isPassing(const Error& error) {
    switch (error.code()) {
    case UrlErrorBadUrl:
    case UrlErrorUnsupportedUrl:
    case UrlErrorTooManyRedirects:
    case UrlErrorServerCertificateUntrusted:
        return false;
    default:
        return true;
    }
}

} // namespace

// The members are touched on the queue, but for those that the mutex guards.
struct EventStream::State : std::enable_shared_from_this<State> {
    State(const QUrl& url, const HttpHeaders& headers, const Queue& queue, Handlers handlers)
        : queue(queue), handlers(std::move(handlers)) {
        request.url = url;
        request.headers = headers;
        request.headers.set("Accept", "text/event-stream");
        request.timeout = Seconds(0); // there may be nothing to tell for hours
        request.ignoresCaches = true;
    }

    // Call with the mutex held.
    void open() {
        auto self = shared_from_this();
        task = streamRequest(request, queue,
                             {[self, run = run](const HttpAnswer& answer) { self->respond(run, answer); },
                              [self, run = run](const QByteArray& data) { self->receive(run, data); },
                              [self, run = run](const Error& error) { self->end(run, error); }});
    }
    bool isCurrent(int which) {
        std::lock_guard lock(mutex);
        return isConnected && run == which;
    }

    void respond(int which, const HttpAnswer& answer) {
        if (!isCurrent(which)) return;
        head = answer;
        reply.clear();
        parser.restart();
        isAccepted = head.status == 200 && head.headers.value("Content-Type").toLower().startsWith("text/event-stream");
        if (!isAccepted) return;
        failures = 0;
        if (handlers.opened) handlers.opened();
    }

    void receive(int which, const QByteArray& data) {
        constexpr qsizetype LongestReply = 1 << 20;
        if (!isAccepted) {
            if (reply.size() < LongestReply) reply += data;
            return;
        }
        isTooLong = !parser.parse(data, [&](const Event& event) {
            if (isCurrent(which) && handlers.received) handlers.received(event);
        });
        if (!isTooLong) return;
        std::lock_guard lock(mutex);
        if (run == which) task.cancel();
    }

    void end(int which, Error error) {
        if (!isCurrent(which)) return;
        bool willReconnect = true;
        if (std::exchange(isTooLong, false)) {
            error = urlError(UrlErrorDataLengthExceedsMaximum, head.url);
            willReconnect = false;
        } else if (error) {
            willReconnect = isPassing(error);
        } else if (!isAccepted) {
            willReconnect = head.status >= 500 || head.status == 429;
            if (head.status != 204) error = refusal(); // 204 asks us to stay away
        }
        if (!willReconnect) {
            std::lock_guard lock(mutex);
            if (run == which) isConnected = false;
        }
        if (handlers.closed) handlers.closed(error, willReconnect);
        if (willReconnect) reconnectLater(which);
    }

    Error refusal() const {
        QVariantMap info = urlError(UrlErrorBadServerResponse, head.url).userInfo();
        info.insert(ErrorFailureReasonKey, QStringLiteral("HTTP status %1").arg(head.status));
        info.insert(HttpReceivedDataKey, reply);
        return Error(UrlErrorDomain, UrlErrorBadServerResponse, info);
    }

    // After the time that the server wishes, twice as long after each failure in a row.
    void reconnectLater(int which) {
        const Seconds shortest(0.1), longest(60);
        const Seconds wish = std::max(shortest, parser.retryDelay().value_or(Seconds(3)));
        const Seconds delay = std::max(wish, std::min(longest, wish * (1 << std::min(failures++, 10))));
        queue.after(delay, [weak = weak_from_this(), which] {
            auto self = weak.lock();
            if (!self) return;
            std::lock_guard lock(self->mutex);
            if (!self->isConnected || self->run != which) return;
            if (!self->parser.lastId().isEmpty()) self->request.headers.set("Last-Event-ID", self->parser.lastId());
            self->open();
        });
    }

    const Queue queue;
    const Handlers handlers;
    HttpAnswer head;
    QByteArray reply; // of a server that refuses
    EventParser parser;
    bool isAccepted = false, isTooLong = false;
    int failures = 0;

    std::mutex mutex; // guards what follows
    HttpRequest request;
    HttpTask task;
    bool isConnected = false;
    int run = 0; // counts the calls of `connect`, so that what is left of an earlier one is ignored
};

EventStream::EventStream(const QUrl& url, const HttpHeaders& headers, const Queue& queue, Handlers handlers)
    : state_(std::make_shared<State>(url, headers, queue, std::move(handlers))) {}

EventStream::~EventStream() {
    disconnect();
}

void EventStream::connect() {
    std::lock_guard lock(state_->mutex);
    if (std::exchange(state_->isConnected, true)) return;
    state_->run++;
    state_->open();
}

void EventStream::disconnect() {
    std::lock_guard lock(state_->mutex);
    state_->isConnected = false;
    state_->task.cancel();
}

} // namespace vela
