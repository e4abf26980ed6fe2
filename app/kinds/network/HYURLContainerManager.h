#pragma once

#include "platform/data/KeptSecrets.h"

#include <mutex>

namespace vela {

// Keeps the user names and passwords of stream addresses, and the passphrases, tokens and keys in their queries, among
// the user's secrets, by the address without them, so that shows and remote control never see them. It works on any
// text with addresses in it, and on ffmpeg's arguments, where such a secret may be an option. Safe from any thread.
class HYURLContainerManager {
public:
    static HYURLContainerManager& shared();

    // Stores them, without waiting, and answers the text without them. "•••" stands in place of those that have a name.
    QString takeCredentials(const QString& text);
    // Puts back those that are stored. Waits, perhaps for the user to unlock them.
    static QString withCredentials(const QString& text);
    // For logs: also stream IDs, which may hold a login.
    static QString masked(const QString& text);

private:
    std::mutex mutex_;
    KeptSecrets secrets_;
};

} // namespace vela
