#pragma once

#include "platform/threads/Locks.h"

#include <QString>

namespace vela {

// A recursive lock with a name that tells whose it is, usually Object::instanceName of the member.
class HYRecursiveLock : public RecursiveLock {
public:
    explicit HYRecursiveLock(const QString& name = {}) : name_(name) {}
    const QString& name() const { return name_; }

private:
    const QString name_;
};

} // namespace vela
