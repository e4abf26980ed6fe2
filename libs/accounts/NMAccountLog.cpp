#include "libs/accounts/NMAccountLog.h"

#include "platform/threads/Queue.h"

#include <cstdio>
#include <mutex>

namespace vela::NMAccountLog {

namespace {

struct Receivers {
    std::mutex mutex;
    QList<Weak<NMAccountLogReceiver>> list;
};

Receivers& receivers() {
    static auto& receivers = *new Receivers;
    return receivers;
}

} // namespace

void addReceiver(const Ref<NMAccountLogReceiver>& receiver) {
    std::lock_guard lock(receivers().mutex);
    receivers().list.append(receiver);
}

void removeReceiver(const NMAccountLogReceiver* receiver) {
    std::lock_guard lock(receivers().mutex);
    receivers().list.removeIf([&](const auto& entry) { return entry.expired() || entry.lock().get() == receiver; });
}

void log(const QString& text) {
    const QString line = text + '\n';
    std::fputs(line.toUtf8().constData(), stdout);
    std::lock_guard lock(receivers().mutex);
    for (const auto& entry : std::as_const(receivers().list))
        Queue::main().async([entry, line] {
            if (const auto receiver = entry.lock()) receiver->receivedWithLogMessage(line);
        });
}

void logWithLocation(const QString& text, std::source_location where) {
    const QString function = QString(where.function_name()).section('(', 0, 0).section(':', -1);
    const QString file = QString(where.file_name()).section('/', -1);
    log(QStringLiteral("%1 %2 %3:%4").arg(text, function, file, QString::number(where.line())));
}

} // namespace vela::NMAccountLog
