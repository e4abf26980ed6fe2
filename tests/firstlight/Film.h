#pragma once

#include "app/core/audio/tests/Show.h"
#include "platform/media/AssetReader.h"
#include "platform/media/tests/Clips.h"

#include <deque>

namespace vela {
class HYMovieSourceAudioSubgraph;
}

namespace vela::testing {

// Under a sanitizer all takes several times as long.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool IsSanitized = true;
#else
constexpr bool IsSanitized = false;
#endif

// Decoded samples of one track of the film, over and over without a seam.
class Reel {
public:
    Reel(AssetRef film, MediaType type) : film_(std::move(film)), type_(type) {}
    SampleBufferRef next(); // null when the film cannot be read

private:
    void begin();

    const AssetRef film_;
    const MediaType type_;
    std::unique_ptr<AssetReader> reader_;
    std::shared_ptr<AssetReaderOutput> output_;
};

// A film of ten seconds that plays over and over. Each picture shows its number; with each full second comes a flash of
// one picture and a beep. The sound goes to the audio engine ahead of time, and the pictures keep to it.
class Film {
public:
    static constexpr QSize Size = IsSanitized ? QSize(640, 360) : QSize(1280, 720);
    static constexpr int Rate = 30, Pictures = 10 * Rate;
    // Parts of the picture's height: the flash, then the number over two of them, then an even grey.
    static constexpr int Stripes = 4, Grey = 126;

    // Null, with a failure of the test, when the file cannot be made or opened.
    static AssetRef makeFile(const Clips& clips);
    explicit Film(AssetRef file);
    ~Film();

    // To be connected to the audio engine; the film plays as soon as it is.
    const Ref<Source>& source() const { return source_; }
    // Waits until enough pictures have been read to begin.
    void waitUntilReady();
    // Waits for the first sample of sound and answers when it was heard, in host time.
    uint64_t waitForStart();
    // The picture with that number, counted through all repetitions; earlier ones are let go. Waits until it has
    // been read; null when that never happens.
    PixelBufferRef picture(int64_t number);

private:
    void readPictures();
    void playSound();
    void noteStart(const HYMovieSourceAudioSubgraph& input);
    bool sleep(double seconds); // false at the end

    const AssetRef film_;
    const Ref<Source> source_ = make<Source>("film", AudioInputKind::Movie);

    std::mutex mutex_; // guards what follows
    std::condition_variable changed_;
    bool isEnding_ = false;
    std::deque<PixelBufferRef> pictures_; // read ahead
    int64_t firstNumber_ = 0;             // of these
    uint64_t start_ = 0;

    std::thread pictureThread_, soundThread_;
};

} // namespace vela::testing
