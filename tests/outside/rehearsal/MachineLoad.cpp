#include "MachineLoad.h"

#include "platform/threads/HostClock.h"

#include <QDir>
#include <QFile>
#include <cstdlib>
#include <numeric>
#include <unistd.h>

namespace vela::testing {

namespace {

constexpr double mostByOthers = 1;    // processors
constexpr double longestDelay = 0.02; // s: a frame of the program that comes so late may stand for the next one, too
constexpr double imprecision = 0.5;   // s, between the time of a fault and that of its reason

QByteArray contentOf(const QString& path) {
    QFile file(path);
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

double ticksIn(const QByteArrayList& fields, int first, int count) {
    return std::accumulate(fields.begin() + first, fields.begin() + first + count, 0.0,
                           [](double sum, const QByteArray& field) { return sum + field.toDouble(); });
}

} // namespace

MachineLoad::MachineLoad(qint64 program) : program_(program) {
    look();
    first_ = last_ = used();
    watch_ = std::thread([this] { watchOthers(); });
}

MachineLoad::~MachineLoad() {
    isEnding_ = true;
    watch_.join();
}

// Adds what each process has used since the last look: what one that has ended had used is not lost.
void MachineLoad::look() {
    QMap<qint64, qint64> parents;
    QMap<qint64, double> ticks;
    for (const QString& name : QDir("/proc").entryList(QDir::Dirs)) {
        const QByteArray stat = name.toLongLong() > 0 ? contentOf("/proc/" + name + "/stat") : QByteArray();
        const QByteArrayList fields = stat.mid(stat.lastIndexOf(')') + 2).split(' ');
        if (fields.size() < 15) continue;
        parents[name.toLongLong()] = fields[1].toLongLong();
        ticks[name.toLongLong()] = ticksIn(fields, 11, 2);
    }
    const double second = double(sysconf(_SC_CLK_TCK));
    Used used = this->used();
    used.at = hostSeconds();
    for (auto each = ticks.begin(); each != ticks.end(); ++each) {
        qint64 ancestor = each.key();
        while (ancestor > 0 && ancestor != program_ && ancestor != getpid()) ancestor = parents.value(ancestor);
        const double more = std::max(0.0, *each - ticks_.value(each.key())) / second;
        if (ancestor > 0) (ancestor == program_ ? used.byProgram : used.around) += more;
    }
    ticks_ = ticks;
    // user, nice, system, idle, waiting, interrupts, soft ones, and what another virtual machine took
    const QByteArrayList all = contentOf("/proc/stat").split('\n').value(0).simplified().split(' ');
    if (all.size() > 8) used.byAll = (ticksIn(all, 1, 3) + ticksIn(all, 6, 3)) / second;
    std::lock_guard lock(mutex_);
    used_ = used;
}

MachineLoad::Used MachineLoad::used() const {
    std::lock_guard lock(mutex_);
    return used_;
}

QString MachineLoad::describe(const Used& was, const Used& now) {
    const auto share = [&](double seconds) {
        return QString::number(std::max(0.0, seconds) / (now.at - was.at), 'f', 1);
    };
    const double program = now.byProgram - was.byProgram, around = now.around - was.around;
    double load = 0;
    getloadavg(&load, 1);
    return QStringLiteral("load %1; of %2 processors the program took %3, what is around it %4, others %5")
        .arg(load, 0, 'f', 1)
        .arg(std::thread::hardware_concurrency())
        .arg(share(program), share(around), share(now.byAll - was.byAll - program - around));
}

QString MachineLoad::sinceLastTime() {
    while (used().at == last_.at) std::this_thread::sleep_for(std::chrono::milliseconds(100)); // until the next look
    const Used was = std::exchange(last_, used());
    return describe(was, last_);
}

QString MachineLoad::sinceBegin() const {
    return describe(first_, used());
}

QString MachineLoad::excuseAt(double time) const {
    std::lock_guard lock(mutex_);
    for (const HoldUp& each : holdUps_)
        if (time > each.from - imprecision && time < each.to + imprecision) return each.reason;
    const auto nanoseconds = [](double seconds) { return uint64_t(seconds * 1e9); };
    const double still =
        double(stalls_.longestAround(nanoseconds(time - imprecision), nanoseconds(time + imprecision))) / 1e9;
    if (still < longestDelay) return {};
    return QStringLiteral("the machine stood still for %1 ms").arg(still * 1000, 0, 'f', 0);
}

void MachineLoad::watchOthers() {
    while (!isEnding_) {
        const Used was = used();
        std::this_thread::sleep_for(std::chrono::seconds(1));
        look();
        const Used now = used();
        const double others =
            (now.byAll - was.byAll - (now.byProgram - was.byProgram) - (now.around - was.around)) / (now.at - was.at);
        if (others <= mostByOthers) continue;
        std::lock_guard lock(mutex_);
        holdUps_.push_back(
            {was.at, now.at, QStringLiteral("other programs took %1 processors").arg(others, 0, 'f', 1)});
    }
}

} // namespace vela::testing
