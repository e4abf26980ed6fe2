#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

#include <atomic>
#include <map>
#include <vector>

namespace vela {

// What a real-time thread was doing when something went wrong. The log shows a text for each.
enum class AudioOperation : uint64_t {
    None = 0,
    Render = 1,
    GetNode = 2,
    StoreFrames = 3,
    FetchFrames = 4,
    FetchFramesAgain = 5,
    FetchRequestedTime = 6,
    FetchAvailableTime = 7,
    AdjustFetchTime = 8,
    WaitForSafetyOffset = 9,
    FetchTooEarly = 10,
    DropFrames = 11,
    GetTimeBounds = 13,
    RestartSubgraph = 14,
    FillFrames = 15,
    NoInput = 16,
    GetDeviceProperty = 17,
    SetDeviceProperty = 18,
    GetUnitParameter = 19,
    SetUnitParameter = 20,
    GetUnitProperty = 21,
    SetUnitProperty = 22,
    InputSampleOffset = 23,
    ResyncOutput = 24,
    SkipRebuild = 25,
    TooFewInputChannels = 26,
    TooManyInputChannels = 27,
    AcquireLevels = 28,
    ReleaseLevels = 29,
    CalculateLevels = 30,
    Test = 31
};

struct HYAudioErrorReporterError {
    int32_t status = 0; // 0 for warnings and information
    AudioOperation operation = AudioOperation::None;
    std::optional<int64_t> value; // frames, a bus, a count …
    uint64_t writer = 0;
    uint32_t line = 0;
    int logLevel = 1; // 1 error, 2 warning, 3 and 4 information, 0 never logged
    uint64_t hostTime = 0;
};

// Keeps what a real-time thread has to complain about until the display link logs it, without repeating itself. One
// thread at a time reports.
class HYAudioErrorReporter : public Object {
public:
    static constexpr size_t DefaultQueueSize = 1024;

    // Keeps one record less than the capacity, which is at most the default.
    explicit HYAudioErrorReporter(size_t capacity = DefaultQueueSize);
    ~HYAudioErrorReporter() override;

    // From the real-time thread: neither allocates nor locks. A record that finds no room is counted.
    void registerError(HYAudioErrorReporterError error);
    void report(uint64_t writer, AudioOperation operation, int32_t status, std::optional<int64_t> value = {},
                int logLevel = 1, uint32_t line = uint32_t(__builtin_LINE())) {
        registerError({status, operation, value, writer, line, logLevel});
    }

    // From any other thread. Numbers from 1 on, never used again.
    uint64_t registerWriterWithDescription(const QString& description);
    void unregisterWriter(uint64_t writer);
    QString descriptionForWriterID(uint64_t writer) const; // "Unknown" for one that is not registered

    void startReporting();
    void stopReporting();
    // What is registered from now on is ignored.
    void cleanup();

    size_t capacity() const { return records_.size(); }
    uint64_t rejectedErrorCount() const { return rejected_; }

    struct Message {
        QString text;
        int logLevel;
        AudioOperation operation;
    };
    // The oldest record as it is logged; none when there is none or nobody registered it.
    std::optional<Message> pop();
    std::optional<Message> interpretError(const HYAudioErrorReporterError& error) const;
    // Logs all there is. Called twice a second.
    void printErrors();

protected:
    void setup() override { startReporting(); }

private:
    Timer timer_;
    std::vector<HYAudioErrorReporterError> records_;
    std::atomic<size_t> writeIndex_{0}, readIndex_{0};
    std::atomic<uint64_t> rejected_{0};
    std::atomic<bool> isCleanedUp_{false};
    uint64_t lastRejected_ = 0;
    mutable std::mutex writersMutex_;
    std::map<uint64_t, QString> writers_;
    uint64_t writerCount_ = 0;
};

} // namespace vela
