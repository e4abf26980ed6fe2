#pragma once

#include "platform/data/SealedTexts.h"

#include <mutex>

namespace vela {

// The user names and passwords of stream addresses, and the passphrases, tokens and keys in their queries, each by the
// address without them. They are taken out of any text with addresses in it, and of ffmpeg's arguments, where such a
// secret may be an option. Safe from any thread.
class AddressSecrets {
public:
    // Keeps the secrets in a text, and answers the text without them. "•••" stands in place of those that have a name.
    QString takeFrom(const QString& text);
    // Puts the kept secrets back into the text.
    QString putInto(const QString& text) const;

    // The secrets that the text needs, for the saved dictionary.
    QString sealFor(const QString& text) const;
    // Adds what `sealFor` has made, and answers why some is missing: see `SealedTexts::obstacle`.
    Error open(const QString& sealed);

    // For logs: also stream IDs, which may hold a login.
    static QString masked(const QString& text);

private:
    mutable std::mutex mutex_;
    QVariantMap secrets_;
    SealedTexts sealed_;
};

} // namespace vela
