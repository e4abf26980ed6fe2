#include "app/core/sources/HYSampleBufferFactory.h"

#include "platform/threads/Log.h"

#include <QtEndian>

namespace vela {

namespace {

template <typename Provider>
std::shared_ptr<SampleBuffer> filled(int channels, int frames, double rate, const MediaTime& time,
                                     const Provider& provideSample) {
    if (channels <= 0 || frames <= 0 || frames > INT32_MAX / channels || !(rate >= 1)) {
        velaLog(LogAudio, 1, QStringLiteral("\nCreating CMFormatDescription Failed."));
        return nullptr;
    }
    const int32_t count = channels * frames;
    QByteArray bytes(qsizetype(count) * qsizetype(sizeof(float)), Qt::Uninitialized);
    auto* samples = reinterpret_cast<float*>(bytes.data());
    for (int32_t i = 0; i < count; ++i) samples[i] = provideSample(i);
    return SampleBuffer::audio(AudioStreamDescription::interleaved(rate, channels, 32, true), frames, std::move(bytes),
                               time);
}

} // namespace

std::shared_ptr<SampleBuffer>
HYSampleBufferFactory::createAudioSampleBuffer(int channelCount, int framesCount, double sampleRate,
                                               const std::function<float(int32_t)>& provideSample) {
    return filled(channelCount, framesCount, sampleRate, MediaTime::zero(), provideSample);
}

std::shared_ptr<SampleBuffer>
HYSampleBufferFactory::convertAudioDataValuesToFloatFor(QByteArrayView data, const MediaTime& presentationTimeStamp,
                                                        int channelCount, int sampleCount, double sampleRate) {
    if (channelCount <= 0 || data.size() / 2 < sampleCount) return nullptr;
    return filled(channelCount, sampleCount / channelCount, sampleRate, presentationTimeStamp, [data](int32_t i) {
        return float(qFromLittleEndian<int16_t>(data.data() + 2 * qsizetype(i))) / 32767;
    });
}

} // namespace vela
