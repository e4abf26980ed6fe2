#include "AuthoredJson.h"

#include "SourceError.h"

namespace vela {

namespace {

class Reader {
public:
    explicit Reader(const QString& text) : text_(text) {}

    AuthoredJson readAll() {
        AuthoredJson root = readValue(0);
        if (!next().isNull()) fail(QStringLiteral("there is more after the end"));
        return root;
    }

private:
    [[noreturn]] void fail(const QString& what) const { throw SourceError{line_, what}; }

    QChar current() const { return at_ < text_.size() ? text_[at_] : QChar(); }
    void advance() {
        if (current() == u'\n') ++line_;
        ++at_;
    }
    // The next character that counts, or null at the end.
    QChar next() {
        while (at_ < text_.size()) {
            if (current().isSpace())
                advance();
            else if (text_.mid(at_, 2) == u"//")
                while (at_ < text_.size() && current() != u'\n') advance();
            else
                break;
        }
        return current();
    }
    void expect(QChar wanted) {
        if (next() != wanted) fail(QStringLiteral("\"%1\" is missing").arg(wanted));
        advance();
    }

    AuthoredJson readValue(int depth) {
        if (depth > 100) fail(QStringLiteral("too many brackets"));
        const QChar begin = next();
        AuthoredJson value;
        value.line = line_;
        if (begin == u'{' || begin == u'[')
            readEntries(value, begin == u'{', depth);
        else if (begin == u'"') {
            value.kind = AuthoredJson::Text;
            value.scalar = readText();
        } else
            readWord(value);
        return value;
    }

    void readEntries(AuthoredJson& value, bool isObject, int depth) {
        const QChar end = isObject ? u'}' : u']';
        value.kind = isObject ? AuthoredJson::Object : AuthoredJson::List;
        advance();
        while (next() != end) {
            QString key;
            if (isObject) {
                key = readText();
                if (value.member(key)) fail(QStringLiteral("\"%1\" stands here twice").arg(key));
                expect(u':');
            }
            AuthoredJson entry = readValue(depth + 1);
            if (isObject)
                value.members.emplace_back(key, std::move(entry));
            else
                value.entries.push_back(std::move(entry));
            if (next() != end) expect(u',');
        }
        advance();
    }

    QString readText() {
        expect(u'"');
        QString result;
        while (current() != u'"') {
            if (at_ >= text_.size() || current() == u'\n') fail(QStringLiteral("a text does not end"));
            if (current() == u'\\')
                result += readEscape();
            else {
                result += current();
                advance();
            }
        }
        advance();
        return result;
    }

    QChar readEscape() {
        static const QString escapes = QStringLiteral("\"\\/bfnrt"), meanings = QStringLiteral("\"\\/\b\f\n\r\t");
        advance();
        const QChar escape = current();
        advance();
        if (const qsizetype index = escapes.indexOf(escape); index >= 0) return meanings[index];
        bool isHex = false;
        const ushort code = escape == u'u' ? text_.mid(at_, 4).toUShort(&isHex, 16) : 0;
        if (!isHex) fail(QStringLiteral("\"\\%1\" means nothing").arg(escape));
        at_ += 4;
        return QChar(code);
    }

    void readWord(AuthoredJson& value) {
        const qsizetype begin = at_;
        while (current().isLetterOrNumber() || (!current().isNull() && QStringLiteral("+-.").contains(current())))
            ++at_;
        const QString word = text_.mid(begin, at_ - begin);
        if (word == u"null") return;
        if (word == u"true" || word == u"false") {
            value.kind = AuthoredJson::Boolean;
            value.scalar = word == u"true";
            return;
        }
        bool isNumber = false;
        value.kind = AuthoredJson::Number;
        value.scalar = word.toLongLong(&isNumber);
        if (!isNumber) value.scalar = word.toDouble(&isNumber);
        if (!isNumber)
            fail(word.isEmpty() ? QStringLiteral("a value is missing") : QStringLiteral("what is %1?").arg(word));
    }

    const QString text_;
    qsizetype at_ = 0;
    int line_ = 1;
};

} // namespace

const AuthoredJson* AuthoredJson::member(const QString& key) const {
    for (const auto& [name, value] : members)
        if (name == key) return &value;
    return nullptr;
}

QString AuthoredJson::text(const QString& key) const {
    const AuthoredJson* found = member(key);
    return found && found->kind == Text ? found->scalar.toString() : QString();
}

QVariant AuthoredJson::value() const {
    if (kind == List) {
        QVariantList list;
        for (const AuthoredJson& entry : entries) list.append(entry.value());
        return list;
    }
    if (kind == Object) {
        QVariantMap map;
        for (const auto& [key, entry] : members) map.insert(key, entry.value());
        return map;
    }
    return scalar;
}

AuthoredJson AuthoredJson::parse(const QByteArray& data) {
    return Reader(QString::fromUtf8(data)).readAll();
}

} // namespace vela
