#pragma once

#include <QString>

namespace vela {

// What streaming knows of a user's account at a web service.
struct StreamingAccount {
    static constexpr int makersProvider = 1;

    QString uuidString; // by which the account itself is found
    int provider = 0;   // the number of the web service
    QString serviceName;
    QString username, identifier, email; // as the web service has them; empty when it has none
    bool isActive = true;
};

} // namespace vela
