#include "platform/ui/PlainSigns.h"

namespace vela {

QString inPlainSigns(QString text) {
    constexpr char16_t decimalPoint = 0x66b, thousands = 0x66c, firstWide = 0xff01, lastWide = 0xff5e; // "！" to "～"
    for (QChar& sign : text) {
        if (sign.isDigit())
            sign = QChar(u'0' + sign.digitValue());
        else if (sign == decimalPoint)
            sign = u'.';
        else if (sign == thousands)
            sign = u',';
        else if (sign >= firstWide && sign <= lastWide)
            sign = QChar(sign.unicode() - firstWide + u'!');
    }
    return text;
}

} // namespace vela
