#pragma once

#include "platform/capture/Alarm.h"
#include "platform/threads/OwnedThread.h"

namespace vela {

// The open file of a panel. A thread reads it and a queue writes it, since each report takes the panel milliseconds.
class HidrawPanel {
public:
    explicit HidrawPanel(const QString& path);
    ~HidrawPanel();

    // The errno; 0 when it is open.
    int openingError() const { return openingError_; }
    // Asks for the state of the keys until a first report comes. The handlers run on the reading thread; no report is
    // empty, and none follows `lost`.
    void start(std::function<void(const QByteArray&)> received, Block lost);
    void write(const QByteArray& report);
    void finishWriting() {
        writing_.sync([] {});
    }

private:
    // False when the panel is gone, true when we are.
    bool read(const std::function<void(const QByteArray&)>& received);

    const Queue writing_{QStringLiteral("HidrawPanel")};
    std::shared_ptr<FileDescriptor> file_; // reports that wait keep it open
    int openingError_ = 0;
    Alarm end_;
    OwnedThread reading_;
};

} // namespace vela
