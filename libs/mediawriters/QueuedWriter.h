#pragma once

#include "libs/mediawriters/NMMOWriter.h"

namespace vela {

// The life of a writer that serves one run and works on a queue of its own: it is opened, takes samples, and is closed.
class QueuedWriter : public NMMOWriter {
public:
    void startWithCompletionHandler(CompletionHandler handler) final;
    void appendSampleBuffer(const SampleBufferRef& sample) final;
    void finishWithCompletionHandler(CompletionHandler handler) final;
    bool isRunning() const final { return state_ == State::Running; }

protected:
    explicit QueuedWriter(const QString& queueLabel)
        : queue_(queueLabel, Queue::Serial, Queue::Quality::UserInitiated) {}

    // A kind of writer does its work on the queue, in order. `opened` and `closed` may be called later and elsewhere.
    // `close` may come before `opened` was called, which must then still be; and more than once.
    virtual void open(CompletionHandler opened) = 0;
    virtual void take(const SampleBufferRef& sample) = 0;
    virtual void close(CompletionHandler closed) = 0;

    // For failures on the way: no more samples are taken, and the delegate is told. Any thread.
    void endWithError(const Error& error);

    const Queue queue_;

private:
    enum class State { Idle, Starting, Running, Ended };
    std::atomic<State> state_{State::Idle};
};

} // namespace vela
