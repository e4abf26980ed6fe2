#pragma once

#include <QStringList>
#include <memory>
#include <optional>

struct re_pattern_buffer;

namespace vela {

// A POSIX extended regular expression. Positions count the text's own characters. Immutable, safe from any thread.
// Only tests call this.
class CSRegex {
public:
    struct Range {
        qsizetype location = 0, length = 0;
        friend bool operator==(const Range&, const Range&) = default;
    };

    // The options are those of regcomp. A pattern that can't be compiled throws the exception "CSRegexException".
    explicit CSRegex(const QString& pattern, int options = 0);

    bool matchesString(const QString& text) const;
    std::optional<Range> rangeOfMatchInString(const QString& text) const;
    // Null without a match.
    QString matchedSubstringOfString(const QString& text) const;
    // What lies between the matches; the whole text when there are none. Here and below, matches of no length don't
    // count.
    QStringList splitString(const QString& text) const;
    QStringList allMatchedSubstringsOfString(const QString& text) const;
    // The whole match and then each group, empty when it took no part; none without a match.
    std::optional<QStringList> capturedSubstringsOfString(const QString& text) const;

private:
    std::shared_ptr<const re_pattern_buffer> preg_;
};

// Match a pattern that is used once.
bool matchedByPattern(const QString& text, const QString& pattern, int options = 0);
std::optional<CSRegex::Range> rangeMatchedByPattern(const QString& text, const QString& pattern, int options = 0);
QString substringMatchedByPattern(const QString& text, const QString& pattern, int options = 0);
QStringList componentsSeparatedByPattern(const QString& text, const QString& pattern, int options = 0);
QStringList allSubstringsMatchedByPattern(const QString& text, const QString& pattern, int options = 0);
std::optional<QStringList> substringsCapturedByPattern(const QString& text, const QString& pattern, int options = 0);

// With a backslash before every character that patterns give a meaning to, "]" and "}" aside.
QString escapedPattern(const QString& text);

} // namespace vela
