#include "platform/audio/PulseStream.h"

#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThisThread.h"

#include <algorithm>
#include <pulse/pulseaudio.h>
#include <utility>

namespace vela {

PulseStream::PulseStream(const QByteArray& server, const AudioDeviceInfo& device, AudioDevices::Direction direction,
                         AudioDeviceProc proc, AudioDeviceReadiness isReady)
    : device_(device),
      direction_(direction),
      channels_(uint32_t(direction == AudioDevices::Output ? device.outputChannels : device.inputChannels)),
      bufferFrames_(device.bufferFrames),
      proc_(std::move(proc)),
      isReady_(std::move(isReady)),
      buffers_(makeAudioBufferList(channels_, bufferFrames_)),
      interleaved_(size_t(channels_) * bufferFrames_),
      loop_(pa_threaded_mainloop_new()) {
    if (loop_) context_ = pa_context_new(pa_threaded_mainloop_get_api(loop_), "velaCast");
    if (!context_) { // out of memory or files; the library would end the program
        hasEnded_ = true;
        return;
    }
    pa_threaded_mainloop_set_name(loop_, "SoundDevice");
    pa_context_set_state_callback(
        context_, [](pa_context*, void* self) { static_cast<PulseStream*>(self)->contextChanged(); }, this);
    const char* address = server.isEmpty() ? nullptr : server.constData();
    // It may have ended on its own thread, too.
    if (pa_context_connect(context_, address, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0 ||
        pa_threaded_mainloop_start(loop_) < 0)
        hasEnded_ = true;
}

PulseStream::~PulseStream() {
    if (!loop_) return;
    pa_threaded_mainloop_stop(loop_);
    if (soon_) pa_threaded_mainloop_get_api(loop_)->time_free(soon_);
    if (stream_) {
        pa_stream_set_state_callback(stream_, nullptr, nullptr);
        pa_stream_disconnect(stream_);
        pa_stream_unref(stream_);
    }
    if (context_) {
        pa_context_set_state_callback(context_, nullptr, nullptr);
        pa_context_disconnect(context_);
        pa_context_unref(context_);
    }
    pa_threaded_mainloop_free(loop_);
}

void PulseStream::contextChanged() {
    const auto state = pa_context_get_state(context_);
    if (state == PA_CONTEXT_READY) {
        makeThreadRealtime();
        if (!askForChannels()) hasEnded_ = true;
    } else if (!PA_CONTEXT_IS_GOOD(state)) {
        hasEnded_ = true;
    }
}

// The server pairs channels by their meaning (front left, aux 3 …), so the stream must have those of the device.
bool PulseStream::askForChannels() {
    const auto answer = [](pa_context*, const auto* info, int end, void* data) {
        auto* self = static_cast<PulseStream*>(data);
        if (end < 0) self->endWithError();
        if (info && !self->connectStream(info->channel_map)) self->hasEnded_ = true;
    };
    const char* const name = device_.serverName.constData();
    pa_operation* question = direction_ == AudioDevices::Output
                                 ? pa_context_get_sink_info_by_name(context_, name, answer, this)
                                 : pa_context_get_source_info_by_name(context_, name, answer, this);
    if (question) pa_operation_unref(question);
    return question != nullptr;
}

bool PulseStream::connectStream(const pa_channel_map& map) {
    if (map.channels != channels_) return false; // it has become another device
    if (!makeStream(map)) return false;
    pa_stream_set_state_callback(
        stream_, [](pa_stream*, void* self) { static_cast<PulseStream*>(self)->streamChanged(); }, this);
    pa_stream_set_write_callback(
        stream_, [](pa_stream*, size_t bytes, void* self) { static_cast<PulseStream*>(self)->play(bytes); }, this);
    pa_stream_set_read_callback(
        stream_, [](pa_stream*, size_t, void* self) { static_cast<PulseStream*>(self)->record(); }, this);
    pa_stream_set_underflow_callback(
        stream_, [](pa_stream*, void* self) { static_cast<PulseStream*>(self)->addLatency(); }, this);

    const pa_buffer_attr attributes = bufferAttributes();
    constexpr auto flags = pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE |
                                             PA_STREAM_NO_REMIX_CHANNELS | PA_STREAM_START_UNMUTED);
    const char* const name = device_.serverName.constData();
    if (direction_ == AudioDevices::Input) return pa_stream_connect_record(stream_, name, &attributes, flags) == 0;
    // Relative to the device's own volume, which else would go up with it.
    constexpr auto playing = pa_stream_flags_t(flags | PA_STREAM_RELATIVE_VOLUME);
    pa_cvolume full;
    pa_cvolume_reset(&full, map.channels);
    return pa_stream_connect_playback(stream_, name, &attributes, playing, &full, nullptr) == 0;
}

// What the user turns down in the desktop's mixer stays with this stream: the server would give it to the next ones of
// the same name, on whatever device, where all faders are up and nothing is heard.
bool PulseStream::makeStream(const pa_channel_map& map) {
    const pa_sample_spec format{PA_SAMPLE_FLOAT32NE, uint32_t(device_.sampleRate), uint8_t(channels_)};
    const QByteArray kept = QStringLiteral("velaCast:%1:%2").arg(direction_).arg(device_.uid).toUtf8();
    pa_proplist* const properties = pa_proplist_new();
    // For PulseAudio, WirePlumber 0.4, and those after it.
    pa_proplist_sets(properties, "module-stream-restore.id", kept.constData());
    pa_proplist_sets(properties, "application.id", kept.constData());
    pa_proplist_sets(properties, "state.restore-props", "false");
    stream_ = pa_stream_new_with_proplist(context_, device_.name.toUtf8().constData(), &format, &map, properties);
    pa_proplist_free(properties);
    return stream_ != nullptr;
}

pa_buffer_attr PulseStream::bufferAttributes() const {
    const auto bytes = uint32_t(bufferFrames_ * channels_ * sizeof(float));
    return {UINT32_MAX, bufferCount_ * bytes, UINT32_MAX, bytes, bytes};
}

// The server ran out of sound. Once is a hiccup, and what is added for it would be heard later for good. Soon again,
// the server takes more time between its turns than there is in store.
void PulseStream::addLatency() {
    constexpr double same = 0.3, soon = 20, longest = 0.085; // s
    const double since = hostSeconds() - lastUnderflow_;
    if (since < same) return;
    lastUnderflow_ += since;
    const auto most = uint32_t(longest * device_.sampleRate / bufferFrames_) + 1;
    if (since < soon && bufferCount_ < most) keepBuffers(std::min(bufferCount_ * 3 / 2, most));
}

// A rough minute is over. A server that needs what was added again keeps it then.
void PulseStream::giveLatencyBack() {
    constexpr double calm = 60; // s
    if (bufferCount_ <= usualBufferCount_ || hostSeconds() - lastUnderflow_ < calm) return;
    const uint32_t added = bufferCount_;
    keepBuffers(std::exchange(usualBufferCount_, added));
}

void PulseStream::keepBuffers(uint32_t count) {
    bufferCount_ = count;
    const pa_buffer_attr attributes = bufferAttributes();
    if (auto* operation = pa_stream_set_buffer_attr(stream_, &attributes, nullptr, nullptr))
        pa_operation_unref(operation);
}

void PulseStream::streamChanged() {
    if (!PA_STREAM_IS_GOOD(pa_stream_get_state(stream_))) endWithError();
}

void PulseStream::endWithError() {
    velaLog(LogAudio, 2,
            QStringLiteral("Sound device %1 has gone: %2")
                .arg(device_.name, QString::fromUtf8(pa_strerror(pa_context_errno(context_)))));
    hasEnded_ = true;
}

// Hands the device's buffer, which is to be filled or was full so many frames ago, to who runs it.
void PulseStream::callDevice(uint32_t framesAgo) {
    AudioTimeStamp time;
    time.sampleTime = sampleTime_;
    time.hostTime = hostTime() - uint64_t(framesAgo / device_.sampleRate * 1e9);
    time.flags = AudioTimeStamp::SampleTimeValid | AudioTimeStamp::HostTimeValid;
    sampleTime_ += bufferFrames_;
    proc_(time, bufferFrames_, *buffers_);
}

void PulseStream::play(size_t bytes) {
    const size_t each = interleaved_.size() * sizeof(float);
    for (; bytes >= each; bytes -= each) {
        if (mayWait(bytes)) return goOnSoon();
        AudioBufferListMakeBuffersSilent(*buffers_);
        callDevice(0);
        float* to = interleaved_.data();
        for (uint32_t f = 0; f < bufferFrames_; ++f)
            for (uint32_t i = 0; i < channels_; ++i) *to++ = (*buffers_)[i].samples()[f];
        pa_stream_write(stream_, interleaved_.data(), each, nullptr, 0, PA_SEEK_RELATIVE);
    }
    giveLatencyBack();
}

// Sound that is late is waited for while the server has a buffer in store.
bool PulseStream::mayWait(size_t missing) const {
    const size_t each = interleaved_.size() * sizeof(float);
    return isReady_ && missing + each < pa_stream_get_buffer_attr(stream_)->tlength && !isReady_();
}

void PulseStream::goOnSoon() {
    const double wait = std::max(bufferFrames_ / device_.sampleRate / 4, 0.001); // s
    const pa_usec_t time = pa_rtclock_now() + pa_usec_t(wait * 1e6);
    if (soon_) return pa_context_rttime_restart(context_, soon_, time);
    const auto goOn = [](pa_mainloop_api*, pa_time_event*, const timeval*, void* data) {
        auto* self = static_cast<PulseStream*>(data);
        if (self->hasEnded_) return;
        self->direction_ == AudioDevices::Output ? self->play(pa_stream_writable_size(self->stream_)) : self->handOn();
    };
    soon_ = pa_context_rttime_new(context_, time, goOn, this);
}

// Some devices bring the sound of seconds at once. It is handed on as it was heard: nobody keeps so much.
void PulseStream::record() {
    constexpr double longest = 0.2; // s
    const size_t usual = size_t(longest * device_.sampleRate) * channels_ * sizeof(float);
    const bool isMuch = pa_stream_get_buffer_attr(stream_)->fragsize > usual;
    if (isMuch) waiting_.erase(waiting_.begin(), waiting_.begin() + ptrdiff_t(std::exchange(handedOn_, 0)));
    const bool isFirst = isMuch && waiting_.empty();
    const void* memory = nullptr;
    size_t bytes = 0;
    while (pa_stream_readable_size(stream_) > 0 && pa_stream_peek(stream_, &memory, &bytes) == 0 && bytes > 0) {
        const auto* const samples = static_cast<const float*>(memory);
        const size_t count = bytes / sizeof(float);
        if (!isMuch)
            recordSamples(samples, uint32_t(count / channels_));
        else if (samples)
            waiting_.insert(waiting_.end(), samples, samples + count);
        else
            waiting_.resize(waiting_.size() + count);
        pa_stream_drop(stream_);
    }
    if (isFirst) lastTurn_ = hostSeconds();
    if (isMuch) handOn();
}

void PulseStream::handOn() {
    const size_t most = 2 * pa_stream_get_buffer_attr(stream_)->fragsize / sizeof(float); // the clocks differ
    const size_t left = waiting_.size() - handedOn_, tooMuch = left - std::min(left, most);
    const auto due = uint32_t((hostSeconds() - lastTurn_) * device_.sampleRate);
    const auto frames = uint32_t(std::min(left, due * channels_ + tooMuch) / channels_);
    lastTurn_ += due / device_.sampleRate;
    recordSamples(waiting_.data() + handedOn_, frames);
    handedOn_ += frames * channels_;
    if (handedOn_ < waiting_.size()) goOnSoon();
}

// Without samples the server lost some, and they are silence. Its pieces are of any size, and so the last full buffer
// may have been full for a while.
void PulseStream::recordSamples(const float* samples, uint32_t frames) {
    const uint32_t left = (filled_ + frames) % bufferFrames_;
    for (uint32_t done = 0; done < frames;) {
        const uint32_t count = std::min(frames - done, bufferFrames_ - filled_);
        for (uint32_t i = 0; i < channels_; ++i) {
            float* to = (*buffers_)[i].samples() + filled_;
            for (uint32_t f = 0; f < count; ++f) to[f] = samples ? samples[(done + f) * channels_ + i] : 0;
        }
        done += count;
        filled_ += count;
        if (filled_ < bufferFrames_) return;
        filled_ = 0;
        callDevice(left);
    }
}

} // namespace vela
