#pragma once

#include "platform/threads/HostClock.h"

#include <QHash>
#include <QVariantMap>
#include <mutex>

namespace vela {

inline const QString kNMMOStatisticStreamState = QStringLiteral("StreamState");               // a StreamState
inline const QString kNMMOStatisticStreamEncoderState = QStringLiteral("StreamEncoderState"); // 1: too slow
inline const QString kNMMOStatisticStreamRequestedAvarageBitRate = QStringLiteral("StreamRequestedAvarageBitRate");
inline const QString kNMMOStatisticStreamCurrentAvarageBitRate = QStringLiteral("StreamCurrentAvarageBitRate");
inline const QString kNMMOStatisticEncoderOutputBytesPerSeconds = QStringLiteral("EncoderOutputBytesPerSeconds");
inline const QString kNMMOStatisticEncoderOutputDroppedFrames = QStringLiteral("EncoderOutputDroppedFrames");
inline const QString kNMMOStatisticInputDroppedFrames = QStringLiteral("InputDroppedFrames");

enum class StreamState { Normal = 0, RateAdjusted = 1, FramesDropped = 2 };

// What a writer tells about its work. Any thread may read and write.
class NMMOWriterStatisticsDictionary {
public:
    // 0 when the value is missing, negative or no number.
    quint64 NSUIntergerForKey(const QString& key) const;
    // Frames per second into and out of the encoder, over a second or more.
    double inputFrameRate() const { return rate(inputFrames); }
    double encoderOutputFrameRate() const { return rate(encodedFrames); }
    bool encoderHardwareAccelerated() const;

    // For writers.
    static inline const QString inputFrames = QStringLiteral("InputFrameRate");
    static inline const QString encodedFrames = QStringLiteral("EncoderOutputFrameRate");
    static inline const QString hardwareAccelerated = QStringLiteral("EncoderHardwareAccelerated");
    void set(const QString& key, const QVariant& value);
    void add(const QString& key, quint64 amount);
    // Adds to a value that reads as an amount per second.
    void addToRate(const QString& key, double amount);

private:
    struct Rate {
        Clock::time_point since = Clock::now();
        double sum = 0, perSecond = 0;
        double roll(); // begins a new window when the last is a second old
    };
    double rate(const QString& key) const;

    mutable std::mutex mutex_;
    QVariantMap values_;
    mutable QHash<QString, Rate> rates_;
};

} // namespace vela
