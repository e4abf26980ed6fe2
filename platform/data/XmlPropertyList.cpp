// The XML format. Files of it come from outside too, so nothing that they say is fetched or expanded, and what others
// write a little differently is read all the same.

#include "platform/data/PropertyListFormats.h"

#include <QStringDecoder>
#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>

namespace vela::propertylist {

namespace {

constexpr qint64 secondsPerDay = 86400;
constexpr qint64 daysPerEra = 146097; // in 400 years, after which the calendar repeats
const QString uidKey = QStringLiteral("CF$UID");

qint64 roundedDown(qint64 number, qint64 by) {
    return number / by - (number % by < 0);
}

// Every year there is, also those before the first and beyond the fourth digit.
QByteArray dateText(const QDateTime& date) {
    using namespace std::chrono;
    const qint64 seconds = roundedDown(date.toMSecsSinceEpoch(), 1000);
    const qint64 day = roundedDown(seconds, secondsPerDay), eras = roundedDown(day, daysPerEra);
    const int second = int(seconds - day * secondsPerDay);
    const year_month_day civil{sys_days{days{day - eras * daysPerEra}}};
    char text[64];
    snprintf(text, sizeof text, "%04lld-%02u-%02uT%02d:%02d:%02dZ", (long long)(int(civil.year()) + 400 * eras),
             unsigned(civil.month()), unsigned(civil.day()), second / 3600, second / 60 % 60, second % 60);
    return text;
}

// "2001-01-01T00:00:00Z"; a fraction of the second may follow.
std::optional<QDateTime> dateFromText(const QByteArray& text) {
    using namespace std::chrono;
    long long year = 0;
    int month = 0, day = 0, hour = 0, minute = 0, second = 0, length = 0;
    const int found =
        sscanf(text.constData(), "%11lld-%2d-%2dT%2d:%2d:%2d%n", &year, &month, &day, &hour, &minute, &second, &length);
    QByteArray rest = text.mid(length);
    if (rest.endsWith('Z')) rest.chop(1);
    bool isFraction = rest.isEmpty();
    const double fraction = isFraction ? 0 : rest.startsWith('.') ? rest.toDouble(&isFraction) : 0;
    const bool isSound = found == 6 && isFraction && fraction <= 1 && std::abs(year) < 1'000'000'000 && month >= 1 &&
                         month <= 12 && day >= 1 && day <= 31 && hour >= 0 && hour < 24 && minute >= 0 && minute < 60 &&
                         second >= 0 && second <= 60;
    if (!isSound) return std::nullopt;
    const qint64 eras = roundedDown(year, 400);
    const sys_days civil{std::chrono::year(int(year - 400 * eras)) / month / day};
    // Beyond the range of the type lies the furthest date there is.
    constexpr qint64 furthestDay = std::numeric_limits<qint64>::max() / 1000 / secondsPerDay - 1;
    const qint64 days = std::clamp(civil.time_since_epoch().count() + eras * daysPerEra, -furthestDay, furthestDay);
    const qint64 seconds = days * secondsPerDay + hour * 3600 + minute * 60 + second;
    return QDateTime::fromMSecsSinceEpoch(1000 * seconds + qint64(std::round(1000 * fraction)), Qt::UTC);
}

class Reader {
public:
    explicit Reader(QByteArrayView text) : text_(text) {}

    QVariant read() {
        Tag tag = nextTag();
        const bool isWrapped = tag.name == "plist";
        if (isWrapped) tag = tag.isEmpty ? Tag() : nextTag();
        if (tag.name.isEmpty() || tag.isEnd) throw Fault{"The file is no property list."};
        QVariant root = value(tag, 0);
        if (isWrapped) end("plist");
        return root;
    }

private:
    struct Tag {
        QByteArrayView name;
        bool isEnd = false, isEmpty = false;
    };

    [[noreturn]] static void fail() { throw Fault{"The property list is damaged or cut off."}; }

    char current() const { return at_ < text_.size() ? text_[at_] : '\0'; }
    bool startsWith(QByteArrayView what) const { return text_.sliced(at_).startsWith(what); }
    void skipPast(QByteArrayView what) {
        const qsizetype found = text_.indexOf(what, at_);
        if (found < 0) fail();
        at_ = found + what.size();
    }
    static bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

    // The document type may bring declarations of its own; all of them are passed over.
    void skipDocumentType() {
        int brackets = 0;
        for (; at_ < text_.size(); ++at_) {
            const char c = text_[at_];
            if (c == '"' || c == '\'') {
                ++at_;
                skipPast({&c, 1});
                --at_;
            } else if (c == '[')
                ++brackets;
            else if (c == ']')
                --brackets;
            else if (c == '>' && brackets <= 0) {
                ++at_;
                return;
            }
        }
        fail();
    }

    // The next tag, past blanks, comments and whatever else has no meaning here.
    Tag nextTag() {
        while (true) {
            while (isBlank(current())) ++at_;
            if (current() != '<') fail();
            if (startsWith("<!--"))
                skipPast("-->");
            else if (startsWith("<?"))
                skipPast("?>");
            else if (startsWith("<!DOCTYPE"))
                skipDocumentType();
            else
                return tag();
        }
    }

    Tag tag() {
        ++at_;
        Tag result;
        result.isEnd = current() == '/';
        if (result.isEnd) ++at_;
        const qsizetype start = at_;
        while (at_ < text_.size() && !isBlank(text_[at_]) && text_[at_] != '>' && text_[at_] != '/') ++at_;
        result.name = text_.sliced(start, at_ - start);
        while (at_ < text_.size() && text_[at_] != '>') {
            const char c = text_[at_++];
            if (c == '"' || c == '\'')
                skipPast({&c, 1});
            else if (!isBlank(c))
                result.isEmpty = c == '/';
        }
        if (at_ >= text_.size()) fail();
        ++at_;
        return result;
    }

    void end(QByteArrayView name) {
        const Tag tag = nextTag();
        if (!tag.isEnd || tag.name != name) fail();
    }

    QVariant value(const Tag& tag, int depth) {
        if (depth > maximumDepth) throw Fault{"The property list is nested too deeply."};
        const QByteArrayView name = tag.name;
        if (name == "dict") return tag.isEmpty ? QVariant(QVariantMap()) : map(depth);
        if (name == "array") return tag.isEmpty ? QVariant(QVariantList()) : list(depth);
        if (name == "true" || name == "false") {
            if (!tag.isEmpty) end(name);
            return name == "true";
        }
        if (name == "string") return content(tag);
        const QByteArray plain = content(tag).trimmed().toUtf8();
        if (name == "integer") return integer(plain);
        if (name == "real") return real(plain);
        if (name == "data") return data(plain);
        if (name == "date")
            if (auto date = dateFromText(plain)) return *date;
        throw Fault{"The property list holds a value that can't be understood."};
    }

    QVariant list(int depth) {
        QVariantList result;
        for (Tag tag = nextTag();; tag = nextTag()) {
            if (tag.isEnd) return tag.name == "array" ? result : (fail(), result);
            result.append(value(tag, depth + 1));
        }
    }

    QVariant map(int depth) {
        QVariantMap result;
        for (Tag tag = nextTag();; tag = nextTag()) {
            if (tag.isEnd && tag.name == "dict") break;
            if (tag.isEnd || tag.name != "key") fail();
            const QString key = content(tag);
            const Tag valueTag = nextTag();
            if (valueTag.isEnd) fail();
            result.insert(key, value(valueTag, depth + 1));
        }
        const QVariant uid = result.size() == 1 ? result.value(uidKey) : QVariant();
        if (kindOf(uid) == Kind::Integer || kindOf(uid) == Kind::Unsigned)
            return QVariant::fromValue(PropertyListUid{uid.toULongLong()});
        return result;
    }

    // The text up to the element's end.
    QString content(const Tag& tag) {
        QString result;
        if (tag.isEmpty) return result;
        while (true) {
            const qsizetype start = at_;
            while (at_ < text_.size() && text_[at_] != '<' && text_[at_] != '&') ++at_;
            if (at_ >= text_.size()) fail();
            result += QString::fromUtf8(text_.sliced(start, at_ - start));
            if (text_[at_] == '&') {
                result += entity();
            } else if (startsWith("<![CDATA[")) {
                const qsizetype inside = at_ + 9;
                skipPast("]]>");
                result += QString::fromUtf8(text_.sliced(inside, at_ - 3 - inside));
            } else if (startsWith("<!--")) {
                skipPast("-->");
            } else {
                end(tag.name);
                return result;
            }
        }
    }

    QString entity() {
        const qsizetype start = at_ + 1;
        const qsizetype length = text_.sliced(start, std::min<qsizetype>(12, text_.size() - start)).indexOf(';');
        if (length < 1) fail();
        at_ = start + length + 1;
        const QByteArrayView name = text_.sliced(start, length);
        constexpr std::pair<const char*, char> known[] = {
            {"lt", '<'}, {"gt", '>'}, {"amp", '&'}, {"quot", '"'}, {"apos", '\''}};
        for (auto [word, character] : known)
            if (name == word) return QString(QLatin1Char(character));
        if (name[0] != '#') fail();
        const bool isHex = length > 1 && (name[1] == 'x' || name[1] == 'X');
        char32_t code = 0;
        const char* first = name.data() + (isHex ? 2 : 1);
        const auto [last, error] =
            std::from_chars(first, name.data() + length, reinterpret_cast<uint32_t&>(code), isHex ? 16 : 10);
        if (error != std::errc() || last != name.data() + length || code > QChar::LastValidCodePoint) fail();
        return QString::fromUcs4(&code, 1);
    }

    static QVariant integer(QByteArrayView text) {
        const bool isNegative = text.startsWith('-');
        if (isNegative || text.startsWith('+')) text = text.sliced(1);
        const bool isHex = text.startsWith("0x") || text.startsWith("0X");
        if (isHex) text = text.sliced(2);
        quint64 number = 0;
        const auto [last, error] = std::from_chars(text.data(), text.data() + text.size(), number, isHex ? 16 : 10);
        constexpr quint64 limit = quint64(1) << 63;
        if (error != std::errc() || last != text.data() + text.size() || (isNegative && number > limit))
            throw Fault{"The property list holds a damaged or too large number."};
        return isNegative ? QVariant(qlonglong(0 - number)) : integerVariant(number);
    }

    static QVariant real(const QByteArray& text) {
        const QByteArray lower = text.toLower();
        for (auto [name, number] : {std::pair("nan", NAN), {"inf", INFINITY}, {"infinity", INFINITY}}) {
            if (lower == name || (lower.startsWith('+') && lower.sliced(1) == name)) return double(number);
            if (lower.startsWith('-') && lower.sliced(1) == name) return -double(number);
        }
        bool isNumber = false;
        const double number = text.toDouble(&isNumber);
        if (!isNumber) throw Fault{"The property list holds a damaged number."};
        return number;
    }

    static QVariant data(QByteArray text) {
        text.removeIf(isBlank);
        while (text.endsWith('=')) text.chop(1);
        auto decoded = QByteArray::fromBase64Encoding(text, QByteArray::OmitTrailingEquals |
                                                                QByteArray::AbortOnBase64DecodingErrors);
        if (!decoded) throw Fault{"The property list holds damaged data."};
        return *decoded;
    }

    QByteArrayView text_;
    qsizetype at_ = 0;
};

class Writer {
public:
    QByteArray write(const QVariant& root) {
        output_ = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
                  "<!DOCTYPE plist PUBLIC \"-//Apple//DTD PLIST 1.0//EN\" "
                  "\"http://www.apple.com/DTDs/PropertyList-1.0.dtd\">\n"
                  "<plist version=\"1.0\">\n";
        add(root, 0);
        output_ += "</plist>\n";
        return output_;
    }

private:
    void line(int depth, const QByteArray& text) {
        if (output_.size() + text.size() > maximumSize) throw Fault{"The property list becomes too large."};
        output_.append(depth, '\t').append(text).append('\n');
    }
    void element(int depth, const char* name, const QByteArray& content) {
        line(depth, QByteArray("<") + name + '>' + content + "</" + name + '>');
    }

    static QByteArray escaped(const QString& text) {
        QByteArray result;
        for (const char c : text.toUtf8()) {
            if (c == '<')
                result += "&lt;";
            else if (c == '>')
                result += "&gt;";
            else if (c == '&')
                result += "&amp;";
            else if (uchar(c) < 0x20 && c != '\n' && c != '\t')
                result += "&#" + QByteArray::number(c) + ';';
            else
                result += c;
        }
        return result;
    }

    static QByteArray realText(double number) {
        if (std::isnan(number)) return "nan";
        if (std::isinf(number)) return number > 0 ? "+infinity" : "-infinity";
        char text[32]; // the shortest that reads back as the same number
        return QByteArray(text, std::to_chars(text, text + sizeof text, number).ptr - text);
    }

    void add(const QVariant& value, int depth) {
        if (depth > maximumDepth) throw Fault{"The property list is nested too deeply."};
        switch (kindOf(value)) {
        case Kind::Bool:
            return line(depth, value.toBool() ? "<true/>" : "<false/>");
        case Kind::Integer:
            return element(depth, "integer", QByteArray::number(value.toLongLong()));
        case Kind::Unsigned:
            return element(depth, "integer", QByteArray::number(value.toULongLong()));
        case Kind::Real:
            return element(depth, "real", realText(value.toDouble()));
        case Kind::Date:
            return element(depth, "date", dateText(contentOf<QDateTime>(value)));
        case Kind::Text:
            return element(depth, "string", escaped(contentOf<QString>(value)));
        case Kind::Data:
            return addData(contentOf<QByteArray>(value), depth);
        case Kind::Uid:
            return add(QVariantMap{{uidKey, contentOf<PropertyListUid>(value).value}}, depth);
        case Kind::List:
        case Kind::TextList:
            return addList(value.toList(), depth);
        case Kind::Map:
            return addMap(contentOf<QVariantMap>(value), depth);
        case Kind::Null:
            throw Fault{"A null has no place in a property list of the XML format."};
        case Kind::None:
            break;
        }
        throw Fault{"Property lists can't hold a value of this kind."};
    }

    void addData(const QByteArray& data, int depth) {
        line(depth, "<data>");
        const QByteArray text = data.toBase64();
        for (qsizetype at = 0; at < text.size(); at += 76) line(depth, text.mid(at, 76));
        line(depth, "</data>");
    }

    void addList(const QVariantList& list, int depth) {
        if (list.isEmpty()) return line(depth, "<array/>");
        line(depth, "<array>");
        for (const QVariant& entry : list) add(entry, depth + 1);
        line(depth, "</array>");
    }

    void addMap(const QVariantMap& map, int depth) {
        if (map.isEmpty()) return line(depth, "<dict/>");
        line(depth, "<dict>");
        for (auto entry = map.begin(); entry != map.end(); ++entry) {
            element(depth + 1, "key", escaped(entry.key()));
            add(entry.value(), depth + 1);
        }
        line(depth, "</dict>");
    }

    QByteArray output_;
};

// The text in UTF-8, whichever encoding its first bytes or its declaration name.
QByteArray inUtf8(QByteArrayView data) {
    auto encoding = QStringConverter::encodingForData(data, u'<');
    if (!encoding && data.startsWith("<?xml")) {
        const QByteArrayView declaration = data.first(std::max<qsizetype>(data.indexOf('>'), 0));
        const qsizetype name = declaration.indexOf("encoding=") + 10;
        if (name < 10 || name >= declaration.size()) return {};
        const qsizetype length = declaration.sliced(name).indexOf(declaration[name - 1]);
        if (length < 0) return {};
        encoding = QStringConverter::encodingForName(declaration.sliced(name, length).toByteArray().constData());
        if (!encoding) throw Fault{"The property list is in an encoding that can't be read."};
    }
    if (!encoding || *encoding == QStringConverter::Utf8) return {};
    return QString(QStringDecoder(*encoding).decode(data)).toUtf8();
}

} // namespace

QVariant readXml(QByteArrayView data) {
    const QByteArray converted = inUtf8(data);
    QByteArrayView text = converted.isEmpty() ? data : converted;
    if (text.startsWith("\xEF\xBB\xBF")) text = text.sliced(3);
    return Reader(text).read();
}

QByteArray writeXml(const QVariant& root) {
    return Writer().write(root);
}

} // namespace vela::propertylist
