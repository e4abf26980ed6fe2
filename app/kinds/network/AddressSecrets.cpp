#include "app/kinds/network/AddressSecrets.h"

#include "platform/data/ChildProcess.h"

#include <QRegularExpression>
#include <QSet>

namespace vela {

namespace {

const QString hidden = QStringLiteral("•••");

QString replacing(const QRegularExpression& pattern, const QString& text,
                  const std::function<QString(const QRegularExpressionMatch&)>& replace) {
    QString result;
    qsizetype done = 0;
    for (const QRegularExpressionMatch& match : pattern.globalMatch(text)) {
        result += text.mid(done, match.capturedStart() - done) + replace(match);
        done = match.capturedEnd();
    }
    return result + text.mid(done);
}

// These patterns are never freed: a camera that is being called may still write into the log while the program ends.

// The scheme; the credentials, if any; the rest. Nothing in the name of a file is a secret.
const QRegularExpression& addresses() {
    static const auto& pattern =
        *new QRegularExpression(R"(\b(?!(?i:file):)([a-zA-Z][a-zA-Z0-9+]{1,15}://)(?:([^\s/'"]+)@)?([^\s'"]+))");
    return pattern;
}

// A query's secrets: the name with its sign, and the value.
const QRegularExpression& secretsInQuery() {
    static const auto& pattern =
        *new QRegularExpression(R"((?<=[?&])((?:pass(?:phrase|word)?|pwd|token|key|secret)=)([^&\s'"]+))",
                                QRegularExpression::CaseInsensitiveOption);
    return pattern;
}

QString bare(const QRegularExpressionMatch& address) {
    return address.captured(1) + address.captured(3).replace(secretsInQuery(), "\\1" + hidden);
}

// Secrets that are options of ffmpeg, in what it says: the name with the space behind it, and the value with its
// quotes.
const QRegularExpression& secretOptions() {
    static const auto& pattern = *new QRegularExpression(
        R"((?<!\S)(-(?:passphrase|password|key|cryptokey|decryption_key)\s+)("[^"]*"|'[^']*'|\S+))");
    return pattern;
}

// The value of an option in the arguments of ffmpeg.
struct OptionValue {
    QString option;
    qsizetype begin, end;
};

// What stands behind an option that wants a value is that, whatever it looks like. Else a file that is to be
// overwritten could pass for a secret, and nobody would see its name.
QList<OptionValue> valuesOf(const QSet<QString>& options, const QString& text) {
    static const QStringList withoutValue =
        QString("-y -n -re -an -vn -sn -dn -stdin -nostdin -stats -nostats -hide_banner -copyts -shortest -bitexact "
                "-xerror -start_at_zero -accurate_seek -noaccurate_seek -benchmark -autorotate -noautorotate -report "
                "-ignore_unknown")
            .split(' ');
    QList<OptionValue> found;
    QList<qsizetype> ends;
    const QStringList arguments = splitArguments(text, &ends).value_or(QStringList());
    bool isValue = false;
    for (qsizetype i = 0; i < arguments.size(); ++i) {
        const QString& argument = arguments[i];
        const bool isWanted = options.contains(argument) && i + 1 < arguments.size();
        if (isWanted && (!isValue || arguments[i + 1] == hidden)) { // in older shows others are hidden, too
            qsizetype begin = ends[i];
            while (text[begin].isSpace()) ++begin;
            found.append({argument, begin, ends[i + 1]});
        }
        isValue = !isValue && argument.size() > 1 && argument.startsWith('-') && !withoutValue.contains(argument);
    }
    return found;
}

// What an option belongs to: the input that it stands before.
QString ownerOf(const OptionValue& value, const QString& text) {
    static const QRegularExpression input(R"((?<!\S)-i\s+("[^"]*"|'[^']*'|\S+))");
    return value.option + ' ' + replacing(addresses(), input.match(text, value.end).captured(1), bare);
}

// For the place of the dots in an address. Unless they are encoded, some signs would end the secret there, and what
// follows would be another server, another file to be written or another filter, which nobody has seen.
QString withinAddress(QString secret, QStringView signs) {
    for (const QChar sign : signs) secret.replace(sign, u'%' + QString::number(sign.unicode(), 16).toUpper());
    return secret;
}

// Whether the address is an input of its own. Nothing in it is read as anything else then, and it must stay as it was
// typed: SRT takes an encoded passphrase for another one, and so do some cameras.
bool isWholeInput(const QRegularExpressionMatch& address, const QString& text) {
    static const QRegularExpression protocols("^(srt|rtmp[a-z]*|rtsps?|https?)://$"); // others may name several
    if (!protocols.match(address.captured(1)).hasMatch()) return false;
    const bool isAlone = splitArguments(text).value_or(QStringList()).size() == 1; // and so the input
    const QList<OptionValue> inputs = isAlone ? QList<OptionValue>{{{}, 0, text.size()}} : valuesOf({"-i"}, text);
    return std::ranges::any_of(inputs, [&](const OptionValue& input) {
        if (address.capturedStart() < input.begin) return false;
        const QString before = text.mid(input.begin, address.capturedStart() - input.begin).trimmed();
        return before.isEmpty() || before == u"\"" || before == u"'";
    });
}

// `replace` gets the owner of each secret and its value, which is empty for an address without credentials.
QString replacingSecrets(const QString& text,
                         const std::function<QString(const QString& owner, const QString& value)>& replace) {
    static const QSet<QString> secrets{"-passphrase", "-password", "-key", "-cryptokey", "-decryption_key"};
    QString withOptions;
    qsizetype done = 0;
    for (const OptionValue& value : valuesOf(secrets, text)) {
        withOptions += text.mid(done, value.begin - done) +
                       replace(ownerOf(value, text), text.mid(value.begin, value.end - value.begin));
        done = value.end;
    }
    withOptions += text.mid(done);
    return replacing(addresses(), withOptions, [&](const auto& address) {
        const QString owner = bare(address);
        const bool isInput = isWholeInput(address, withOptions);
        const QString credentials = withinAddress(replace(owner, address.captured(2)), uR"(?#|,;[]\)");
        const QString rest = replacing(secretsInQuery(), address.captured(3), [&](const auto& secret) {
            const QString value = replace(secret.captured(1) + owner, secret.captured(2));
            // A "\" at its end would join the next argument to it.
            const bool staysOne = isInput && !value.endsWith('\\');
            return secret.captured(1) + (staysOne ? value : withinAddress(value, uR"(:|,;[]\)"));
        });
        return address.captured(1) + (credentials.isEmpty() ? QString() : credentials + u'@') + rest;
    });
}

bool isTyped(const QString& value) {
    return !value.isEmpty() && value != hidden;
}

} // namespace

QString AddressSecrets::takeFrom(const QString& text) {
    std::lock_guard lock(mutex_);
    return replacingSecrets(text,
                            [this](const QString& owner, const QString& value) {
                                if (isTyped(value)) secrets_[owner] = value;
                                return hidden;
                            })
        .remove(hidden + u'@');
}

QString AddressSecrets::putInto(const QString& text) const {
    std::lock_guard lock(mutex_);
    return replacingSecrets(text, [this](const QString& owner, const QString& value) {
        return isTyped(value) ? value : secrets_.value(owner, value).toString();
    });
}

QString AddressSecrets::sealFor(const QString& text) const {
    std::lock_guard lock(mutex_);
    QVariantMap needed;
    replacingSecrets(text, [&](const QString& owner, const QString& value) {
        needed[owner] = secrets_.value(owner);
        return value;
    });
    return sealed_.seal(needed);
}

Error AddressSecrets::open(const QString& sealed) {
    std::lock_guard lock(mutex_);
    secrets_.insert(sealed_.open(sealed));
    return sealed_.obstacle();
}

QString AddressSecrets::masked(const QString& text) {
    static const QRegularExpression secrets(R"(((?:pass(?:phrase|word)?|pwd|token|key|secret|streamid)=)[^&\s'"]+)",
                                            QRegularExpression::CaseInsensitiveOption);
    const QString withoutOptions =
        replacing(secretOptions(), text, [](const auto& option) { return option.captured(1) + hidden; });
    return replacing(addresses(), withoutOptions, [](const auto& address) {
        const QString rest = address.captured(3).replace(secrets, "\\1" + hidden);
        return address.captured(1) + (address.capturedLength(2) > 0 ? hidden + u'@' : QString()) + rest;
    });
}

} // namespace vela
