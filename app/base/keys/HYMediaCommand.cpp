#include "app/base/keys/HYMediaCommand.h"

#include "platform/data/Values.h"

#include <bit>

namespace vela {

// In the order of the bits.
static constexpr const char* commandNames[] = {"play",        "pause",       "stop",      "reverse",    "rewind",
                                               "fastforward", "skiptostart", "skiptoend", "skipback",   "skipahead",
                                               "record",      "shuffle",     "repeat",    "seektotime:"};

HYMediaCommand::Control HYMediaCommand::controlFromString(const QString& name, double* seekTime) {
    const QString text = name.trimmed().toLower(), seek = stringFromControl(SeekToTime);
    if (text.startsWith(seek)) {
        if (seekTime) *seekTime = leadingDecimal(text.mid(seek.size()).trimmed());
        return SeekToTime;
    }
    const auto found = std::ranges::find_if(commandNames, [&](const char* known) { return text == known; });
    return found == std::end(commandNames) ? None : Control(quint64(1) << (found - commandNames));
}

QList<HYMediaCommand::Control> HYMediaCommand::controlsFromStrings(const QStringList& names, QList<double>* seekTimes) {
    QList<Control> controls;
    for (const QString& name : names) {
        double seconds = 0;
        const Control control = controlFromString(name, &seconds);
        if (control != None) controls.append(control);
        if (control == SeekToTime && seekTimes) seekTimes->append(seconds);
    }
    return controls;
}

QString HYMediaCommand::stringFromControl(quint64 control) {
    return std::has_single_bit(control) ? stringsFromBitmask(control).value(0) : QString();
}

QStringList HYMediaCommand::stringsFromControls(const QList<quint64>& controls) {
    QStringList names;
    for (quint64 control : controls)
        if (const QString name = stringFromControl(control); !name.isEmpty()) names.append(name);
    return names;
}

QStringList HYMediaCommand::stringsFromBitmask(quint64 mask) {
    QStringList names;
    for (size_t bit = 0; bit < std::size(commandNames); ++bit)
        if (mask >> bit & 1) names.append(QLatin1String(commandNames[bit]));
    return names;
}

} // namespace vela
