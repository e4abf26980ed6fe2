#include "Film.h"

#include "app/core/audio/inputs/HYMovieSourceAudioSubgraph.h"
#include "platform/threads/HostClock.h"

namespace vela::testing {

namespace {

constexpr size_t PicturesAhead = 2 * Film::Rate;
constexpr uint32_t SoundAhead = 24000; // frames

} // namespace

AssetRef Film::makeFile(const Clips& clips) {
    const QString pictures = QStringLiteral("-f lavfi -i color=s=16x%1:r=%2,format=yuv420p,"
                                            "geq=lum='if(eq(Y,3),%3,if(if(eq(Y,0),not(mod(N,%2)),"
                                            "mod(floor(N/pow(2,X)),2)),235,16))':cb=128:cr=128,"
                                            "scale=%4:%5:flags=neighbor,setsar=1")
                                 .arg(Film::Stripes)
                                 .arg(Film::Rate)
                                 .arg(Film::Grey)
                                 .arg(Film::Size.width())
                                 .arg(Film::Size.height());
    const QString beep = QStringLiteral("0.5*sin(2*PI*1000*t)*lt(mod(t,1),0.1)");
    const QString sound = QStringLiteral(" -f lavfi -i aevalsrc='%1|%1':s=48000").arg(beep);
    const QString coding = QStringLiteral(" -t 11 -c:v libx264 -preset ultrafast -g 60 -c:a aac -b:a 192k");
    const auto film = Asset::open(clips.make("film.mp4", pictures + sound + coding));
    EXPECT_TRUE(film) << qPrintable(film.error().localizedDescription());
    return film ? *film : nullptr;
}

void Reel::begin() {
    reader_ = std::make_unique<AssetReader>(film_);
    const AssetTrack* track = film_->firstTrack(type_);
    output_ = type_ == MediaType::Video ? reader_->addVideoOutput(*track) : reader_->addAudioOutput(*track);
    reader_->setTimeRange({MediaTime::zero(), MediaTime(Film::Pictures, Film::Rate)});
    const auto started = reader_->startReading();
    EXPECT_TRUE(started) << qPrintable(started.error().localizedDescription());
}

SampleBufferRef Reel::next() {
    if (output_)
        if (auto sample = output_->copyNextSampleBuffer()) return sample;
    begin();
    return output_->copyNextSampleBuffer();
}

Film::Film(AssetRef file)
    : film_(std::move(file)), pictureThread_([this] { readPictures(); }), soundThread_([this] { playSound(); }) {}

Film::~Film() {
    {
        std::lock_guard lock(mutex_);
        isEnding_ = true;
    }
    changed_.notify_all();
    pictureThread_.join();
    soundThread_.join();
}

PixelBufferRef Film::picture(int64_t number) {
    std::unique_lock lock(mutex_);
    const bool isThere = changed_.wait_for(lock, std::chrono::seconds(30), [&] {
        for (; !pictures_.empty() && firstNumber_ < number; ++firstNumber_) pictures_.pop_front();
        changed_.notify_all();
        return !pictures_.empty();
    });
    return isThere ? pictures_.front() : nullptr;
}

void Film::readPictures() {
    for (Reel reel(film_, MediaType::Video); const auto sample = reel.next();) {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [this] { return isEnding_ || pictures_.size() < PicturesAhead; });
        if (isEnding_) return;
        pictures_.push_back(sample->image);
        changed_.notify_all();
    }
    ADD_FAILURE() << "The film has no more pictures";
}

void Film::playSound() {
    Reel reel(film_, MediaType::Audio);
    while (sleep(0.003)) {
        const auto input = std::dynamic_pointer_cast<HYMovieSourceAudioSubgraph>(source_->subgraph());
        if (!input) continue;
        noteStart(*input);
        if (input->prefetchedAudioSamples() >= SoundAhead) continue;
        const auto sample = reel.next();
        if (!sample) {
            ADD_FAILURE() << "The film has no more sound";
            return;
        }
        source_->provider->push(sample);
    }
}

void Film::noteStart(const HYMovieSourceAudioSubgraph& input) {
    const uint64_t now = hostTime();
    const MediaTime heard = input.currentPlaybackTimeWithSampleReferenceCount(input.framesStored());
    if (hostTime() - now > 2'000'000) return; // held up in between: the two don't belong together
    std::lock_guard lock(mutex_);
    if (start_ || !heard.isNumeric() || heard <= MediaTime::zero()) return;
    start_ = now - uint64_t(heard.seconds() * 1e9);
    changed_.notify_all();
}

void Film::waitUntilReady() {
    std::unique_lock lock(mutex_);
    EXPECT_TRUE(
        changed_.wait_for(lock, std::chrono::seconds(30), [this] { return pictures_.size() == PicturesAhead; }));
}

uint64_t Film::waitForStart() {
    std::unique_lock lock(mutex_);
    EXPECT_TRUE(changed_.wait_for(lock, std::chrono::seconds(10), [this] { return start_ != 0; }));
    return start_;
}

bool Film::sleep(double seconds) {
    std::unique_lock lock(mutex_);
    return !changed_.wait_for(lock, std::chrono::duration<double>(seconds), [this] { return isEnding_; });
}

} // namespace vela::testing
