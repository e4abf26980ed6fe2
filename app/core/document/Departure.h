#pragma once

#include "app/core/document/HYDocument.h"

namespace vela {

// What becomes of the open shows when the application ends, in the order in which it calls these. Main thread.
class Departure {
public:
    // Asks about each show that is edited or on air, one after the other; `then` hears whether the user wants to go.
    static void review(const HYDocument::Answer& then);
    // For an end without a question: what is not saved is kept for the next launch.
    static void keepChanges();
    // No output runs or starts any more. Waits until all that they wrote is closed, also for shows that were closed a
    // moment ago.
    static void stopAllOutputs();
    // Without a question. Waits for those that are being read, but not for long when the user has cancelled that.
    static void closeAll();
};

} // namespace vela
