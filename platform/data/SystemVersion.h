#pragma once

#include <QString>
#include <tuple>

namespace vela {

// What kind of system this is, for what asks it: 14.0 on "x86_64". Tests may set another.
struct SystemVersion {
    int major = 14, minor = 0, patch = 0;
    QString build = QStringLiteral("23A344");
    QString machine = QStringLiteral("x86_64");
    auto operator<=>(const SystemVersion& other) const {
        return std::tie(major, minor, patch) <=> std::tie(other.major, other.minor, other.patch);
    }
    bool operator==(const SystemVersion& other) const { return (*this <=> other) == 0; }
};
SystemVersion systemVersion();
void overrideSystemVersion(const SystemVersion& version);

} // namespace vela
