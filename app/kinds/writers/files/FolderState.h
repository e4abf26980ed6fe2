#pragma once

#include "platform/object/Property.h"
#include "platform/object/Result.h"
#include "platform/threads/Queue.h"

#include <cerrno>

namespace vela {

// What is known of a folder into which outputs write. One thing looks after it for all of them, every five seconds and
// on a queue of its own: the main thread never waits for a disk.
class FolderState : public Object {
public:
    // That of the folder, for as long as anybody holds it. From any thread.
    static Ref<FolderState> of(const QString& folder);
    explicit FolderState(const QString& folder) : folder_(folder) {}

    // Why no file can be begun in it, as errno has it: 0 when one can, ETIMEDOUT while the disk doesn't answer.
    int obstacle() const { return obstacle_; }
    // On the disk of the folder, which may be missing; -1 when that doesn't tell. Observers hear of each look.
    Property<int64_t> bytesAvailable{this, "bytesAvailable", -1};

protected:
    void setup() override;

private:
    struct Seen {
        int obstacle = ETIMEDOUT;
        int64_t bytes = -1;
    };
    static Seen lookAt(const QString& folder);
    void take(const Seen& seen);

    const QString folder_;
    std::atomic<int> obstacle_ = ETIMEDOUT;
    Timer timer_;
};

// Finds out where a file can be begun: at the path, or beside it under a numbered name, if that is taken. `then` hears
// that on the main thread, or why there is no such place; at once when the disk is near. One that sleeps has until the
// patience is over. To be called on the main thread.
void findFreePlace(const QString& path, bool makesFolder, Seconds patience,
                   const std::function<void(const Result<QString>&)>& then);

} // namespace vela
