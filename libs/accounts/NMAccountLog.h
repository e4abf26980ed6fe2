#pragma once

#include "platform/object/Value.h"

#include <source_location>

namespace vela {

class NMAccountLogReceiver {
public:
    virtual ~NMAccountLogReceiver() = default;
    // On the main thread, in order. The text ends with a line break.
    virtual void receivedWithLogMessage(const QString& message) = 0;
};

// The library's log: lines go to standard output and to the receivers. From any thread. No line holds a secret: print
// what a server sent with `printable`.
namespace NMAccountLog {
// Held weakly.
void addReceiver(const Ref<NMAccountLogReceiver>& receiver);
// However often it was added.
void removeReceiver(const NMAccountLogReceiver* receiver); // nobody calls it yet

void log(const QString& text);
// Followed by the caller's function, file and line.
void logWithLocation(const QString& text, std::source_location where = std::source_location::current());
} // namespace NMAccountLog

} // namespace vela
