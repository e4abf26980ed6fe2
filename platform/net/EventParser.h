#pragma once

#include "platform/net/EventStream.h"

#include <optional>

namespace vela {

// Cuts the bytes of an event stream into events, wherever the pieces break.
class EventParser {
public:
    using Handler = std::function<void(const EventStream::Event&)>;

    // Calls the handler for each event that is complete. False when an event grows beyond all measure.
    bool parse(const QByteArray& bytes, const Handler& handler);

    // Forgets an event that has begun.
    void restart();

    // The last event's id, to be told to the server when connecting again.
    QByteArray lastId() const { return id_; }
    // How long the server wants us to wait before that.
    std::optional<Seconds> retryDelay() const { return retryDelay_; }

private:
    void takeLine(QByteArray line, const Handler& handler);
    void takeField(const QByteArray& name, const QByteArray& value);

    QByteArray line_, id_, name_, data_;
    bool isFirstLine_ = true, skipsLineFeed_ = false;
    std::optional<Seconds> retryDelay_;
};

} // namespace vela
