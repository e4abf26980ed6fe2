#pragma once

#include "platform/threads/Queue.h"

namespace vela {

// Bytes that have their place in the middle of a file.
struct FilePatch {
    qint64 offset = 0;
    QByteArray bytes;
};

// Sees to it that what is written to a file reaches its disk. The system takes data also for a disk that is full or
// gone, and tells only those who ask. This asks on another thread, as a busy disk may take minutes to answer.
class DiskSync {
public:
    explicit DiskSync(int file); // may be closed before the disk is done

    // Does nothing while the disk is still busy with the last request.
    void request();
    // What has gone wrong since the last call: an errno, or 0.
    int takeFailure();
    // Writes the patch when the disk has everything else, so that no power cut leaves a file with only the patch.
    // Answers like `takeFailure`. After the limit it answers 0 and the work goes on; `failed` hears if it fails then.
    int finish(const FilePatch& patch, Seconds limit, std::function<void(int)> failed);

private:
    struct State;
    const std::shared_ptr<State> state_;
    const Queue queue_{QStringLiteral("DiskSync"), Queue::Serial, Queue::Quality::Utility};
};

} // namespace vela
