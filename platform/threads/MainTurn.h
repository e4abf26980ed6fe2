#pragma once

#include "platform/threads/HostClock.h"
#include "platform/threads/Queue.h"

class QEvent;
class QObject;

namespace vela {

// Lives while the main thread does something for which everything else has to wait: windows, keys and remote control.
// What takes longer than a tenth of a second is logged with the part that took the time; what goes on for seconds also
// before it is over. Whoever delivers events or runs blocks on that thread makes one; they nest. Elsewhere it does
// nothing.
class MainTurn {
public:
    MainTurn(const QObject& receiver, const QEvent& event);
    explicit MainTurn(const Block& block);
    ~MainTurn();
    MainTurn(const MainTurn&) = delete;

    // Logs those that go on for seconds, from now on.
    static void watch();
    // Whether the caller is part of one. What a test does beside the event loop is its own.
    static bool isUnderWay();
    // Whether the caller is part of one that goes on for so long that what can come later should.
    static bool isLong();

    // What is done: the function that made a block, or the receiver of an event and its type.
    struct Work {
        const char* name = nullptr;
        int eventType = 0;
    };

private:
    void begin(const Work& work);

    Work work_;
    Clock::time_point since_;
    MainTurn* outer_ = nullptr;
    bool isOn_ = false, isWaiting_ = false; // inside it an event loop waits for other turns
    friend struct MainTurns;
};

// While one lives, its thread may touch files that a user chose, as whoever makes it knows that their disk answers or
// that nobody waits. In tests, a turn of the main thread that touches others ends the program.
class SafeFileLook {
public:
    SafeFileLook();
    ~SafeFileLook();
    SafeFileLook(const SafeFileLook&) = delete;
};

} // namespace vela
