#include "extension/cardencoder/StreamWatch.h"

#include <map>
#include <sys/resource.h>

extern "C" {
#include <libavutil/frame.h>
}

namespace vela {

StreamWatch::StreamWatch() : thread_([this] { run(); }) {}

StreamWatch::~StreamWatch() {
    {
        std::lock_guard lock(mutex_);
        isEnding_ = true;
    }
    changed_.notify_one();
    thread_.join();
}

void StreamWatch::add(const QByteArray& packet, bool isKeyFrame, const DistantView& original) {
    {
        std::lock_guard lock(mutex_);
        if (isKeyFrame) waiting_.clear();
        waiting_.push_back({packet, original});
    }
    changed_.notify_one();
}

void StreamWatch::run() {
    setpriority(PRIO_PROCESS, 0, 10); // of this thread alone
    PictureDecoder decoder;
    std::map<int64_t, DistantView> originals; // of the pictures inside
    for (int64_t number = 0;; ++number) {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [this] { return isEnding_ || !waiting_.empty(); });
        if (isEnding_) return;
        const Packet packet = std::move(waiting_.front());
        waiting_.pop_front();
        lock.unlock();
        originals[number] = packet.original;
        for (const auto& picture : decoder.decode(packet.bytes, number)) {
            const bool isRight = areAlike(distantView(*picture), originals[picture->pts]);
            wrongInRow_ = isRight ? 0 : wrongInRow_ + 1;
            if (wrongInRow_ == mostInRow) return;
            originals.erase(originals.begin(), originals.upper_bound(picture->pts));
        }
    }
}

} // namespace vela
