#include "libs/mediawriters/rtmp/NMMORTMPWriter.h"

#include "libs/cardencoder/CheckedCards.h"
#include "libs/cardencoder/StreamEncoder.h"
#include "libs/mediawriters/NMMOBandwidthEstimator.h"
#include "libs/mediawriters/NMMOMetadata.h"
#include "libs/mediawriters/rtmp/Amf0.h"
#include "libs/mediawriters/rtmp/RtmpRateControl.h"
#include "libs/mediawriters/rtmp/RtmpStream.h"

namespace vela {

namespace {

// The first bytes of media messages.
constexpr char avc = 7, keyFrame = 0x10, otherFrame = 0x20;
constexpr char aac = char(0xaf); // its rate and channels stand in the configuration
constexpr char configuration = 0, media = 1;

constexpr int64_t usualSoundRate = 128000;
constexpr Seconds closingTime{5};           // on a slow line three seconds of the stream wait
constexpr int64_t reserveBytes = 256 << 20; // of pictures that wait while a graphics card hangs

int64_t requestedRate(const NMMOWriter& writer) {
    const VideoEncoderSettings& settings = writer.videoEncoderSettings();
    if (settings.constantBitRate > 0 || settings.averageBitRate > 0)
        return settings.constantBitRate > 0 ? settings.constantBitRate : settings.averageBitRate;
    const auto& format = writer.videoFormatDescription();
    if (!format) return 0;
    return NMMOBandwidthEstimator::videoBitsPerSecondWithCodec(
        format->subtype, format->dimensions.width(), format->dimensions.height(),
        MediaTime::fromSeconds(1 / std::max(1.0, settings.expectedFrameRate), 90000));
}

} // namespace

Result<Ref<NMMORTMPWriter>> NMMORTMPWriter::create(const Granted<QUrl>& url) {
    auto address = RtmpAddress::fromUrl(*url);
    if (!address) return address.error();
    return make<NMMORTMPWriter>(*address);
}

NMMORTMPWriter::NMMORTMPWriter(const RtmpAddress& address)
    : EncodingWriter(QStringLiteral("RTMPWriter")), stream_(std::make_shared<RtmpStream>(address)) {}

NMMORTMPWriter::~NMMORTMPWriter() {
    stream_->close(Seconds(0), [] {});
}

void NMMORTMPWriter::setPatience(Seconds patience) {
    stream_->setPatience(patience);
}

void NMMORTMPWriter::debugSimulateDisconnectFromRemotePeer() {
    stream_->disconnect();
}

Result<std::unique_ptr<VideoEncoder>> NMMORTMPWriter::makeVideoEncoder(const FormatDescription& format,
                                                                       const VideoEncoderSettings& settings) const {
    const bool mayUseCard = enablesHardwareEncoder_ && format.subtype == fourCharCode("avc1");
    return mayUseCard ? createStreamEncoder(format.dimensions, settings)
                      : EncodingWriter::makeVideoEncoder(format, settings);
}

void NMMORTMPWriter::checkHardwareEncoder() const {
    if (const auto& format = videoFormatDescription(); format && format->subtype == fourCharCode("avc1"))
        checkCards(format->dimensions, videoEncoderSettings());
}

void NMMORTMPWriter::openOutput(CompletionHandler opened) {
    const auto video = codedVideoFormat(), audio = codedAudioFormat();
    if ((video && video->subtype != fourCharCode("avc1")) || (audio && audio->subtype != fourCharCode("aac "))) {
        return opened(rtmpError(RtmpFailure::Unsupported,
                                QStringLiteral("An RTMP stream carries only H.264 pictures and AAC sound")));
    }
    if (statistics_.encoderHardwareAccelerated()) reserveMemory(reserveBytes, 30);
    if (audio) lead_ = MediaTime(audio->audio.framesPerPacket, int32_t(audio->audio.sampleRate));
    const int64_t rate = requestedRate(*this);
    const int64_t soundRate = audioEncoderSettings().bitRate > 0 ? audioEncoderSettings().bitRate : usualSoundRate;
    control_ = std::make_unique<RtmpRateControl>(rate, audio ? soundRate : 0);
    statistics_.set(kNMMOStatisticStreamRequestedAvarageBitRate, qint64(rate));
    statistics_.set(kNMMOStatisticStreamCurrentAvarageBitRate, qint64(rate));

    const auto weak = weakOf(this);
    stream_->open({[self = refOf(this), opened = std::move(opened)](const Result<void>& result) {
                       if (result) self->sendHeaders();
                       opened(result);
                   },
                   [weak](const Error& error) {
                       if (auto self = weak.lock()) self->endWithError(error);
                   },
                   [weak](int64_t sentBytes) {
                       if (auto self = weak.lock()) self->adjust(sentBytes);
                   }});
}

void NMMORTMPWriter::sendHeaders() {
    const auto video = codedVideoFormat(), audio = codedAudioFormat();
    QVariantMap about;
    if (auto metadata = std::dynamic_pointer_cast<NMMOMetadata>(this->metadata())) about = metadata->texts();
    about[QStringLiteral("encoder")] = QStringLiteral("velaCast");
    if (video) {
        about[QStringLiteral("width")] = video->dimensions.width();
        about[QStringLiteral("height")] = video->dimensions.height();
        about[QStringLiteral("framerate")] = videoEncoderSettings().expectedFrameRate;
        about[QStringLiteral("videocodecid")] = int(avc);
        about[QStringLiteral("videodatarate")] = double(requestedRate(*this)) / 1000;
    }
    if (audio) {
        about[QStringLiteral("audiocodecid")] = 10;
        about[QStringLiteral("audiosamplerate")] = audio->audio.sampleRate;
        about[QStringLiteral("audiochannels")] = audio->audio.channelsPerFrame;
        about[QStringLiteral("stereo")] = audio->audio.channelsPerFrame == 2;
    }
    stream_->send(RtmpMessage::Data, 0,
                  amf0({QStringLiteral("@setDataFrame"), QStringLiteral("onMetaData")}) + amf0EcmaArray(about));
    const char audioHead[] = {aac, configuration};
    if (audio) stream_->send(RtmpMessage::Audio, 0, QByteArray(audioHead, 2) + audio->codecConfiguration);
}

uint32_t NMMORTMPWriter::timeOf(const MediaTime& time) const {
    return uint32_t(std::max<int64_t>(0, (time + lead_).scaledTo(1000).value));
}

void NMMORTMPWriter::write(const SampleBufferRef& coded) {
    if (!codedVideoFormat() || !codedAudioFormat()) return send(coded);
    for (const SampleBufferRef& due : interleaver_.add(coded)) send(due);
}

void NMMORTMPWriter::send(const SampleBufferRef& coded) {
    if (coded->mediaType() == MediaType::Video) return sendVideo(coded);
    const char head[] = {aac, media};
    stream_->send(RtmpMessage::Audio, timeOf(coded->presentationTime()), QByteArray(head, 2) + coded->data);
}

// An encoder without delay counts pictures, and not their times. A source may bring more of them than it has told: a
// screen comes slowly until a film is shown on it.
void NMMORTMPWriter::followPace(const MediaTime& time) {
    if (const double seconds = (time - countedFrom_).seconds(); seconds >= 1) {
        pace_ = picturesSince_ / seconds / std::max(1.0, videoEncoderSettings().expectedFrameRate);
        countedFrom_ = time;
        picturesSince_ = 0;
    }
    ++picturesSince_;
}

void NMMORTMPWriter::sendVideo(const SampleBufferRef& coded) {
    followPace(coded->presentationTime());
    std::unique_lock lock(controlMutex_);
    const auto verdict = control_->judge(coded->isKeyFrame, stream_->waitingBytes());
    lock.unlock();
    if (verdict != RtmpRateControl::Verdict::Send) {
        quint64 dropped = 1;
        if (verdict == RtmpRateControl::Verdict::DropWithAllWaiting) {
            dropped += quint64(stream_->dropWaiting());
            requestKeyFrame();
        }
        return statistics_.add(kNMMOStatisticEncoderOutputDroppedFrames, dropped);
    }
    const uint32_t time = timeOf(coded->timing.decodeTime), shown = timeOf(coded->presentationTime());
    const uint32_t ahead = shown - time;
    // Another encoder may have gone on with the stream.
    if (const QByteArray& now = coded->format->codecConfiguration; coded->isKeyFrame && now != configuration_) {
        const char head[] = {keyFrame | avc, configuration, 0, 0, 0};
        stream_->send(RtmpMessage::Video, time, QByteArray(head, 5) + now);
        configuration_ = now;
    }
    const char head[] = {char((coded->isKeyFrame ? keyFrame : otherFrame) | avc), media, char(ahead >> 16),
                         char(ahead >> 8), char(ahead)};
    stream_->send(RtmpMessage::Video, time, QByteArray(head, 5) + coded->data, true);
}

// Each second.
void NMMORTMPWriter::adjust(int64_t sentBytes) {
    std::unique_lock lock(controlMutex_);
    const int64_t before = control_->rate();
    const double pace = pace_, expected = toldPace_;
    const int64_t rate = control_->update(stream_->waitingBytes(), sentBytes, std::min(1.0, pace / expected));
    const StreamState state = control_->state();
    lock.unlock();
    // A graphics card begins anew for another rate, so it is not told of each change of a screen's pace.
    const double change = std::max(1.0, pace) / expected;
    if (rate != before || change > 1.1 || change < 0.6) updateAvarageBitRate(quint64(rate));
    statistics_.set(kNMMOStatisticStreamState, int(state));
    const quint64 dropped = statistics_.NSUIntergerForKey(kNMMOStatisticInputDroppedFrames);
    statistics_.set(kNMMOStatisticStreamEncoderState, int(dropped > std::exchange(droppedBefore_, dropped)));
}

bool NMMORTMPWriter::updateAvarageBitRate(quint64 bitsPerSecond) {
    toldPace_ = std::max(1.0, pace_.load()); // a slow source may be a fast one the next moment
    if (!setEncoderBitRate(int64_t(double(bitsPerSecond) / toldPace_))) return false;
    statistics_.set(kNMMOStatisticStreamCurrentAvarageBitRate, bitsPerSecond);
    std::lock_guard lock(controlMutex_);
    if (control_) control_->setRate(int64_t(bitsPerSecond));
    return true;
}

void NMMORTMPWriter::closeOutput(CompletionHandler closed) {
    for (const SampleBufferRef& due : interleaver_.finish()) send(due);
    stream_->close(closingTime, [closed = std::move(closed)] { closed({}); });
}

} // namespace vela
