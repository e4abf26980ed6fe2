#include "app/base/uikit/controls/fields/TextFormatters.h"

#include "app/base/uikit/values/Addresses.h"
#include "platform/data/Values.h"

namespace vela {

QString HYSingleLineTextFormatter::stringForValue(const QVariant& value) const {
    return vela::stringValue(value).value_or(QString());
}

QString HYSingleLineTextFormatter::editingStringForValue(const QVariant& value) const {
    QString text = stringForValue(value);
    if (!trimSpaces) return text;
    auto isBlank = [](QChar c) { return c == u'\t' || c.category() == QChar::Separator_Space; };
    while (!text.isEmpty() && isBlank(text.back())) text.chop(1);
    qsizetype blanks = 0;
    while (blanks < text.size() && isBlank(text[blanks])) ++blanks;
    return text.mid(blanks);
}

bool HYSingleLineTextFormatter::isPartialStringValid(QString& text, int& cursor) const {
    cursor -= int(text.left(cursor).count('\n') + text.left(cursor).count('\r'));
    text.remove('\n').remove('\r');
    return true;
}

QString HYIPv4AddressFormatter::stringForValue(const QVariant& value) const {
    return vela::stringValue(value).value_or(QString());
}

bool HYIPv4AddressFormatter::isPartialStringValid(QString& text, int&) const {
    return isValidIPv4Address(text);
}

} // namespace vela
