#pragma once

#include "platform/frames/SampleBuffer.h"

#include <array>
#include <memory>
#include <optional>
#include <vector>

struct AVFormatContext;
struct AVPacket;
struct AVStream;

namespace vela {

// Where the time stamps in a file leap, as those of joined clips and cut broadcasts do, and how long it really is.
// After a leap pictures and sound go on together where the film was. Never changes.
class StampLeaps {
public:
    // Reads through the file, or looks at many places of a long one, and remembers what it found until the file
    // changes. Null when its stamps and its length can be believed.
    static std::shared_ptr<const StampLeaps> find(AVFormatContext& file);

    // The stamp behind the last sample of the first track of that type; invalid without one.
    const MediaTime& end(MediaType type) const { return ends_[type == MediaType::Video ? Picture : Sound]; }

    // Mends the packets of one track, which come one after the other.
    class Reader {
    public:
        explicit Reader(std::shared_ptr<const StampLeaps> leaps = nullptr) : leaps_(std::move(leaps)) {}
        void mend(const AVStream& stream, AVPacket& packet);
        // Goes to a place before such a stamp. False when the file can be searched like any other.
        bool seek(AVFormatContext& file, const AVStream& stream, int64_t stamp);
        // The next packet is not the one behind the last.
        void restart();

    private:
        std::shared_ptr<const StampLeaps> leaps_;
        int64_t position_ = 0;
        // For leaps that were not found, as in a file that still grows.
        int64_t shift_ = 0;
        std::optional<int64_t> next_;
    };

private:
    class Search;
    enum Kind { Picture, Sound };
    // Stamps are shifted by as much from these bytes on. Times are ticks of 1/90000 s.
    struct Stretch {
        std::array<int64_t, 2> positions; // by the kind of track
        int64_t shift = 0, begin = 0;     // the second with the shift
    };
    static Kind kindOf(const AVStream& stream);

    std::vector<Stretch> stretches_{{{0, 0}, 0, INT64_MIN}};
    std::array<MediaTime, 2> ends_;
};

} // namespace vela
