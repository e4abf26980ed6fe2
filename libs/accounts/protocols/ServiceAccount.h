#pragma once

#include <QString>

namespace vela {

// What the renderers of compositions know of a user's account at a web service. From any thread.
class ServiceAccount {
public:
    virtual ~ServiceAccount() = default;
    virtual QString uuidString() const = 0; // stored to find the account again
};

} // namespace vela
