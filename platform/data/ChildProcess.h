#pragma once

#include "platform/object/Granted.h"
#include "platform/object/Result.h"
#include "platform/threads/Queue.h"

#include <QStringList>
#include <span>

namespace vela {

// Another program that we run, with a list of arguments and never through a shell. It needs no event loop,
// has no terminal to ask on, and does not outlive the application.
class ChildProcess {
public:
    struct Options {
        QString program; // a path, or a name on the search path
        QStringList arguments;
        QByteArray input;          // all that it gets to read
        bool mergesErrors = false; // both outputs go to `onOutput`
        // Files of the caller's that it has in place of its input and output; below 0: none.
        int inputFile = -1, outputFile = -1;
        // The handlers run on this queue, in order. `onEnd` comes last and once, with the exit status, or 128 plus the
        // number of the signal. Without `onOutput` the owner calls `read`, and the program waits for that.
        Queue queue = Queue::main();
        std::function<void(const QByteArray&)> onOutput, onErrors;
        std::function<void(int status)> onEnd;
    };
    static Result<std::unique_ptr<ChildProcess>> start(const Granted<Options>& granted);
    // Terminates it without waiting. Handlers are called until it has ended.
    ~ChildProcess();

    // Asks it and its own children to end; two seconds later they are killed.
    void terminate();
    // How many bytes of its output came within that time; none at the end.
    std::optional<size_t> read(std::span<uint8_t> into, Seconds patience);

private:
    struct State;
    explicit ChildProcess(std::shared_ptr<State> state) : state_(std::move(state)) {}
    const std::shared_ptr<State> state_;
};

// Starts another program that goes on without us, has nothing to read and writes into nothing, but for its errors if it
// gets a file of the caller's for them. False when there is none. On air it is the way to do so: Qt copies the whole
// process for that, and meanwhile no thread gets memory. `onEnd` gets the exit status on a thread of its own, if we are
// still there.
bool startDetached(const QString& program, const QStringList& arguments = {},
                   std::function<void(int status)> onEnd = {}, int errorFile = -1);

// Splits a text as a shell would, by blanks, quotes and backslashes, but expands nothing. None while a quote is open.
// `ends` gets where each argument ends in the text.
std::optional<QStringList> splitArguments(const QString& text, QList<qsizetype>* ends = nullptr);

} // namespace vela
