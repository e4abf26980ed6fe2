#pragma once

#include "platform/threads/Queue.h"

#include <source_location>

// Looks at files that may not answer. Whoever touches a file on a share that hangs is held up for minutes, and nothing
// can interrupt that: so another thread touches it, and the caller waits only so long. Files on the volumes that the
// program itself lives on, which answer or all is lost, are looked at by the caller. Safe from any thread; a turn of
// the main thread has no time for a look that is not given `late`. `place` is who looks, for platform/threads/Waits.h.

namespace vela {

// How long a click may wait for a file, and how long somebody may who wants to play it.
constexpr Seconds briefPatience(0.1), playingPatience(3);

enum class FilePresence { Missing, There, Silent };
// Whether a file or folder is there and can be read. Pipes and devices never count: they would block or flood whoever
// opens them. When it is silent now, `late` hears on the main queue what it is when it answers.
FilePresence presenceOfFile(const QString& path, Seconds patience = briefPatience,
                            const std::function<void(FilePresence)>& late = {},
                            std::source_location place = std::source_location::current());
// Whether it lies on a volume that may hang or be slow, and where that is mounted: empty for any other.
bool isFarFile(const QString& path);
QByteArray farMountPath(const QString& path);
// Whether its volume does not answer now. The file itself is not looked at.
bool isSilentFile(const QString& path);
// For how long its volume has not answered the question that is open; a slow one answers each. Waits for nothing.
Seconds silenceOfFile(const QString& path);
// Whether all that the queue has been given until now ends within that time, for queues that write files.
bool endsInTime(const Queue& queue, Seconds patience, std::source_location place = std::source_location::current());
// Whether volumes that may hang are mounted in the folder itself. None of them is asked.
bool holdsFarVolumes(const QString& folder);

// What `look` answers, which touches the file at `path` and owns all that it uses; nothing when its volume is silent
// for longer than the patience, or the look takes more than a second. Nobody waits a second time for a silent volume.
// An answer that comes too late for the caller goes to `late`, on the main queue, however long it takes.
template <typename Look, typename Answer = std::invoke_result_t<Look>>
std::optional<Answer> lookAtFile(const QString& path, Seconds patience, Look look,
                                 std::type_identity_t<std::function<void(const Answer&)>> late = {},
                                 std::source_location place = std::source_location::current());

// For the function above. Tells whether the look was over in time.
bool lookInTime(const QString& path, Seconds patience, const Block& look, const Block& late,
                std::source_location place);

template <typename Look, typename Answer>
std::optional<Answer> lookAtFile(const QString& path, Seconds patience, Look look,
                                 std::type_identity_t<std::function<void(const Answer&)>> late,
                                 std::source_location place) {
    const auto answer = std::make_shared<std::optional<Answer>>();
    const Block tellLate = late ? Block([answer, late = std::move(late)] { late(**answer); }) : Block();
    const bool isInTime = lookInTime(
        path, patience, [answer, look = std::move(look)] { *answer = look(); }, tellLate, place);
    return isInTime ? std::move(*answer) : std::nullopt;
}

} // namespace vela
