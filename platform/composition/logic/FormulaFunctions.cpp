#include "platform/composition/PortValue.h"
#include "platform/composition/logic/Formula.h"
#include "platform/composition/time/FloatUtility.h"

#include <QDateTime>
#include <QLocale>
#include <QTextBoundaryFinder>
#include <QTimeZone>
#include <algorithm>
#include <cmath>

namespace vela {

using Arguments = const std::vector<QVariant>&;

static double number(Arguments a, size_t index) {
    return index < a.size() ? formulaNumber(a[index]) : 0;
}
static QString text(Arguments a, size_t index) {
    return index < a.size() ? formulaText(a[index]) : QString();
}
static Structure structure(Arguments a, size_t index) {
    return portValue<Structure>(a[index]).value_or(Structure());
}
static double radians(double degrees) {
    return degrees * M_PI / 180;
}

static QVariant extreme(Arguments a, bool largest) {
    double result = number(a, 0);
    for (size_t i = 1; i < a.size(); ++i)
        result = largest ? std::max(result, number(a, i)) : std::min(result, number(a, i));
    return result;
}

static QVariant roundTo(Arguments a) {
    const double factor = std::pow(10, std::clamp(number(a, 1), 0.0, 12.0));
    return std::round(number(a, 0) * factor) / factor;
}

// "m:ss", "hh:mm:ss", "h:mm:ss.00": a duration in seconds. The first unit takes all that is above it.
static QString formatDuration(double seconds, const QString& pattern) {
    const qsizetype point = pattern.indexOf(u'.');
    const int decimals = point < 0 ? 0 : int(std::min<qsizetype>(pattern.size() - point - 1, 6));
    const auto ticks = qint64(std::floor(std::min(std::abs(seconds), 1e9) * std::pow(10, decimals) + 1e-6));
    const auto perSecond = qint64(std::pow(10, decimals));
    qint64 rest = ticks / perSecond;
    QStringList parts;
    const QStringList units = pattern.left(point).split(u':');
    for (qsizetype i = units.size() - 1; i >= 0; --i) {
        parts.prepend(QStringLiteral("%1").arg(i ? rest % 60 : rest, int(units[i].size()), 10, QLatin1Char('0')));
        rest /= 60;
    }
    QString result = parts.join(u':');
    if (decimals) result += QStringLiteral(".%1").arg(ticks % perSecond, decimals, 10, QLatin1Char('0'));
    return seconds < 0 && ticks ? u'-' + result : result;
}

// "0.00", "000" and "0,000": digits, decimals and groups of thousands.
static QString formatNumber(double value, const QString& pattern) {
    const qsizetype point = pattern.indexOf(u'.');
    const QString whole = pattern.left(point);
    const int decimals = point < 0 ? 0 : int(std::min<qsizetype>(pattern.size() - point - 1, 12));
    QString digits = QString::number(std::abs(value), 'f', decimals);
    const qsizetype places = digits.indexOf(u'.') < 0 ? digits.size() : digits.indexOf(u'.');
    const qsizetype wanted = whole.contains(u',') ? 1 : std::min<qsizetype>(whole.size(), 20);
    if (places < wanted) digits.prepend(QString(wanted - places, u'0'));
    if (whole.contains(u','))
        for (qsizetype at = places - 3; at > 0; at -= 3) digits.insert(at, u',');
    const bool isZero = std::all_of(digits.begin(), digits.end(), [](QChar c) { return c == u'0' || !c.isDigit(); });
    return value < 0 && !isZero ? u'-' + digits : digits;
}

static QVariant format(Arguments a) {
    const double value = number(a, 0);
    if (!std::isfinite(value)) return QString();
    const QString pattern = text(a, 1);
    return pattern.contains(u':') ? formatDuration(value, pattern) : formatNumber(value, pattern);
}

static QVariant date(Arguments a) {
    const double seconds = number(a, 0);
    if (!(std::abs(seconds) < 1e11)) return QString();
    QDateTime moment = QDateTime::fromMSecsSinceEpoch(qint64(seconds * 1000));
    if (a.size() > 2)
        if (const QTimeZone zone(text(a, 2).toUtf8()); zone.isValid()) moment = moment.toTimeZone(zone);
    return QLocale().toString(moment, text(a, 1));
}

// Scrambles the bits of the seed; the same seed gives the same number on every machine.
static QVariant random(Arguments a) {
    const double seed = number(a, 0);
    quint64 bits = 0;
    memcpy(&bits, &seed, sizeof bits);
    bits = (bits ^ (bits >> 30) ^ 0x9e3779b97f4a7c15) * 0xbf58476d1ce4e5b9;
    bits = (bits ^ (bits >> 27)) * 0x94d049bb133111eb;
    return double((bits ^ (bits >> 31)) >> 11) / double(1ull << 53);
}

static QVariant color(Arguments a) {
    const auto part = [&](size_t index) { return float(std::clamp(number(a, index), 0.0, 1.0)); };
    return QColor::fromRgbF(part(0), part(1), part(2), a.size() > 3 ? part(3) : 1);
}

static QVariant withAlpha(Arguments a) {
    QColor result = portValue<QColor>(a[0]).value_or(QColor(Qt::white));
    result.setAlphaF(float(std::clamp(number(a, 1), 0.0, 1.0)));
    return result;
}

// As the eye sees it: relative luminance by the usual weights of sRGB.
static QVariant luminance(Arguments a) {
    const QColor given = portValue<QColor>(a[0]).value_or(QColor(Qt::white));
    const auto linear = [](float part) {
        return part <= 0.04045f ? part / 12.92 : std::pow((double(part) + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(given.redF()) + 0.7152 * linear(given.greenF()) + 0.0722 * linear(given.blueF());
}

// What is longer than a formula's text may be is cut off anyway.
static QString joined(const QStringList& texts, const QString& separator) {
    QString all = texts.value(0);
    for (qsizetype i = 1; i < texts.size() && all.size() <= mostFormulaLetters; ++i) all += separator + texts[i];
    return all;
}

static QVariant join(Arguments a) {
    QStringList texts;
    for (const QVariant& entry : structure(a, 0).list()) texts.append(formulaText(entry));
    return joined(texts, text(a, 1));
}

static QVariant split(Arguments a) {
    QVariantList parts;
    for (const QString& part : text(a, 0).split(text(a, 1))) parts.append(part);
    return parts;
}

// That place or, where it lies within an emoji or a syllable of Hindi, the one before: a title that is written letter
// by letter would show halves of them.
static qsizetype placeBetweenLetters(const QString& text, double place) {
    const auto at = qsizetype(std::min(std::max(0.0, place), double(text.size()))); // 0 also for what is no number
    if (at == text.size() || text[at].unicode() < 0x300) return at;                 // Latin
    QTextBoundaryFinder letters(QTextBoundaryFinder::Grapheme, text);
    letters.setPosition(at);
    return letters.isAtBoundary() ? at : letters.toPreviousBoundary();
}

static QVariant smoothStep(Arguments a) {
    return double(FloatUtility::smoothStep(float(number(a, 0)), float(number(a, 1)), float(number(a, 2))));
}

const std::vector<FormulaFunction>& formulaFunctions() {
    constexpr int many = 64;
    static const std::vector<FormulaFunction> functions{
        {"min", 1, many, [](Arguments a) { return extreme(a, false); }, "(a, b, …): the smallest"},
        {"max", 1, many, [](Arguments a) { return extreme(a, true); }, "(a, b, …): the largest"},
        {"clamp", 3, 3,
         [](Arguments a) -> QVariant { return std::max(number(a, 1), std::min(number(a, 0), number(a, 2))); },
         "(x, low, high): x, kept within bounds"},
        {"abs", 1, 1, [](Arguments a) -> QVariant { return std::abs(number(a, 0)); }, "(x): without its sign"},
        {"sign", 1, 1, [](Arguments a) -> QVariant { return double((number(a, 0) > 0) - (number(a, 0) < 0)); },
         "(x): -1, 0 or 1"},
        {"floor", 1, 1, [](Arguments a) -> QVariant { return std::floor(number(a, 0)); }, "(x): rounded down"},
        {"ceil", 1, 1, [](Arguments a) -> QVariant { return std::ceil(number(a, 0)); }, "(x): rounded up"},
        {"round", 1, 2, roundTo, "(x, decimals): rounded; without decimals to a whole number"},
        {"sqrt", 1, 1, [](Arguments a) -> QVariant { return std::sqrt(std::max(0.0, number(a, 0))); },
         "(x): square root"},
        {"pow", 2, 2, [](Arguments a) -> QVariant { return std::pow(number(a, 0), number(a, 1)); }, "(x, power)"},
        {"sin", 1, 1, [](Arguments a) -> QVariant { return std::sin(radians(number(a, 0))); }, "(degrees)"},
        {"cos", 1, 1, [](Arguments a) -> QVariant { return std::cos(radians(number(a, 0))); }, "(degrees)"},
        {"atan2", 2, 2, [](Arguments a) -> QVariant { return std::atan2(number(a, 0), number(a, 1)) * 180 / M_PI; },
         "(y, x): the direction in degrees"},
        {"mix", 3, 3,
         [](Arguments a) -> QVariant { return number(a, 0) + (number(a, 1) - number(a, 0)) * number(a, 2); },
         "(a, b, part): from a, at 0, to b, at 1"},
        {"smoothstep", 3, 3, smoothStep, "(from, to, x): 0 before from, 1 after to, with a soft way between"},
        {"random", 1, 1, random, "(seed): 0 to 1, always the same for a seed"},
        {"number", 1, 1, [](Arguments a) -> QVariant { return number(a, 0); }, "(text): the number it begins with"},
        {"text", 1, 1, [](Arguments a) -> QVariant { return text(a, 0); }, "(value)"},
        {"format", 2, 2, format, "(x, pattern): '0.00', '000', '0,000', or 'm:ss', 'hh:mm:ss.00' for seconds"},
        {"date", 2, 3, date, "(seconds since 1970, pattern, time zone): 'HH:mm', 'd MMMM yyyy', 'Europe/Paris'"},
        {"length", 1, 1, [](Arguments a) -> QVariant { return double(text(a, 0).size()); }, "(text): its letters"},
        {"upper", 1, 1, [](Arguments a) -> QVariant { return QLocale().toUpper(text(a, 0)); },
         "(text): as the user's language writes it"},
        {"lower", 1, 1, [](Arguments a) -> QVariant { return text(a, 0).toLower(); }, "(text)"},
        {"trim", 1, 1, [](Arguments a) -> QVariant { return text(a, 0).trimmed(); },
         "(text): without spaces around it"},
        {"left", 2, 2,
         [](Arguments a) -> QVariant {
             const QString whole = text(a, 0);
             return whole.left(placeBetweenLetters(whole, number(a, 1)));
         },
         "(text, count): its first letters"},
        {"right", 2, 2,
         [](Arguments a) -> QVariant {
             const QString whole = text(a, 0);
             return whole.mid(placeBetweenLetters(whole, double(whole.size()) - std::trunc(number(a, 1))));
         },
         "(text, count): its last letters"},
        {"contains", 2, 2, [](Arguments a) -> QVariant { return text(a, 0).contains(text(a, 1), Qt::CaseInsensitive); },
         "(text, part)"},
        {"replace", 3, 3, [](Arguments a) -> QVariant { return joined(text(a, 0).split(text(a, 1)), text(a, 2)); },
         "(text, part, other)"},
        {"split", 2, 2, split, "(text, separator): a list"},
        {"join", 2, 2, join, "(list, separator): a text"},
        {"count", 1, 1, [](Arguments a) -> QVariant { return double(structure(a, 0).count()); }, "(list): its entries"},
        {"at", 2, 2, [](Arguments a) { return structure(a, 0).at(int(std::clamp(number(a, 1), -1.0, 1e9))); },
         "(list, index): the entry; the first is 0"},
        {"member", 2, 2, [](Arguments a) { return structure(a, 0).value(text(a, 1)); },
         "(structure, path): 'player.name', 'rows.0'"},
        {"color", 3, 4, color, "(red, green, blue, alpha): parts from 0 to 1"},
        {"withAlpha", 2, 2, withAlpha, "(color, alpha)"},
        {"luminance", 1, 1, luminance, "(color): how light it is, from 0 to 1"},
    };
    return functions;
}

} // namespace vela
