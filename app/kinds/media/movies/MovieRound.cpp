#include "app/kinds/media/movies/MovieRound.h"

#include "platform/frames/PictureRotation.h"
#include "platform/object/Try.h"
#include "platform/threads/Log.h"

#include <QFile>
#include <cmath>
#include <fcntl.h>
#include <sys/stat.h>

namespace vela {

namespace {

constexpr double encoderPadding = 0.1;   // s, at most
constexpr double shortestSilence = 0.06; // s: longer than a frame of pictures and one of sound together

const AudioStreamDescription& soundFormat() {
    static const auto format = AudioStreamDescription::planarFloat(MovieRound::sampleRate, 2);
    return format;
}

// The first frames of the sound; silence without one.
SampleBufferRef beginningOf(const SampleBuffer* sound, int frames) {
    const qsizetype size = frames * qsizetype(sizeof(float));
    QByteArray bytes(2 * size, 0);
    for (int channel = 0; sound && channel < 2; ++channel)
        std::memcpy(bytes.data() + channel * size, sound->channel(channel), size_t(size));
    return SampleBuffer::audio(soundFormat(), frames, bytes, sound ? sound->presentationTime() : MediaTime::zero());
}

} // namespace

FileVersion versionOf(const QString& path) {
    struct stat file;
    if (::stat(QFile::encodeName(path).constData(), &file) != 0) return std::nullopt;
    return {{qint64(file.st_dev), file.st_size, file.st_mtim.tv_sec, file.st_mtim.tv_nsec}};
}

MovieRound::MovieRound(const AssetRef& asset, const FileVersion& version)
    : asset_(asset),
      version_(version),
      file_(::open(QFile::encodeName(asset->path()).constData(), O_RDONLY | O_CLOEXEC)),
      reader_(asset) {}

Result<std::shared_ptr<MovieRound>> MovieRound::open(const QString& path, const TimeRange& range, bool withSound,
                                                     const std::shared_ptr<MovieRound>& before) {
    const FileVersion version = versionOf(path);
    const bool isSame = before && before->asset_->path() == path && version && before->version_ == version;
    if (isSame && before->begin(range)) return before;

    TRY(const auto opened, Asset::open(path));
    const Asset& asset = *opened;
    auto round = std::make_shared<MovieRound>(opened, version);
    const AssetTrack* video = asset.firstTrack(MediaType::Video);
    const AssetTrack* audio = withSound ? asset.firstTrack(MediaType::Audio) : nullptr;
    if (video) {
        round->orientation_ = video->orientation();
        if (round->orientation_ == int(VideoOrientation::Unknown))
            velaLog(LogMovies, 2, QStringLiteral("WARNING: Movie file orientation not found!"));
        round->video_ = round->reader_.addVideoOutput(*video, std::nullopt);
        if (!round->video_) velaLog(LogMovies, 1, QStringLiteral("ERROR: Cannot add video track output. %1").arg(path));
    }
    if (audio) {
        round->audio_ = round->reader_.addAudioOutput(*audio, soundFormat());
        if (!round->audio_) velaLog(LogMovies, 1, QStringLiteral("ERROR: Cannot add audio track output. %1").arg(path));
    }
    if (video && audio) {
        const double videoEnd = video->timeRange.end().seconds(), audioEnd = audio->timeRange.end().seconds();
        if (std::abs(audioEnd - videoEnd) < encoderPadding) round->commonEnd_ = videoEnd;
    }
    TRY(round->begin(range));
    return round;
}

Result<std::shared_ptr<MovieRound>> MovieRound::openAgain(const TimeRange& range, bool withSound) const {
    return open(QStringLiteral("/proc/self/fd/%1").arg(int(file_)), range, withSound);
}

Result<void> MovieRound::begin(const TimeRange& range) {
    pictures_ = video_, sound_ = audio_;
    isJoined = isSilent_ = false;
    picturesEnd_ = 0, samples_ = 0;
    const MediaTime end = std::min(range.end(), asset_->duration());
    expectedLength_ = end.isNumeric() ? (end - range.start).seconds() : INFINITY;
    reader_.setTimeRange(range);
    TRY(reader_.startReading());
    if (pictures_) firstPicture_ = pictures_->copyNextSampleBuffer();
    if (const Error failure = error()) return failure;
    return {};
}

std::optional<MovieRound::Picture> MovieRound::readPicture(double wanted) {
    SampleBufferRef sample = std::move(firstPicture_);
    if (!sample && pictures_)
        sample = pictures_->copyNextSampleBufferForTime(MediaTime::fromSeconds(start() + wanted, sampleRate));
    if (!sample || !sample->image) {
        pictures_.reset();
        return std::nullopt;
    }
    const auto orientation = VideoOrientation(orientation_);
    PixelBufferRef image = sample->image;
    if (image->attachments.straightAlpha || orientation != VideoOrientation::Upright)
        if (auto pixels = PixelBuffer::bgra(image)) image = std::move(pixels);
    if (auto upright = rotatePixelBuffer(image, orientation)) image = std::move(upright);

    const double time = sample->presentationTime().seconds() - start();
    const double duration = sample->duration().isNumeric() ? sample->duration().seconds() : 0;
    picturesEnd_ = std::min(std::max(picturesEnd_, time + duration), reader_.timeRange().duration.seconds());
    return Picture{std::max(0.0, time), SampleBuffer::video(image, sample->timing)};
}

bool MovieRound::isWorthKeeping() const {
    constexpr double longest = 20, usualPixels = 1920 * 1088; // the first in seconds
    const AssetTrack* video = asset_->firstTrack(MediaType::Video);
    const double pixels = video ? double(video->naturalSize.width()) * video->naturalSize.height() : 0;
    return expectedLength_ * std::max(1.0, pixels / usualPixels) <= longest;
}

SampleBufferRef MovieRound::readSound(bool fitsLoop) {
    SampleBufferRef piece = sound_ ? sound_->copyNextSampleBuffer() : nullptr;
    const int64_t inLoop = commonEnd_ ? std::llround((*commonEnd_ - start()) * sampleRate) : INT64_MAX;
    if (piece && fitsLoop && samples_ + piece->sampleCount > inLoop) {
        piece = inLoop > samples_ ? beginningOf(piece.get(), int(inLoop - samples_)) : nullptr;
        sound_.reset();
    }
    if (!piece) {
        sound_.reset();
        if (const int64_t missing = missingSamples()) {
            piece = beginningOf(nullptr, int(std::min<int64_t>(missing, 4096)));
            isSilent_ = true;
        }
    }
    if (piece) samples_ += piece->sampleCount;
    return piece;
}

int64_t MovieRound::missingSamples() const {
    const int64_t missing = hasSoundTrack() ? std::llround(picturesEnd_ * sampleRate) - samples_ : 0;
    return missing > 0 && (!isJoined || isSilent_ || missing > shortestSilence * sampleRate) ? missing : 0;
}

bool MovieRound::isOver() const {
    return !pictures_ && !sound_ && missingSamples() == 0;
}

double MovieRound::length() const {
    return std::max(picturesEnd_, double(samples_) / sampleRate);
}

} // namespace vela
