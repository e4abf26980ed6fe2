#include "platform/net/HostNames.h"

#include <QFile>
#include <sys/stat.h>

namespace vela {

QList<QByteArray> HostNames::addressesOf(const QString& name) {
    std::lock_guard lock(mutex_);
    struct stat file {};
    stat(path_, &file);
    const std::array version{long(file.st_ino), long(file.st_size), file.st_mtim.tv_sec, file.st_mtim.tv_nsec};
    if (std::exchange(version_, version) != version) read();
    return addresses_.values(name.toUtf8());
}

void HostNames::read() {
    addresses_.clear();
    QFile file(QFile::decodeName(path_));
    if (!file.open(QIODevice::ReadOnly)) return;
    for (const QByteArray& line : file.readAll().toLower().split('\n')) {
        const QList<QByteArray> words = line.mid(0, line.indexOf('#')).simplified().split(' ');
        for (const QByteArray& name : words.mid(1)) addresses_.insert(name, words[0]);
    }
}

} // namespace vela
