#pragma once

#include "platform/testing/MachineStalls.h"

#include <QMap>
#include <QString>
#include <atomic>
#include <mutex>
#include <thread>
#include <vector>

namespace vela::testing {

// Who takes the machine's processors, so that one can tell a slow program from a busy machine.
class MachineLoad {
public:
    // `program`: its process, which counts with all that it has started. So does this one, for what is around it.
    explicit MachineLoad(qint64 program);
    ~MachineLoad();

    QString sinceLastTime();
    QString sinceBegin() const;
    // What else may have held up the program around that time of the host's clock; empty when nothing did.
    QString excuseAt(double time) const;

private:
    struct Used {
        double at = 0, byProgram = 0, around = 0, byAll = 0; // seconds
    };
    struct HoldUp {
        double from, to;
        QString reason;
    };
    void look();
    Used used() const;
    static QString describe(const Used& was, const Used& now);
    void watchOthers();

    const qint64 program_;
    Used first_, last_;
    QMap<qint64, double> ticks_; // of each process, when it was looked at last
    std::atomic<bool> isEnding_ = false;
    mutable std::mutex mutex_; // guards the next two
    Used used_;
    std::vector<HoldUp> holdUps_;
    const MachineStalls stalls_;
    std::thread watch_;
};

} // namespace vela::testing
