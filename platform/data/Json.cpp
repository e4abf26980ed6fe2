#include "platform/data/Json.h"

#include <QLocale>
#include <QStringDecoder>
#include <QVariantMap>
#include <charconv>
#include <cmath>

namespace vela {

namespace {

constexpr int InvalidJson = 3840;
constexpr int maximumDepth = 512;

struct Fault {
    QString reason;
};

Error errorOf(const Fault& fault) {
    return Error::describing(CocoaErrorDomain, InvalidJson, fault.reason);
}

class Writer {
public:
    explicit Writer(bool pretty) : pretty_(pretty) {}

    QByteArray write(const QVariant& value) {
        add(value, 0);
        return output_;
    }

private:
    void add(const QVariant& value, int depth) {
        if (depth > maximumDepth) throw Fault{QStringLiteral("The value is nested too deeply for JSON.")};
        switch (value.typeId()) {
        case QMetaType::Nullptr:
            output_ += "null";
            return;
        case QMetaType::Bool:
            output_ += value.toBool() ? "true" : "false";
            return;
        case QMetaType::Int:
        case QMetaType::UInt:
        case QMetaType::Long:
        case QMetaType::LongLong:
        case QMetaType::Short:
        case QMetaType::UShort:
            output_ += QByteArray::number(value.toLongLong());
            return;
        case QMetaType::ULong:
        case QMetaType::ULongLong:
            output_ += QByteArray::number(value.toULongLong());
            return;
        case QMetaType::Double:
        case QMetaType::Float:
            addReal(value.toDouble());
            return;
        case QMetaType::QString:
            addText(value.toString());
            return;
        case QMetaType::QVariantList:
        case QMetaType::QStringList:
            addList(value.toList(), depth);
            return;
        case QMetaType::QVariantMap:
            addMap(value.toMap(), depth);
            return;
        default:
            throw Fault{QStringLiteral("A value of the type %1 can't be written as JSON.")
                            .arg(QLatin1String(value.isValid() ? value.typeName() : "none"))};
        }
    }

    void addReal(double number) {
        if (!std::isfinite(number)) throw Fault{QStringLiteral("JSON has no infinite numbers.")};
        const bool isWhole = std::abs(number) < 1e15 && number == std::trunc(number);
        output_ += isWhole ? QByteArray::number(qlonglong(number))
                           : QByteArray::number(number, 'g', QLocale::FloatingPointShortest);
    }

    void addText(const QString& text) {
        output_ += '"';
        for (const char c : text.toUtf8()) {
            switch (c) {
            case '"':
                output_ += "\\\"";
                break;
            case '\\':
                output_ += "\\\\";
                break;
            case '\n':
                output_ += "\\n";
                break;
            case '\r':
                output_ += "\\r";
                break;
            case '\t':
                output_ += "\\t";
                break;
            default:
                if (uchar(c) < 0x20)
                    output_ += "\\u" + QByteArray::number(c, 16).rightJustified(4, '0');
                else
                    output_ += c;
            }
        }
        output_ += '"';
    }

    void newLine(int depth) {
        if (pretty_) output_.append('\n').append(2 * depth, ' ');
    }

    void addList(const QVariantList& list, int depth) {
        output_ += '[';
        for (qsizetype i = 0; i < list.size(); ++i) {
            if (i) output_ += ',';
            newLine(depth + 1);
            add(list[i], depth + 1);
        }
        if (!list.isEmpty()) newLine(depth);
        output_ += ']';
    }

    void addMap(const QVariantMap& map, int depth) {
        output_ += '{';
        for (auto entry = map.begin(); entry != map.end(); ++entry) {
            if (entry != map.begin()) output_ += ',';
            newLine(depth + 1);
            addText(entry.key());
            output_ += pretty_ ? ": " : ":";
            add(entry.value(), depth + 1);
        }
        if (!map.isEmpty()) newLine(depth);
        output_ += '}';
    }

    const bool pretty_;
    QByteArray output_;
};

class Reader {
public:
    explicit Reader(QByteArrayView text) : text_(text) {}

    QVariant read() {
        if (text_.startsWith("\xEF\xBB\xBF")) at_ = 3;
        QVariant root = value(0);
        skipBlanks();
        if (at_ < text_.size()) fail();
        return root;
    }

private:
    [[noreturn]] void fail() const {
        throw Fault{at_ < text_.size() ? QStringLiteral("The JSON text is damaged around byte %1.").arg(at_)
                                       : QStringLiteral("The JSON text is cut off.")};
    }
    char current() const { return at_ < text_.size() ? text_[at_] : '\0'; }
    void skipBlanks() {
        while (current() == ' ' || current() == '\n' || current() == '\r' || current() == '\t') ++at_;
    }
    bool take(char c) {
        skipBlanks();
        if (current() != c) return false;
        ++at_;
        return true;
    }
    void expect(char c) {
        if (!take(c)) fail();
    }
    QVariant word(QByteArrayView word, const QVariant& meaning) {
        if (!text_.sliced(at_).startsWith(word)) fail();
        at_ += word.size();
        return meaning;
    }

    QVariant value(int depth) {
        if (depth > maximumDepth) throw Fault{QStringLiteral("The JSON text is nested too deeply.")};
        skipBlanks();
        switch (current()) {
        case '{':
            return map(depth);
        case '[':
            return list(depth);
        case '"':
            return text();
        case 't':
            return word("true", true);
        case 'f':
            return word("false", false);
        case 'n':
            return word("null", jsonNull());
        default:
            return number();
        }
    }

    QVariant list(int depth) {
        QVariantList result;
        expect('[');
        if (take(']')) return result;
        do result.append(value(depth + 1));
        while (take(','));
        expect(']');
        return result;
    }

    QVariant map(int depth) {
        QVariantMap result;
        expect('{');
        if (take('}')) return result;
        do {
            skipBlanks();
            const QString key = text();
            expect(':');
            result.insert(key, value(depth + 1));
        } while (take(','));
        expect('}');
        return result;
    }

    QVariant number() {
        const qsizetype start = at_;
        auto digits = [&] {
            const qsizetype first = at_;
            while (current() >= '0' && current() <= '9') ++at_;
            if (at_ == first) fail();
        };
        const bool isNegative = current() == '-';
        if (isNegative) ++at_;
        digits();
        const bool isWhole = current() != '.' && current() != 'e' && current() != 'E';
        if (current() == '.') ++at_, digits();
        if (current() == 'e' || current() == 'E') {
            ++at_;
            if (current() == '+' || current() == '-') ++at_;
            digits();
        }
        const char *first = text_.data() + start, *last = text_.data() + at_;
        qlonglong whole = 0;
        qulonglong large = 0;
        if (isWhole && std::from_chars(first, last, whole).ec == std::errc()) return whole;
        if (isWhole && !isNegative && std::from_chars(first, last, large).ec == std::errc()) return large;
        bool isNumber = false;
        const double real = text_.sliced(start, at_ - start).toDouble(&isNumber);
        if (!isNumber || !std::isfinite(real)) fail();
        return real;
    }

    QString text() {
        if (current() != '"') fail();
        ++at_;
        QString result;
        while (true) {
            const qsizetype start = at_;
            while (at_ < text_.size() && text_[at_] != '"' && text_[at_] != '\\' && uchar(text_[at_]) >= 0x20) ++at_;
            QStringDecoder decoder(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
            result += decoder.decode(text_.sliced(start, at_ - start));
            if (decoder.hasError()) fail();
            if (current() == '"') break;
            if (current() != '\\') fail();
            ++at_;
            result += escape();
        }
        ++at_;
        return result;
    }

    QChar escape() {
        const char c = current();
        ++at_;
        switch (c) {
        case '"':
        case '\\':
        case '/':
            return QLatin1Char(c);
        case 'b':
            return u'\b';
        case 'f':
            return u'\f';
        case 'n':
            return u'\n';
        case 'r':
            return u'\r';
        case 't':
            return u'\t';
        case 'u': {
            uint16_t code = 0;
            const char *first = text_.data() + at_, *last = first + std::min<qsizetype>(4, text_.size() - at_);
            if (last - first < 4 || std::from_chars(first, last, code, 16).ptr != last) fail();
            at_ += 4;
            return QChar(code);
        }
        default:
            fail();
        }
    }

    QByteArrayView text_;
    qsizetype at_ = 0;
};

} // namespace

Result<QByteArray> writeJson(const QVariant& value, bool pretty) {
    try {
        return Writer(pretty).write(value);
    } catch (const Fault& fault) {
        return errorOf(fault);
    }
}

Result<QVariant> readJson(const QByteArray& data) {
    try {
        return Reader(data).read();
    } catch (const Fault& fault) {
        return errorOf(fault);
    }
}

QVariant jsonNull() {
    return QVariant::fromValue(nullptr);
}

bool isJsonNull(const QVariant& value) {
    return value.typeId() == QMetaType::Nullptr;
}

} // namespace vela
