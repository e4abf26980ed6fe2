#pragma once

#include "libs/accounts/NMWebServiceProvider.h"

#include <QVariant>

class QUrl;

namespace vela {

// Why a web service has refused a request, in its own words.
struct Refusal {
    QString text;   // for people: without markup, never empty
    QString reason; // the service's name for the case, such as "quotaExceeded"; may be null
    int status = 0; // of the answer; 0 for a redirect
    QString help;   // the address of a page about it; mostly null

    // None for an answer that refuses nothing. One that gives no reason is told by its status.
    static std::optional<Refusal> in(const QVariant& json, int status);
    // What a sign-in page has sent back in place of a code.
    static std::optional<Refusal> inRedirect(const QUrl& url);

    // Whether it is about what was registered at the service, and not about the user.
    bool concernsRegistration() const;
    // Whether only signing in again helps.
    bool needsSignIn() const;
    // Whether the application may ask for nothing more today.
    bool isQuotaExceeded() const;
    // What the user can do about it.
    QString advice(NMWebServiceProvider provider) const;
    // The text and the advice.
    QString explanation(NMWebServiceProvider provider) const { return text + "\n\n" + advice(provider); }
};

} // namespace vela
