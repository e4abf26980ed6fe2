#include "platform/net/EventParser.h"

namespace vela {

bool EventParser::parse(const QByteArray& bytes, const Handler& handler) {
    constexpr qsizetype Longest = 16 << 20;
    for (char c : bytes) {
        const bool isSecondHalf = std::exchange(skipsLineFeed_, c == '\r') && c == '\n'; // of CR LF
        if (isSecondHalf) continue;
        if (c == '\r' || c == '\n')
            takeLine(std::exchange(line_, {}), handler);
        else
            line_ += c;
        if (line_.size() + data_.size() > Longest) return false;
    }
    return true;
}

void EventParser::restart() {
    line_.clear();
    name_.clear();
    data_.clear();
    isFirstLine_ = true;
    skipsLineFeed_ = false;
}

void EventParser::takeLine(QByteArray line, const Handler& handler) {
    if (std::exchange(isFirstLine_, false) && line.startsWith("\xEF\xBB\xBF")) line.remove(0, 3);
    if (!line.isEmpty()) {
        const qsizetype colon = line.indexOf(':');
        if (colon == 0) return; // a comment
        if (colon < 0) return takeField(line, "");
        const bool hasSpace = line.sliced(colon + 1).startsWith(' ');
        return takeField(line.first(colon), line.sliced(colon + (hasSpace ? 2 : 1)));
    }
    const QByteArray name = std::exchange(name_, {});
    QByteArray data = std::exchange(data_, {});
    if (data.isEmpty()) return;
    data.chop(1); // the last line's end
    handler({id_.isNull() ? QString() : QString::fromUtf8(id_), name.isEmpty() ? QString() : QString::fromUtf8(name),
             QString::fromUtf8(data)});
}

void EventParser::takeField(const QByteArray& name, const QByteArray& value) {
    if (name == "data") {
        data_ += value + '\n';
    } else if (name == "event") {
        name_ = value;
    } else if (name == "id") {
        if (!value.contains('\0')) id_ = value;
    } else if (name == "retry") {
        bool isNumber = false;
        const uint milliseconds = value.toUInt(&isNumber);
        if (isNumber) retryDelay_ = std::chrono::milliseconds(milliseconds);
    }
}

} // namespace vela
