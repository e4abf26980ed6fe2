#include "app/core/audio/core/HYAudioErrorReporter.h"

#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

#include <array>

namespace vela {

namespace {

constexpr std::array OperationNames{
    "executing operation with no description",
    "doing AudioUnitRender",
    "getting AUGraphNodeInfo for bus",
    "storing to ring buffer with number of frames",
    "fetching from ring buffer with number of frames",
    "fetching from ring buffer, 2nd strike, with number of frames",
    "fetching from ring buffer with requested time",
    "fetching from ring buffer with actually available time",
    "adjusting ring buffer fetch time offset",
    "filling audio buffer with silence until safety offset elapsed",
    "fetching too early with host time difference",
    "fetching with too big latency, therefore dropping frames to catch up, count",
    "",
    "getting ring buffer time bounds",
    "fetching from ring buffer returned with an error the 3rd time. Restarting subgraph",
    "filling audio buffer with number of frames",
    "filling audio buffer with silence because no input was available (yet)",
    "getting audio device property",
    "setting audio device property",
    "getting audio unit parameter",
    "setting audio unit parameter",
    "getting audio unit property",
    "setting audio unit property",
    "calculating input sample offset",
    "resyncing output process",
    "skipping graph rebuild for DEBUGGING purposes",
    "feeding audio device output process with too few input channels",
    "feeding audio device output process with too many input channels",
    "acquiring audio levels",
    "releasing audio levels",
    "calculating audio levels",
    "testing with parameter",
};

constexpr uint64_t SummaryInterval = 1'000'000'000;

// Leaves out what only repeats the message before, and tells how often it did. Shared by all reporters.
class Repetitions {
public:
    void add(const HYAudioErrorReporter::Message& message, uint64_t now) {
        const bool isNew = !last_ || last_->operation != message.operation;
        if (isNew) {
            summarize(now);
            velaLog(LogAudio, message.logLevel, message.text);
        } else {
            ++count_;
        }
        last_ = message;
        if (now >= nextSummary_) summarize(now);
    }

    void summarizeWhenDue(uint64_t now) {
        if (now >= nextSummary_) summarize(now);
    }

private:
    void summarize(uint64_t now) {
        if (count_)
            velaLog(LogAudio, last_->logLevel,
                    QStringLiteral("This error occurred %1 times within the last %2 seconds: %3")
                        .arg(count_)
                        .arg(double(now - since_) / 1e9, 0, 'f', 6)
                        .arg(last_->text));
        count_ = 0;
        since_ = now;
        nextSummary_ = now + SummaryInterval;
    }

    std::optional<HYAudioErrorReporter::Message> last_;
    uint64_t count_ = 0, since_ = 0, nextSummary_ = 0;
};

} // namespace

HYAudioErrorReporter::HYAudioErrorReporter(size_t capacity)
    : records_(capacity >= 1 && capacity <= DefaultQueueSize ? capacity : DefaultQueueSize) {}

HYAudioErrorReporter::~HYAudioErrorReporter() {
    cleanup();
}

void HYAudioErrorReporter::registerError(HYAudioErrorReporterError error) {
    if (isCleanedUp_) return;
    const size_t at = writeIndex_, next = (at + 1) % capacity();
    if (next == readIndex_) {
        ++rejected_;
        return;
    }
    error.hostTime = hostTime();
    records_[at] = error;
    writeIndex_ = next;
}

uint64_t HYAudioErrorReporter::registerWriterWithDescription(const QString& description) {
    std::lock_guard lock(writersMutex_);
    writers_[++writerCount_] = description;
    return writerCount_;
}

void HYAudioErrorReporter::unregisterWriter(uint64_t writer) {
    std::lock_guard lock(writersMutex_);
    writers_.erase(writer);
}

QString HYAudioErrorReporter::descriptionForWriterID(uint64_t writer) const {
    std::lock_guard lock(writersMutex_);
    const auto found = writers_.find(writer);
    return found == writers_.end() ? QStringLiteral("Unknown") : found->second;
}

void HYAudioErrorReporter::startReporting() {
    constexpr Seconds interval(0.5);
    const auto print = [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->printErrors();
    };
    timer_ = Timer(Queue::global(Queue::Quality::Utility), interval, print, interval, interval);
}

void HYAudioErrorReporter::stopReporting() {
    timer_.cancel();
}

void HYAudioErrorReporter::cleanup() {
    if (!isCleanedUp_.exchange(true)) stopReporting();
}

std::optional<HYAudioErrorReporter::Message> HYAudioErrorReporter::pop() {
    const size_t at = readIndex_;
    if (at == writeIndex_) return std::nullopt;
    const HYAudioErrorReporterError error = records_[at];
    readIndex_ = (at + 1) % capacity();
    return interpretError(error);
}

std::optional<HYAudioErrorReporter::Message>
HYAudioErrorReporter::interpretError(const HYAudioErrorReporterError& error) const {
    const auto operation = size_t(error.operation);
    if (!error.writer || operation >= OperationNames.size()) return std::nullopt;
    QString text =
        QStringLiteral("%1 | %2:%3 ")
            .arg(QString::number(error.hostTime), descriptionForWriterID(error.writer), QString::number(error.line));
    if (error.status)
        text += QStringLiteral("Error %1 while ").arg(error.status);
    else if (error.logLevel == 2)
        text += QStringLiteral("Warning about ");
    else if (error.logLevel > 2)
        text += QStringLiteral("Info about ");
    text += QLatin1String(OperationNames[operation]);
    if (error.value) text += QStringLiteral(": %1").arg(*error.value);
    return Message{text + '.', error.logLevel, error.operation};
}

void HYAudioErrorReporter::printErrors() {
    static std::mutex mutex;
    static Repetitions repetitions;
    std::lock_guard lock(mutex);
    const uint64_t now = hostTime();
    while (readIndex_ != writeIndex_) {
        const auto message = pop();
        // Information that nobody reads must not end a run of repetitions.
        if (message && message->logLevel && logs(LogAudio, message->logLevel)) repetitions.add(*message, now);
    }
    repetitions.summarizeWhenDue(now);
    const uint64_t rejected = rejected_;
    if (rejected == lastRejected_) return;
    velaLog(LogAudio, 2,
            QStringLiteral("Warning: %1 audio errors could not be reported!").arg(rejected - lastRejected_));
    lastRejected_ = rejected;
}

} // namespace vela
