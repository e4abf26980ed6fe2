#pragma once

#include <QStringList>

namespace vela {

// Transport commands for films, playlists and the like. Each is one bit, so that a source can tell in a mask which it
// takes; for remote control each has a name. From any thread.
class HYMediaCommand {
public:
    enum Control : quint64 {
        None = 0,
        Play = 1 << 0,
        Pause = 1 << 1,
        Stop = 1 << 2,
        Reverse = 1 << 3,
        Rewind = 1 << 4,
        FastForward = 1 << 5,
        SkipToStart = 1 << 6,
        SkipToEnd = 1 << 7,
        SkipBack = 1 << 8,
        SkipAhead = 1 << 9,
        Record = 1 << 10,
        Shuffle = 1 << 11,
        Repeat = 1 << 12,
        SeekToTime = 1 << 13,          // its name is followed by the seconds: "seektotime:12.5"
        PauseAfterNextFrame = 1 << 14, // when the next picture has been shown; it has no name
    };

    // Whatever the case and the blanks around; None for an unknown name. `seekTime` is written only by a seek.
    static Control controlFromString(const QString& name, double* seekTime = nullptr);
    // Unknown names are skipped; each seek appends its seconds. Only tests call it.
    static QList<Control> controlsFromStrings(const QStringList& names, QList<double>* seekTimes = nullptr);
    // Empty for anything but one known command.
    static QString stringFromControl(quint64 control);
    static QStringList stringsFromControls(const QList<quint64>& controls); // only tests call it
    static QStringList stringsFromBitmask(quint64 mask);                    // in the order of the bits
};

} // namespace vela
