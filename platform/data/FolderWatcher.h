#pragma once

#include "platform/threads/Queue.h"

namespace vela {

// Tells when something in a folder comes, goes, is written or renamed. It looks at the folder itself, not below it, and
// ends with the folder: one made anew in its place is another.
class FolderWatcher {
public:
    // Calls the block on the queue, once for changes that come close together. None when there is no such folder. Where
    // the folder's disk may hang, so may this call, and nobody else.
    static std::unique_ptr<FolderWatcher> watch(const QString& folder, Block changed,
                                                const Queue& queue = Queue::global());
    // No call begins after this, though one may still be running.
    ~FolderWatcher();
    FolderWatcher(const FolderWatcher&) = delete;
    FolderWatcher& operator=(const FolderWatcher&) = delete;

    struct Watch;

private:
    explicit FolderWatcher(std::shared_ptr<Watch> watch) : watch_(std::move(watch)) {}
    const std::shared_ptr<Watch> watch_;
};

} // namespace vela
