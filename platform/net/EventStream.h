#pragma once

#include "platform/net/HttpClient.h"

namespace vela {

// Follows a stream of server-sent events and connects again when it breaks. Ends when destroyed: no handler begins
// after that, if it happens on the handlers' queue.
class EventStream {
public:
    struct Event {
        QString id;   // null before the server has given one
        QString name; // null when the server gave none
        QString data;
    };
    struct Handlers {
        std::function<void()> opened;
        std::function<void(const Event& event)> received;
        // The connection is gone. The error is empty when the server ended it in order; its user info may hold the
        // server's reply under HttpReceivedDataKey.
        std::function<void(const Error& error, bool willReconnect)> closed;
    };

    // `queue` is a serial one.
    EventStream(const QUrl& url, const HttpHeaders& headers, const Queue& queue, Handlers handlers);
    ~EventStream();
    EventStream(const EventStream&) = delete;
    EventStream& operator=(const EventStream&) = delete;

    // Does nothing while connected.
    void connect();
    // Ends the stream without a call of `closed`.
    void disconnect();

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace vela
