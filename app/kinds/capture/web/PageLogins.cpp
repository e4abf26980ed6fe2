#include "app/kinds/capture/web/PageLogins.h"

#include "platform/web/WebAddress.h"

namespace vela {

namespace {

// Those that any source was told since the launch.
struct Told {
    std::mutex mutex; // taken after those of the sources
    QHash<QString, QString> logins;
    int forgotten = 0;
};
Told& told() {
    static auto* shared = new Told;
    return *shared;
}

QString textOf(const WebPage::Login& login) {
    QUrl url;
    url.setUserName(login.name, QUrl::DecodedMode);
    url.setPassword(login.password, QUrl::DecodedMode);
    return url.userInfo(QUrl::FullyEncoded);
}

WebPage::Login loginOf(const QString& text) {
    QUrl url;
    url.setUserInfo(text, QUrl::StrictMode);
    return {url.userName(QUrl::FullyDecoded), url.password(QUrl::FullyDecoded)};
}

} // namespace

QString PageLogins::serverOf(const QUrl& url) {
    return url.adjusted(QUrl::RemoveUserInfo | QUrl::RemovePath | QUrl::RemoveQuery | QUrl::RemoveFragment).toString();
}

void PageLogins::followForgetting() const {
    std::lock_guard lock(told().mutex);
    if (std::exchange(forgotten_, told().forgotten) == told().forgotten) return;
    logins_.clear();
    sealed_ = {}; // also what is locked
}

void PageLogins::forgetAll() {
    std::lock_guard lock(told().mutex);
    told().logins.clear();
    ++told().forgotten;
}

void PageLogins::keep(const QUrl& url, const WebPage::Login& login) {
    const QString server = serverOf(url), text = textOf(login);
    std::lock_guard lock(mutex_);
    followForgetting();
    logins_[server] = text;
    std::lock_guard others(told().mutex);
    told().logins[server] = text;
}

std::optional<WebPage::Login> PageLogins::find(const QUrl& url) {
    const QString server = serverOf(url);
    std::lock_guard lock(mutex_);
    followForgetting();
    if (!logins_.contains(server)) {
        std::lock_guard others(told().mutex);
        if (!told().logins.contains(server)) return std::nullopt;
        logins_[server] = told().logins[server];
    }
    return loginOf(logins_[server].toString());
}

void PageLogins::forget(const QUrl& url, const WebPage::Login& refused) {
    const QString server = serverOf(url), text = textOf(refused);
    std::lock_guard lock(mutex_);
    logins_.remove(server);
    std::lock_guard others(told().mutex);
    if (told().logins.value(server) == text) told().logins.remove(server);
}

QString PageLogins::takeFrom(const QString& address) {
    const QString bare = withoutLogin(address);
    const QUrl url = webAddressFromText(address);
    if (bare != address) keep(url, {url.userName(QUrl::FullyDecoded), url.password(QUrl::FullyDecoded)});
    return bare;
}

QString PageLogins::seal() const {
    std::lock_guard lock(mutex_);
    followForgetting();
    return sealed_.seal(logins_);
}

bool PageLogins::areLocked() const {
    std::lock_guard lock(mutex_);
    return sealed_.isLocked();
}

void PageLogins::open(const QString& sealed) {
    std::lock_guard lock(mutex_);
    followForgetting();
    logins_ = sealed_.open(sealed);
    std::lock_guard others(told().mutex);
    for (const auto& [server, login] : logins_.asKeyValueRange()) told().logins[server] = login.toString();
}

} // namespace vela
