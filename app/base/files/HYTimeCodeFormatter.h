#pragma once

#include "platform/ui/Formatter.h"

#include <cstdint>

namespace vela {

// Writes a count of frames as "00:00:03:05", or a count of milliseconds as "00:00:03.005", and reads both. A plain
// number is typed for frames, or for seconds: "1.5". Typed counts are moved into the allowed range.
class HYTimeCodeFormatter : public Formatter {
public:
    enum class SubSecondsFormat { Frames, Milliseconds };

    SubSecondsFormat subSecondsFormat = SubSecondsFormat::Frames;
    uint64_t frameRate = 30; // frames per second; milliseconds don't need it
    uint64_t minFrames = 0, maxFrames = UINT64_MAX;

    QString stringForValue(const QVariant& value) const override;
    std::optional<QVariant> valueForString(const QString& text) const override;
    bool isPartialStringValid(QString& text, int& cursor) const override;
    QString errorDescription() const override;

private:
    bool countsFrames() const { return subSecondsFormat == SubSecondsFormat::Frames; }
    std::optional<uint64_t> framesIn(const QString& text) const;
    static std::optional<uint64_t> millisecondsIn(const QString& text);
    uint64_t unitsPerSecond() const;
    int subSecondDigits() const;
    QString framePattern() const;
};

} // namespace vela
