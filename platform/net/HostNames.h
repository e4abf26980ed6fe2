#pragma once

#include <QMultiHash>
#include <mutex>

namespace vela {

// What a file like /etc/hosts tells of names and their addresses, of which it may have a hundred thousand. Safe from
// any thread.
class HostNames {
public:
    explicit HostNames(const QString& path) : path_(path.toLocal8Bit()) {}

    // All addresses to which a name leads, both in lower case. The file is read only when it has changed.
    QList<QByteArray> addressesOf(const QString& name);

private:
    void read();

    const QByteArray path_;
    std::mutex mutex_;
    std::array<long, 4> version_{};
    QMultiHash<QByteArray, QByteArray> addresses_;
};

} // namespace vela
