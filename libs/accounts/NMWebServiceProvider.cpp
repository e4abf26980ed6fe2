#include "libs/accounts/NMWebServiceProvider.h"

namespace vela {

namespace {

using enum NMWebServiceProvider;

enum Peculiarity { OnlyOne = 1, QuietDeletion = 2, Unchecked = 4, NoState = 8, Unused = 16 };

struct Row {
    NMWebServiceProvider provider;
    const char *title, *titleName, *name, *notificationWord, *keyPrefix, *tokenKey;
    int peculiarities = 0;
};

const Row rows[] = {
    {nembaConnect, "Nemba Connect", "NembaConnect", "nembaConnect", "Nemba", "NembaConnect", "AccountToken",
     OnlyOne | NoState},
    {youtube, "YouTube", "Youtube", "youtube", "Youtube", "NMYouTube", "AccountToken"},
    {twitch, "Twitch", "Twitch", "twitch", "Twitch", "NMTwitch", "AccountToken"},
    {facebook, "Facebook", "Facebook", "facebook", "Facebook", "NMFacebook", "AccessToken"},
    {twitter, "Twitter", "Twitter", "twitter", "Twitter", "NMTwitter", "AccessToken", Unused},
    {instagram, "Instagram", "Instagram", "instagram", "Instagram", "NMInstagram", "AccountToken", Unchecked},
    {periscope, "Periscope", "Periscope", "periscope", "Periscope", "NMPeriscope", "AccountToken", OnlyOne},
    {boxCast, "BoxCast", "BoxCast", "boxCast", "BoxCast", "NMBoxCast", "AccountToken", NoState},
    {singularLive, "Singular.live", "SingularLive", "singularLive", "SingularLive", "NMSingularLive", "AccountToken"},
    {screen9, "Quickchannel", "Screen9", "screen9", "Screen9", "NMScreen9", "AccountToken"},
    {zoom, "Zoom", "Zoom", "zoom", "Zoom", "NMZoom", "AccessToken", QuietDeletion | Unused},
    {vimeo, "Vimeo", "Vimeo", "vimeo", "Vimeo", "NMVimeo", "AccountToken", QuietDeletion | Unchecked},
};

ProviderTraits traitsFrom(const Row& row) {
    return {.provider = row.provider,
            .title = row.title,
            .titleName = row.titleName,
            .word = QString(row.name).toLower(),
            .imageName = QString(row.name) + "Icon",
            .accountDidChangeNotificationString =
                QStringLiteral("NMAccounts%1AccountDidChangeNotification").arg(row.notificationWord),
            .keychainTokenKey = QString(row.keyPrefix) + row.tokenKey,
            .keychainScreenNameKey = QString(row.keyPrefix) + "ScreenName",
            .onlyOneAllowed = bool(row.peculiarities & OnlyOne),
            .announcesDeletion = !(row.peculiarities & QuietDeletion),
            .isCheckedHourly = !(row.peculiarities & Unchecked),
            .returnsState = !(row.peculiarities & NoState),
            .isUsed = !(row.peculiarities & Unused)};
}

} // namespace

const QList<ProviderTraits>& allProviders() {
    static const auto& all = *[] {
        auto* list = new QList<ProviderTraits>; // answers may arrive while the process ends
        for (const Row& row : rows) list->append(traitsFrom(row));
        return list;
    }();
    return all;
}

const ProviderTraits& traitsOf(NMWebServiceProvider provider) {
    for (const ProviderTraits& traits : allProviders())
        if (traits.provider == provider) return traits;
    static const ProviderTraits none{.titleName = "NotDefined", .announcesDeletion = false};
    return none;
}

QString getStringKeyFor(NMWebServiceProvider provider) {
    return traitsOf(provider).title;
}

NMWebServiceProvider providerForTitle(const QString& title) {
    for (const ProviderTraits& traits : allProviders())
        if (traits.title == title) return traits.provider;
    return notDefined;
}

} // namespace vela
