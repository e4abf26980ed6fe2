#include "libs/foundation/CSRegex.h"

#include "platform/object/Result.h"

#include <clocale>
#include <regex.h>
#include <vector>

namespace vela {

namespace {

// Patterns see characters, not bytes, whatever language the user has set.
class Utf8Scope {
public:
    Utf8Scope() : before_(::uselocale(utf8())) {}
    ~Utf8Scope() { ::uselocale(before_); }

private:
    static locale_t utf8() {
        static const locale_t locale = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
        return locale;
    }
    const locale_t before_;
};

// The groups of the first match as places in the bytes; none when there is none.
std::vector<regmatch_t> findMatch(const regex_t& pattern, const QByteArray& text) {
    const Utf8Scope scope;
    std::vector<regmatch_t> groups(pattern.re_nsub + 1);
    if (::regexec(&pattern, text.constData(), groups.size(), groups.data(), 0) != 0) groups.clear();
    return groups;
}

// The first match at or behind `start` that takes up some text.
std::optional<regmatch_t> findNextMatch(const regex_t& pattern, const QByteArray& text, qsizetype start) {
    const Utf8Scope scope;
    for (; start <= text.size(); ++start) {
        if (start < text.size() && (uchar(text[start]) & 0xC0) == 0x80) continue; // inside a character
        regmatch_t match{regoff_t(start), regoff_t(text.size())};
        const int flags = REG_STARTEND | (start ? REG_NOTBOL : 0);
        if (::regexec(&pattern, text.constData(), 1, &match, flags) != 0) break;
        if (match.rm_eo > match.rm_so) return match;
        start = match.rm_so;
    }
    return std::nullopt;
}

QString part(const QByteArray& text, qsizetype start, qsizetype end) {
    return start < 0 ? QStringLiteral("") : QString::fromUtf8(text.constData() + start, end - start);
}

} // namespace

CSRegex::CSRegex(const QString& pattern, int options) {
    const Utf8Scope scope;
    auto* compiled = new regex_t{};
    const int code = ::regcomp(compiled, pattern.toUtf8().constData(), (options & ~REG_NOSUB) | REG_EXTENDED);
    if (code != 0) {
        char reason[256];
        ::regerror(code, compiled, reason, sizeof reason);
        delete compiled;
        throw Exception(QStringLiteral("CSRegexException"),
                        QStringLiteral("Could not compile regex \"%1\": %2").arg(pattern, QString::fromUtf8(reason)));
    }
    preg_.reset(compiled, [](regex_t* expression) {
        ::regfree(expression);
        delete expression;
    });
}

bool CSRegex::matchesString(const QString& text) const {
    const Utf8Scope scope;
    return ::regexec(preg_.get(), text.toUtf8().constData(), 0, nullptr, 0) == 0;
}

std::optional<CSRegex::Range> CSRegex::rangeOfMatchInString(const QString& text) const {
    const QByteArray bytes = text.toUtf8();
    const auto match = findMatch(*preg_, bytes);
    if (match.empty()) return std::nullopt;
    return Range{part(bytes, 0, match[0].rm_so).size(), part(bytes, match[0].rm_so, match[0].rm_eo).size()};
}

QString CSRegex::matchedSubstringOfString(const QString& text) const {
    const auto range = rangeOfMatchInString(text);
    return range ? text.mid(range->location, range->length) : QString();
}

QStringList CSRegex::splitString(const QString& text) const {
    const QByteArray bytes = text.toUtf8();
    QStringList pieces;
    qsizetype start = 0;
    for (auto match = findNextMatch(*preg_, bytes, 0); match; match = findNextMatch(*preg_, bytes, start)) {
        pieces.append(part(bytes, start, match->rm_so));
        start = match->rm_eo;
    }
    pieces.append(part(bytes, start, bytes.size()));
    return pieces;
}

QStringList CSRegex::allMatchedSubstringsOfString(const QString& text) const {
    const QByteArray bytes = text.toUtf8();
    QStringList matches;
    for (auto match = findNextMatch(*preg_, bytes, 0); match; match = findNextMatch(*preg_, bytes, match->rm_eo))
        matches.append(part(bytes, match->rm_so, match->rm_eo));
    return matches;
}

std::optional<QStringList> CSRegex::capturedSubstringsOfString(const QString& text) const {
    const QByteArray bytes = text.toUtf8();
    const auto match = findMatch(*preg_, bytes);
    if (match.empty()) return std::nullopt;
    QStringList groups;
    for (const regmatch_t& group : match) groups.append(part(bytes, group.rm_so, group.rm_eo));
    return groups;
}

bool matchedByPattern(const QString& text, const QString& pattern, int options) {
    return CSRegex(pattern, options).matchesString(text);
}
std::optional<CSRegex::Range> rangeMatchedByPattern(const QString& text, const QString& pattern, int options) {
    return CSRegex(pattern, options).rangeOfMatchInString(text);
}
QString substringMatchedByPattern(const QString& text, const QString& pattern, int options) {
    return CSRegex(pattern, options).matchedSubstringOfString(text);
}
QStringList componentsSeparatedByPattern(const QString& text, const QString& pattern, int options) {
    return CSRegex(pattern, options).splitString(text);
}
QStringList allSubstringsMatchedByPattern(const QString& text, const QString& pattern, int options) {
    return CSRegex(pattern, options).allMatchedSubstringsOfString(text);
}
std::optional<QStringList> substringsCapturedByPattern(const QString& text, const QString& pattern, int options) {
    return CSRegex(pattern, options).capturedSubstringsOfString(text);
}

QString escapedPattern(const QString& text) {
    QString result;
    for (const QChar c : text) {
        if (QStringView(u"$()*+.?[\\^{|").contains(c)) result += u'\\';
        result += c;
    }
    return result;
}

} // namespace vela
