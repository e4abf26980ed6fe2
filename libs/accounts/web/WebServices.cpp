#include "libs/accounts/web/WebServices.h"

#include "libs/accounts/web/Answers.h"
#include "libs/foundation/BundleInformation.h"
#include "platform/data/Files.h"
#include "platform/data/Folders.h"
#include "platform/data/Json.h"
#include "platform/data/Values.h"

#include <QFile>
#include <cerrno>

namespace vela {

namespace {

using enum NMWebServiceProvider;

struct Role {
    NMWebServiceProvider provider;
    const char* name;
    const char* host = nullptr; // without one, signing in needs the user's, unless it is optional
    bool isOptional = false;
};

constexpr auto makersHost = "";

const Role allRoles[] = {
    {youtube, "account", "accounts.google.com"},
    {youtube, "api", "www.googleapis.com"},
    {youtube, "web", "www.youtube.com"},
    {youtube, "studio", "studio.youtube.com"},
    {twitch, "identity", "id.twitch.tv"},
    {twitch, "api", "api.twitch.tv"},
    {twitch, "ingests", "ingest.twitch.tv"},
    {twitch, "web", "www.twitch.tv"},
    {facebook, "web", "www.facebook.com"},
    {facebook, "graph", "graph.facebook.com"},
    {facebook, "streaming", "streaming-graph.facebook.com"},
    {zoom, "web", "zoom.us"},
    {zoom, "api", "api.zoom.us"},
    {vimeo, "api", "api.vimeo.com"},
    {vimeo, "web", "vimeo.com"},
    {twitter, "api", "api.twitter.com"},
    {twitter, "web", "twitter.com"},
    {instagram, "api", "api.instagram.com"},
    {instagram, "graph", "graph.instagram.com"},
    {instagram, "web", "www.instagram.com"},
    {boxCast, "api", "api.boxcast.com"},
    {boxCast, "web", "www.boxcast.com"},
    {boxCast, "dashboard", "dashboard.boxcast.com"},
    {boxCast, "signin"},
    {screen9, "oauth"},
    {screen9, "api"},
    {screen9, "console", nullptr, true},
    {periscope, "web"},
    {periscope, "api"},
    {nembaConnect, "web", makersHost},
};

// Scheme, host and port; null unless tokens can be sent there safely.
QString safeHost(const QVariant& value) {
    const QUrl url(textOf(value), QUrl::StrictMode);
    const bool isBare = url.userInfo().isEmpty() && url.path().size() <= 1 && !url.hasQuery() && !url.hasFragment();
    const bool isSafe = (url.scheme() == u"https" && !url.host().isEmpty()) || isLoopbackHttp(url);
    return url.isValid() && isBare && isSafe ? url.toString(QUrl::RemovePath | QUrl::FullyEncoded) : QString();
}

QString problemOf(const QVariantMap& entries) {
    for (const Role& role : allRoles) {
        const QString& word = traitsOf(role.provider).word;
        const QVariant host = entries.value(word).toMap().value("hosts").toMap().value(role.name);
        if (host.isValid() && safeHost(host).isNull())
            return QStringLiteral("The host \"%1\" of \"%2\" must be an https address without a path, or an http "
                                  "address on this computer.")
                .arg(role.name, word);
    }
    return {};
}

Result<QVariantMap> readEntries(const QString& path) {
    const auto data = readFile(path, 1 << 20);
    if (!data) return data.error().is(PosixErrorDomain, ENOENT) ? Result<QVariantMap>(QVariantMap()) : data.error();
    QFile::setPermissions(path, QFile::permissions(path) & (QFile::ReadOwner | QFile::WriteOwner));
    if (const auto entries = mapValue(readJson(*data).valueOr({}))) return *entries;
    return Error::describing(CocoaErrorDomain, 3840, "The file is not valid JSON with an entry for each service.");
}

// Null when it is empty. Blanks come with what is copied from a web page.
QString setting(const QVariantMap& entry, const char* key) {
    const QVariant value = entry.value(key);
    const QString text = wholeNumberOf(value) ? value.toString() : textOf(value).trimmed();
    return text.isEmpty() ? QString() : text;
}

} // namespace

bool isLoopbackHttp(const QUrl& url) {
    return url.scheme() == u"http" && QStringList{"localhost", "127.0.0.1", "::1"}.contains(url.host());
}

WebServices& WebServices::shared() {
    static auto& services = *[] {
        auto* made = new WebServices;
        made->load();
        return made;
    }();
    return services;
}

QString WebServices::path() const {
    return applicationSupportFolder() + "/WebServices.json";
}

void WebServices::load() {
    const auto entries = readEntries(path());
    std::lock_guard lock(mutex_);
    entries_ = entries.valueOr({});
    problem_ = entries ? problemOf(entries_) : entries.error().localizedDescription();
}

QString WebServices::problem() const {
    std::lock_guard lock(mutex_);
    return problem_;
}

Result<void> WebServices::createFileIfMissing() const {
    if (QFile::exists(path())) return {};
    QVariantMap entries;
    for (const auto provider : {youtube, twitch, facebook, zoom, vimeo})
        entries.insert(traitsOf(provider).word, QVariantMap{{"clientID", ""}, {"clientSecret", ""}});
    return writeFileAtomically(path(), *writeJson(entries, true), 0600);
}

QVariantMap WebServices::entry(NMWebServiceProvider provider) const {
    std::lock_guard lock(mutex_);
    return entries_.value(traitsOf(provider).word).toMap();
}

NMWebServiceClientCredentials WebServices::credentials(NMWebServiceProvider provider) const {
    const QVariantMap settings = entry(provider);
    NMWebServiceClientCredentials record{.clientID = setting(settings, "clientID"),
                                         .clientSecret = setting(settings, "clientSecret"),
                                         .redirectURI = setting(settings, "redirectURI"),
                                         .serviceProvider = provider,
                                         .serviceProviderClassType = accountClassFor(provider)};
    if (!record.isComplete() || !missingHosts(provider).isEmpty()) record.clientID = record.clientSecret = QString();
    if (provider == twitter) // the user brings a PIN
        record.redirectURI = QString();
    else if (record.redirectURI.isNull())
        record.redirectURI = "http://localhost:8990/nmaccounts/" + traitsOf(provider).word + "/oauth/redirect";
    return record;
}

QString WebServices::scope(NMWebServiceProvider provider, const QString& usual) const {
    return stringValue(entry(provider).value("scope")).value_or(usual);
}

// A host of the user's that is refused does not fall back to the usual one, which was not meant to get these secrets.
QString WebServices::host(NMWebServiceProvider provider, const QString& name) const {
    const auto role = std::ranges::find_if(
        allRoles, [&](const Role& role) { return role.provider == provider && name == role.name; });
    if (role == std::end(allRoles)) return {};
    if (const QVariant own = entry(provider).value("hosts").toMap().value(name); own.isValid()) return safeHost(own);
    if (!role->host) return {};
    return safeHost("https://" + (*role->host ? QString(role->host) : infoDict().value(kNMCompanyHostKey).toString()));
}

QString WebServices::address(NMWebServiceProvider provider, const QString& role, const QString& rest) const {
    const QString base = host(provider, role);
    return base.isNull() ? base : base + rest;
}

QUrl WebServices::url(NMWebServiceProvider provider, const QString& role, const QString& rest) const {
    return QUrl(address(provider, role, rest), QUrl::StrictMode);
}

QStringList WebServices::roles(NMWebServiceProvider provider) {
    QStringList names;
    for (const Role& role : allRoles)
        if (role.provider == provider) names.append(role.name);
    return names;
}

QStringList WebServices::missingHosts(NMWebServiceProvider provider) const {
    QStringList names;
    for (const Role& role : allRoles)
        if (role.provider == provider && !role.isOptional && host(provider, role.name).isNull())
            names.append(role.name);
    return names;
}

} // namespace vela
