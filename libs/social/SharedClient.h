#pragma once

#include "libs/social/NMSocialClient.h"
#include "libs/social/SocialReading.h"

#include <mutex>

namespace vela {

// Keeps the one client of a class, whose address is set once. Until then it has none. Safe from any thread.
template <typename Client> class SharedClient {
public:
    Client get() const {
        std::lock_guard lock(mutex_);
        return client_.value_or(Client());
    }

    void configure(const char* className, const NMSocialClient::ApiUrlSource& apiUrl) {
        std::lock_guard lock(mutex_);
        if (!client_)
            client_.emplace(apiUrl);
        else
            printSocialNotice(QStringLiteral("\n%1 has already been set up. Provided apiUrl: %2 will not be assigned.")
                                  .arg(className, apiUrl()));
    }

private:
    mutable std::mutex mutex_;
    std::optional<Client> client_;
};

} // namespace vela
