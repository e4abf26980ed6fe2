#include "platform/ui/Labels.h"

namespace vela {

QString breakable(const QString& text) {
    constexpr int unbroken = 24; // letters from the beginning of a name
    QString result;
    int length = 0;
    for (const QChar c : text) {
        length = c.isLetterOrNumber() ? length + 1 : 0;
        if (length > unbroken) result += QChar(0x200b);
        result += c;
        if (c == u'_') result += QChar(0x200b);
    }
    return result;
}

} // namespace vela
