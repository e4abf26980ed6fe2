#pragma once

#include "platform/data/FileDescriptor.h"
#include "platform/media/AssetReader.h"

#include <array>

namespace vela {

// Tells a file from the one that had its place before, and from itself on a disk that was away since. None without a
// file. Asks the disk.
using FileVersion = std::optional<std::array<qint64, 4>>;
FileVersion versionOf(const QString& path);

// One pass through a range of a film, opened and ready to be read. Its times are seconds from the start of the range.
// Used by one thread at a time.
class MovieRound {
public:
    static constexpr int sampleRate = 48000;
    struct Picture {
        double time = 0;
        SampleBufferRef sample; // upright and ready to draw, with its time in the file
    };

    // Takes a tenth of a second or more, for it decodes the first picture, however far back its key frame lies. A range
    // without an end reaches to the real end of the file. `before` is a round that nobody needs any more: if it was one
    // of the same file, it begins anew, and what it has opened serves again.
    static Result<std::shared_ptr<MovieRound>> open(const QString& path, const TimeRange& range, bool withSound,
                                                    const std::shared_ptr<MovieRound>& before = nullptr);
    // Another pass through the same file, also when that was deleted or replaced meanwhile. From any thread.
    Result<std::shared_ptr<MovieRound>> openAgain(const TimeRange& range, bool withSound) const;

    double start() const { return reader_.timeRange().start.seconds(); } // in the file
    // As the file tells it; infinite when it does not.
    double expectedLength() const { return expectedLength_; }
    bool hasSoundTrack() const { return audio_ != nullptr; }
    // Whether a loop is over so soon that two decoders at all times cost less than one that is opened so often. The
    // larger its pictures, the more memory the second one takes.
    bool isWorthKeeping() const;

    // None at the end of the track. Some of those that would be over by the `wanted` time are left out.
    std::optional<Picture> readPicture(double wanted);
    double picturesEnd() const { return picturesEnd_; } // of those that have been read
    // After the end of the track there is silence, as far as the pictures have been read; null when there is no more of
    // either for now. `fitsLoop` leaves out the few milliseconds by which an encoder has made the sound longer.
    SampleBufferRef readSound(bool fitsLoop);
    // Whether another film's sound follows at once: silence then makes up for sound that ended before the pictures, but
    // not for the few milliseconds by which the two always differ.
    bool isJoined = false;
    bool hasPicturesLeft() const { return pictures_ != nullptr; }
    // All has been read; only then is the length known.
    bool isOver() const;
    double length() const;
    Error error() const { return reader_.error(); }

    MovieRound(const AssetRef& asset, const FileVersion& version); // for `open`

private:
    Result<void> begin(const TimeRange& range);
    int64_t missingSamples() const;

    const AssetRef asset_;
    const FileVersion version_;
    const FileDescriptor file_;
    AssetReader reader_;
    std::shared_ptr<AssetReaderOutput> video_, audio_;    // null where the film has none, or none is wanted
    std::shared_ptr<AssetReaderOutput> pictures_, sound_; // the same, and null when they have ended
    SampleBufferRef firstPicture_;                        // until it is read
    int orientation_ = 0;
    double expectedLength_ = 0, picturesEnd_ = 0;
    std::optional<double> commonEnd_; // of pictures and sound, in the file
    int64_t samples_ = 0;
    bool isSilent_ = false; // the track has ended, and silence follows
};

} // namespace vela
