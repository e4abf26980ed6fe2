#include "app/kinds/network/HYURLContainerManager.h"

#include <QRegularExpression>

namespace vela {

namespace {

const QString item = QStringLiteral("streamURLCredentials");

// The scheme; the credentials, if any; the rest.
const QRegularExpression& addresses() {
    static const QRegularExpression pattern(R"(\b([a-zA-Z][a-zA-Z0-9+]{1,15}://)(?:([^\s/'"]+)@)?([^\s'"]+))");
    return pattern;
}

QString replacingAddresses(const QString& text, const std::function<QString(const QRegularExpressionMatch&)>& replace) {
    QString result;
    qsizetype done = 0;
    for (const QRegularExpressionMatch& match : addresses().globalMatch(text)) {
        result += text.mid(done, match.capturedStart() - done) + replace(match);
        done = match.capturedEnd();
    }
    return result + text.mid(done);
}

const QString hidden = QStringLiteral("•••");

// A query's secrets: the name with its sign, and the value.
const QRegularExpression& secretsInQuery() {
    static const QRegularExpression pattern(R"((?<=[?&])((?:pass(?:phrase|word)?|pwd|token|key|secret)=)([^&\s'"]+))",
                                            QRegularExpression::CaseInsensitiveOption);
    return pattern;
}

QString bare(const QRegularExpressionMatch& address) {
    return address.captured(1) + address.captured(3).replace(secretsInQuery(), "\\1" + hidden);
}

// Secrets that are options of ffmpeg: the name with the space behind it, and the value with its quotes.
const QRegularExpression& secretOptions() {
    static const QRegularExpression pattern(
        R"((?<!\S)(-(?:passphrase|password|key|cryptokey|decryption_key)\s+)("[^"]*"|'[^']*'|\S+))");
    return pattern;
}

// `replace` gets the option and its owner, which is the input that it stands before.
QString replacingOptions(const QString& text,
                         const std::function<QString(const QRegularExpressionMatch&, const QString&)>& replace) {
    static const QRegularExpression input(R"((?<!\S)-i\s+("[^"]*"|'[^']*'|\S+))");
    QString result;
    qsizetype done = 0;
    for (const QRegularExpressionMatch& option : secretOptions().globalMatch(text)) {
        const QString address = input.match(text, option.capturedEnd()).captured(1);
        const QString owner = option.captured(1).trimmed() + ' ' + replacingAddresses(address, bare);
        result += text.mid(done, option.capturedStart() - done) + option.captured(1) + replace(option, owner);
        done = option.capturedEnd();
    }
    return result + text.mid(done);
}

} // namespace

HYURLContainerManager& HYURLContainerManager::shared() {
    static auto& manager = *new HYURLContainerManager;
    return manager;
}

QString HYURLContainerManager::takeCredentials(const QString& text) {
    std::lock_guard lock(mutex_);
    const QString withoutOptions = replacingOptions(text, [this](const auto& option, const QString& owner) {
        if (option.captured(2) != hidden) secrets_.keep(item, owner, option.captured(2));
        return hidden;
    });
    return replacingAddresses(withoutOptions, [this](const QRegularExpressionMatch& address) {
        const QString owner = bare(address);
        if (address.capturedLength(2) > 0) secrets_.keep(item, owner, address.captured(2));
        for (const auto& secret : secretsInQuery().globalMatch(address.captured(3)))
            if (secret.captured(2) != hidden) secrets_.keep(item, secret.captured(1) + owner, secret.captured(2));
        return owner;
    });
}

QString HYURLContainerManager::withCredentials(const QString& text) {
    const QString withOptions = replacingOptions(text, [](const auto& option, const QString& owner) {
        const QString value = option.captured(2) == hidden ? KeptSecrets().read(item, owner) : QString();
        return value.isEmpty() ? option.captured(2) : value;
    });
    return replacingAddresses(withOptions, [](const QRegularExpressionMatch& address) {
        const QString owner = bare(address);
        QString rest = address.captured(3);
        for (const auto& secret : secretsInQuery().globalMatch(address.captured(3))) {
            const QString value = KeptSecrets().read(item, secret.captured(1) + owner);
            if (!value.isEmpty()) rest.replace(secret.captured(), secret.captured(1) + value);
        }
        QString credentials = KeptSecrets().read(item, owner);
        // Once the secrets of queries were kept in the address.
        if (credentials.isEmpty() && rest != address.captured(3))
            credentials = KeptSecrets().read(item, address.captured(1) + rest);
        return address.captured(1) + (credentials.isEmpty() ? QString() : credentials + u'@') + rest;
    });
}

QString HYURLContainerManager::masked(const QString& text) {
    static const QRegularExpression secrets(R"(((?:pass(?:phrase|word)?|pwd|token|key|secret|streamid)=)[^&\s'"]+)",
                                            QRegularExpression::CaseInsensitiveOption);
    const QString withoutOptions = replacingOptions(text, [](const auto&, const QString&) { return hidden; });
    return replacingAddresses(withoutOptions, [](const QRegularExpressionMatch& address) {
        const QString rest = address.captured(3).replace(secrets, "\\1•••");
        return address.captured(1) + (address.capturedLength(2) > 0 ? "•••@" : "") + rest;
    });
}

} // namespace vela
