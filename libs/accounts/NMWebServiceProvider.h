#pragma once

#include <QList>
#include <QString>
#include <optional>

namespace vela {

// The web services. The numbers are stored and sent; 12 is none.
enum class NMWebServiceProvider {
    notDefined,
    nembaConnect,
    youtube,
    twitch,
    facebook,
    twitter,
    instagram,
    periscope,
    boxCast,
    singularLive,
    screen9,
    zoom,
    vimeo = 13
};

// What is fixed about a service.
struct ProviderTraits {
    NMWebServiceProvider provider = NMWebServiceProvider::notDefined;
    QString title;     // for users, and in the index of accounts: "Quickchannel"
    QString titleName; // heads the errors that ask to contact support: "Screen9"
    QString word;      // in "WebServices.json" and in redirect addresses: "screen9"
    QString imageName;
    QString accountDidChangeNotificationString; // posted without a sender
    QString keychainTokenKey, keychainScreenNameKey;
    bool onlyOneAllowed = false;
    bool announcesDeletion = true; // by its notification
    bool isCheckedHourly = true;
    bool returnsState = true; // its redirect repeats the state of the sign-in
    bool isUsed = true;       // by anything that comes with the application
};

// Without notDefined.
const QList<ProviderTraits>& allProviders();
const ProviderTraits& traitsOf(NMWebServiceProvider provider);

// The title; empty for notDefined.
QString getStringKeyFor(NMWebServiceProvider provider);
// By the exact title; notDefined for any other text.
NMWebServiceProvider providerForTitle(const QString& title);

} // namespace vela
