#include "network/HYURLContainerManager.h"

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

QString bare(const QRegularExpressionMatch& address) {
    return address.captured(1) + address.captured(3);
}

} // namespace

HYURLContainerManager& HYURLContainerManager::shared() {
    static auto& manager = *new HYURLContainerManager;
    return manager;
}

QString HYURLContainerManager::takeCredentials(const QString& text) {
    std::lock_guard lock(mutex_);
    return replacingAddresses(text, [this](const QRegularExpressionMatch& address) {
        if (address.capturedLength(2) > 0) secrets_.keep(item, bare(address), address.captured(2));
        return bare(address);
    });
}

QString HYURLContainerManager::withCredentials(const QString& text) {
    return replacingAddresses(text, [](const QRegularExpressionMatch& address) {
        const QString credentials = KeptSecrets().read(item, bare(address));
        return credentials.isEmpty() ? address.captured()
                                     : address.captured(1) + credentials + u'@' + address.captured(3);
    });
}

QString HYURLContainerManager::masked(const QString& text) {
    static const QRegularExpression secrets(R"(((?:pass(?:phrase|word)?|pwd|token|key|secret|streamid)=)[^&\s'"]+)",
                                            QRegularExpression::CaseInsensitiveOption);
    return replacingAddresses(text, [](const QRegularExpressionMatch& address) {
        const QString rest = address.captured(3).replace(secrets, "\\1•••");
        return address.captured(1) + (address.capturedLength(2) > 0 ? "•••@" : "") + rest;
    });
}

} // namespace vela
