#include "platform/threads/MainTurn.h"

#include "platform/threads/AlarmClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"

#include <QAbstractEventDispatcher>
#include <QCoreApplication>
#include <QEvent>
#include <QMetaEnum>
#include <cxxabi.h>

namespace vela {

constexpr std::chrono::milliseconds longTurn(100), heldUp(2000), watchInterval(1000), betweenLines(1000);

static QString textOf(const MainTurn::Work& work) {
    if (work.eventType > 0) {
        const char* type = QMetaEnum::fromType<QEvent::Type>().valueToKey(work.eventType);
        return QStringLiteral("%1 to %2").arg(type ? type : "an event", work.name);
    }
    const std::unique_ptr<char, decltype(&free)> name(abi::__cxa_demangle(work.name, nullptr, nullptr, nullptr), &free);
    return QString::fromUtf8(name ? name.get() : work.name);
}

// All of it belongs to the main thread but for what the watch reads.
struct MainTurns {
    static MainTurns& shared() {
        static auto& turns = *new MainTurns;
        return turns;
    }

    static bool isOutermost(const MainTurn& turn) { return !turn.outer_ || turn.outer_->isWaiting_; }

    void begin(MainTurn& turn) {
        turn.outer_ = std::exchange(innermost, &turn);
        if (!isOutermost(turn)) return;
        longest = {};
        busySince = turn.since_.time_since_epoch();
        busyWith = turn.work_.name;
        busyWithEvent = turn.work_.eventType;
    }

    void wait() {
        if (!innermost || innermost->isWaiting_) return;
        for (MainTurn* turn = innermost; turn && !turn->isWaiting_; turn = turn->outer_) {
            measure(*turn);
            turn->isWaiting_ = true;
        }
    }

    void end(MainTurn& turn) {
        measure(turn);
        innermost = turn.outer_;
        const auto now = Clock::now();
        for (MainTurn* outer = innermost; outer && outer->isWaiting_; outer = outer->outer_) outer->since_ = now;
    }

    // The innermost that took most of the time tells what was done.
    void measure(const MainTurn& turn) {
        const auto time = Clock::now() - turn.since_;
        if (time > 2 * longest.time) longest = {turn.work_, time};
        if (!isOutermost(turn)) return;
        busySince = Clock::duration::zero();
        if (const auto work = std::exchange(longest, {}).work; time >= longTurn) tell(work, time);
    }

    // A slow machine must not fill the log.
    void tell(const MainTurn::Work& work, Clock::duration time) {
        const auto now = Clock::now();
        if (now - toldAt < betweenLines && time <= told) return;
        toldAt = now;
        told = time;
        velaLog(LogGeneral, 1,
                QStringLiteral("The main thread was busy for %1 s: %2")
                    .arg(Seconds(time).count(), 0, 'f', 2)
                    .arg(textOf(work)));
    }

    void watch() {
        const Clock::duration since = busySince;
        if (since != Clock::duration::zero() && since != toldSince &&
            Clock::now().time_since_epoch() - since > heldUp) {
            toldSince = since;
            velaLog(LogGeneral, 1,
                    QStringLiteral("The main thread is held up: %1").arg(textOf({busyWith, busyWithEvent})));
        }
        AlarmClock::shared().at(Clock::now() + watchInterval, [this] { watch(); });
    }

    struct {
        MainTurn::Work work;
        Clock::duration time{};
    } longest;
    MainTurn* innermost = nullptr;
    Clock::time_point toldAt{};
    Clock::duration told{};
    std::atomic<Clock::duration> busySince{};
    std::atomic<const char*> busyWith = nullptr;
    std::atomic<int> busyWithEvent = 0;
    Clock::duration toldSince{}; // the watch's
};

// Who waits for events inside a turn holds up nobody.
static void followEventLoops() {
    auto* events = QAbstractEventDispatcher::instance();
    QObject::connect(events, &QAbstractEventDispatcher::aboutToBlock, events, [] { MainTurns::shared().wait(); });
}
Q_COREAPP_STARTUP_FUNCTION(followEventLoops)

MainTurn::MainTurn(const QObject& receiver, const QEvent& event) {
    begin({receiver.metaObject()->className(), event.type()});
}

MainTurn::MainTurn(const Block& block) {
    begin({block.target_type().name()});
}

void MainTurn::begin(const Work& work) {
    if (!isMainThread()) return;
    isOn_ = true;
    work_ = work;
    since_ = Clock::now();
    MainTurns::shared().begin(*this);
}

MainTurn::~MainTurn() {
    if (isOn_) MainTurns::shared().end(*this);
}

void MainTurn::watch() {
    MainTurns::shared().watch();
}

bool MainTurn::isUnderWay() {
    return isMainThread() && MainTurns::shared().innermost;
}

bool MainTurn::isLong() {
    if (!isMainThread()) return false;
    const Clock::duration since = MainTurns::shared().busySince;
    return since != Clock::duration::zero() && Clock::now().time_since_epoch() - since > longTurn;
}

static thread_local int safeLooks = 0;

SafeFileLook::SafeFileLook() {
    ++safeLooks;
}
SafeFileLook::~SafeFileLook() {
    --safeLooks;
}

// For platform/testing/FileTraps.cpp, which finds it by its name.
extern "C" bool velaMayTouchFiles() {
    return safeLooks > 0 || !MainTurn::isUnderWay();
}

} // namespace vela
