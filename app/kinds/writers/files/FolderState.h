#pragma once

#include "platform/data/FileLooks.h"
#include "platform/object/Property.h"
#include "platform/object/Result.h"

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

// Asks a disk for the main thread, which goes on meanwhile. `then` hears there what `look` has answered, at once when
// the disk is near, or nothing when the patience is over.
template <typename Look, typename Answer = std::invoke_result_t<Look>>
void askDisk(const QString& path, Seconds patience, Look look,
             std::type_identity_t<std::function<void(const std::optional<Answer>&)>> then) {
    const auto answer = [then = std::move(then), isOpen = std::make_shared<bool>(true)](const auto& given) {
        if (std::exchange(*isOpen, false)) then(given);
    };
    const auto late = [answer](const Answer& given) { answer(std::optional(given)); };
    if (const auto now = lookAtFile(path, Seconds(0), std::move(look), late)) return answer(now);
    Queue::main().after(patience, [answer] { answer(std::optional<Answer>()); });
}

// Finds out where a file can be begun: at the path, or beside it under a numbered name, if that is taken. `then` hears
// that on the main thread, or why there is no such place; at once when the disk is near. One that sleeps has until the
// patience is over. To be called on the main thread.
void findFreePlace(const QString& path, bool makesFolder, Seconds patience,
                   const std::function<void(const Result<QString>&)>& then);

} // namespace vela
